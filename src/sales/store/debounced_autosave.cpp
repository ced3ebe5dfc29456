/*
 * Runs a save on a worker thread once the delay has passed without a newer one. schedule stores
 * the save and its due time under the mutex and wakes the worker, which waits again whenever
 * either changes.
 */
#include "sales/store/debounced_autosave.h"

#include "foundation/log.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

const Logger LOG("autosave");

constexpr std::chrono::milliseconds SHORTEST_DELAY(100);

}

Autosave::Autosave(std::chrono::milliseconds delay) : delay_(std::max(delay, SHORTEST_DELAY)) { }

void Autosave::schedule(Save save)
{
    const std::lock_guard lock(mutex_);
    waiting_ = std::move(save);
    due_ = Clock::now() + delay_;
    if (!worker_.joinable())
        worker_ = std::jthread([this](const std::stop_token& stop) { work(stop); });
    changed_.notify_all();
}

void Autosave::flush(const Save& save)
{
    {
        const std::lock_guard lock(mutex_);
        waiting_ = nullptr;
    }
    // Runs outside the lock, so the save may itself call schedule without a deadlock.
    save();
}

void Autosave::work(const std::stop_token& stop)
{
    std::unique_lock lock(mutex_);
    while (changed_.wait(lock, stop, [this] { return waiting_ != nullptr; })) {
        const auto due = due_;
        // A new due time ends this wait early. With a delay of 500 ms, changes at 0 and 300 ms
        // lead to one save at 800 ms.
        const bool changed = changed_.wait_until(lock, stop, due, [&] { return !waiting_ || due_ != due; });
        if (changed || stop.stop_requested())
            continue;
        // Taken out under the lock but run without it, so a schedule during the save isn't held up
        // and waits for the next round.
        const auto save = std::exchange(waiting_, nullptr);
        lock.unlock();
        try {
            save();
        } catch (const std::exception& error) {
            LOG.error("Nicht automatisch gespeichert: {}", error.what());
        }
        lock.lock();
    }
}

}
