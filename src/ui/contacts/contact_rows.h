#pragma once

#include "parties/contact_import.h"
#include "ui/contacts/contact_figures.h"
#include "ui/contacts/saved_views.h"

#include <memory>
#include <variant>

// What the list of contacts shows.
namespace orvedo::ui {

// A customer or vendor as it is stored.
struct Contact {
    std::variant<parties::Customer, parties::Vendor> record;
    std::string search_text; // in lower case

    const parties::Customer* customer() const { return std::get_if<parties::Customer>(&record); }
    const parties::Vendor* vendor() const { return std::get_if<parties::Vendor>(&record); }
    parties::ContactType type() const
    {
        return customer() ? parties::ContactType::customer : parties::ContactType::vendor;
    }
    // Of the row in its table.
    std::string id() const { return customer() ? customer()->id : std::to_string(vendor()->id); }
    std::string number() const { return customer() ? customer()->customer_number : vendor()->vendor_number; }
    std::string name() const { return customer() ? customer()->name : vendor()->name; }
};

struct StoredContacts {
    std::vector<Contact> contacts; // customers by name, then vendors by name
    std::string problem; // why some are missing, for the user to read
};
// On a worker. The status is that of a view.
StoredContacts read_contacts(const database::SQLiteStore& store, const std::string& status);

// Whether the view shows the contact. Without figures its finance filters let everybody pass.
bool shows(const ContactsSavedView& view, const Contact& contact, const ContactFigures* figures);

// The records for the list, their members named after its columns; `index` is the contact's place, `id` tells
// it from others. A finance sort brings them in its order.
std::vector<Json> build_contact_rows(
    const std::vector<Contact>& contacts, const ContactsSavedView& view, const ContactFigures* figures);

inline constexpr const char* STANDARD_SORT = "Standard";

// "OK", or what the contact still lacks: "DATEV fehlt + E-Rech. fehlt".
std::string quality_marker(const parties::Customer& customer);
std::string quality_marker(const parties::Vendor& vendor);

}
