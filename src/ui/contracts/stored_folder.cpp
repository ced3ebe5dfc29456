/*
 * Reads the export folder from the database while this workstation works on its own, otherwise
 * from its settings file.
 */
#include "ui/contracts/stored_folder.h"

#include "database/store.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"

namespace orvedo::ui {

namespace {

const Logger LOG("export_folder");

}

std::string stored_export_folder(AppContext& app)
{
    const auto store = app.repositories().repo();
    const auto state = app.multi_user_state();
    if (store && !state->shared_db_enabled && !state->shared_db_startup_blocked)
        try {
            // An empty value in the database is an answer too and is returned. Only an exception
            // leads on to the file.
            return trimmed(store->get(settings::EXPORT_FOLDER));
        } catch (const std::exception& error) { // the file holds a copy
            LOG.warning("{}", error.what());
        }
    return trimmed(SettingsStore(get_config_path()).get(settings::EXPORT_FOLDER));
}

}
