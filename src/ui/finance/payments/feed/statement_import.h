#pragma once

#include "finance/statements/statement.h"

class QWidget;

namespace orvedo::ui {

class AppContext;

// Asks for a statement file, reads it into the account and tells what became of it. False when nothing was
// tried.
bool import_statement(AppContext& app, long long account, finance::StatementFormat format, QWidget* parent);
void save_sample_statement(AppContext& app, QWidget* parent);

}
