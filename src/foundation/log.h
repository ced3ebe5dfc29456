#pragma once

#include <filesystem>
#include <fmt/format.h>
#include <string>
#include <system_error>

namespace orvedo {

enum class LogLevel { debug, info, warning, error };

// A named log of one module: `const Logger LOG("settings_store");`. Lines go to the sinks that the start has
// set, before that to standard error. Never log secrets, whole snapshots or bank data.
class Logger {
public:
    explicit constexpr Logger(const char* name) : name_(name) { }

    template <class... Args>
    void debug(fmt::format_string<Args...> format, Args&&... args) const
    {
        line(LogLevel::debug, fmt::format(format, std::forward<Args>(args)...));
    }
    template <class... Args>
    void info(fmt::format_string<Args...> format, Args&&... args) const
    {
        line(LogLevel::info, fmt::format(format, std::forward<Args>(args)...));
    }
    template <class... Args>
    void warning(fmt::format_string<Args...> format, Args&&... args) const
    {
        line(LogLevel::warning, fmt::format(format, std::forward<Args>(args)...));
    }
    template <class... Args>
    void error(fmt::format_string<Args...> format, Args&&... args) const
    {
        line(LogLevel::error, fmt::format(format, std::forward<Args>(args)...));
    }
    void line(LogLevel level, const std::string& text) const;

private:
    const char* name_;
};

enum class LogTime { plain, in_brackets };

// Appends every line of at least that level to the file as well. The folder is created. Answers why the file
// can't be written.
std::error_code add_log_file(
    const std::filesystem::path& path, LogLevel from = LogLevel::info, LogTime time = LogTime::plain);
void close_log_files();

}
