#include "ui/masterdata/company_actions.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/form/party_records.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/masterdata/preset_actions.h"
#include "ui/masterdata/record_lists.h"
#include "ui/widgets/dialogs/notifications.h"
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

namespace orvedo::ui {

using parties::Companies;

namespace {

const Logger LOG("masterdata");

// Of a shared database they are read from the local copy, while there is one.
QStringList database_names(const MasterDataTab& tab)
{
    std::vector<std::string> names;
    try {
        const auto* shared = tab.app().shared_services();
        if (const auto cache = shared ? shared->read_cache() : nullptr) {
            for (const auto& company : cache->list_cached_suppliers())
                names.push_back(company.name);
            return distinct_names(names);
        }
    } catch (const std::exception& error) {
        LOG.warning("Lesecache: {}", error.what());
    }
    for (const auto& company : Companies(*tab.store()).list_companies())
        names.push_back(company.name);
    return distinct_names(names);
}

bool shows_same_company(const sales::PartyForms& a, const sales::PartyForms& b)
{
    return a.company == b.company && a.seller_profile == b.seller_profile
        && a.active_company_profile_id == b.active_company_profile_id
        && a.active_company_profile_label == b.active_company_profile_label;
}

// The form knows not every column, and some in another notation.
parties::Company as_in_form(const parties::Company& company)
{
    return sales::company_from_form(sales::form_from_company(company));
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
        guarded("company_preset", [this] { select(preset_list_->currentText()); }));
    QObject::connect(is_start_profile_, &QCheckBox::clicked, panel_,
        guarded("start_profile", [this](bool on) { change_start_profile(on); }));
}

void CompanyActions::show_record()
{
    panel_->show_record();
    choose_in_list(preset_list_, to_qt(forms_.seller_profile));
    show_start_profile();
}

bool CompanyActions::has_choice() const
{
    return !preset_list_->currentText().isEmpty();
}

QStringList CompanyActions::names() const
{
    if (const auto names = presets_.names(); !names.empty())
        return to_qt_list(names);
    try {
        return database_names(tab_);
    } catch (const std::exception& error) {
        LOG.warning("Firmen nicht lesbar: {}", error.what());
        return {};
    }
}

void CompanyActions::refresh_lists()
{
    fill_list(preset_list_, to_qt_list(presets_.names()), to_qt(forms_.seller_profile));
    refresh_database_list(database_list_->currentText());
    show_start_profile();
}

void CompanyActions::refresh_database_list(const QString& choice)
{
    try {
        fill_list(database_list_, QStringList("") + database_names(tab_), choice);
    } catch (const std::exception& error) {
        LOG.warning("Firmenliste nicht lesbar: {}", error.what());
    }
}

void CompanyActions::show_start_profile()
{
    const auto chosen = from_qt(preset_list_->currentText());
    is_start_profile_->setChecked(!chosen.empty() && chosen == start_profile_.name());
}

void CompanyActions::change_start_profile(bool on)
{
    const auto chosen = from_qt(preset_list_->currentText());
    if (chosen.empty())
        notify_info("Standardprofil", "Bitte zuerst ein Firmenprofil auswählen.", &tab_);
    else if (on || start_profile_.name() == chosen)
        tab_.attempt("Standardprofil konnte nicht gespeichert werden:\n",
            [&] { start_profile_.set_name(on ? chosen : ""); });
    show_start_profile();
}

// Documents of a company that is also in the database carry its id, whichever list it was chosen from.
CompanyActions::Profile CompanyActions::profile_of(const Json& preset, const std::string& name) const
{
    auto company = sales::company_from_preset(preset);
    auto stored = find_stored(company.name);
    auto id = stored ? trimmed(stored->company_profile_id) : std::string();
    if (id.empty() && forms_.active_company_profile_label == name)
        id = forms_.active_company_profile_id;
    return {name, std::move(id), std::move(company), std::move(stored)};
}

CompanyActions::Profile CompanyActions::profile_of(const parties::Company& company)
{
    return {trimmed(company.name), trimmed(company.company_profile_id), sales::form_from_company(company),
        company};
}

std::optional<CompanyActions::Profile> CompanyActions::find(const std::string& name) const
{
    if (name.empty())
        return std::nullopt;
    if (const auto preset = presets_.find(name))
        return profile_of(*preset, name);
    try {
        if (const auto company = Companies(*tab_.store()).get_company_profile(name))
            return profile_of(*company);
    } catch (const std::exception& error) {
        LOG.warning("Firma nicht aus der Datenbank geladen: {}", error.what());
    }
    return std::nullopt;
}

std::optional<parties::Company> CompanyActions::find_stored(const std::string& company_name) const
{
    try {
        if (!trimmed(company_name).empty())
            return Companies(*tab_.store()).get_company_profile(trimmed(company_name));
    } catch (const std::exception& error) {
        LOG.warning("Firmenprofil nicht gefunden: {}", error.what());
    }
    return std::nullopt;
}

void CompanyActions::fill_form(const Profile& profile, bool by_user)
{
    own_.reset();
    loaded_ = profile.stored;
    tab_.change_forms(
        [&](sales::PartyForms& forms) {
            forms.company = profile.company;
            forms.seller_profile = profile.name;
            forms.active_company_profile_id = profile.id;
            forms.active_company_profile_label = profile.name;
        },
        by_user ? ChangedBy::user : ChangedBy::program);
    if (by_user)
        tab_.tell_neighbours([](PartyConsumer& tab) { tab.on_company_chosen(); });
}

void CompanyActions::select(const QString& name)
{
    if (name.isEmpty())
        return;
    tab_.attempt("Firmenprofil konnte nicht geladen werden:\n", [&] {
        if (const auto profile = find(from_qt(name)))
            fill_form(*profile, true);
        else
            notify_warning(
                "Nicht gefunden", "Firmenprofil '" + name + "' nicht in firms.json gefunden.", &tab_);
    });
    show_record();
}

void CompanyActions::load_preset(const QString& name)
{
    const auto wanted = from_qt(name);
    const auto record = presets_.find(wanted);
    if (!record) {
        LOG.warning("Firmenprofil '{}' nicht gefunden", wanted);
        return;
    }
    auto profile = profile_of(*record, wanted);
    profile.company = sales::company_from_preset(*record, sales::PresetKeys::current);
    fill_form(profile, false);
}

void CompanyActions::load_start_profile()
{
    const auto names = presets_.names();
    try {
        if (const auto profile = find(start_profile_.choose(names))) {
            fill_form(*profile, false);
        } else if (const auto company = Companies(*tab_.store()).get_company()) {
            fill_form(profile_of(*company), false);
            choose_in_list(database_list_, to_qt(company->name));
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
    if (!own_)
        return;
    const auto own = *std::exchange(own_, std::nullopt);
    if (!belong_together(own, forms_))
        for (const auto& name : {forms_.active_company_profile_label, forms_.company.name})
            if (const auto profile = find(trimmed(name))) {
                fill_form(*profile, false);
                return;
            }
    tab_.change_forms(
        [&](sales::PartyForms& forms) {
            forms.company = own.company;
            forms.seller_profile = own.seller_profile;
            forms.active_company_profile_id = own.active_company_profile_id;
            forms.active_company_profile_label = own.active_company_profile_label;
        },
        ChangedBy::program);
}

void CompanyActions::clear_form()
{
    fill_form({}, true);
}

void CompanyActions::start_new_company()
{
    clear_form();
    panel_->set_open(true);
    panel_->findChild<QLineEdit*>("f_name")->setFocus();
}

void CompanyActions::save_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Firmenprofil"}.save([this](const std::string& name) {
        presets_.save(name, sales::company_preset(forms_.company, name));
        own_.reset();
        tab_.change_forms([&](sales::PartyForms& forms) { forms.seller_profile = name; }, ChangedBy::program);
        refresh_lists();
    });
}

void CompanyActions::delete_preset()
{
    PresetActions{tab_, presets_, preset_list_, "Firmenprofil"}.remove([this] {
        if (!tab_.has_open_document())
            clear_form();
        refresh_lists();
    });
}

void CompanyActions::load_from_database()
{
    const auto name = database_list_->currentText();
    if (name.isEmpty()) {
        notify_warning("Hinweis", "Bitte Firma aus DB-Dropdown auswählen.", &tab_);
        return;
    }
    tab_.attempt("Fehler beim Laden: ", [&] {
        for (const auto& company : Companies(*tab_.store()).list_companies()) {
            if (to_qt(company.name).trimmed() != name)
                continue;
            fill_form(profile_of(company), true);
            return;
        }
        notify_error("Fehler", "Firma '" + name + "' nicht gefunden.", &tab_);
    });
}

void CompanyActions::save_to_database()
{
    if (!tab_.may_write())
        return;
    const auto typed = sales::company_from_form(forms_.company);
    const auto name = to_qt(typed.name);
    if (name.isEmpty()) {
        notify_warning("Speichern", "Bitte Firmenname angeben.", &tab_);
        return;
    }
    tab_.attempt("Firma konnte nicht in DB gespeichert werden:\n", [&] {
        const auto company = keep_changes_of_others(typed);
        Companies(*tab_.store()).upsert_company(company);
        own_.reset();
        loaded_ = find_stored(company.name);
        tab_.change_forms(
            [&](sales::PartyForms& forms) {
                if (as_in_form(company) != typed)
                    forms.company = sales::form_from_company(company);
                forms.active_company_profile_id = loaded_ ? trimmed(loaded_->company_profile_id) : "";
                forms.active_company_profile_label = company.name;
                if (forms.seller_profile.empty())
                    forms.seller_profile = company.name;
            },
            ChangedBy::program);
        refresh_database_list(name);
        tab_.tell_lists_changed();
        notify_info("In DB gespeichert", "Firma '" + name + "' in Datenbank gespeichert.", &tab_);
    });
}

// A colleague may have stored the same company since it was chosen: only what differs here replaces his data.
parties::Company CompanyActions::keep_changes_of_others(const parties::Company& typed) const
{
    if (!loaded_ || trimmed(loaded_->name) != typed.name)
        return typed;
    const auto stored = Companies(*tab_.store()).get_company_profile(typed.name);
    return stored ? parties::changes_on(*stored, as_in_form(*loaded_), typed) : typed;
}

// The company in the form is meant, whatever the list shows.
void CompanyActions::delete_from_database()
{
    if (!tab_.may_write())
        return;
    const auto name = trimmed(forms_.company.name);
    if (name.empty()) {
        notify_info("Löschen", "Kein Firmenname im Formular gefunden.", &tab_);
        return;
    }
    if (!notify_confirm(
            "Bestätigen", "Profil '" + to_qt(name) + "' wirklich löschen?", &tab_, {.loses_data = true}))
        return;
    tab_.attempt("Löschen fehlgeschlagen: ", [&] {
        Companies(*tab_.store()).delete_company(name);
        refresh_database_list({});
        tab_.tell_lists_changed();
        notify_info("Löschen", "Profil '" + to_qt(name) + "' wurde in den Papierkorb verschoben.", &tab_);
    });
}

void CompanyActions::restore_in_database()
{
    if (!tab_.may_write())
        return;
    tab_.attempt("Wiederherstellen fehlgeschlagen: ", [this] {
        const auto store = tab_.store();
        Companies companies(*store);
        std::vector<std::string> deleted;
        for (const auto& record : companies.list_deleted_companies())
            deleted.push_back(text_at(record, "name"));
        const auto names = distinct_names(deleted);
        if (names.isEmpty()) {
            notify_info("Restore", "Keine gelöschten Profile vorhanden.", &tab_);
            return;
        }
        const auto choice = ask_option_dialog(&tab_, {"Wiederherstellen", "Profil wählen:", names, {}, true});
        if (!choice)
            return;
        companies.restore_company(from_qt(*choice));
        refresh_database_list(*choice);
        tab_.tell_lists_changed();
        notify_info("Wiederhergestellt", "Profil '" + *choice + "' wiederhergestellt.", &tab_);
    });
}

}
