/*
 * Checks that Autosave runs just the last of several scheduled actions, not before its shortest
 * delay, and that flush takes the place of a waiting one.
 */
#include "sales/store/debounced_autosave.h"

#include <atomic>
#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

using namespace std::chrono_literals;

TEST(Autosave, SavesOnceAfterTheLastChange)
{
    std::atomic<int> saved = 0;
    Autosave autosave(50ms);
    const auto start = Autosave::Clock::now();
    // Each action that runs adds a digit: all three would leave 123, the last alone leaves 3.
    for (int change = 1; change <= 3; ++change)
        autosave.schedule([&, change] { saved = saved * 10 + change; });
    while (saved == 0 && Autosave::Clock::now() - start < 30s)
        std::this_thread::sleep_for(5ms);
    EXPECT_GE(Autosave::Clock::now() - start, 100ms) << "the shortest delay";
    EXPECT_EQ(saved, 3);

    autosave.schedule([&] { saved = -1; });
    autosave.flush([&] { saved = 7; });
    // Long enough for the waiting action to show up as -1 if it were still alive.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(saved, 7) << "what waited is dropped";
}

}
}
