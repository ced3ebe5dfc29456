#pragma once

#include "foundation/ui_dispatcher.h"

#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace orvedo {

// Runs slow work one after another on a thread of its own. Results and errors come back through the
// dispatcher; without one, on the worker.
//
//     queue.submit([cache] { cache->ensure_ready(); return cache->get_diagnostics(); },
//         [this](const SharedCacheDiagnostics& state) { show(state); });
class WorkerQueue {
public:
    using OnError = std::function<void(const std::exception& error)>;

    explicit WorkerQueue(UiDispatcher* dispatcher = nullptr);
    ~WorkerQueue();
    WorkerQueue(const WorkerQueue&) = delete;
    WorkerQueue& operator=(const WorkerQueue&) = delete;

    // The work must own what it uses: it may outlast the queue.
    template <class Work>
    void submit(Work work)
    {
        submit(std::move(work), nullptr);
    }
    // `on_success` receives what the work returns.
    template <class Work, class OnSuccess>
    void submit(Work work, OnSuccess on_success, OnError on_error = {})
    {
        add(
            [work = std::move(work), on_success = std::move(on_success)]() mutable -> Callback {
                if constexpr (std::is_null_pointer_v<OnSuccess>) {
                    work();
                    return {};
                } else if constexpr (std::is_void_v<std::invoke_result_t<Work&>>) {
                    work();
                    return std::move(on_success);
                } else {
                    return [on_success = std::move(on_success), result = work()]() mutable {
                        on_success(result);
                    };
                }
            },
            std::move(on_error));
    }

    // What still waits is dropped, and no callback comes any more. Work in progress goes on; it is waited for
    // at most that long.
    void shutdown(std::chrono::milliseconds timeout = std::chrono::seconds(1));

private:
    using Callback = std::function<void()>;
    struct State;

    void add(std::function<Callback()> job, OnError on_error);

    std::shared_ptr<State> state_;
};

}
