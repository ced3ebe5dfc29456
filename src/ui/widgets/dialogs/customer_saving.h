#pragma once

#include "sales/parties/party_forms.h"

#include <QString>

class QWidget;

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::ui {

enum class CustomerSave {
    stored,
    unchanged, // nothing was typed that the stored customer does not have
    archived, // the same, and no list shows him
    cancelled,
};

// The one in the forms, or whom the user chooses from the list of all.
enum class Whom { shown, listed };

// Stores the buyer in the forms: what was typed, onto the stored customer as he is now. Where it is not
// certain who that is, the user says it: the same one, or another of that name. The forms then mean the
// stored one, and show what they showed.
CustomerSave save_customer(
    const database::SQLiteStore& store, sales::PartyForms& forms, QWidget* parent, Whom whom = Whom::shown);

// For whoever meets a customer who was deleted, that is, archived.
inline constexpr const char* HOW_TO_RESTORE
    = "Wiederherstellen können Sie ihn im Tab „Stammdaten“ bei „Kundendaten“ mit 🔄.";

// What the user is told then.
QString text_of(CustomerSave result, const QString& name);
QString unchanged_text(const QString& name);

// A preset may differ from the stored record on purpose.
bool may_take_over_preset(const std::string& preset, const std::string& stored, QWidget* parent);

}
