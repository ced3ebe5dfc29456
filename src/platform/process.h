#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::platform {

struct ChildProcess {
    std::vector<std::string> arguments; // the program first; no shell reads them
    std::filesystem::path working_folder;
    std::map<std::string, std::string> environment; // added to this process's own
    std::string input;
    std::optional<std::chrono::milliseconds> time_limit;
    std::function<bool()> cancelled; // asked a few times a second
};

struct ChildResult {
    bool started = false;
    std::optional<int> exit_code; // none when it was stopped or could not start
    bool timed_out = false;
    bool was_cancelled = false;
    std::string output;
    std::string errors;
    std::string start_error;
    std::chrono::milliseconds duration{};

    bool succeeded() const { return exit_code == 0 && !timed_out && !was_cancelled; }
};

// Runs a program without a window and waits for it. At the time limit or on cancelling, its whole process
// group ends with it, where the system can ask for that with two seconds to do so; a grandchild that keeps
// the pipes open does not delay the return.
ChildResult run_child(const ChildProcess& child);

// Between the places of a search path or a class path.
extern const char* const PATH_LIST_SEPARATOR;

// The full path of a program named without a folder, looked for on the search path and nowhere else: the
// current folder may be that of the downloads.
std::optional<std::filesystem::path> find_program(const std::string& name);
// The program at that path, on Windows also without its ".exe".
std::optional<std::filesystem::path> runnable_file(const std::filesystem::path& path);

}
