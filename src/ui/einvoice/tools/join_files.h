#pragma once

class QWidget;

namespace orvedo::ui {

class AppContext;

// Asks for a PDF and an invoice in CII, and makes a ZUGFeRD PDF of them.
void join_chosen_files(AppContext& app, QWidget* window);

}
