#pragma once

#include <functional>

namespace orvedo {

// Hands work from any thread to the user-interface thread. The window implements it; a program without one
// runs the work at once.
class UiDispatcher {
public:
    virtual ~UiDispatcher() = default;

    // Runs `work` once on the user-interface thread, after the delay; dropped when the window is gone.
    virtual void after(int delay_ms, std::function<void()> work) = 0;
    void post(std::function<void()> work) { after(0, std::move(work)); }
};

}
