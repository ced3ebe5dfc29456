#pragma once

#include "ui/contacts/contact_rows.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/export_access.h"

#include <optional>

namespace orvedo::ui {

// By what a contact is found again in the list.
struct ContactKey {
    parties::ContactType type = parties::ContactType::customer;
    std::string number;
    std::string name; // counts where there is no number
    std::string id; // as long as it is known

    bool fits(const Contact& contact) const
    {
        return contact.type() == type && contact.number() == number
            && (!number.empty() || (id.empty() ? contact.name() == name : contact.id() == id));
    }
};

// One entry of the menus for import and export.
struct ContactVariant {
    const char* label;
    parties::ContactType type;
    parties::ListStructure structure;
    const char* file_type;
    ContactExport export_as;
};
std::span<const ContactVariant> contact_variants();

// Creating, changing, importing and exporting contacts. What was stored comes back, to be shown in the list;
// nothing when the user cancelled or was refused, which he has been told.
class ContactEditing {
public:
    ContactEditing(AppContext& app, QWidget* parent) : app_(app), parent_(parent) { }

    std::optional<ContactKey> create_customer();
    std::optional<ContactKey> edit(const Contact& contact);
    // The saved vendor is entered in the received document, if one is named.
    std::optional<ContactKey> create_vendor(
        parties::Vendor prefill = {}, const std::string& incoming_id = {});
    // Offers to fill in what the stored vendor lacks.
    std::optional<ContactKey> complete_vendor(const std::string& number, const parties::Vendor& prefill);

    std::optional<parties::ContactImportResult> import(const ContactVariant& variant);
    void export_list(const ContactVariant& variant);

private:
    enum class Outcome { saved, refused, given_up };

    template <class Record>
    std::optional<ContactKey> edit_until_saved(const Record* before, Record input);
    template <class Record>
    Outcome save(const Record* before, const Record& input);
    std::shared_ptr<database::SQLiteStore> store();
    void tell_others(const parties::Customer* before, const parties::Customer& saved);
    void enter_in_document(const std::string& incoming_id, const ContactKey& vendor);

    AppContext& app_;
    QWidget* parent_;
};

}
