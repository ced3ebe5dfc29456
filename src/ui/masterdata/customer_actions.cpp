/*
 * Runs the customer half of the master data tab: it loads, saves, deletes and restores customers
 * in presets and database. A chosen customer becomes a function made by fill_with, which the
 * shared PartyActions steps get in order to change the forms. Beside the typed buyer, the forms
 * keep filled_buyer, the state last taken from presets or database; saving, refilling and the
 * check for a changed number compare against it. When the database cannot be read, the lists and
 * the selection log it and go on with what they have. After a change in the database its list is
 * refilled and the tab is told.
 */
#include "ui/masterdata/customer_actions.h"

#include "foundation/collation.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/parties/party_records.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/masterdata/party_sections.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/customer_saving.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QComboBox>
#include <QLineEdit>
#include <map>
#include <ranges>
#include <set>

namespace orvedo::ui {

using parties::Customers;
using sales::PartySource;

namespace {

const Logger LOG("masterdata");

// What the shared PartyActions needs to know about customers. Dropping typed text goes back to the
// filled database state, and two forms show the same customer when their keys agree, even if other
// fields differ.
const PartyKind CUSTOMERS{.data = "Kundendaten",
    .profile = "Kundenprofil",
    .another = "Anderer Kunde",
    .question = "{} geht an {}. Soll {} an {} gehen?",
    .is_lasting = false,
    .presets = PartyPresets::Kind::customers,
    .copy = sales::copy_buyer,
    .is_saved = [](const sales::PartyForms& forms) { return forms.filled_buyer.is_saved(forms.buyer); },
    .forget_typed = [](sales::PartyForms& forms) { forms.buyer = forms.filled_buyer.database; },
    .name = [](const sales::PartyForms& forms) { return trimmed(forms.buyer.name); },
    .is_same = [](const sales::PartyForms& a,
                   const sales::PartyForms& b) { return means_the_same(customer_key(a), customer_key(b)); },
    .on_chosen = &PartyConsumer::on_customer_chosen};

// Chosen last, whatever was typed over him.
parties::PartyKey preset_key(const sales::PartyForms& forms)
{
    // With "Meier" chosen and "Meier GmbH" typed over it, the key still says "Meier", so the list
    // finds its entry.
    auto key = customer_key(forms);
    key.name = text_or(forms.selected_customer, key.name);
    return key;
}

auto fill_with(sales::PresentCustomer customer)
{
    // The function owns its customer, so it does not depend on the caller's variables. An empty
    // customer makes a function that empties the buyer's form.
    return [customer = std::move(customer)](sales::PartyForms& forms) { fill_customer(forms, customer); };
}

}

CustomerActions::CustomerActions(MasterDataTab& tab, sales::PartyForms& forms)
    : PartyActions(tab, forms, CUSTOMERS,
        new PartyPanel("customer_panel", "Kundendaten (* = Pflichtfeld)", forms.buyer.country_code, [this] {
            // Another number is another customer; that of a new one is typed letter by letter.
            const auto& number = forms_.filled_buyer.database.customer_number;
            // Filled with number 1001, typing 1002 gives true. A customer filled without a number
            // gives false at every letter.
            take_typed(!number.empty() && forms_.buyer.customer_number != number);
        }))
{
    preset_list_ = panel_->add_list("customer_preset", "Preset:",
        {
            {"clear_customer", "📝", "Kundendaten leeren", Tone::normal, [this] { enter_new(fill_with({})); }},
            {"save_customer_preset", "💾", "Kunde als Preset speichern", Tone::normal,
                [this] { save_preset(); }},
            {"delete_customer_preset", "🗑️", "Preset löschen", Tone::warning,
                [this] { delete_preset(fill_with({})); }},
        });
    database_list_ = panel_->add_list("customer_db", "DB:",
        {
            {"load_customer", "📥", "Kunde aus der Datenbank laden", Tone::normal,
                [this] { load_from_database(); }},
            {"save_customer", "💾", "Kunde in der Datenbank speichern", Tone::success,
                [this] { save_to_database(); }, "Speichern"},
            {"delete_customer", "🗑️", "Kunde aus der Datenbank löschen", Tone::warning,
                [this] { delete_from_database(); }},
            {"restore_customer", "🔄", "Gelöschten Kunden wiederherstellen", Tone::info,
                [this] { restore_in_database(); }},
        });
    make_searchable(database_list_);
    add_customer_sections(*panel_, forms.buyer);
    open_before_choosing(preset_list_);
    // Qt sends activated only when the user chooses, so refilling the list from code does not load
    // a preset over the form.
    QObject::connect(
        preset_list_, &QComboBox::activated, panel_, guarded("customer_preset", [this] { select_preset(); }));
    QObject::connect(
        panel_, &PartyPanel::opened, panel_, guarded("customer_opened", [this] { show_preset_list(); }));
    // Comes last because it fills both lists, which must exist by then.
    refresh_lists();
}

void CustomerActions::show_record()
{
    panel_->show_record();
    show_party(preset_list_, preset_key(forms_));
}

// A preset of a customer whom the database knows says nothing new.
std::vector<parties::PartyEntry> CustomerActions::entries() const
{
    std::vector<parties::PartyEntry> entries;
    // Without the database the answer still holds the presets.
    try {
        entries = Customers(*tab_.store()).list_customer_names();
    } catch (const std::exception& error) {
        LOG.warning("Kunden nicht lesbar: {}", error.what());
    }
    // Numbers and folded names share one set, as a preset may lack a number.
    std::set<std::string> known;
    for (const auto& entry : entries) {
        known.insert(entry.key.number);
        known.insert(fold(trimmed(entry.key.name)));
    }
    // A preset with a number is compared by number alone: one with number 7 stays in the list
    // beside a database customer of the same name with number 9. Without a number the folded name
    // decides.
    for (auto& preset : presets_.entries())
        if (!known.contains(preset.key.number.empty() ? fold(preset.key.name) : preset.key.number))
            entries.push_back(std::move(preset));
    // Labels are made for both sources together and then sorted by dictionary order; a multimap,
    // so that entries with equal sort keys are not lost.
    std::multimap<std::string, parties::PartyEntry> sorted;
    for (auto& entry : labelled(std::move(entries)))
        sorted.emplace(dictionary_key(entry.label), std::move(entry));
    const auto values = std::views::values(sorted);
    return {values.begin(), values.end()};
}

void CustomerActions::refresh_lists()
{
    show_preset_list();
    // The choice is read before the list is refilled and set again afterwards.
    refresh_database_list(chosen_party(database_list_));
}

void CustomerActions::show_preset_list()
{
    fill_parties(preset_list_, presets_.entries(), "");
    show_party(preset_list_, preset_key(forms_));
}

void CustomerActions::refresh_database_list(const parties::PartyKey& choice)
{
    // The names are read before the list is touched, so after a failure it keeps its former
    // entries.
    try {
        fill_parties(database_list_, labelled(Customers(*tab_.store()).list_customer_names()), "");
        show_party(database_list_, choice);
    } catch (const std::exception& error) {
        LOG.warning("Kundenliste nicht lesbar: {}", error.what());
    }
}

void CustomerActions::select(const parties::PartyKey& key)
{
    if (key.empty()) {
        ask_and_choose(fill_with({}));
        return;
    }
    std::optional<sales::PresentCustomer> customer;
    // Both reasons begin with the quote that closes the customer's name in the message below.
    auto reason = "' weder in der Datenbank noch in den Presets (kunden.json) gefunden.";
    try {
        customer = sales::present_customer(tab_.store().get(), key);
    } catch (const std::exception& error) {
        LOG.warning("Kunde nicht aus der Datenbank geladen: {}", error.what());
        reason = "' konnte nicht geladen werden: Die Datenbank ist nicht erreichbar.";
        // Second try without a store, which leaves the presets. If they do not have him either,
        // the message blames the unreachable database instead of saying that he does not exist.
        customer = sales::present_customer(nullptr, key);
    }
    if (customer)
        ask_and_choose(fill_with(*customer));
    else
        notify_info("Kunde laden", "Kunde '" + to_qt(key.name) + reason, &tab_);
}

void CustomerActions::select_preset()
{
    const auto key = chosen_party(preset_list_);
    if (key.empty())
        return;
    // Takes the preset as it stands, even if the database knows the customer. The id stays empty
    // and the source says presets, so refill will not replace him with a database record.
    if (const auto record = presets_.find(key))
        look_up(fill_with({{}, sales::customer_from_preset(*record), PartySource::presets}));
    else
        notify_info("Kunde laden", "Kein Eintrag '" + to_qt(key.name) + "' in kunden.json gefunden.", &tab_);
}

void CustomerActions::put_aside(const sales::PartyForms& next)
{
    PartyActions::put_aside();
    if (next.buyer != parties::Customer()) // whoever was saved is in the lists when a document has been seen
        forget_saved();
}

void CustomerActions::show_own()
{
    if (aside_.empty())
        return;
    // Taken out of the list, so the same customer is not handed to a second document.
    auto own = std::move(aside_.back().forms);
    aside_.pop_back();
    // He may have been changed in the database since he was put aside, so he is brought up to date
    // before the next document gets him. Only the buyer is copied; the rest of the old forms is
    // dropped.
    refill(own);
    show(Whose::next, [&](sales::PartyForms& forms) { copy_buyer(forms, own); });
}

void CustomerActions::forget_rows()
{
    // Row ids hold only in the database they came from. Number and name stay in the forms.
    for (auto& typed : aside_)
        typed.forms.selected_customer_id.clear();
}

void CustomerActions::refill(sales::PartyForms& forms) const
{
    auto& filled = forms.filled_buyer;
    const auto store = tab_.app().repositories().repo();
    // Nothing to refill without an open database, without a key, or when the buyer did not come
    // from the database. A customer no longer found there leaves the forms as they are.
    const auto key = shown_customer_key(forms);
    if (!store || key.empty() || filled.source != PartySource::database)
        return;
    try {
        if (const auto stored = Customers(*store).find_active_customer(key)) {
            // If the street was changed in the database and a phone number typed here but not
            // saved, the buyer ends up with the new street and the typed number.
            filled.refill(forms.buyer, sales::form_from_customer(*stored), PartySource::database);
            forms.selected_customer = trimmed(forms.buyer.name);
        }
    } catch (const std::exception& error) {
        LOG.warning("Kunde nicht aus der Datenbank geladen: {}", error.what());
    }
}

void CustomerActions::save_preset()
{
    PartyActions::save_preset([this](const parties::PartyKey& place) {
        const auto& filled = forms_.filled_buyer;
        const auto typed_name = trimmed(forms_.buyer.name);
        const auto shown = shown_customer_key(forms_);
        const auto preset = presets_.find(place);
        // The record that the form is laid over: normally the shown customer as he is kept today,
        // but his own preset if that is the one being overwritten.
        auto kept = sales::present_customer(tab_.app().repositories().repo().get(), shown);
        if (preset && means_the_same(place, shown))
            kept = {{}, sales::customer_from_preset(*preset), PartySource::presets};
        // An existing preset takes a new name only if the name was changed in the form: with
        // "Meier" filled and "Meier GmbH" typed, the entry at the old place is saved as "Meier
        // GmbH". Otherwise it keeps the name of its place.
        const bool is_renamed = preset && !typed_name.empty() && typed_name != trimmed(filled.presets.name);
        const auto name = is_renamed ? typed_name : place.name;
        presets_.save(place, sales::customer_preset(filled.whole(forms_.buyer, kept), name));
        // Only after saving, so a failed save does not leave the form marked as saved. In a
        // document the chosen customer's name stays untouched.
        tab_.change_forms(
            [&](sales::PartyForms& forms) {
                forms.filled_buyer.save(PartySource::presets, forms.buyer);
                if (!is_in_document())
                    forms.selected_customer = name;
            },
            ChangedBy::program);
        return name;
    });
}

void CustomerActions::load_from_database()
{
    const auto key = chosen_party(database_list_);
    if (key.empty()) {
        notify_warning("Hinweis", "Bitte einen Kunden in der Liste „DB“ auswählen.", &tab_);
        return;
    }
    tab_.attempt("Fehler beim Laden: ", [&] {
        // The list may be older than the database: a customer deleted in the meantime ends in the
        // error message.
        if (const auto customer = Customers(*tab_.store()).find_active_customer(key))
            look_up(fill_with({customer->id, sales::form_from_customer(*customer)}));
        else
            notify_error("Fehler", "Kunde '" + database_list_->currentText() + "' nicht gefunden.", &tab_);
    });
}

void CustomerActions::save_to_database()
{
    if (tell_refusals(*panel_) || !tab_.may_write())
        return;
    tab_.attempt("Kunde konnte nicht in DB gespeichert werden:\n", [this] {
        const auto store = tab_.store();
        // save_customer works on a copy, so cancelling leaves the shown forms unchanged.
        auto forms = forms_;
        const bool is_document = is_in_document(); // which stays as it is
        // Has to be looked up before saving, while the key still leads to the document's customer
        // as stored.
        const auto own
            = is_document ? Customers(*store).find_active_customer(shown_customer_key(forms_)) : std::nullopt;
        const auto result = save_customer(*store, forms, &tab_, Whom::listed);
        if (result == CustomerSave::cancelled)
            return;
        // Another id means that a different customer was saved from a document's form. The typed
        // text is taken back first, then the saved one is offered like any chosen customer. He was
        // just written, so value() expects to find him.
        if (own && own->id != forms.selected_customer_id) { // typed over him: does the document go along?
            take_back_typed();
            look_up(
                fill_with(sales::present_customer(store.get(), {.id = forms.selected_customer_id}).value()));
        } else {
            if (is_document)
                outdated_version_ = tab_.app().document_editor()->document().form().last_saved_snapshot_id;
            else
                refill(forms);
            // If saving altered the buyer of a document, that counts as the user's change to it;
            // otherwise the copy is only bookkeeping by the program.
            const bool is_typed = is_document && forms.buyer != forms_.buyer;
            tab_.change_forms([&](sales::PartyForms& shown) { copy_buyer(shown, forms); },
                is_typed ? ChangedBy::user : ChangedBy::program);
        }
        // Selects the customer just saved, even if the document stayed with its former one.
        refresh_database_list(customer_key(forms));
        tab_.tell_lists_changed();
        const auto text = text_of(result, to_qt(trimmed(forms.buyer.name)));
        if (result == CustomerSave::stored)
            notify_saved("In DB gespeichert", text, &tab_);
        else
            notify_info("Nicht gespeichert", text, &tab_);
    });
}

void CustomerActions::delete_from_database()
{
    if (!tab_.may_write())
        return;
    // Key and name are read before the list is refilled without a choice, as the messages
    // afterwards still need the name.
    const auto key = chosen_party(database_list_);
    const auto name = database_list_->currentText().trimmed();
    if (key.empty()) {
        notify_warning("Hinweis", "Bitte einen Kunden auswählen.", &tab_);
        return;
    }
    if (!notify_confirm("Kunde löschen?",
            "Kunde '" + name + "' wirklich löschen?\n(Kann wiederhergestellt werden)", &tab_,
            {.loses_data = true}))
        return;
    tab_.attempt("Fehler beim Löschen: ", [&] {
        const auto store = tab_.store();
        Customers customers(*store);
        // Read anew, because he may have disappeared while the question was open.
        const auto customer = customers.find_active_customer(key);
        if (!customer) {
            notify_error("Fehler", "Kunde '" + name + "' nicht gefunden.", &tab_);
            return;
        }
        customers.delete_customer(*customer);
        refresh_database_list({});
        tab_.tell_lists_changed();
        notify_info("Gelöscht", "Kunde '" + name + "' gelöscht.", &tab_);
    });
}

void CustomerActions::restore_in_database()
{
    if (!tab_.may_write())
        return;
    tab_.attempt("", [this] {
        const auto store = tab_.store();
        Customers customers(*store);
        auto deleted = customers.list_deleted_customers();
        // Nameless customers go before the entries are built, so that labels and deleted keep the
        // same order and length. The choice below relies on it.
        std::erase_if(deleted, [](const auto& customer) { return trimmed(customer.name).empty(); });
        std::vector<parties::PartyEntry> entries;
        for (const auto& customer : deleted)
            entries.push_back({.key = key_of(customer), .street = customer.street});
        QStringList labels;
        for (const auto& entry : labelled(std::move(entries)))
            labels << to_qt(entry.label);
        if (labels.isEmpty()) {
            notify_info("Wiederherstellen", "Keine gelöschten Kunden vorhanden.", &tab_);
            return;
        }
        const auto choice
            = ask_option_dialog(&tab_, {"Wiederherstellen", "Gelöschten Kunden wählen:", labels, {}, true});
        if (!choice)
            return;
        // The place of the label is the place of the customer: the second label means deleted[1].
        const auto& customer = deleted[size_t(labels.indexOf(*choice))];
        customers.restore_customer(customer);
        // The restored customer is selected in the list, but the form is not filled with him; that
        // takes the load button.
        refresh_database_list(key_of(customer));
        tab_.tell_lists_changed();
        notify_info("Wiederhergestellt", "Kunde '" + *choice + "' wiederhergestellt.", &tab_);
    });
}

}
