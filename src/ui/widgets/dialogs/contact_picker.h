#pragma once

#include "foundation/json.h"
#include "parties/party_list.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

class QWidget;

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::ui {

// A customer or vendor as the picker offers and returns it.
struct ContactPick {
    std::string contact_type; // "customer" or "vendor"
    std::string contact_id;
    parties::PartyKey key; // of a customer: many may have his name, and not all have a number
    std::string number;
    std::string name;
    std::string email;
    Json raw; // the stored record
};

enum class ContactTypes { customers, vendors, both };

// Sorted by name, then number. Contacts that cannot be read are missing.
std::vector<ContactPick> load_contacts(const database::SQLiteStore* store, ContactTypes types);
// The search text may stand in the number, the name or the e-mail address.
bool matches_contact(const ContactPick& contact, const std::string& search_text);

// Lets the user pick one; nothing when he cancels.
std::optional<ContactPick> open_contact_picker(
    QWidget* parent, std::shared_ptr<database::SQLiteStore> store, ContactTypes types = ContactTypes::both);

}
