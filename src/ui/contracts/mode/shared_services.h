#pragma once

#include "foundation/worker_queue.h"
#include "shared_db/read_cache.h"

#include <functional>
#include <memory>
#include <optional>

namespace orvedo::ui {

struct RuntimeMode;

// What a shared database brings along: a worker for slow jobs on it and a local copy of its lists, so that
// they do not read the network folder. Belongs to the user-interface thread.
class SharedServices {
public:
    explicit SharedServices(UiDispatcher& dispatcher) : queue_(&dispatcher) { }

    // After each change of the database. The cache is made and filled in the background; until then, and
    // without a shared database, there is none.
    void bind(const RuntimeMode& mode);

    // Called when the cache is there.
    std::function<void()> on_cache_ready;

    WorkerQueue& queue() { return queue_; }
    // Lists fall back to the document store while it is empty. A worker keeps the pointer it started with.
    std::shared_ptr<shared_db::SharedCacheService> read_cache() const { return read_cache_; }

    struct Reset {
        bool ok = false;
        std::string message; // German
    };
    void reset_shared_read_cache(std::function<void(const Reset&)> done);

    // Called by nothing yet: the cache follows by itself when a list is read.
    std::optional<shared_db::SharedCacheDiagnostics> get_shared_cache_diagnostics() const;
    // Answers how many changes of others were taken over. Errors of the database reach the caller.
    int sync_shared_read_cache(bool force_rebuild = false);

private:
    std::shared_ptr<shared_db::SharedCacheService> read_cache_;
    int binding_ = 0;
    WorkerQueue queue_; // last: no result arrives any more once it has ended
};

}
