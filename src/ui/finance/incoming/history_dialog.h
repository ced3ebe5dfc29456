#pragma once

#include "database/store.h"

class QWidget;

namespace orvedo::ui {

// All that was recorded about a received document.
void show_receipt_history(
    const database::SQLiteStore& store, const std::string& document_id, QWidget* parent);

}
