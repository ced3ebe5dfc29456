#pragma once

// Called by nothing yet: the editor takes `ui/editor/autosave.h`.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace orvedo::sales {

// Saves once a while has passed without another change.
class Autosave {
public:
    using Clock = std::chrono::steady_clock;
    using Save = std::function<void()>;

    // Never waits less than a tenth of a second.
    explicit Autosave(std::chrono::milliseconds delay = std::chrono::milliseconds(500));

    // On a thread of its own. Takes the place of a save that still waits.
    void schedule(Save save);
    // At once, on this thread, in place of the one that waits.
    void flush(const Save& save);

private:
    void work(const std::stop_token& stop);

    std::chrono::milliseconds delay_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    Save waiting_;
    Clock::time_point due_;
    std::jthread worker_; // last: it uses the others until it has ended
};

}
