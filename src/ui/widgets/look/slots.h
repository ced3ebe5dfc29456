#pragma once

#include <functional>
#include <string>
#include <type_traits>
#include <utility>

namespace orvedo::ui {

// Called in a catch block: logs the exception in flight and hands it to the failure handler.
void report_slot_failure(const char* name) noexcept;

// Hears of every exception that a slot let out, after it was logged. The main window keeps its callback log
// with it.
using SlotFailureHandler = std::function<void(const std::string& slot, const std::string& what)>;
void set_slot_failure_handler(SlotFailureHandler handler);

template <class Function>
class GuardedSlot {
public:
    GuardedSlot(const char* name, Function function) : name_(name), function_(std::move(function)) { }

    template <class... Args>
    requires std::is_invocable_v<Function&, Args...>
    void operator()(Args&&... args)
    {
        try {
            function_(std::forward<Args>(args)...);
        } catch (...) {
            report_slot_failure(name_);
        }
    }

private:
    const char* name_;
    Function function_;
};

// An exception that leaves a slot ends the program: every slot that calls more than widgets is connected as
// `connect(button, &QPushButton::clicked, this, guarded("editor.save", [this] { save(); }))`.
template <class Function>
GuardedSlot<std::decay_t<Function>> guarded(const char* name, Function&& function)
{
    return {name, std::forward<Function>(function)};
}

}
