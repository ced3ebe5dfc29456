/*
 * Stores the buyer of the forms as a customer in up to three steps. If asked for, the user first
 * chooses from the list of all; then choose_target() settles whose record is meant, and form_for()
 * decides which data it receives. Each step may ask the user, and a cancelled question ends the
 * save before anything is written. Afterwards the forms are tied to the stored record, so that the
 * next save starts from it.
 */
#include "ui/widgets/dialogs/customer_saving.h"

#include "foundation/text.h"
#include "parties/same_contact.h"
#include "sales/parties/party_records.h"
#include "sales/parties/present_parties.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>
#include <utility>

namespace orvedo::ui {

using parties::Customer;
using parties::Customers;
using sales::PartySource;

namespace {

// Whose data are replaced.
struct Target {
    std::optional<Customer> stored; // none: a new customer
    bool is_answer = false; // the user has just said who it is
};

const QString NEW_CUSTOMER = QStringLiteral("Ein weiterer Kunde");

// An archived owner is named as such, because replacing his data also restores him.
bool may_replace(const Customer& owner, const std::string& name, QWidget* parent)
{
    return notify_confirm("Kundennummer vergeben",
        to_qt("Die Kundennummer " + owner.customer_number + " gehört "
            + (owner.is_deleted ? "dem gelöschten Kunden" : "zu") + " „" + trimmed(owner.name)
            + "“.\n\nSollen dessen Daten durch die von „" + name + "“ ersetzt werden?"),
        parent, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true});
}

// Who was chosen from the list of all customers: his row, empty for a new one. Nothing where that is open.
using Choice = std::optional<std::string>;

// Another number or address was typed for the one in the forms. What is left there of who was shown before
// says nothing about him, and half an address is none.
bool is_another(const Customer& stored, const sales::PartyForms& forms)
{
    const auto typed = forms.filled_buyer.typed_on({}, PartySource::database, forms.buyer);
    // An empty side is no difference: a missing number typed over "K12" does not make him another.
    // Addresses are compared by is_same_address(), so the spelling need not be identical.
    const auto differ = [](const std::string& a, const std::string& b) {
        return !trimmed(a).empty() && !trimmed(b).empty()
            && !parties::is_same_address({.address = a}, {.address = b});
    };
    // The street counts only together with a typed town.
    return differ(typed.customer_number, stored.customer_number) || differ(typed.city, stored.city)
        || (!typed.city.empty() && differ(typed.street + typed.house_no, stored.street + stored.house_no));
}

// Who types another number and other data over a customer enters the next one.
bool is_next(const sales::PartyForms& forms)
{
    const auto& shown = forms.filled_buyer.database;
    // Anything but a clear yes from is_same_contact() counts as the next customer. Without a
    // number on the customer shown there is nothing to have typed over.
    return !trimmed(shown.customer_number).empty() && parties::is_same_contact(&shown, forms.buyer) != true;
}

// False when the user cancels.
bool choose_from_list(const Customers& customers, sales::PartyForms& forms, Choice& choice, QWidget* parent)
{
    auto& buyer = forms.buyer;
    const auto typed = to_qt(trimmed(buyer.name));
    const auto shown = customers.find_active_customer(shown_customer_key(forms));
    auto likely = customers.find_namesakes(buyer.name);
    const bool is_shown = shown && !is_next(forms) && std::ranges::count(likely, shown->id, &Customer::id);
    // The customer shown is the only likely one if he still has the typed name and nobody new was
    // entered over him. Otherwise the namesakes remain whose number and address do not contradict
    // what was typed.
    if (is_shown)
        likely = {*shown};
    else
        std::erase_if(likely, [&](const Customer& each) { return is_another(each, forms); });
    auto entries = customers.list_customer_names();
    // The new customer joins the list only while the labels are made, so that they can tell him
    // from his namesakes. He must be last, both here and in the result of labelled(), for
    // pop_back() to remove him and not a stored customer.
    if (likely.empty()) // a namesake is listed with his town
        entries.push_back({{buyer.customer_number, {}, from_qt(typed), buyer.city, {}, buyer.department},
            buyer.street, {}});
    entries = labelled(std::move(entries));
    if (likely.empty())
        entries.pop_back();
    auto proposed = typed;
    QStringList labels;
    for (const auto& entry : entries) {
        labels << to_qt(entry.label);
        // Only a single likely customer is proposed by his label. With none or several, the typed
        // name stands.
        if (likely.size() == 1 && entry.key.id == likely.front().id)
            proposed = labels.back();
    }
    DbSaveDialog question("Kundendaten in DB speichern", labels, proposed, parent);
    if (is_shown || likely.empty()) // nobody expects a namesake
        mark_foreseen(question);
    const auto answer = question.ask();
    if (!answer)
        return false;
    // labels and entries run in parallel, so the position of the label is that of the customer.
    const auto* listed = answer->overwrite ? &entries[size_t(labels.indexOf(answer->name))].key : nullptr;
    // A label that occurs twice does not say who is meant, and the choice stays open. The same
    // goes for a new name that was altered in the dialog, or kept although two or more customers
    // are likely. choose_target() then decides by number and name.
    if (listed && labels.count(answer->name) == 1)
        choice = listed->id;
    else if (!listed && answer->name == typed && likely.size() < 2)
        choice = "";
    // Accepting the proposal leaves the name in the forms as it was typed, since a label may say
    // more than the name.
    if (answer->name != proposed)
        buyer.name = listed ? listed->name : from_qt(answer->name);
    return true;
}

// The same one, or another? Nothing when the user cancels.
std::optional<Target> ask_who_it_is(
    const std::vector<Customer>& candidates, const std::string& name, QWidget* parent)
{
    std::vector<parties::PartyEntry> entries;
    for (const auto& customer : candidates)
        entries.push_back({.key = key_of(customer), .street = customer.street});
    QStringList options;
    // The options keep the order of the candidates, so that the answer's position leads back to
    // the customer.
    for (const auto& [key, street, label] : labelled(std::move(entries)))
        options << to_qt(key.number.empty() ? label : label + " (" + key.number + ")");
    const auto choice = ask_option_dialog(parent,
        {"Kunde speichern", "Ist „" + to_qt(name) + "“ ein Kunde, der schon gespeichert ist?",
            options + QStringList(NEW_CUSTOMER), NEW_CUSTOMER, true});
    if (!choice)
        return std::nullopt;
    // NEW_CUSTOMER is not among these options, so indexOf() gives -1 for it and the target has no
    // stored customer.
    const auto index = options.indexOf(*choice);
    return index < 0 ? Target{{}, true} : Target{candidates[size_t(index)], true};
}

// Whoever comes first is the target: the customer chosen from the list, the owner of the typed
// number, the customer shown, then one whom the user names among the candidates.
std::optional<Target> choose_target(
    const Customers& customers, const sales::PartyForms& forms, const Choice& choice, QWidget* parent)
{
    const auto name = trimmed(forms.buyer.name);
    const auto number = trimmed(forms.buyer.customer_number);
    const auto former_number = trimmed(forms.filled_buyer.database.customer_number);
    auto owner = number.empty() ? std::nullopt : customers.find_customer(number);
    // A choice from the list gives way only to a number that was newly typed and already has an
    // owner. If "K7" was shown and "K9" of somebody else is typed, the owner of K9 becomes the
    // target, not as an answer, and form_for() asks before his data are replaced under another
    // name.
    if (choice && !choice->empty() && (!owner || number == former_number))
        return Target{customers.find_active_customer({.id = *choice}), true};
    if (owner)
        return Target{std::move(owner)};
    const auto shown = customers.find_active_customer(shown_customer_key(forms));
    if (shown && trimmed(shown->name) == name) {
        // Only the empty choice, a new customer, can get this far: a listed one has returned
        // above, with or without an owner of the number.
        if (choice)
            return Target{{}, true};
        // If he had a number that was changed to a free one or removed, he may be the same
        // customer or another of that name, and the user is asked below.
        if (former_number.empty())
            return Target{shown}; // he has no number, or receives his first
    }
    // Whoever has chosen a new customer is not asked about namesakes again. The customer shown
    // stays a candidate, even under a changed name, unless the typed data contradict him.
    auto candidates = choice ? std::vector<Customer>() : customers.find_namesakes(name);
    if (shown && !(choice && is_another(*shown, forms))
        && !std::ranges::count(candidates, shown->id, &Customer::id))
        candidates.insert(candidates.begin(), *shown);
    // Without candidates he is new, and no question is needed.
    return candidates.empty() ? Target() : ask_who_it_is(candidates, name, parent);
}

// What the stored customer is to say from now on. Nothing when the user keeps him as he is.
std::optional<Customer> form_for(
    const Target& target, const Customer& whole, const sales::PartyForms& forms, QWidget* parent)
{
    // A new customer has no stored data to keep, so he receives everything the forms know.
    if (!target.stored)
        return whole;
    const auto& stored = *target.stored;
    const auto& filled = forms.filled_buyer;
    const auto kept = sales::form_from_customer(stored);
    // What was typed is laid over the record as it is stored now, so fields that nobody touched
    // keep their present values.
    const auto typed = sales::with_typed_address(
        filled.typed_on(kept, PartySource::database, forms.buyer), kept, forms.buyer);
    const bool is_preset = filled.source == PartySource::presets;
    const auto has_name = [&](const Customer& form) {
        return equals_ignoring_case(trimmed(stored.name), trimmed(form.name));
    };
    // His number may have been typed over that of the customer who was shown.
    const bool is_another
        = !target.is_answer && trimmed(filled.database.customer_number) != trimmed(stored.customer_number);
    if (!target.is_answer && !has_name(is_another ? forms.buyer : typed)) {
        if (!may_replace(stored, trimmed(forms.buyer.name), parent))
            return std::nullopt;
        return is_another || is_preset ? whole : typed;
    }
    // The question about the preset comes up only if taking all of it would store something other
    // than the typed changes alone. A no still saves what was typed.
    const bool is_other_preset
        = is_preset && sales::changed_by(typed, stored) != sales::changed_by(whole, stored);
    return is_other_preset && may_take_over_preset(forms.selected_customer, trimmed(stored.name), parent)
        ? whole
        : typed;
}

}

CustomerSave save_customer(
    const database::SQLiteStore& store, sales::PartyForms& forms, QWidget* parent, Whom whom)
{
    Customers customers(store);
    Choice choice;
    if (whom == Whom::listed && !choose_from_list(customers, forms, choice, parent))
        return CustomerSave::cancelled;
    const auto target = choose_target(customers, forms, choice, parent);
    // Comes after the choice from the list, which may have changed the buyer's name.
    const auto whole
        = forms.filled_buyer.whole(forms.buyer, sales::present_customer(&store, shown_customer_key(forms)));
    // Both questions end here when cancelled. The store is still untouched, though buyer.name may
    // already be the one from the list.
    const auto form = target ? form_for(*target, whole, forms, parent) : std::nullopt;
    if (!form)
        return CustomerSave::cancelled;
    const auto& stored = target->stored;
    auto customer = stored ? sales::changed_by(*form, *stored) : sales::customer_from_form(*form);
    // Emptying the number in the forms does not take it from the stored customer.
    if (stored && customer.customer_number.empty())
        customer.customer_number = stored->customer_number;
    const bool is_changed = !stored || customer != *stored;
    const bool is_archived = stored && stored->is_deleted;
    if (is_changed) {
        // The id is needed for a new customer too, both for the restoring and for the forms below.
        customer.id = customers.upsert_customer(customer);
        // An archived customer comes back only when his data changed. Otherwise he stays archived,
        // and the result says so.
        if (is_archived)
            customers.restore_customer(customer);
    }
    auto& filled = forms.filled_buyer;
    if (trimmed(forms.buyer.name) != trimmed(filled.database.name))
        forms.selected_customer = trimmed(forms.buyer.name);
    forms.selected_customer_id = customer.id;
    // The stored number enters the forms only after the user has said who it is, and not where the
    // data came from a document. It has to be there before filled.save() is given the buyer.
    if (target->is_answer && filled.source != PartySource::document)
        forms.buyer.customer_number = customer.customer_number;
    filled.save(PartySource::database, forms.buyer);
    return is_changed ? CustomerSave::stored : is_archived ? CustomerSave::archived : CustomerSave::unchanged;
}

QString text_of(CustomerSave result, const QString& name)
{
    if (result == CustomerSave::stored)
        return "Kunde '" + name + "' in Datenbank gespeichert.";
    return result == CustomerSave::archived ? "Kunde '" + name + "' ist gelöscht. " + HOW_TO_RESTORE
                                            : unchanged_text(name);
}

QString unchanged_text(const QString& name)
{
    return "An den Daten von '" + name
        + "' wurde hier nichts geändert. In der Datenbank bleibt, was dort steht.";
}

bool may_take_over_preset(const std::string& preset, const std::string& stored, QWidget* parent)
{
    return notify_confirm("Preset weicht ab",
        to_qt("Das Preset „" + preset + "“ sagt anderes als die Datenbank über „" + stored
            + "“.\n\nSoll die Datenbank alle Angaben des Presets übernehmen?"),
        parent, {.ok_text = "Übernehmen", .cancel_text = "Nein", .loses_data = true});
}

}
