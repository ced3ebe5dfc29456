#pragma once

namespace orvedo::ui {

class AppContext;
class Card;
class SettingsFields;

// "GoBD & Compliance": the user's own backups, a status report, and the procedure documentation.
Card* make_gobd_card(SettingsFields& fields, AppContext& app);

}
