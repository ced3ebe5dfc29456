#pragma once

#include "foundation/json.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo {

struct JobResult {
    int exit_code = -1; // -1 when the program did not start or was stopped
    double duration_sec = 0.0;
    std::string stdout_text;
    std::string stderr_text;
    bool timed_out = false;
    bool canceled = false;
    std::string command;
    std::string sanitized_command;
    std::string started_at_utc;
    std::string ended_at_utc;
    std::string error; // why the program did not start

    bool succeeded() const { return exit_code == 0 && !timed_out && !canceled; }
};

struct Job {
    std::vector<std::string> command; // the program first; no shell reads them
    std::optional<std::chrono::milliseconds> timeout;
    std::function<bool()> cancelled;
    std::filesystem::path working_folder;
    std::map<std::string, std::string> environment; // added to this process's own
    // For the run's record in the engine log.
    Json versions = Json::object();
    Json hashes = Json::object();
};

// Runs one external program to its end, records the run and never throws. It blocks its thread.
class JobRunner {
public:
    // How many characters of each output are kept; at least 256.
    explicit JobRunner(size_t capture_limit = 4000);

    JobResult run(const Job& job) const;

private:
    size_t capture_limit_;
};

// A command line from the settings as arguments; quotes keep blanks together, backslashes are letters.
std::vector<std::string> split_command(std::string_view text);

}
