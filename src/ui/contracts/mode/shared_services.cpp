/*
 * Builds the local read cache of a shared database on a worker and puts it in place once it is
 * filled. Each bind drops the former cache and counts up a number, by which a late result is
 * recognised as outdated. Jobs hold their own shared pointer to the cache, so a new binding does
 * not destroy it while they run.
 */
#include "ui/contracts/mode/shared_services.h"

#include "database/failure_text.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "ui/contracts/mode/operating_mode.h"

namespace orvedo::ui {

namespace {

const Logger LOG("shared_services");

}

void SharedServices::bind(const RuntimeMode& mode)
{
    // Counted up even when no cache is wanted below, so that one still being built for the former
    // database is dropped on arrival.
    const int binding = ++binding_;
    read_cache_.reset();
    // It knows the team's database. During a checkout that is not the one where documents are saved.
    if (!mode.shared_db_enabled || mode.shared_db_path.empty()
        || !is_shared_live(current_operating_mode(mode)))
        return;
    queue_.submit(
        [path = to_path(mode.shared_db_path)] {
            // Handed over only after ensure_ready has returned; if that throws, read_cache_ stays
            // empty.
            auto cache = std::make_shared<shared_db::SharedCacheService>(path);
            cache->ensure_ready();
            return cache;
        },
        [this, binding](const std::shared_ptr<shared_db::SharedCacheService>& cache) {
            // The user may have changed the database meanwhile.
            if (binding != binding_)
                return;
            read_cache_ = cache;
            LOG.info("Shared cache warmup abgeschlossen (runtime_init)");
            if (on_cache_ready)
                on_cache_ready();
        },
        [](const std::exception& e) {
            LOG.warning("Shared cache warmup fehlgeschlagen (runtime_init): {}", e.what());
        });
}

int SharedServices::sync_shared_read_cache(bool force_rebuild)
{
    if (!read_cache_)
        return 0;
    // Runs on the calling thread. A full rebuild answers 0 as well, so 0 does not mean that
    // nothing was renewed.
    if (!force_rebuild)
        return read_cache_->sync_from_journal();
    read_cache_->rebuild_all();
    return 0;
}

std::optional<shared_db::SharedCacheDiagnostics> SharedServices::get_shared_cache_diagnostics() const
{
    // An error gives the same empty answer as a missing cache; the log tells them apart.
    try {
        return read_cache_ ? std::optional(read_cache_->get_diagnostics()) : std::nullopt;
    } catch (const std::exception& e) {
        LOG.warning("{}", e.what());
        return {};
    }
}

void SharedServices::reset_shared_read_cache(std::function<void(const Reset&)> done)
{
    // Here `done` runs before this method returns, otherwise later through the queue. It is called
    // without a test and must not be empty.
    if (!read_cache_) {
        done({false, "Shared-Read-Cache ist nicht initialisiert."});
        return;
    }
    queue_.submit(
        [cache = read_cache_] {
            cache->reset_local_cache();
            cache->rebuild_all();
        },
        [done] {
            done({true, "Lokaler Lesecache wurde zurückgesetzt und neu aufgebaut."});
        },
        [done](const std::exception& e) {
            LOG.warning("Shared cache reset fehlgeschlagen: {}", e.what());
            done({false, "Reset fehlgeschlagen: " + database::describe_failure(e)});
        });
}

}
