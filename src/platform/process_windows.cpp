/*
 * Runs a child with CreateProcessW, its standard streams joined to pipes and its processes
 * gathered in a job object. In run_child, start builds the command line and the environment, and
 * creates the process suspended until it is in the job. Then attend sends the input from a second
 * thread, while the calling thread collects output about every 50 ms and asks must_end whether to
 * terminate the job. Program owns the handles and closes them at the end.
 */
#include "platform/process.h"

#include "platform/wide_text.h"

#include <thread>
#include <windows.h>

namespace orvedo::platform {

const char* const PATH_LIST_SEPARATOR = ";";

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr DWORD POLL_INTERVAL_MS = 50;
constexpr DWORD PIPE_SIZE = 1 << 20; // a program that writes more between two looks has to wait

// Quoted so that the program's start-up code splits the line into the same arguments again.
std::wstring quoted(const std::wstring& argument)
{
    // The quotes are put around every argument, so that an empty one survives as "" and spaces do
    // not split it.
    std::wstring result = L"\"";
    size_t backslashes = 0;
    for (const wchar_t letter : argument) {
        if (letter == L'\\') {
            ++backslashes;
            continue;
        }
        // Backslashes are special only before a quote, so they are held back until the next letter
        // is known. One backslash before a quote becomes three, two for itself and one for the
        // quote; before another letter it stays one.
        result.append(letter == L'"' ? backslashes * 2 + 1 : backslashes, L'\\');
        result.push_back(letter);
        backslashes = 0;
    }
    // The closing quote follows, so these are doubled too: without that, a folder ending in a
    // backslash would escape it and run into the next argument.
    result.append(backslashes * 2, L'\\');
    result.push_back(L'"');
    return result;
}

// Builds the form that CreateProcessW takes: each name=value closed by a null, and one more null
// after the last.
std::wstring environment_block(const std::map<std::string, std::string>& additions)
{
    std::wstring block;
    wchar_t* own = GetEnvironmentStringsW();
    for (const wchar_t* entry = own; *entry; entry += wcslen(entry) + 1) {
        const std::wstring text = entry;
        bool replaced = false;
        for (const auto& [name, value] : additions) {
            // With the "=" included, an addition named PATH replaces "Path=..." but not
            // "PATHEXT=...". Case is ignored because Windows does so for names of variables.
            const auto start = to_wide(name) + L"=";
            replaced = replaced || _wcsnicmp(text.c_str(), start.c_str(), start.size()) == 0;
        }
        if (!replaced)
            block += text + L'\0';
    }
    FreeEnvironmentStringsW(own);
    for (const auto& [name, value] : additions)
        block += to_wide(name) + L"=" + to_wide(value) + L'\0';
    return block + L'\0';
}

struct Pipe {
    HANDLE read = nullptr;
    HANDLE write = nullptr;

    explicit Pipe(bool child_reads)
    {
        SECURITY_ATTRIBUTES inherited{sizeof(SECURITY_ATTRIBUTES), nullptr, TRUE};
        CreatePipe(&read, &write, &inherited, PIPE_SIZE);
        // Both ends were created inheritable; the one that stays with this process loses that
        // again.
        SetHandleInformation(child_reads ? write : read, HANDLE_FLAG_INHERIT, 0);
    }
    ~Pipe()
    {
        close(read);
        close(write);
    }
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    // Takes the handle by reference and clears it, so that closing it again, as the destructor
    // does, has no effect.
    static void close(HANDLE& end)
    {
        if (end)
            CloseHandle(end);
        end = nullptr;
    }
};

// Everything else that this process has open stays with it: a log could not be deleted while a grandchild
// lives.
class InheritedHandles {
public:
    // The array comes by reference, so sizeof covers all its handles. The attribute list refers to
    // the array and does not copy it: the array must outlive this object, as must the start-up
    // data's use of memory_ end before it goes.
    template <size_t Count>
    InheritedHandles(STARTUPINFOEXW& start, HANDLE (&handles)[Count])
    {
        SIZE_T size = 0;
        // This call only asks for the size that the list needs; it reports failure while doing so.
        InitializeProcThreadAttributeList(nullptr, 1, 0, &size);
        memory_.resize(size);
        auto* list = reinterpret_cast<LPPROC_THREAD_ATTRIBUTE_LIST>(memory_.data());
        if (!InitializeProcThreadAttributeList(list, 1, 0, &size))
            return;
        UpdateProcThreadAttribute(
            list, 0, PROC_THREAD_ATTRIBUTE_HANDLE_LIST, handles, sizeof handles, nullptr, nullptr);
        start.lpAttributeList = list;
    }
    ~InheritedHandles()
    {
        DeleteProcThreadAttributeList(reinterpret_cast<LPPROC_THREAD_ATTRIBUTE_LIST>(memory_.data()));
    }
    InheritedHandles(const InheritedHandles&) = delete;
    InheritedHandles& operator=(const InheritedHandles&) = delete;

private:
    std::vector<char> memory_;
};

void drain(HANDLE pipe, std::string& text)
{
    DWORD available = 0;
    char buffer[64 * 1024];
    // Looks before it reads, because ReadFile would block on an empty pipe and hold up the time
    // limit. The loop also ends when the peek fails, as it does once the pipe is empty and has no
    // writer.
    while (PeekNamedPipe(pipe, nullptr, 0, nullptr, &available, nullptr) && available > 0) {
        DWORD got = 0;
        if (!ReadFile(pipe, buffer, sizeof buffer, &got, nullptr) || got == 0)
            return;
        text.append(buffer, got);
    }
}

struct Program {
    Pipe input{true};
    Pipe output{false};
    Pipe errors{false};
    HANDLE job = CreateJobObjectW(nullptr, nullptr); // ends every process that the program has started
    PROCESS_INFORMATION process{};

    Program() = default;
    ~Program()
    {
        // After a failed start the process handles are still null, and Pipe::close passes over
        // them.
        for (auto* handle : {&process.hThread, &process.hProcess, &job})
            Pipe::close(*handle);
    }
};

void start(Program& program, const ChildProcess& child, ChildResult& result)
{
    if (child.arguments.empty()) {
        result.start_error = "no program given";
        return;
    }
    const auto file = find_program(child.arguments.front());
    if (!file) {
        result.start_error
            = child.arguments.front() + ": " + std::system_category().message(ERROR_FILE_NOT_FOUND);
        return;
    }
    // With no separate program name given, CreateProcessW takes the program from the start of this
    // line. The quotes keep a path with spaces in one piece.
    auto command = quoted(file->wstring());
    for (size_t i = 1; i < child.arguments.size(); ++i)
        command += L" " + quoted(to_wide(child.arguments[i]));
    auto environment = environment_block(child.environment);

    HANDLE inherited[] = {program.input.read, program.output.write, program.errors.write};
    STARTUPINFOEXW extended{};
    auto& info = extended.StartupInfo;
    // The size of the extended structure, which EXTENDED_STARTUPINFO_PRESENT calls for.
    info.cb = sizeof extended;
    info.dwFlags = STARTF_USESTDHANDLES;
    info.hStdInput = program.input.read;
    info.hStdOutput = program.output.write;
    info.hStdError = program.errors.write;
    InheritedHandles only_these(extended, inherited);

    const auto folder = child.working_folder.wstring();
    // The command line is passed as a writable buffer because CreateProcessW may change it.
    if (!CreateProcessW(nullptr, command.data(), nullptr, nullptr, TRUE,
            CREATE_NO_WINDOW | CREATE_SUSPENDED | CREATE_UNICODE_ENVIRONMENT | EXTENDED_STARTUPINFO_PRESENT,
            environment.data(), folder.empty() ? nullptr : folder.c_str(), &info, &program.process)) {
        result.start_error = std::system_category().message(static_cast<int>(GetLastError()));
        return;
    }
    // The program has not run yet, so it cannot have started a process outside the job.
    AssignProcessToJobObject(program.job, program.process.hProcess);
    ResumeThread(program.process.hThread);
    // The child has its own copies now. If this process kept the reading end of the input, a write
    // to a child that has ended would wait for room instead of failing.
    Pipe::close(program.input.read);
    Pipe::close(program.output.write);
    Pipe::close(program.errors.write);
    result.started = true;
}

bool must_end(const ChildProcess& child, Clock::time_point began, ChildResult& result)
{
    // The limit goes first, and a child past it is not also reported as cancelled.
    result.timed_out = child.time_limit && Clock::now() - began > *child.time_limit;
    result.was_cancelled = !result.timed_out && child.cancelled && child.cancelled();
    return result.timed_out || result.was_cancelled;
}

// Passes input and output on until the program has ended.
void attend(Program& program, const ChildProcess& child, Clock::time_point began, ChildResult& result)
{
    // WriteFile blocks when the pipe is full, and the child may itself be waiting for room in its
    // output. With a thread for the input, the loop below can go on draining.
    std::thread writer([&] {
        DWORD written = 0;
        if (!child.input.empty())
            WriteFile(program.input.write, child.input.data(), static_cast<DWORD>(child.input.size()),
                &written, nullptr);
        // Closed even when there was no input, so that the child sees the end of it.
        Pipe::close(program.input.write);
    });
    while (WaitForSingleObject(program.process.hProcess, POLL_INTERVAL_MS) == WAIT_TIMEOUT) {
        drain(program.output.read, result.output);
        drain(program.errors.read, result.errors);
        if (must_end(child, began, result)) {
            TerminateJobObject(program.job, 1);
            // TerminateJobObject does not wait for the end. The exit code of 1 given there never
            // reaches the result, since run_child leaves it out after a stop.
            WaitForSingleObject(program.process.hProcess, INFINITE);
            break;
        }
    }
    // Takes what was written between the last look and the end. It does not wait for the pipes to
    // close, which a grandchild could put off.
    drain(program.output.read, result.output);
    drain(program.errors.read, result.errors);
    // The thread uses program and child by reference, so it must be over before this returns.
    writer.join();
}

}

ChildResult run_child(const ChildProcess& child)
{
    ChildResult result;
    const auto began = Clock::now();
    Program program;
    start(program, child, result);
    if (!result.started)
        return result;
    attend(program, child, began, result);
    DWORD code = 0;
    // Codes above the range of int turn negative: 3221225477 becomes -1073741819.
    if (!result.timed_out && !result.was_cancelled && GetExitCodeProcess(program.process.hProcess, &code))
        result.exit_code = static_cast<int>(code);
    result.duration = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - began);
    return result;
}

std::optional<std::filesystem::path> runnable_file(const std::filesystem::path& path)
{
    auto file = path;
    // "tool" is looked for as "tool.exe", while "tool.com" is left as it is.
    if (!file.has_extension())
        file += L".exe";
    std::error_code error;
    return std::filesystem::is_regular_file(file, error) ? std::optional(file) : std::nullopt;
}

}
