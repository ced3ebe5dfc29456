#include "ui/masterdata/customer_actions.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/form/party_records.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/masterdata/party_sections.h"
#include "ui/masterdata/preset_actions.h"
#include "ui/masterdata/record_lists.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QComboBox>
#include <QLineEdit>

namespace orvedo::ui {

using parties::Customers;

namespace {

const Logger LOG("masterdata");

QStringList database_names(const database::SQLiteStore& store)
{
    std::vector<std::string> names;
    for (const auto& customer : Customers(store).list_customer_names())
        names.push_back(customer.name);
    return distinct_names(names);
}

}

CustomerActions::CustomerActions(
    MasterDataTab& tab, sales::PartyForms& forms, const std::function<void()>& on_typed)
    : tab_(tab), forms_(forms), panel_(new PartyPanel("customer_panel", "Kundendaten (* = Pflichtfeld)",
                                    forms.buyer.country_code, on_typed))
{
    preset_list_ = panel_->add_list("customer_preset", "Preset:",
        {
            {"clear_customer", "📝", "Kundendaten leeren", Tone::normal,
                [this] {
                    tab_.enter_other_customer();
                    clear_form();
                }},
            {"save_customer_preset", "💾", "Kunde als Preset speichern", Tone::normal,
                [this] { save_preset(); }},
            {"delete_customer_preset", "🗑️", "Preset löschen", Tone::warning,
                [this] { delete_preset(); }},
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
    QObject::connect(preset_list_, &QComboBox::activated, panel_,
        guarded("customer_preset", [this] { select_preset(preset_list_->currentText()); }));
    QObject::connect(
        panel_, &PartyPanel::opened, panel_, guarded("customer_opened", [this] { show_preset_list(); }));
    refresh_lists();
}

void CustomerActions::show_record()
{
    panel_->show_record();
    choose_in_list(preset_list_, to_qt(forms_.selected_customer));
}

bool CustomerActions::has_choice() const
{
    return !preset_list_->currentText().isEmpty();
}

QStringList CustomerActions::names() const
{
    auto names = presets_.names();
    try {
        for (const auto& customer : Customers(*tab_.store()).list_customer_names())
            names.push_back(customer.name);
    } catch (const std::exception& error) {
        LOG.warning("Kunden nicht lesbar: {}", error.what());
    }
    return distinct_names(names);
}

void CustomerActions::refresh_lists()
{
    show_preset_list();
    refresh_database_list(database_list_->currentText());
}

void CustomerActions::show_preset_list()
{
    fill_list(preset_list_, QStringList("") + to_qt_list(presets_.names()), to_qt(forms_.selected_customer));
}

void CustomerActions::refresh_database_list(const QString& choice)
{
    try {
        fill_list(database_list_, QStringList("") + database_names(*tab_.store()), choice);
        database_list_->lineEdit()->setCursorPosition(0); // a long name shows its beginning
    } catch (const std::exception& error) {
        LOG.warning("Kundenliste nicht lesbar: {}", error.what());
    }
}

void CustomerActions::fill_form(const sales::BuyerForm& buyer, const std::string& choice)
{
    tab_.change_forms(
        [&](sales::PartyForms& forms) {
            forms.buyer = buyer;
            forms.selected_customer = choice;
        },
        tab_.enters_other_customer() ? ChangedBy::program : ChangedBy::user);
    loaded_.reset();
}

void CustomerActions::fill_form_from(const parties::Customer& customer)
{
    const auto buyer = sales::form_from_customer(customer);
    tab_.choose_buyer();
    fill_form(buyer, trimmed(customer.name));
    loaded_ = sales::customer_from_form(buyer);
}

void CustomerActions::clear_form()
{
    fill_form({}, {});
}

void CustomerActions::select(const QString& name)
{
    if (name.isEmpty()) {
        tab_.choose_buyer();
        clear_form();
        return;
    }
    const auto wanted = from_qt(name);
    try {
        if (const auto customer = Customers(*tab_.store()).find_customer_by_name(wanted)) {
            fill_form_from(*customer);
            return;
        }
    } catch (const std::exception& error) {
        LOG.warning("Kunde nicht aus der Datenbank geladen: {}", error.what());
    }
    if (const auto record = presets_.find_in_any_case(wanted)) {
        tab_.choose_buyer();
        fill_form(sales::buyer_from_record(*record), wanted);
    } else
        notify_info("Kunde laden",
            "Kunde '" + name + "' weder in der Datenbank noch in den Presets (kunden.json) gefunden.", &tab_);
}

void CustomerActions::select_preset(const QString& name)
{
    if (name.isEmpty())
        return;
    if (const auto record = presets_.find(from_qt(name))) {
        tab_.choose_buyer();
        fill_form(sales::buyer_from_record(*record), from_qt(name));
    } else
        notify_info("Kunde laden", "Kein Eintrag '" + name + "' in kunden.json gefunden.", &tab_);
}

void CustomerActions::save_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Kundenprofil"}.save([this](const std::string& name) {
        presets_.save(name, sales::customer_preset(forms_.buyer, name));
        tab_.change_forms(
            [&](sales::PartyForms& forms) { forms.selected_customer = name; }, ChangedBy::program);
        show_preset_list();
    });
}

void CustomerActions::delete_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Kundenprofil"}.remove([this] {
        if (!tab_.has_open_document())
            clear_form();
        show_preset_list();
    });
}

void CustomerActions::load_from_database()
{
    const auto name = database_list_->currentText().trimmed();
    if (name.isEmpty()) {
        notify_warning("Hinweis", "Bitte Kunde aus DB-Dropdown auswählen.", &tab_);
        return;
    }
    tab_.attempt("Fehler beim Laden: ", [&] {
        if (const auto customer = Customers(*tab_.store()).find_customer_by_name(from_qt(name)))
            fill_form_from(*customer);
        else
            notify_error("Fehler", "Kunde '" + name + "' nicht gefunden.", &tab_);
    });
}

void CustomerActions::save_to_database()
{
    if (!tab_.may_write())
        return;
    tab_.attempt("Kunde konnte nicht in DB gespeichert werden:\n", [this] {
        const auto store = tab_.store();
        const auto typed = to_qt(trimmed(forms_.buyer.name));
        const auto choice = DbSaveDialog("Kundendaten in DB speichern", database_names(*store),
            typed.isEmpty() ? database_list_->currentText().trimmed() : typed, &tab_)
                                .ask();
        if (!choice || !may_take_number(*store, choice->name))
            return;
        const auto name = from_qt(choice->name);
        auto buyer = forms_.buyer;
        buyer.name = name;
        const auto typed_customer = sales::customer_from_form(buyer);
        Customers customers(*store);
        const auto customer = keep_changes_of_others(customers, typed_customer);
        customers.upsert_customer(customer);
        if (!customer.customer_number.empty())
            customers.restore_customer(customer); // the number may be that of a deleted one
        fill_form(buyer, name);
        loaded_ = typed_customer;
        refresh_database_list(choice->name);
        tab_.tell_lists_changed();
        notify_info("In DB gespeichert", "Kunde '" + choice->name + "' in Datenbank gespeichert.", &tab_);
    });
}

// A colleague may have stored the same customer since the form was filled: only what was typed here replaces
// his data.
parties::Customer CustomerActions::keep_changes_of_others(
    const Customers& customers, const parties::Customer& typed) const
{
    const auto& number = typed.customer_number;
    if (!loaded_ || loaded_->customer_number != number || (number.empty() && loaded_->name != typed.name))
        return typed;
    const auto stored
        = number.empty() ? customers.find_customer_by_name(typed.name) : customers.find_customer(number);
    return stored ? parties::changes_on(*stored, *loaded_, typed, parties::customer_fields()) : typed;
}

// The number decides which customer is replaced, whatever name was chosen.
bool CustomerActions::may_take_number(const database::SQLiteStore& store, const QString& name)
{
    const auto number = trimmed(forms_.buyer.customer_number);
    const auto owner = number.empty() ? std::nullopt : Customers(store).find_customer(number);
    return !owner || trimmed(owner->name) == from_qt(name)
        || notify_confirm("Kundennummer vergeben",
            "Die Kundennummer " + to_qt(number) + " gehört zu „" + to_qt(trimmed(owner->name))
                + "“.\n\nSollen dessen Daten durch die von „" + name + "“ ersetzt werden?",
            &tab_, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true});
}

void CustomerActions::delete_from_database()
{
    if (!tab_.may_write())
        return;
    const auto name = database_list_->currentText().trimmed();
    if (name.isEmpty()) {
        notify_warning("Hinweis", "Bitte Kunde auswählen.", &tab_);
        return;
    }
    if (!notify_confirm("Kunde löschen?",
            "Kunde '" + name + "' wirklich löschen?\n(Kann wiederhergestellt werden)", &tab_,
            {.loses_data = true}))
        return;
    tab_.attempt("Fehler beim Löschen: ", [&] {
        const auto store = tab_.store();
        Customers customers(*store);
        const auto customer = customers.find_customer_by_name(from_qt(name));
        if (!customer) {
            notify_error("Fehler", "Kunde '" + name + "' nicht gefunden.", &tab_);
            return;
        }
        customers.delete_customer(*customer);
        refresh_database_list();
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
        const auto deleted = customers.list_deleted_customers();
        QStringList names;
        for (const auto& customer : deleted)
            if (!customer.name.empty())
                names << to_qt(customer.name);
        if (names.isEmpty()) {
            notify_info("Wiederherstellen", "Keine gelöschten Kunden vorhanden.", &tab_);
            return;
        }
        const auto choice
            = ask_option_dialog(&tab_, {"Wiederherstellen", "Gelöschten Kunden wählen:", names, {}, true});
        if (!choice)
            return;
        for (const auto& customer : deleted) {
            if (trimmed(customer.name) != from_qt(*choice))
                continue;
            customers.restore_customer(customer);
            break;
        }
        refresh_database_list(*choice);
        tab_.tell_lists_changed();
        notify_info("Wiederhergestellt", "Kunde '" + *choice + "' wiederhergestellt.", &tab_);
    });
}

}
