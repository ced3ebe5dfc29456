/*
 * Writes each log line to the registered files whose level it reaches. The files sit in one list
 * for the whole process, and one mutex guards adding, writing and closing, so lines of several
 * threads never mix. While the list is empty, warnings and errors go to standard error and lower
 * levels are dropped.
 */
#include "foundation/log.h"

#include "foundation/time.h"

#include <cerrno>
#include <cstdio>
#include <fmt/format.h>
#include <fstream>
#include <list>
#include <mutex>

namespace orvedo {

namespace {

struct LogFile {
    std::ofstream stream;
    LogLevel from;
    LogTime time;
};

struct Sinks {
    std::mutex mutex;
    std::list<LogFile> files;
};

// Never destroyed: a worker may still log while the process ends.
Sinks& sinks()
{
    static auto* all = new Sinks;
    return *all;
}

// 2026-01-31 10:15:00,123
std::string log_time()
{
    auto time = local_now_iso();
    // A time without a fraction has 19 characters and gets one; a finer fraction is cut to
    // milliseconds by the resize.
    if (time.size() < 20)
        time += ".000";
    time.resize(23);
    time[10] = ' ';
    time[19] = ',';
    return time;
}

// In the order of `LogLevel`, whose value is the index.
constexpr const char* LEVEL_NAMES[] = {"DEBUG", "INFO", "WARNING", "ERROR"};

}

void Logger::line(LogLevel level, const std::string& text) const
{
    const auto time = log_time();
    const auto rest = fmt::format(" [{}] {}: {}\n", LEVEL_NAMES[int(level)], name_, text);
    // The text is built before the lock, which is thus held only for writing.
    const std::lock_guard lock(sinks().mutex);
    if (sinks().files.empty() && level >= LogLevel::warning)
        std::fputs((time + rest).c_str(), stderr);
    for (auto& file : sinks().files)
        if (level >= file.from)
            file.stream << (file.time == LogTime::plain ? time : "[" + time + "]") << rest << std::flush;
}

std::error_code add_log_file(const std::filesystem::path& path, LogLevel from, LogTime time)
{
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    const std::lock_guard lock(sinks().mutex);
    std::ofstream stream(path, std::ios::app);
    // A folder that could not be created shows up here, as the file then does not open.
    if (!stream)
        return {errno, std::generic_category()};
    sinks().files.push_back({std::move(stream), from, time});
    return {};
}

void close_log_files()
{
    const std::lock_guard lock(sinks().mutex);
    sinks().files.clear();
}

}
