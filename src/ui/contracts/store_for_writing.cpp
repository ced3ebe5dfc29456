/*
 * Settles the right to write before it fetches the store, so the pointer belongs to the database
 * that is bound after that.
 */
#include "ui/contracts/store_for_writing.h"

#include "ui/widgets/dialogs/notifications.h"

namespace orvedo::ui {

std::shared_ptr<database::SQLiteStore> store_for_writing(
    AppContext& app, const QString& action, QWidget* parent)
{
    if (!app.ensure_shared_db_write_allowed(action, parent))
        return nullptr;
    auto store = app.repositories().repo();
    if (!store)
        notify_warning(action, "Es ist keine Datenbank geöffnet.", parent);
    return store;
}

}
