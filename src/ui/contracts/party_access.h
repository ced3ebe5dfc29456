#pragma once

#include "sales/form/party_forms.h"

#include <QStringList>

namespace orvedo::ui {

// The buyer and the seller of the open document. The tab "Stammdaten" keeps the record and shows it in its
// two forms; the editor and the e-invoice form read and change it here, never through widgets.
class PartyAccess {
public:
    virtual ~PartyAccess() = default;

    virtual const sales::PartyForms& party_forms() const = 0;
    // Shows the parties of a loaded document or preset, or empty ones. It loads no record by their names.
    virtual void set_party_forms(const sales::PartyForms& forms) = 0;
    // Takes over the parties whose blocks the snapshot has; no entry of the lists is chosen afterwards. The
    // hint reminds the user that his stored records stay as they are.
    virtual void load_from_snapshot(const Json& snapshot, bool show_hint = false) = 0;

    // The entries of the two lists, without the one that means none.
    virtual QStringList customer_names() const = 0;
    virtual QStringList company_names() const = 0;
    // The user's choice: that record fills the form. Without a name the customer's form becomes empty.
    virtual void select_customer(const QString& name) = 0;
    virtual void select_company(const QString& name) = 0;
    // Fills the company's form without a word when there is no such preset. The open document keeps its
    // account.
    virtual void load_company_preset(const QString& name) = 0;
    // The active company's own data again, after a document has shown others.
    virtual void reload_company() = 0;
    // Unfolds the company's form, for a user who comes to change it.
    virtual void show_company_form() = 0;

    // Another tab has stored customers: the lists show them. A single one becomes the buyer, unless a
    // document of another customer is open.
    virtual void on_customers_stored(const QString& name = {}) = 0;
};

enum class ChangedBy { user, program };

// Tabs that show or depend on the parties implement it; "Stammdaten" tells them of every change.
class PartyConsumer {
public:
    virtual ~PartyConsumer() = default;

    virtual void on_parties_changed(ChangedBy by) = 0;
    // The user chose another company: the open document takes its account and logo.
    virtual void on_company_chosen() { }
    virtual void on_company_logo_changed() { }
    // Other customers or companies can be chosen now.
    virtual void on_party_lists_changed() = 0;
    // False while a document of another customer is open and that customer is only being looked at elsewhere.
    virtual bool may_replace_buyer(const std::string& customer_name) const = 0;
};

}
