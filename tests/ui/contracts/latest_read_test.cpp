/*
 * Lets a second question overtake the first and checks that only the later answer is shown, while
 * the rows of the first are destroyed on another thread than the one that asked. The test keeps
 * its own thread busy until the first read is done, and only then lets events through.
 */
#include "ui/contracts/latest_read.h"

#include <QCoreApplication>
#include <QTest>
#include <gtest/gtest.h>
#include <thread>

namespace orvedo::ui {
namespace {

TEST(LatestRead, OutdatedRowsGoWhereTheyWereRead)
{
    int argc = 1;
    char name[] = "test";
    char* argv[] = {name, nullptr};
    const QCoreApplication application(argc, argv);
    // A default thread id belongs to no running thread, so it stands for "not removed yet".
    std::atomic<std::thread::id> removed_by{std::thread::id()};
    std::atomic<bool> read = false;
    std::string shown;
    LatestRead reader;
    const auto ask = [&](const char* text) {
        reader.ask(
            [&, text] {
                // Points to a literal, so the deleter frees nothing and only notes the thread that
                // let go last.
                const std::shared_ptr<const char> rows(text, [&](const char* gone) {
                    if (std::string_view(gone) == "outdated")
                        removed_by = std::this_thread::get_id();
                });
                read = true;
                return rows;
            },
            [&](const std::shared_ptr<const char>& rows) { shown += rows.get(); });
    };
    ask("outdated");
    while (!read) // its answer waits for the window, which is busy
        std::this_thread::yield();
    ask("latest");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !shown.empty() && removed_by.load() != std::thread::id(); }));
    EXPECT_EQ(shown, "latest");
    EXPECT_NE(removed_by.load(), std::this_thread::get_id());
}

}
}
