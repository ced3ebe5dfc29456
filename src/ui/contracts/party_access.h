#pragma once

#include "parties/party_list.h"
#include "sales/parties/party_forms.h"

#include <vector>

namespace orvedo::ui {

// The buyer and the seller of the open document. The tab "Stammdaten" keeps the record and shows it in its
// two forms, unless the user looks up or enters somebody else there; the editor and the e-invoice form read
// and change it here, never through widgets.
class PartyAccess {
public:
    virtual ~PartyAccess() = default;

    virtual const sales::PartyForms& party_forms() const = 0;
    // Shows the parties of a loaded document or preset, or empty ones. It loads no record by their names.
    virtual void set_party_forms(const sales::PartyForms& forms) = 0;

    // The entries of the two lists, without the one that means none.
    virtual std::vector<parties::PartyEntry> customers() const = 0;
    virtual std::vector<parties::PartyEntry> companies() const = 0;
    // The user's choice: that record fills the form. An empty key empties the customer's.
    virtual void select_customer(const parties::PartyKey& customer) = 0;
    virtual void select_company(const parties::PartyKey& company) = 0;
    // No document shows its parties any more: the company stays, as it is stored today, and what the user had
    // typed before comes back.
    virtual void show_own_forms() = 0;
    // Unfolds the form of the document's party and goes there, for a user who comes to fill it in.
    virtual void show_customer_form() = 0;
    virtual void show_company_form() = 0;

    // Another tab has stored customers: the lists show them. A single one becomes the buyer, unless a
    // document of another customer is open.
    virtual void on_customers_stored(const parties::PartyKey& customer = {}) = 0;
};

enum class ChangedBy { user, program };

// Tabs that show or depend on the parties implement it; "Stammdaten" tells them of every change.
class PartyConsumer {
public:
    virtual ~PartyConsumer() = default;

    virtual void on_parties_changed(ChangedBy by) = 0;
    // The user chose from a list: the open document follows in all that belongs to the one or the other.
    virtual void on_customer_chosen(const sales::PartyForms& /*before*/) { }
    virtual void on_company_chosen(const sales::PartyForms& /*before*/) { }
    virtual void on_company_logo_changed() { }
    // Other customers or companies can be chosen now.
    virtual void on_party_lists_changed() = 0;
    // False while a document of another customer is open and that customer is only being looked at elsewhere.
    virtual bool may_replace_buyer(const parties::PartyKey& customer) const = 0;
};

}
