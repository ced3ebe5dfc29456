#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string>

namespace orvedo {

// True when the environment variable holds "1", "on", "yes" or "true".
bool is_switched_on(const char* variable);

// A trace of one run of the program, for support: each name has a file of its own that begins anew with the
// first use in a run. It may hold business data and is written only when somebody has switched it on.
class DebugLog {
public:
    explicit DebugLog(const std::string& name);

    void info(const std::string& message) { write("INFO", message); }
    void debug(const std::string& message) { write("DEBUG", message); }
    void error(const std::string& message) { write("ERROR", message); }
    void write(const char* level, const std::string& message);

private:
    std::string name_;
    std::mutex mutex_;
    std::ofstream file_;
};

// The same log for the same name throughout the run; throws when its file cannot be written.
DebugLog& get_debug_logger(const std::string& name);

void log_line_details(DebugLog& log, const Json& lines);

// Called by nothing yet.
void log_snapshot_summary(DebugLog& log, const Json& snapshot, const std::string& stage = {});

}
