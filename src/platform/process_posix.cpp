/*
 * Runs a child with fork and exec and serves its three standard streams from one thread, with
 * non-blocking pipe ends and poll. In run_child, start prepares everything before the fork and
 * learns over a fourth pipe whether exec worked. Then attend repeats feed, drain and waitpid until
 * the child has ended. When must_end reports the time limit or a cancellation, stop ends the
 * process group and attend collects the status. ChildResult is filled along the way, and Program
 * closes the pipe ends that are still open.
 */
#include "platform/process.h"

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
constexpr auto TIME_TO_END = 2s;

// The end 0 reads and the end 1 writes; -1 marks an end that is closed or was never opened.
struct Pipe {
    std::array<int, 2> ends{-1, -1};

    Pipe()
    {
        // O_CLOEXEC closes these ends at exec, while the copies that dup2 makes in the child do
        // not carry the flag and stay.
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
        // Makes a second close harmless, as in the destructor: the number may belong to another
        // file by then.
        ends[end] = -1;
    }
};

// The id is also the number of the process group. Parent and child both call setpgid, so the group
// exists whichever of them runs first.
struct Program {
    pid_t id = -1;
    Pipe input;
    Pipe output;
    Pipe errors;
};

// Takes what is there; closes the pipe at its end.
void drain(Pipe& pipe, std::string& text)
{
    char buffer[64 * 1024];
    // Returns at EAGAIN with the pipe still open. A read of 0 bytes means that no writer is left,
    // which closes it. The ends must be non-blocking, as start makes them, or the read would hold
    // up the whole loop.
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

// Cuts what was written from the front of the view, so the next call goes on where a full pipe
// stopped this one. An error such as EPIPE, when the child no longer reads, drops the rest.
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
    // Reached only when nothing is left to send; closing tells the child that its input is over.
    // Empty input gets here on the first call.
    pipe.close(1);
}

std::vector<std::string> merged_environment(const std::map<std::string, std::string>& additions)
{
    std::vector<std::string> result;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        // Replaced entries are left out so that no name appears twice: with LANG set to "C" in the
        // additions, "LANG=en_US" is dropped and "LANG=C" is appended below.
        if (!additions.contains(std::string(text.substr(0, text.find('=')))))
            result.emplace_back(text);
    }
    for (const auto& [name, value] : additions)
        result.push_back(name + "=" + value);
    return result;
}

// The pointers lead into the given strings, which must stay alive and unchanged while the list is
// in use. The null at the end is how execve finds the end of the list.
std::vector<char*> pointers(std::vector<std::string>& texts)
{
    std::vector<char*> result;
    for (auto& text : texts)
        result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

// Only calls that are safe between fork and exec; everything was prepared before.
[[noreturn]] void become(char* const* arguments, char* const* environment, const char* folder,
    const Program& program, const Pipe& failure)
{
    ::setpgid(0, 0);
    ::signal(SIGPIPE, SIG_DFL);
    ::dup2(program.input.ends[0], 0);
    ::dup2(program.output.ends[1], 1);
    ::dup2(program.errors.ends[1], 2);
    // An empty folder means staying in the current one. A successful execve does not return, so
    // everything below is the way of failure for both calls.
    if (!*folder || ::chdir(folder) == 0)
        ::execve(arguments[0], arguments, environment);
    // Kept at once, since the write may change errno.
    const int reason = errno;
    [[maybe_unused]] const auto told = ::write(failure.ends[1], &reason, sizeof reason);
    ::_exit(127);
}

void start(Program& program, const ChildProcess& child, ChildResult& result)
{
    if (child.arguments.empty()) {
        result.start_error = "no program given";
        return;
    }
    const auto file = find_program(child.arguments.front());
    if (!file) {
        result.start_error = child.arguments.front() + ": " + std::strerror(ENOENT);
        return;
    }
    // A copy, because the program's name is replaced by its full path. It is made before the fork,
    // as allocating memory is not allowed between fork and exec.
    auto arguments = child.arguments;
    arguments.front() = file->string();
    auto environment = merged_environment(child.environment);
    const auto argument_pointers = pointers(arguments);
    const auto environment_pointers = pointers(environment);

    Pipe failure;
    program.id = ::fork();
    if (program.id == 0)
        become(argument_pointers.data(), environment_pointers.data(), child.working_folder.c_str(), program,
            failure);
    if (program.id < 0) {
        result.start_error = std::strerror(errno);
        return;
    }
    ::setpgid(program.id, program.id);
    program.input.close(0);
    program.output.close(1);
    program.errors.close(1);
    // This process's writing end must be gone before the read below: when exec succeeds, the
    // child's end closes too, and only then does the read return, with 0 bytes.
    failure.close(1);

    int reason = 0;
    // A whole int arrives only if chdir or execve failed. The child is then exiting, and waitpid
    // collects it so that no zombie remains.
    if (::read(failure.ends[0], &reason, sizeof reason) == sizeof reason) {
        ::waitpid(program.id, nullptr, 0);
        result.start_error = file->string() + ": " + std::strerror(reason);
        return;
    }
    // Only the ends of this process change; the child's ends are separate and go on blocking, as
    // programs expect of their standard streams.
    for (const int end : {program.input.ends[1], program.output.ends[0], program.errors.ends[0]})
        ::fcntl(end, F_SETFL, O_NONBLOCK);
    result.started = true;
}

void wait_for_activity(const Program& program, bool feeding)
{
    // An end of -1 is skipped by poll. The input is left out when there is nothing to send, since
    // a writable pipe would wake the poll at once. After 50 ms it returns anyway, so that the end,
    // the limit and a cancellation are noticed.
    std::array<pollfd, 3> waits{{{program.output.ends[0], POLLIN, 0}, {program.errors.ends[0], POLLIN, 0},
        {feeding ? program.input.ends[1] : -1, POLLOUT, 0}}};
    ::poll(waits.data(), waits.size(), static_cast<int>(POLL_INTERVAL.count()));
}

bool must_end(const ChildProcess& child, Clock::time_point began, ChildResult& result)
{
    // The limit goes first, and once it has passed cancelled is not asked, so both flags are never
    // set together.
    result.timed_out = child.time_limit && Clock::now() - began > *child.time_limit;
    result.was_cancelled = !result.timed_out && child.cancelled && child.cancelled();
    return result.timed_out || result.was_cancelled;
}

// Whoever is asked to end can still remove his temporary files. The program itself is forgotten last: until
// then no other group gets its number.
void stop(Program& program, ChildResult& result)
{
    const auto has_ended = [&] {
        // Zeroed because WNOHANG reports nobody ended by a process id of 0. WNOWAIT leaves the
        // ended program uncollected, which keeps its number taken.
        siginfo_t state{};
        ::waitid(P_PID, static_cast<id_t>(program.id), &state, WEXITED | WNOHANG | WNOWAIT);
        // Both pipes must be closed as well, so that grandchildren that still write get their
        // share of the two seconds.
        return state.si_pid == program.id && !program.output.open(0) && !program.errors.open(0);
    };
    ::kill(-program.id, SIGTERM);
    const auto asked = Clock::now();
    while (!has_ended() && Clock::now() - asked < TIME_TO_END) {
        wait_for_activity(program, false);
        // Reading goes on so that a program that writes while it ends is not stuck at a full pipe.
        drain(program.output, result.output);
        drain(program.errors, result.errors);
    }
    if (has_ended()) // what it has said so far is half an answer
        result.output = result.errors = {};
    ::kill(-program.id, SIGKILL);
}

// Passes input and output on until the program has ended. Answers its status.
int attend(Program& program, const ChildProcess& child, Clock::time_point began, ChildResult& result)
{
    std::string_view unsent = child.input;
    std::optional<Clock::time_point> ended;
    int status = 0;
    // After the end, output is still read until both pipes close, but for no more than 500 ms, as
    // a grandchild may hold them open.
    while (!ended
        || ((program.output.open(0) || program.errors.open(0)) && Clock::now() - *ended < LAST_OUTPUT_WAIT)) {
        feed(program.input, unsent);
        drain(program.output, result.output);
        drain(program.errors, result.errors);
        // This collects the program, so its id must not be used from here on; the test of ended
        // before each call sees to that.
        if (!ended && ::waitpid(program.id, &status, WNOHANG) == program.id) {
            ended = Clock::now();
        } else if (!ended && must_end(child, began, result)) {
            stop(program, result);
            ::waitpid(program.id, &status, 0);
            ended = Clock::now();
        } else {
            wait_for_activity(program, !unsent.empty());
        }
    }
    drain(program.output, result.output);
    drain(program.errors, result.errors);
    return status;
}

}

ChildResult run_child(const ChildProcess& child)
{
    // Done once, on the first call. Otherwise writing to a child that has closed its input would
    // kill this process instead of giving feed an EPIPE. The child sets the default again, since
    // an ignored signal stays ignored across exec.
    static const auto ignored = ::signal(SIGPIPE, SIG_IGN);
    (void)ignored;
    ChildResult result;
    const auto began = Clock::now();
    Program program;
    start(program, child, result);
    if (!result.started)
        return result;
    const int status = attend(program, child, began, result);
    // A program ended by a signal gets 128 plus its number, as in shells: SIGKILL, 9, gives 137.
    if (!result.timed_out && !result.was_cancelled)
        result.exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    result.duration = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - began);
    return result;
}

std::optional<std::filesystem::path> runnable_file(const std::filesystem::path& path)
{
    std::error_code error;
    // Folders also pass the X_OK test, so the file type is checked first.
    const bool runnable = std::filesystem::is_regular_file(path, error) && ::access(path.c_str(), X_OK) == 0;
    return runnable ? std::optional(path) : std::nullopt;
}

}
