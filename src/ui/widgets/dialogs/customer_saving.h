#pragma once

#include "sales/form/party_forms.h"

class QWidget;

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::ui {

enum class CustomerSave {
    stored,
    unchanged, // nothing was typed that the stored customer does not have
    cancelled,
};

// Stores the buyer in the forms: what was typed, onto the stored customer as he is now. Where it is not
// certain who that is, the user says it: the same one, or another of that name. The forms then mean the
// stored one.
CustomerSave save_customer(const database::SQLiteStore& store, sales::PartyForms& forms, QWidget* parent);

}
