#pragma once

#include "ui/contracts/app_context.h"

namespace orvedo::ui {

// The store to change once the user may write; null when he may not or no database is open, which he has been
// told. A new right to write may have bound another database: fetch nothing before that is to be changed.
std::shared_ptr<database::SQLiteStore> store_for_writing(
    AppContext& app, const QString& action, QWidget* parent);

}
