/*
 * Tests the Windows side of files, paths, processes, shortcuts and the instance guard against the
 * real system. The program plays both parts: started with child as first argument, main hands over
 * to run_as_child, which acts out a role such as echoing arguments or sleeping; otherwise main
 * runs the tests. The fixture gives each test a fresh folder whose name contains an umlaut and the
 * process number. Threads that close a handle after a delay imitate other programs that hold a
 * file for a moment.
 */
#include "platform/desktop.h"
#include "platform/display_scale.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "platform/shortcut.h"
#include "platform/single_instance.h"
#include "platform/wide_text.h"

#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <io.h>
#include <iostream>
#include <set>
#include <thread>
#include <windows.h>

#include <shellapi.h>

namespace orvedo::platform {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// Path of the running test program, in UTF-8 like the other arguments of run_child.
std::string self()
{
    return to_utf8(executable_path().wstring());
}

// The folder is emptied before and after each test, so a test may count the entries it finds
// there.
class WindowsTest : public testing::Test {
protected:
    // Process numbers come again: a run that was killed may have left its folder.
    WindowsTest()
    {
        clear();
        fs::create_directories(folder_);
    }
    ~WindowsTest() override { clear(); }

    void clear() const
    {
        if (!fs::exists(folder_))
            return;
        // Deleting a read-only file can be refused, so the attribute is taken off first; one test
        // leaves such a file behind.
        for (const auto& file : fs::recursive_directory_iterator(folder_))
            SetFileAttributesW(file.path().c_str(), FILE_ATTRIBUTE_NORMAL);
        fs::remove_all(folder_);
    }

    fs::path folder_ = fs::temp_directory_path() / (L"orvedo-Büro-" + std::to_wstring(process_id()));
};

}

TEST_F(WindowsTest, ReplacesAFileThatOthersRead)
{
    const auto path = folder_ / L"Müller.json";
    write_file_atomic(path, "old");
    // The handle shares reading but not deleting, so the file cannot be replaced while it is open.
    // The write has to keep trying for longer than the 200 ms until the thread closes it.
    const HANDLE reader
        = CreateFileW(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
    std::thread later([reader] {
        std::this_thread::sleep_for(200ms);
        CloseHandle(reader);
    });
    write_file_atomic(path, "new");
    later.join();
    EXPECT_EQ(read_file(path).text, "new");

    // A letter that stays open in a viewer: the message says what to do.
    const HANDLE viewer
        = CreateFileW(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
    try {
        // This handle stays open on the same thread, so the attempts must come to an end and throw
        // instead of waiting for ever.
        write_file_atomic(path, "newer");
        ADD_FAILURE() << "replaced below its reader";
    } catch (const std::system_error& error) {
        EXPECT_NE(std::string(error.what()).find("in einem anderen Programm"), std::string::npos)
            << error.what();
    }
    CloseHandle(viewer);
    EXPECT_EQ(read_file(path).text, "new");
    // The new content is prepared beside the target, and a failed replacement has to remove it
    // again.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1) << "nothing half-written stays";
}

TEST_F(WindowsTest, RenamesAFolderThatAScannerReads)
{
    const auto fresh = folder_ / L"unpacked";
    const auto target = folder_ / L"Büro-Paket";
    write_file_atomic(fresh / L"rules.xsl", "rules");
    // Windows opens a folder as a handle only with the backup flag. While it is open without
    // shared deletion, the folder cannot be renamed.
    const HANDLE scanner = CreateFileW(fresh.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
        FILE_FLAG_BACKUP_SEMANTICS, nullptr);
    std::thread later([scanner] {
        std::this_thread::sleep_for(200ms);
        CloseHandle(scanner);
    });
    rename_path(fresh, target);
    later.join();
    EXPECT_EQ(read_file(target / L"rules.xsl").text, "rules");

    std::error_code error;
    // The overload with an error code reports the missing source there instead of throwing.
    rename_path(fresh, target, error);
    EXPECT_TRUE(error) << "it is gone";
}

TEST_F(WindowsTest, KnowsWhenAFileWasWrittenToTheTick)
{
    const auto path = folder_ / L"orvedo.db";
    std::error_code error;
    std::set<fs::file_time_type> times;
    for (int i = 0; i < 5; ++i) {
        write_file_atomic(path, "x");
        times.insert(write_time(path, error));
        // Longer than the usual Windows clock tick of about 16 ms, so five writes must give five
        // different times in the set.
        std::this_thread::sleep_for(20ms);
    }
    EXPECT_EQ(times.size(), 5u);
    EXPECT_LT(fs::file_time_type::clock::now() - *times.begin(), 5min);
    // Both functions must count from the same epoch, or stored times could not be compared with
    // those of the standard library.
    EXPECT_LT(std::chrono::abs(*times.rbegin() - fs::last_write_time(path)), 1s) << "the same clock";
    write_time(folder_ / L"missing", error);
    EXPECT_TRUE(error);
}

TEST_F(WindowsTest, OnlyOneCreatesAFile)
{
    for (int round = 0; round < 20; ++round) {
        const auto path = folder_ / (L"lock" + std::to_wstring(round));
        std::atomic<int> created = 0;
        std::vector<std::thread> all;
        for (int i = 0; i < 8; ++i)
            all.emplace_back([&] { created += create_exclusive(path, "mine") == Created::yes; });
        for (auto& each : all)
            each.join();
        EXPECT_EQ(created, 1);
        EXPECT_EQ(read_file(path).text, "mine");
    }
}

TEST_F(WindowsTest, PassesArgumentsUnchanged)
{
    // Windows passes a single command line, so these are the hard cases for quoting: inner quotes,
    // a backslash before the closing quote, an empty argument and a variable that must not be
    // expanded.
    const std::vector<std::string> arguments
        = {"a b", "say \"Hi\"", "C:\\Ordner\\", "Grüße", "", "x\\\"y", "%PATH%"};
    std::vector<std::string> command = {self(), "child", "arguments"};
    command.insert(command.end(), arguments.begin(), arguments.end());
    std::string expected;
    for (const auto& argument : arguments)
        expected += argument + "\n";
    EXPECT_EQ(run_child({.arguments = command}).output, expected);
}

TEST_F(WindowsTest, RunsNoProgramOfTheCurrentFolder)
{
    const auto before = fs::current_path();
    // The copy is this test program under another name, so it would answer the child role if it
    // were started.
    fs::copy_file(executable_path(), folder_ / L"lookalike.exe");
    fs::current_path(folder_);
    EXPECT_FALSE(find_program("lookalike"));
    EXPECT_FALSE(run_child({.arguments = {"lookalike", "child", "arguments", "a"}}).started);
    // Windows does not remove a folder that is the current one of a process, so clear() depends on
    // this step.
    fs::current_path(before);

    // The same name is found once its folder is on the search path, which shows that the refusal
    // before was about the current folder.
    prepend_search_path(folder_);
    EXPECT_EQ(find_program("lookalike"), folder_ / L"lookalike.exe");
    EXPECT_EQ(run_child({.arguments = {"lookalike", "child", "arguments", "a"}}).output, "a\n");
}

TEST_F(WindowsTest, EndsTheWholeTreeAtTheTimeLimit)
{
    const auto noted = folder_ / L"sleeper";
    int grandchild = 0;
    // The limit doubles from 3 to at most 48 seconds until the sleeper had time to note its
    // process number; a note of 0 means that it had not.
    for (auto limit = 3s; grandchild == 0 && limit < 60s; limit *= 2) { // a busy machine starts it late
        const auto result = run_child(
            {.arguments = {self(), "child", "parent", to_utf8(noted.wstring())}, .time_limit = limit});
        EXPECT_TRUE(result.timed_out);
        grandchild = std::atoi(read_file(noted).text.c_str());
    }
    ASSERT_GT(grandchild, 0);
    // Ending a process takes effect with some delay, so up to two seconds are allowed.
    for (int i = 0; i < 40 && process_alive(grandchild); ++i)
        std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(process_alive(grandchild));
}

TEST_F(WindowsTest, TakesFiftyMegabytesOfOutput)
{
    // 50 × 1,048,576 bytes. The size is exact because the child writes in binary mode.
    EXPECT_EQ(run_child({.arguments = {self(), "child", "flood"}}).output.size(), 50u << 20);
}

TEST_F(WindowsTest, KnowsNetworkPaths)
{
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"\\\\server\\share\\Rechnungen", L"\\\\server\\share\\Rechnungen"},
        {L"//server/share/a/../b", L"\\\\server\\share\\b"},
        {L"C:\\a\\.\\b", L"C:\\a\\b"},
    };
    for (const auto& [path, expected] : cases) {
        EXPECT_EQ(absolute_path(path).wstring(), expected);
        EXPECT_TRUE(is_absolute_path(path));
    }
    EXPECT_FALSE(is_absolute_path(L"a\\b"));
    EXPECT_EQ(canonical_path({}), fs::path());
    // The part that exists is resolved, and the missing rest is appended as it stands.
    EXPECT_EQ(canonical_path(folder_ / L"no" / L"file"), canonical_path(folder_) / L"no" / L"file");
    EXPECT_EQ(canonical_path(L"\\\\server\\share\\x").wstring(), L"\\\\server\\share\\x");
    EXPECT_EQ(absolute_path(L"a\\b"), fs::current_path() / L"a" / L"b");
}

TEST_F(WindowsTest, MakesACopyOfAReadOnlyFileWritable)
{
    const auto source = folder_ / L"scan.pdf";
    write_file_atomic(source, "%PDF");
    // A plain copy would inherit this attribute, and the later write to the copy would then be
    // refused.
    SetFileAttributesW(source.c_str(), FILE_ATTRIBUTE_READONLY);
    const auto copy = folder_ / L"copy.pdf";
    copy_file_with_time(source, copy);
    write_file_atomic(copy, "changed");
    EXPECT_EQ(read_file(copy).text, "changed");
}

TEST_F(WindowsTest, OpensNoPrograms)
{
    for (const wchar_t* name : {L"run.bat", L"tool.exe", L"link.lnk", L"script.js", L"noextension"}) {
        write_file_atomic(folder_ / name, "x");
        // Each name is refused, so the test starts nothing on the desktop.
        EXPECT_FALSE(open_document(folder_ / name)) << to_utf8(name);
    }
}

TEST_F(WindowsTest, WritesAShortcut)
{
    const auto file = folder_ / L"Orvedo.lnk";
    // The second round writes over the existing shortcut. An empty text means success; otherwise
    // it holds the reason.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(write_shortcut(file, {.program = executable_path(), .description = "Büro"}), "");
    EXPECT_NE(read_file(file).text.find("platform_tests.exe"), std::string::npos);
    EXPECT_NE(write_shortcut(folder_ / L"missing" / L"Orvedo.lnk", {.program = executable_path()}), "");
}

TEST_F(WindowsTest, RunsOnce)
{
    const auto another = [] { return run_child({.arguments = {self(), "child", "instance"}}).output; };
    EXPECT_TRUE(acquire_single_instance_guard({}));
    // The child asks while this process holds the guard, and asks again after the release.
    EXPECT_EQ(another(), "refused\n");
    release_single_instance_guard();
    EXPECT_EQ(another(), "runs\n");
}

TEST_F(WindowsTest, KnowsTheScaleOfTheDisplay)
{
    EXPECT_EQ(display_scale(), 1.0);
}

TEST_F(WindowsTest, KnowsWhenAProcessBegan)
{
    const auto started = process_start(process_id());
    ASSERT_TRUE(started);
    EXPECT_LT(std::chrono::system_clock::now() - *started, 5min);
    // A number that no running process is expected to have gives an empty result.
    EXPECT_FALSE(process_start(0x7ffffff0));
    EXPECT_FALSE(user_name().empty());
}

// What the tests above start.
int run_as_child(const std::vector<std::string>& arguments)
{
    // main has made sure that there are more than two arguments; what belongs to the role starts
    // at index 3.
    const auto& role = arguments[2];
    if (role == "arguments")
        for (size_t i = 3; i < arguments.size(); ++i)
            std::cout << arguments[i] << "\n";
    else if (role == "parent") {
        // run_child waits for its child, so it runs on a thread of its own. The note is captured
        // by value, because the detached thread must not depend on this call.
        std::thread([note = arguments[3]] {
            run_child({.arguments = {self(), "child", "sleeper", note}});
        }).detach();
        std::this_thread::sleep_for(30s);
    } else if (role == "sleeper") {
        // The number is written before the sleep, so the test can look for this process after the
        // tree was ended.
        write_file_atomic(to_wide(arguments[3]), std::to_string(process_id()));
        std::this_thread::sleep_for(30s);
    } else if (role == "flood") {
        const std::string block(1 << 20, 'x');
        for (int i = 0; i < 50; ++i)
            std::cout << block;
    } else if (role == "instance")
        std::cout << (acquire_single_instance_guard({}) ? "runs" : "refused") << "\n";
    return 0;
}

}

int main(int argc, char** argv)
{
    int count = 0;
    // The arguments are taken from the wide command line, because argv is in the local code page
    // and could lose characters of the folder names and test texts.
    wchar_t** wide = CommandLineToArgvW(GetCommandLineW(), &count);
    std::vector<std::string> arguments;
    for (int i = 0; i < count; ++i)
        arguments.push_back(orvedo::platform::to_utf8(wide[i]));
    LocalFree(wide);
    // Asked before GoogleTest sees the arguments. Otherwise a child would run all tests and start
    // further children.
    if (count > 2 && arguments[1] == "child") {
        // Text mode would turn each line feed into two characters and spoil the exact comparisons.
        _setmode(_fileno(stdout), _O_BINARY);
        return orvedo::platform::run_as_child(arguments);
    }
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
