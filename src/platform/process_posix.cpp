#include "platform/process.h"

#include "platform/identity.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace orvedo::platform {

const char* const PATH_LIST_SEPARATOR = ":";

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto POLL_INTERVAL = 50ms;
constexpr auto LAST_OUTPUT_WAIT = 500ms;

struct Pipe {
    std::array<int, 2> ends{-1, -1};

    Pipe()
    {
        if (::pipe2(ends.data(), O_CLOEXEC) != 0)
            ends = {-1, -1};
    }
    ~Pipe()
    {
        close(0);
        close(1);
    }
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    bool open(int end) const { return ends[end] >= 0; }
    void close(int end)
    {
        if (open(end))
            ::close(ends[end]);
        ends[end] = -1;
    }
};

// Takes what is there; closes the pipe at its end.
void drain(Pipe& pipe, std::string& text)
{
    char buffer[64 * 1024];
    while (pipe.open(0)) {
        const auto got = ::read(pipe.ends[0], buffer, sizeof buffer);
        if (got > 0)
            text.append(buffer, static_cast<size_t>(got));
        else if (got < 0 && errno == EINTR)
            continue;
        else if (got < 0 && errno == EAGAIN)
            return;
        else
            pipe.close(0);
    }
}

void feed(Pipe& pipe, std::string_view& input)
{
    while (pipe.open(1) && !input.empty()) {
        const auto written = ::write(pipe.ends[1], input.data(), input.size());
        if (written > 0)
            input.remove_prefix(static_cast<size_t>(written));
        else if (errno == EAGAIN)
            return;
        else if (errno != EINTR)
            input = {};
    }
    pipe.close(1);
}

std::vector<std::string> merged_environment(const std::map<std::string, std::string>& additions)
{
    std::vector<std::string> result;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        if (!additions.contains(std::string(text.substr(0, text.find('=')))))
            result.emplace_back(text);
    }
    for (const auto& [name, value] : additions)
        result.push_back(name + "=" + value);
    return result;
}

std::vector<char*> pointers(std::vector<std::string>& texts)
{
    std::vector<char*> result;
    for (auto& text : texts)
        result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

// Only calls that are safe between fork and exec; everything was prepared before.
[[noreturn]] void become(char* const* arguments, char* const* environment, const char* folder, Pipe& input,
    Pipe& output, Pipe& errors, Pipe& start)
{
    ::setpgid(0, 0);
    ::signal(SIGPIPE, SIG_DFL);
    ::dup2(input.ends[0], 0);
    ::dup2(output.ends[1], 1);
    ::dup2(errors.ends[1], 2);
    if (!*folder || ::chdir(folder) == 0)
        ::execve(arguments[0], arguments, environment);
    const int reason = errno;
    [[maybe_unused]] const auto told = ::write(start.ends[1], &reason, sizeof reason);
    ::_exit(127);
}

void wait_for_activity(Pipe& input, Pipe& output, Pipe& errors, bool feeding)
{
    std::array<pollfd, 3> waits{{{output.ends[0], POLLIN, 0}, {errors.ends[0], POLLIN, 0},
        {feeding ? input.ends[1] : -1, POLLOUT, 0}}};
    ::poll(waits.data(), waits.size(), static_cast<int>(POLL_INTERVAL.count()));
}

}

ChildResult run_child(const ChildProcess& child)
{
    ChildResult result;
    const auto began = Clock::now();
    if (child.arguments.empty()) {
        result.start_error = "no program given";
        return result;
    }
    const auto program = find_program(child.arguments.front());
    if (!program) {
        result.start_error = child.arguments.front() + ": " + std::strerror(ENOENT);
        return result;
    }

    static const auto ignored = ::signal(SIGPIPE, SIG_IGN);
    (void)ignored;
    auto arguments = child.arguments;
    arguments.front() = program->string();
    auto environment = merged_environment(child.environment);
    const auto argument_pointers = pointers(arguments);
    const auto environment_pointers = pointers(environment);

    Pipe input, output, errors, start;
    const pid_t process = ::fork();
    if (process == 0)
        become(argument_pointers.data(), environment_pointers.data(), child.working_folder.c_str(), input,
            output, errors, start);
    if (process < 0) {
        result.start_error = std::strerror(errno);
        return result;
    }
    ::setpgid(process, process);
    input.close(0);
    output.close(1);
    errors.close(1);
    start.close(1);

    int reason = 0;
    if (::read(start.ends[0], &reason, sizeof reason) == sizeof reason) {
        ::waitpid(process, nullptr, 0);
        result.start_error = program->string() + ": " + std::strerror(reason);
        return result;
    }
    result.started = true;
    for (const int end : {input.ends[1], output.ends[0], errors.ends[0]})
        ::fcntl(end, F_SETFL, O_NONBLOCK);

    std::string_view unsent = child.input;
    std::optional<Clock::time_point> ended;
    int status = 0;
    while (!ended || ((output.open(0) || errors.open(0)) && Clock::now() - *ended < LAST_OUTPUT_WAIT)) {
        feed(input, unsent);
        drain(output, result.output);
        drain(errors, result.errors);
        if (!ended && ::waitpid(process, &status, WNOHANG) == process) {
            ended = Clock::now();
            continue;
        }
        if (!ended) {
            result.timed_out = child.time_limit && Clock::now() - began > *child.time_limit;
            result.was_cancelled = !result.timed_out && child.cancelled && child.cancelled();
            if (result.timed_out || result.was_cancelled) {
                ::kill(-process, SIGKILL);
                ::waitpid(process, &status, 0);
                ended = Clock::now();
                continue;
            }
        }
        wait_for_activity(input, output, errors, !unsent.empty());
    }
    drain(output, result.output);
    drain(errors, result.errors);
    if (!result.timed_out && !result.was_cancelled)
        result.exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    result.duration = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - began);
    return result;
}

std::optional<std::filesystem::path> find_program(const std::string& name)
{
    const auto runnable = [](const std::filesystem::path& path) {
        std::error_code error;
        return std::filesystem::is_regular_file(path, error) && ::access(path.c_str(), X_OK) == 0;
    };
    if (name.find('/') != std::string::npos)
        return runnable(name) ? std::optional(std::filesystem::path(name)) : std::nullopt;
    const auto search_path = environment("PATH");
    for (size_t begin = 0; begin <= search_path.size();) {
        const auto end = std::min(search_path.find(':', begin), search_path.size());
        const auto candidate = std::filesystem::path(search_path.substr(begin, end - begin)) / name;
        if (end > begin && runnable(candidate))
            return candidate;
        begin = end + 1;
    }
    return std::nullopt;
}

}
