#pragma once

#include <filesystem>

class QWidget;

namespace orvedo::ui {

class AppContext;
class Card;
class SettingsFields;

// Of "System": the rules for e-invoices with the program that checks PDF/A, licences, and shortcuts.
Card* make_bundles_card(SettingsFields& fields, AppContext& app);
Card* make_licence_card();
Card* make_shortcut_card();

// Shows the folder, or the one that holds the file, in the system's file browser.
void open_folder(const std::filesystem::path& path, QWidget* parent);

}
