#include "ui/widgets/dialogs/customer_saving.h"

#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/form/party_records.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>

namespace orvedo::ui {

using parties::Customer;
using parties::Customers;

namespace {

// Whose data are replaced, and by what.
struct Target {
    std::optional<Customer> stored; // none: a new customer
    std::optional<sales::BuyerForm> known; // what differs from this was typed; none: all counts
};

const QString NEW_CUSTOMER = QStringLiteral("Ein weiterer Kunde");

bool may_replace(const Customer& owner, const std::string& name, QWidget* parent)
{
    return notify_confirm("Kundennummer vergeben",
        to_qt("Die Kundennummer " + owner.customer_number + " gehört zu „" + trimmed(owner.name)
            + "“.\n\nSollen dessen Daten durch die von „" + name + "“ ersetzt werden?"),
        parent, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true});
}

// The same one, or another? Nothing when the user cancels.
std::optional<Target> ask_who_it_is(
    const std::vector<Customer>& candidates, const sales::PartyForms& forms, QWidget* parent)
{
    std::vector<parties::PartyEntry> entries;
    for (const auto& customer : candidates)
        entries.push_back({.key = key_of(customer), .street = customer.street});
    QStringList options;
    for (const auto& [key, street, label] : labelled(std::move(entries)))
        options << to_qt(key.number.empty() ? label : label + " (" + key.number + ")");
    const auto choice = ask_option_dialog(parent,
        {"Kunde speichern",
            "Ist „" + to_qt(trimmed(forms.buyer.name)) + "“ ein Kunde, der schon gespeichert ist?",
            options + QStringList(NEW_CUSTOMER), NEW_CUSTOMER, true});
    if (!choice)
        return std::nullopt;
    const auto index = options.indexOf(*choice);
    if (index < 0)
        return Target();
    const auto& stored = candidates[size_t(index)];
    const bool was_shown = means_the_same(key_of(stored),
        {trimmed(forms.filled_buyer.customer_number), forms.selected_customer_id, stored.name, {}});
    return Target{stored, was_shown ? forms.filled_buyer : sales::BuyerForm()};
}

std::optional<Target> choose_target(
    const Customers& customers, const sales::PartyForms& forms, QWidget* parent)
{
    const auto& known = forms.filled_buyer;
    const auto name = trimmed(forms.buyer.name);
    const auto number = trimmed(forms.buyer.customer_number);
    const auto former_number = trimmed(known.customer_number);
    if (const auto owner = number.empty() ? std::nullopt : customers.find_customer(number)) {
        if (number == former_number)
            return Target{owner, known};
        if (equals_ignoring_case(trimmed(owner->name), name))
            return Target{owner, sales::BuyerForm()};
        return may_replace(*owner, name, parent) ? std::optional(Target{owner, {}}) : std::nullopt;
    }
    const auto shown
        = customers.find_active_customer({former_number, forms.selected_customer_id, known.name, known.city});
    if (shown && former_number.empty() && trimmed(shown->name) == name)
        return Target{shown, known}; // he has no number, or receives his first
    auto candidates = customers.find_namesakes(name);
    if (shown && !std::ranges::count(candidates, shown->id, &Customer::id))
        candidates.insert(candidates.begin(), *shown);
    return candidates.empty() ? Target() : ask_who_it_is(candidates, forms, parent);
}

}

CustomerSave save_customer(const database::SQLiteStore& store, sales::PartyForms& forms, QWidget* parent)
{
    Customers customers(store);
    const auto target = choose_target(customers, forms, parent);
    if (!target)
        return CustomerSave::cancelled;
    auto customer = sales::customer_from_form(forms.buyer);
    if (const auto& stored = target->stored) {
        if (target->known)
            customer = parties::changes_on(
                *stored, sales::customer_from_form(*target->known), customer, parties::customer_fields());
        customer.id = stored->id;
        if (customer.customer_number.empty())
            customer.customer_number = stored->customer_number;
    }
    const bool is_new = !target->stored || customer != *target->stored;
    forms.selected_customer_id = customers.upsert_customer(customer);
    forms.buyer.customer_number = customer.customer_number;
    forms.selected_customer = trimmed(customer.name);
    forms.filled_buyer = forms.buyer;
    if (!customer.customer_number.empty())
        customers.restore_customer(customer); // the number may be that of a deleted one
    return is_new ? CustomerSave::stored : CustomerSave::unchanged;
}

}
