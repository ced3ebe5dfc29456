#include "ui/masterdata/company_actions.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "sales/form/party_records.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/masterdata/preset_actions.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/symbol_icon.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <algorithm>

namespace orvedo::ui {

using parties::Companies;

namespace {

const Logger LOG("masterdata");

// Of a shared database they are read from the local copy, while there is one.
std::vector<parties::PartyEntry> database_entries(const MasterDataTab& tab)
{
    std::vector<parties::PartyEntry> entries;
    try {
        const auto* shared = tab.app().shared_services();
        if (const auto cache = shared ? shared->read_cache() : nullptr) {
            for (const auto& company : cache->list_cached_suppliers())
                entries.push_back({.key = {{}, company.id, trimmed(company.name), company.city}});
            return labelled(std::move(entries));
        }
    } catch (const std::exception& error) {
        LOG.warning("Lesecache: {}", error.what());
    }
    for (const auto& company : Companies(*tab.store()).list_companies())
        entries.push_back({.key = key_of(company), .street = company.street});
    return labelled(std::move(entries));
}

bool shows_same_company(const sales::PartyForms& a, const sales::PartyForms& b)
{
    return a.company == b.company && a.seller_profile == b.seller_profile
        && a.active_company_profile_id == b.active_company_profile_id
        && a.active_company_profile_label == b.active_company_profile_label;
}

// The same company, whatever its data were when the document was written.
bool belong_together(const sales::PartyForms& a, const sales::PartyForms& b)
{
    if (!a.active_company_profile_id.empty() && !b.active_company_profile_id.empty())
        return a.active_company_profile_id == b.active_company_profile_id;
    return a.active_company_profile_label == b.active_company_profile_label
        || trimmed(a.company.name) == trimmed(b.company.name);
}

}

CompanyActions::CompanyActions(
    MasterDataTab& tab, sales::PartyForms& forms, const std::function<void()>& on_typed)
    : tab_(tab), forms_(forms), panel_(new PartyPanel("company_panel", "Firmendaten (* = Pflichtfeld)",
                                    forms.company.country_code, on_typed))
{
    build_lists();
    build_logo_row();
    refresh_lists();
}

void CompanyActions::build_lists()
{
    is_start_profile_ = named(new QCheckBox("Als Standardprofil beim Start laden"), "start_profile");
    is_start_profile_->setIcon(symbol_icon("⭐"));
    is_start_profile_->setIconSize({16, 16});
    preset_list_ = panel_->add_list("company_preset", "Preset:",
        {
            {"new_company", "📝", "Neue Firma", Tone::normal, [this] { start_new_company(); }},
            {"save_company_preset", "💾", "Firma als Preset speichern", Tone::normal,
                [this] { save_preset(); }},
            {"delete_company_preset", "🗑️", "Preset löschen", Tone::warning,
                [this] { delete_preset(); }},
        },
        is_start_profile_);
    database_list_ = panel_->add_list("company_db", "DB:",
        {
            {"load_company", "📥", "Firma aus der Datenbank laden", Tone::normal,
                [this] { load_from_database(); }},
            {"save_company", "💾", "Firma in der Datenbank speichern", Tone::success,
                [this] { save_to_database(); }, "Speichern"},
            {"delete_company", "🗑️", "Firma aus der Datenbank löschen", Tone::warning,
                [this] { delete_from_database(); }},
            {"restore_company", "🔄", "Gelöschte Firma wiederherstellen", Tone::info,
                [this] { restore_in_database(); }},
        });
    open_before_choosing(preset_list_);
    QObject::connect(preset_list_, &QComboBox::activated, panel_,
        guarded("company_preset", [this] { select(chosen_party(preset_list_)); }));
    QObject::connect(is_start_profile_, &QCheckBox::clicked, panel_,
        guarded("start_profile", [this](bool on) { change_start_profile(on); }));
}

void CompanyActions::show_record()
{
    panel_->show_record();
    show_party(preset_list_, company_key(forms_));
    show_start_profile();
}

bool CompanyActions::has_choice() const
{
    return !chosen_party(preset_list_).empty();
}

std::vector<parties::PartyEntry> CompanyActions::entries() const
{
    if (auto presets = presets_.entries(); !presets.empty())
        return presets;
    try {
        return database_entries(tab_);
    } catch (const std::exception& error) {
        LOG.warning("Firmen nicht lesbar: {}", error.what());
        return {};
    }
}

void CompanyActions::refresh_lists()
{
    fill_parties(preset_list_, presets_.entries());
    show_party(preset_list_, company_key(forms_));
    refresh_database_list(chosen_party(database_list_));
    show_start_profile();
}

void CompanyActions::refresh_database_list(const parties::PartyKey& choice)
{
    try {
        fill_parties(database_list_, database_entries(tab_), "");
        show_party(database_list_, choice);
    } catch (const std::exception& error) {
        LOG.warning("Firmenliste nicht lesbar: {}", error.what());
    }
}

// The chosen preset, or the company that only the database has.
std::string CompanyActions::chosen_profile() const
{
    const auto preset = chosen_party(preset_list_).name;
    return preset.empty() && !forms_.active_company_profile_id.empty() ? forms_.active_company_profile_label
                                                                       : preset;
}

void CompanyActions::show_start_profile()
{
    const auto chosen = chosen_profile();
    is_start_profile_->setChecked(!chosen.empty() && chosen == start_profile_.name());
}

void CompanyActions::change_start_profile(bool on)
{
    const auto chosen = chosen_profile();
    if (chosen.empty())
        notify_info("Standardprofil", "Bitte zuerst ein Firmenprofil auswählen.", &tab_);
    else if (on || start_profile_.name() == chosen)
        tab_.attempt("Standardprofil konnte nicht gespeichert werden:\n",
            [&] { start_profile_.set_name(on ? chosen : ""); });
    show_start_profile();
}

std::optional<parties::Company> CompanyActions::find_stored(const parties::PartyKey& key) const
{
    try {
        return key.name.empty() ? std::nullopt : Companies(*tab_.store()).find_company(key);
    } catch (const std::exception& error) {
        LOG.warning("Firmenprofil nicht gefunden: {}", error.what());
        return std::nullopt;
    }
}

void CompanyActions::fill_form(const sales::PresentCompany& company, ChangedBy by)
{
    own_.reset();
    loaded_ = find_stored({{}, company.id, trimmed(company.form.name), {}});
    const auto before = forms_;
    tab_.change_forms([&](sales::PartyForms& forms) { fill_company(forms, company); }, by);
    if (by == ChangedBy::user)
        tab_.tell_neighbours([&](PartyConsumer& tab) { tab.on_company_chosen(before); });
}

void CompanyActions::select(const parties::PartyKey& key)
{
    if (key.empty())
        return;
    tab_.attempt("Firmenprofil konnte nicht geladen werden:\n", [&] {
        const auto store = tab_.app().repositories().repo();
        if (const auto company = sales::present_company(store.get(), key))
            fill_form(*company, ChangedBy::user);
        else
            notify_warning("Nicht gefunden",
                "Firmenprofil '" + to_qt(key.name) + "' nicht in firms.json gefunden.", &tab_);
    });
    show_record();
}

void CompanyActions::load_start_profile()
{
    std::vector<std::string> names;
    for (const auto& entry : presets_.entries())
        names.push_back(entry.key.name);
    try {
        const auto store = tab_.app().repositories().repo();
        const auto wanted = start_profile_.name();
        auto stored = std::ranges::count(names, wanted) ? std::nullopt : find_stored({.name = wanted});
        if (!stored && names.empty() && store)
            stored = Companies(*store).get_company();
        const auto key = stored ? key_of(*stored) : parties::PartyKey{.name = start_profile_.choose(names)};
        if (const auto company = sales::present_company(store.get(), key)) {
            fill_form(*company, ChangedBy::program);
            show_party(database_list_, key);
        }
    } catch (const std::exception& error) {
        LOG.warning("Preset-Init MasterData: {}", error.what());
    }
}

void CompanyActions::remember_own_company(const sales::PartyForms& next)
{
    if (!own_ && !shows_same_company(forms_, next))
        own_ = forms_;
}

void CompanyActions::reload()
{
    const auto own = std::exchange(own_, std::nullopt).value_or(forms_);
    const bool is_typed = own.company != own.filled_company && belong_together(own, forms_);
    const auto store = tab_.app().repositories().repo();
    const auto present = is_typed ? std::nullopt : sales::present_company(store.get(), forms_);
    if (present)
        fill_form(*present, ChangedBy::program);
    else
        tab_.change_forms([&](sales::PartyForms& forms) { copy_company(forms, own); }, ChangedBy::program);
}

void CompanyActions::start_new_company()
{
    fill_form({}, ChangedBy::user);
    panel_->set_open(true);
    panel_->findChild<QLineEdit*>("f_name")->setFocus();
}

void CompanyActions::save_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Firmenprofil"}.save([this](const parties::PartyKey& place) {
        const auto preset = presets_.find(place);
        const auto company = own_ && preset ? typed_on_preset(*preset) : forms_.company;
        presets_.save(place, sales::company_preset(company, place.name));
        own_.reset();
        tab_.change_forms(
            [&](sales::PartyForms& forms) {
                forms.seller_profile = place.name;
                forms.filled_company = forms.company;
            },
            ChangedBy::program);
        refresh_lists();
    });
}

void CompanyActions::delete_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Firmenprofil"}.remove([this] {
        if (!tab_.has_open_document())
            fill_form({}, ChangedBy::user);
        refresh_lists();
    });
}

void CompanyActions::load_from_database()
{
    const auto key = chosen_party(database_list_);
    if (key.empty()) {
        notify_warning("Hinweis", "Bitte eine Firma in der Liste „DB“ auswählen.", &tab_);
        return;
    }
    tab_.attempt("Fehler beim Laden: ", [&] {
        if (const auto company = Companies(*tab_.store()).find_company(key))
            fill_form(sales::to_present(*company), ChangedBy::user);
        else
            notify_error("Fehler", "Firma '" + database_list_->currentText() + "' nicht gefunden.", &tab_);
    });
}

void CompanyActions::save_to_database()
{
    if (!tab_.may_write())
        return;
    if (trimmed(forms_.company.name).empty()) {
        notify_warning("Speichern", "Bitte Firmenname angeben.", &tab_);
        return;
    }
    tab_.attempt("Firma konnte nicht in DB gespeichert werden:\n", [this] {
        const auto company = typed_on_stored();
        if (!company)
            return;
        Companies companies(*tab_.store());
        companies.upsert_company(*company);
        update_preset(*company);
        own_.reset();
        loaded_ = companies.find_company(key_of(*company));
        const auto stored = sales::to_present(loaded_.value());
        tab_.change_forms(
            [&](sales::PartyForms& forms) {
                if (!tab_.has_open_document()) // it keeps the seller that it shows
                    forms.company = stored.form;
                forms.filled_company = forms.company;
                forms.active_company_profile_id = stored.id;
                forms.active_company_profile_label = stored.profile;
                if (forms.seller_profile.empty())
                    forms.seller_profile = stored.profile;
            },
            ChangedBy::program);
        refresh_database_list(key_of(*loaded_));
        tab_.tell_lists_changed();
        notify_info(
            "In DB gespeichert", "Firma '" + to_qt(stored.profile) + "' in Datenbank gespeichert.", &tab_);
    });
}

// The company's data as they were when the form was filled: what differs was typed here. An open document may
// show others than are stored today.
parties::Company CompanyActions::known_company() const
{
    const auto& form = own_ || !loaded_ ? forms_.filled_company : sales::form_from_company(*loaded_);
    return sales::company_from_form(form);
}

// What was typed, onto the company as it is stored now: a colleague may have changed it meanwhile. Nothing
// when the user keeps another company of that name.
std::optional<parties::Company> CompanyActions::typed_on_stored() const
{
    const auto typed = sales::company_from_form(forms_.company);
    const auto stored = find_stored({{}, forms_.active_company_profile_id, typed.name, {}});
    if (!stored)
        return typed;
    const auto known = known_company();
    const bool is_known = equals_ignoring_case(known.name, typed.name);
    if (!is_known
        && !notify_confirm("Firma vorhanden",
            to_qt("Es gibt schon eine Firma „" + stored->name + "“.\n\nSollen ihre Daten ersetzt werden?"),
            &tab_, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true}))
        return std::nullopt;
    auto company = is_known ? parties::changes_on(*stored, known, typed) : typed;
    company.company_profile_id = stored->company_profile_id;
    return company;
}

// The company's preset would bring back the former data with the next choice.
void CompanyActions::update_preset(const parties::Company& stored)
{
    std::vector<parties::PartyKey> found;
    for (const auto& entry : presets_.entries())
        if (const auto preset = presets_.find(entry.key);
            preset && equals_ignoring_case(trimmed_at(*preset, "name"), stored.name))
            found.push_back(entry.key);
    const auto chosen = std::ranges::find(found, forms_.seller_profile, &parties::PartyKey::name);
    if (chosen == found.end() && found.size() != 1)
        return; // several profiles of one company differ on purpose
    const auto& key = chosen == found.end() ? found.front() : *chosen;
    const auto company = own_ ? typed_on_preset(*presets_.find(key)) : sales::form_from_company(stored);
    presets_.save(key, sales::company_preset(company, key.name));
}

// While a document shows the company as it was.
sales::CompanyForm CompanyActions::typed_on_preset(const Json& preset) const
{
    return sales::form_from_company(
        parties::changes_on(sales::company_from_form(sales::company_from_preset(preset)), known_company(),
            sales::company_from_form(forms_.company)));
}

// The company in the form is meant, whatever the list shows.
void CompanyActions::delete_from_database()
{
    if (!tab_.may_write())
        return;
    const parties::PartyKey key{{}, forms_.active_company_profile_id, trimmed(forms_.company.name), {}};
    if (key.name.empty()) {
        notify_info("Löschen", "Kein Firmenname im Formular gefunden.", &tab_);
        return;
    }
    const auto name = to_qt(key.name);
    if (!notify_confirm("Bestätigen", "Profil '" + name + "' wirklich löschen?", &tab_, {.loses_data = true}))
        return;
    tab_.attempt("Löschen fehlgeschlagen: ", [&] {
        Companies(*tab_.store()).delete_company(key);
        refresh_database_list({});
        tab_.tell_lists_changed();
        notify_info("Löschen", "Profil '" + name + "' wurde in den Papierkorb verschoben.", &tab_);
    });
}

void CompanyActions::restore_in_database()
{
    if (!tab_.may_write())
        return;
    tab_.attempt("Wiederherstellen fehlgeschlagen: ", [this] {
        const auto store = tab_.store();
        Companies companies(*store);
        const auto deleted = companies.list_deleted_companies();
        std::vector<parties::PartyEntry> entries;
        for (const auto& record : deleted)
            entries.push_back({.key = {{}, text_at(record, "deleted_row"), trimmed_at(record, "name"),
                                   trimmed_at(record, "city")},
                .street = trimmed_at(record, "street")});
        QStringList labels;
        for (const auto& entry : labelled(std::move(entries)))
            labels << to_qt(entry.label);
        if (labels.isEmpty()) {
            notify_info("Restore", "Keine gelöschten Profile vorhanden.", &tab_);
            return;
        }
        const auto choice
            = ask_option_dialog(&tab_, {"Wiederherstellen", "Profil wählen:", labels, {}, true});
        if (!choice)
            return;
        const Json& record = deleted[size_t(labels.indexOf(*choice))];
        companies.restore_company(as_int(record["deleted_row"]));
        refresh_database_list({.name = trimmed_at(record, "name")});
        tab_.tell_lists_changed();
        notify_info("Wiederhergestellt", "Profil '" + *choice + "' wiederhergestellt.", &tab_);
    });
}

}
