#pragma once

#include <filesystem>

class QWidget;

namespace orvedo::ui {

class AppContext;
class Card;
class SettingsFields;

// "GoBD & Compliance": the user's own backups, a status report, and the procedure documentation.
Card* make_gobd_card(SettingsFields& fields, AppContext& app);

// Where the user keeps copies of his own, as the card shows it; empty without such a folder.
std::filesystem::path own_backup_folder(SettingsFields& fields);
// Why a copy there is no second one, in German; empty when it is.
std::string fault_of_backup_folder(const std::filesystem::path& folder);

// That folder holds a copy of now: stores folder and time together, shows the time in the window and answers
// it.
std::string note_own_backup(SettingsFields& fields, const QWidget* shown_in);

}
