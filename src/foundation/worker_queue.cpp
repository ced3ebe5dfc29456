/*
 * Runs jobs one by one on a detached thread and hands their callbacks to the dispatcher. `add`
 * fills the deque under `mutex` and wakes `work`, which takes a job out, runs it unlocked and
 * passes its callback to `hand_over`. The thread holds a share of the `State`, so that outlives
 * the queue if a job takes long. `shutdown` stops the loop first and then closes the way to the
 * dispatcher.
 */
#include "foundation/worker_queue.h"

#include "foundation/log.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace orvedo {

namespace {

const Logger LOG("worker_queue");

}

// Shared with the worker, which may still be at work when the queue is gone.
struct WorkerQueue::State {
    struct Job {
        std::function<Callback()> run;
        OnError on_error;
    };

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Job> jobs;
    bool stop = false;
    bool running = true;

    // Held while a callback is handed over: after `shutdown` the dispatcher may be gone.
    std::recursive_mutex dispatching;
    UiDispatcher* dispatcher = nullptr;
    bool closed = false;

    void work()
    {
        std::unique_lock lock(mutex);
        for (;;) {
            // `stop` is looked at before the jobs, so nothing more is begun once it is set, even
            // if the deque were not empty.
            changed.wait(lock, [&] { return stop || !jobs.empty(); });
            if (stop)
                break;
            {
                const auto job = std::move(jobs.front());
                jobs.pop_front();
                lock.unlock();
                run(job);
            } // it may own a long list: who adds the next job does not wait until that is destroyed
            lock.lock();
        }
        running = false;
        changed.notify_all();
    }

    void run(const Job& job)
    {
        try {
            if (auto callback = job.run())
                hand_over(std::move(callback));
        } catch (const std::exception& error) {
            LOG.warning("WorkerQueue job failed: {}", error.what());
            if (job.on_error)
                hand_over([on_error = job.on_error, thrown = std::current_exception()] {
                    // The exception pointer keeps the error alive until the callback runs, perhaps
                    // much later on another thread; rethrowing it gives `on_error` the original
                    // object.
                    try {
                        std::rethrow_exception(thrown);
                    } catch (const std::exception& again) {
                        on_error(again);
                    }
                });
        }
    }

    void hand_over(Callback callback)
    {
        // Errors end here, so a success callback that throws on the worker does not set off the
        // job's `on_error`.
        try {
            if (!dispatcher)
                return callback();
            // Recursive, since a dispatcher that runs work at once may bring a callback that calls
            // `shutdown` on this same thread.
            const std::lock_guard lock(dispatching);
            if (!closed)
                dispatcher->post(std::move(callback));
        } catch (const std::exception& error) {
            LOG.warning("WorkerQueue UI dispatch failed: {}", error.what());
        }
    }
};

WorkerQueue::WorkerQueue(UiDispatcher* dispatcher) : state_(std::make_shared<State>())
{
    // Set before the thread starts, which is why the worker can read it without a lock.
    state_->dispatcher = dispatcher;
    std::thread([state = state_] { state->work(); }).detach();
}

WorkerQueue::~WorkerQueue()
{
    shutdown();
}

void WorkerQueue::add(std::function<Callback()> job, OnError on_error)
{
    const std::lock_guard lock(state_->mutex);
    if (state_->stop)
        return;
    state_->jobs.push_back({std::move(job), std::move(on_error)});
    state_->changed.notify_all();
}

void WorkerQueue::shutdown(std::chrono::milliseconds timeout)
{
    // Declared outside the block so that the dropped jobs, and whatever they own, are destroyed
    // after `mutex` is released.
    std::deque<State::Job> dropped;
    {
        std::unique_lock lock(state_->mutex);
        state_->stop = true;
        dropped.swap(state_->jobs);
        state_->changed.notify_all();
        state_->changed.wait_for(lock, timeout, [&] { return !state_->running; });
    }
    // Waits for a hand-over in progress; later ones find `closed` set and do not touch the
    // dispatcher.
    const std::lock_guard lock(state_->dispatching);
    state_->closed = true;
}

}
