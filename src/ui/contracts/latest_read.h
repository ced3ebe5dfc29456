#pragma once

#include "foundation/worker_queue.h"
#include "ui/contracts/dispatcher.h"

#include <atomic>
#include <memory>
#include <optional>

namespace orvedo::ui {

// Reads on a worker what a view shows. Only the answer to the latest question arrives, so that quick changes
// of a selection or filter never show what is outdated. Make it the last member of its view: no answer comes
// any more once it is gone.
// A view that keeps the answer swaps it with what it has shown so far, which may take long to destroy.
//
//     reader_.ask([store] { return read_rows(*store); }, [this](std::vector<Row>& rows) { show(rows); });
class LatestRead {
public:
    // The work must own what it uses. Without `on_error` a failure is only logged.
    template <class Work, class Show>
    void ask(Work work, Show show, WorkerQueue::OnError on_error = {})
    {
        using Result = std::invoke_result_t<Work&>;
        const auto is_latest = [latest = latest_, question = ++*latest_] { return *latest == question; };
        queue_.submit(
            [is_latest, work = std::move(work)]() mutable -> std::optional<Result> {
                return is_latest() ? std::optional<Result>(work()) : std::nullopt;
            },
            [this, is_latest, show = std::move(show)](std::optional<Result>& result) mutable {
                if (!result)
                    return;
                if (is_latest())
                    show(*result);
                // Destroyed here, 100,000 rows would hold up who types.
                queue_.submit([former = std::move(result)] {});
            },
            [is_latest, on_error = std::move(on_error)](const std::exception& error) {
                if (on_error && is_latest())
                    on_error(error);
            });
    }
    // What is being read is of no interest any more.
    void forget() { ++*latest_; }

private:
    std::shared_ptr<std::atomic<int>> latest_ = std::make_shared<std::atomic<int>>(0);
    // A dispatcher of its own: the window's services end before its tabs do.
    QtDispatcher dispatcher_;
    WorkerQueue queue_{&dispatcher_};
};

}
