/*
 * Checks a queue that runs jobs on a worker thread and hands their results to a user interface
 * loop. A job goes in through submit, runs in its turn, and its answer or error is posted to the
 * dispatcher, where it waits until the loop runs. The tests steer both threads with promises
 * rather than with guessed delays wherever the order matters. Shutting down waits for a limited
 * time, and afterwards neither jobs nor answers may come through.
 */
#include "foundation/worker_queue.h"

#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <vector>

namespace orvedo {
namespace {

using namespace std::chrono_literals;

// Keeps what it is handed, as an event loop does.
class Loop : public UiDispatcher {
public:
    // Called from the worker while the test thread may call run(), hence the lock. The delay is
    // ignored.
    void after(int, std::function<void()> work) override
    {
        const std::lock_guard lock(mutex_);
        work_.push_back(std::move(work));
    }
    // The lock is held while the work runs, so that work must not call after(): the mutex is not
    // recursive. Returns how many pieces have run and leaves the list empty.
    int run()
    {
        const std::lock_guard lock(mutex_);
        for (const auto& work : work_)
            work();
        return static_cast<int>(std::exchange(work_, {}).size());
    }

private:
    std::mutex mutex_;
    std::vector<std::function<void()>> work_;
};

// Jobs run in order, so once this last one has run, those submitted before it have run too.
void wait_until_done(WorkerQueue& queue)
{
    std::promise<void> done;
    queue.submit([&] { done.set_value(); });
    done.get_future().wait();
}

TEST(WorkerQueue, RunsJobsInOrderAndAnswersOnTheLoop)
{
    Loop loop;
    WorkerQueue queue(&loop);
    std::vector<std::string> events;
    queue.submit(
        [] {
            std::this_thread::sleep_for(20ms);
            return 42;
        },
        [&](int result) { events.push_back(std::to_string(result)); });
    queue.submit([]() -> int { throw std::runtime_error("gesperrt"); }, [&](int) { events.push_back("?"); },
        [&](const std::exception& error) { events.push_back(error.what()); });
    // Nobody handles this error. It must neither stop the worker nor reach the loop, which is why
    // three answers arrive and not four.
    queue.submit([] { throw std::runtime_error("niemand fragt"); });
    queue.submit([] {}, [&] { events.push_back("fertig"); });
    wait_until_done(queue);

    EXPECT_TRUE(events.empty());
    EXPECT_EQ(loop.run(), 3);
    EXPECT_THAT(events, testing::ElementsAre("42", "gesperrt", "fertig"));
}

// A job may own 100,000 rows.
TEST(WorkerQueue, TakesTheNextJobWhileTheLastOneIsDestroyed)
{
    std::promise<void> begun;
    std::promise<void> next_is_in;
    bool waited_in_vain = false;
    WorkerQueue queue;
    // A shared_ptr calls its deleter even when it holds null, so this one runs when the job is
    // destroyed. It waits there until the test has submitted another job. If the queue held its
    // lock meanwhile, submit would block and the five seconds would run out.
    queue.submit([owned = std::shared_ptr<void>(nullptr, [&](void*) {
        begun.set_value();
        waited_in_vain = next_is_in.get_future().wait_for(5s) != std::future_status::ready;
    })] {});
    begun.get_future().wait();
    queue.submit([] {});
    next_is_in.set_value();
    wait_until_done(queue);
    EXPECT_FALSE(waited_in_vain);
}

TEST(WorkerQueue, DoesNotWaitForeverForTheLastJob)
{
    Loop loop;
    std::promise<void> started;
    std::promise<void> may_end;
    std::promise<void> ended;
    auto released = may_end.get_future();
    std::atomic<bool> second_ran = false;
    {
        WorkerQueue queue(&loop);
        queue.submit(
            [&] {
                started.set_value();
                released.wait();
                ended.set_value();
            },
            [] {});
        queue.submit([&] { second_ran = true; });
        started.get_future().wait();
        const auto start = std::chrono::steady_clock::now();
        // The first job is still blocked, so the full 50 ms pass. The second one is waiting and
        // must be dropped, as must the one submitted afterwards.
        queue.shutdown(50ms);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
        queue.submit([&] { second_ran = true; });
        queue.shutdown(0ms);
        // Let go before the queue is destroyed at the end of this block.
        may_end.set_value();
    }
    // The job uses variables of this test, so it must have ended before they go out of scope. The
    // short sleep after it gives a late answer time to show up in the loop.
    ended.get_future().wait();
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(loop.run(), 0) << "the window is gone";
    EXPECT_FALSE(second_ran);
}

}
}
