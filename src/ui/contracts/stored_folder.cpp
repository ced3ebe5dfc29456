#include "ui/contracts/stored_folder.h"

#include "database/store.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"

namespace orvedo::ui {

std::string stored_export_folder(AppContext& app)
{
    const auto store = app.repositories().repo();
    if (store && !app.multi_user_state()->shared_db_enabled)
        return trimmed(store->get(settings::EXPORT_FOLDER));
    return trimmed(SettingsStore(get_config_path()).get(settings::EXPORT_FOLDER));
}

}
