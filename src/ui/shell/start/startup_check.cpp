/*
 * Checks the local database on a thread of its own and keeps the finding for whoever asks. Callers
 * that need the result start the check themselves if nobody has, and wait for it.
 */
#include "ui/shell/start/startup_check.h"

#include "database/upkeep/bootstrap.h"
#include "database/upkeep/leftovers.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/runtime_manifest.h"
#include "foundation/safe_path.h"

namespace orvedo::ui {

namespace {

const Logger LOG("startup");

}

StartupCheck::Finding StartupCheck::check_database()
{
    try {
        const auto found = database::startup_warmup();
        LOG.info("STARTUP_WARMUP {} source=startup", found.ok ? "OK" : "FAIL");
        return {found.ok, found.is_damaged};
    } catch (const std::exception& e) {
        LOG.warning("STARTUP_WARMUP FAIL source=startup error={}", e.what());
        // A check that could not be carried out is not ok, but it does not claim damage either.
        return {};
    }
}

void StartupCheck::prepare()
{
    try {
        database::bootstrap_appdata();
    } catch (const std::exception& e) {
        LOG.warning("Startup bootstrap failed: {}", e.what());
    }
    LOG.info("Zentrale Pfade initialisiert: {}", from_path(get_appdata_root()));
}

void StartupCheck::begin()
{
    // Reading a shared_future leaves it valid, so the check is never started twice.
    if (result_.valid())
        return;
    result_ = std::async(std::launch::async, [] {
        const auto finding = check_database();
        // These belong to the task, so waiting for the finding waits for them too.
        database::clear_leftovers();
        write_runtime_manifest();
        return finding;
    });
}

bool StartupCheck::ok()
{
    begin();
    return result_.get().ok;
}

bool StartupCheck::is_done() const
{
    return result_.valid() && result_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

bool StartupCheck::take_damage()
{
    begin();
    // The flag is set only when there is damage to tell.
    return result_.get().is_damaged && !std::exchange(is_told_, true);
}

}
