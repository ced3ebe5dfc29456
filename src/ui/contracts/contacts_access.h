#pragma once

#include "parties/contact_type.h"

#include <string>

namespace orvedo::parties {
struct Vendor;
}

namespace orvedo::ui {

using parties::ContactType;

// What others ask of the tab "Kontakte"; its widget implements it. Each call shows the tab. Push the way back
// before.
class ContactsAccess {
public:
    static constexpr const char* MISSING = "Kontakte-Tab ist nicht verfügbar.";

    virtual ~ContactsAccess() = default;

    // Selects the contact, whatever the list was filtered by.
    virtual void show_contact(ContactType type, const std::string& number) = 0;
    // Opens the dialog with that data. A saved vendor is entered in the received document, if one is named.
    virtual void create_vendor(const parties::Vendor& prefill, const std::string& incoming_id = {}) = 0;
    // Offers what the stored vendor lacks.
    virtual void complete_vendor(const std::string& number, const parties::Vendor& prefill) = 0;
};

}
