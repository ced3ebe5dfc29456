#include "ui/shell/start/startup_check.h"

#include "database/upkeep/bootstrap.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/runtime_manifest.h"
#include "foundation/safe_path.h"

namespace orvedo::ui {

namespace {

const Logger LOG("startup");

bool check_database()
{
    try {
        const bool sound = database::startup_warmup().ok;
        LOG.info("STARTUP_WARMUP {} source=startup", sound ? "OK" : "FAIL");
        return sound;
    } catch (const std::exception& e) {
        LOG.warning("STARTUP_WARMUP FAIL source=startup error={}", e.what());
        return false;
    }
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
    if (result_.valid())
        return;
    result_ = std::async(std::launch::async, [] {
        const bool sound = check_database();
        write_runtime_manifest();
        return sound;
    });
}

bool StartupCheck::ok()
{
    begin();
    return result_.get();
}

}
