/*
 * Connects the company form with the presets, the database and the company of an open document.
 * PartyActions holds the shared steps and gets the rules for companies through COMPANIES; changes
 * to the forms travel as functions, mostly from fill_with(). forms_.filled_company remembers what
 * the form was filled with and from which source, which saving needs to tell typed values from
 * given ones. save_to_database() finds the stored record, settles renaming and replacing with the
 * user, writes, updates the presets and shows the result. aside_ and whose_ keep track of the
 * user's own company while a document shows another.
 */
#include "ui/masterdata/company_actions.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "parties/record_audit.h"
#include "sales/parties/party_records.h"
#include "sales/rules/final_check.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/customer_saving.h"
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
using sales::PartySource;

namespace {

const Logger LOG("masterdata");

// Of a shared database they are read from the local copy, while there is one.
std::vector<parties::PartyEntry> database_entries(const MasterDataTab& tab)
{
    std::vector<parties::PartyEntry> entries;
    // A cache that fails is logged and not reported to the caller; the store below is then asked
    // instead. Only errors of the store itself leave this function.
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

bool shows_document(const sales::PartyForms& forms)
{
    return forms.filled_company.source == PartySource::document;
}

template <class Company>
bool has_name(const Company& company, const std::string& name)
{
    return equals_ignoring_case(trimmed(company.name), trimmed(name));
}

// The same company, whatever its data were when the document was written.
bool belong_together(const sales::PartyForms& a, const sales::PartyForms& b)
{
    // Two ids decide alone, even when the names are equal or a company was renamed since. Label
    // and name count only where an id is missing on either side.
    if (!a.active_company_profile_id.empty() && !b.active_company_profile_id.empty())
        return a.active_company_profile_id == b.active_company_profile_id;
    const auto& label = a.active_company_profile_label;
    return (!label.empty() && label == b.active_company_profile_label)
        || trimmed(a.company.name) == trimmed(b.company.name);
}

// Two presets of one company may have two accounts.
std::string name_with_profile(const sales::PartyForms& forms)
{
    const auto name = trimmed(forms.company.name);
    const auto& profile = forms.seller_profile;
    // "Muster GmbH" with the profile "Filiale" becomes "Muster GmbH (Filiale)". With an empty or
    // equal profile the name stands alone, and without a name the profile does.
    return name.empty() || profile.empty() || profile == name ? text_or(name, profile)
                                                              : name + " (" + profile + ")";
}

// is_same compares names including their profile, so two presets of one company count as different
// choices. forget_typed puts back the values the form was filled with.
const PartyKind COMPANIES{.data = "Firmendaten",
    .profile = "Firmenprofil",
    .another = "Andere Firma",
    .question = "{} kommt von {}. Soll {} von {} kommen?",
    .is_lasting = true,
    .presets = PartyPresets::Kind::companies,
    .copy = sales::copy_company,
    .is_saved = [](const sales::PartyForms& forms) { return forms.filled_company.is_saved(forms.company); },
    .forget_typed = [](sales::PartyForms& forms) { forms.company = forms.filled_company.database; },
    .name = name_with_profile,
    .is_same = [](const sales::PartyForms& a,
                   const sales::PartyForms& b) { return name_with_profile(a) == name_with_profile(b); },
    .on_chosen = &PartyConsumer::on_company_chosen};

// The function owns its copy of the company, so it may outlive the caller's. fill_with({}) fills
// in a blank company, as for a new one or after a preset is deleted.
auto fill_with(sales::PresentCompany company)
{
    return [company = std::move(company)](sales::PartyForms& forms) { fill_company(forms, company); };
}

}

CompanyActions::CompanyActions(MasterDataTab& tab, sales::PartyForms& forms)
    : PartyActions(tab, forms, COMPANIES,
        new PartyPanel("company_panel", "Firmendaten (* = Pflichtfeld)", forms.company.country_code,
            [this] { take_typed(); }))
{
    // The lists must exist before refresh_lists() fills them.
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
            {"new_company", "📝", "Neue Firma", Tone::normal, [this] { enter_new(fill_with({})); }},
            {"save_company_preset", "💾", "Firma als Preset speichern", Tone::normal,
                [this] { save_preset(); }},
            {"delete_company_preset", "🗑️", "Preset löschen", Tone::warning,
                [this] { delete_preset(fill_with({})); }},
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
    // activated comes from the user's choice, not from a change by the program, so show_party()
    // can set the list without loading a profile again.
    QObject::connect(preset_list_, &QComboBox::activated, panel_, guarded("company_preset", [this] {
        take_profile(chosen_party(preset_list_), &CompanyActions::look_up);
    }));
    // clicked is not sent by setChecked(), so show_start_profile() can set the tick without
    // writing the setting.
    QObject::connect(is_start_profile_, &QCheckBox::clicked, panel_,
        guarded("start_profile", [this](bool on) { change_start_profile(on); }));
}

void CompanyActions::show_record()
{
    panel_->show_record();
    show_party(preset_list_, {{}, forms_.active_company_profile_id, forms_.seller_profile});
    show_start_profile();
}

// The database is asked only while there are no presets. If it cannot be read, the list is empty
// and the caller gets no error.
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
    show_party(preset_list_, {{}, forms_.active_company_profile_id, forms_.seller_profile});
    // The present choice is read before the list is filled anew, so that it can be chosen again
    // afterwards.
    refresh_database_list(chosen_party(database_list_));
    show_start_profile();
}

void CompanyActions::refresh_database_list(const parties::PartyKey& choice)
{
    try {
        // The entries are read before the list is touched: if the database is out of reach, the
        // former rows stay.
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
    // Without the first test, a form with no profile would show a tick whenever no start profile
    // is set, since both names are empty.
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
    // The click has already changed the tick. It is set again from the stored name, so a click
    // without a chosen profile does not leave it standing.
    show_start_profile();
}

// An empty name finds nothing, even with an id in the key. A failed read gives the same empty
// result as a missing company, so callers cannot tell the two apart.
std::optional<parties::Company> CompanyActions::find_stored(const parties::PartyKey& key) const
{
    try {
        return key.name.empty() ? std::nullopt : Companies(*tab_.store()).find_company(key);
    } catch (const std::exception& error) {
        LOG.warning("Firmenprofil nicht gefunden: {}", error.what());
        return std::nullopt;
    }
}

void CompanyActions::select(const parties::PartyKey& key)
{
    take_profile(key, &CompanyActions::ask_and_choose);
}

// `take` decides how the company gets into the form: a choice in the preset list goes through
// look_up(), a call of select() through ask_and_choose().
void CompanyActions::take_profile(const parties::PartyKey& key, void (CompanyActions::*take)(const Change&))
{
    if (key.empty())
        return;
    tab_.attempt("Firmenprofil konnte nicht geladen werden:\n", [&] {
        if (const auto company = sales::present_company(tab_.app().repositories().repo().get(), key))
            (this->*take)(fill_with(*company));
        else
            notify_warning("Nicht gefunden",
                "Firmenprofil '" + to_qt(key.name) + "' nicht in firms.json gefunden.", &tab_);
    });
    // Runs also when no company was found, so that the list shows the company of the form again
    // and not the failed choice.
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
        // A preset with the wanted name comes first, so the database is asked only when there is
        // none. With the presets "A" and "B" and the wanted name "C", a stored "C" is taken; if
        // that is missing too, choose() picks from "A" and "B".
        auto stored = std::ranges::count(names, wanted) ? std::nullopt : find_stored({.name = wanted});
        // Without presets there is nothing to choose from, so the store's own company steps in.
        // The store may be null here, which is why it is tested.
        if (!stored && names.empty() && store)
            stored = Companies(*store).get_company();
        const auto key = stored ? key_of(*stored) : parties::PartyKey{.name = start_profile_.choose(names)};
        if (const auto company = sales::present_company(store.get(), key)) {
            show(Whose::document, fill_with(*company));
            // Filling the form does not move the database list; it has to be set to the same key.
            show_party(database_list_, key);
        }
    } catch (const std::exception& error) {
        LOG.warning("Preset-Init MasterData: {}", error.what());
    }
}

void CompanyActions::load_start_profile_if_empty()
{
    // Compared with a blank company, so a form with any value in it is not overwritten by the
    // start profile.
    if (tab_.party_forms().company == parties::Company())
        load_start_profile();
}

void CompanyActions::put_aside(const sales::PartyForms& next)
{
    const auto& own = tab_.party_forms();
    // Kept only on the step from the user's own company to that of a document. On the way from one
    // document to the next the form already shows a document's company, which must not be taken
    // for the user's own. One that is already aside is not joined by a second here.
    if (whose_ != Whose::next && aside_.empty() && shows_document(next) && !shows_document(own))
        aside_.push_back({own, Whose::next});
    PartyActions::put_aside();
}

void CompanyActions::show_own()
{
    auto own = tab_.party_forms();
    // Reads `own` by reference: the second call further down looks up the company that was put
    // aside, not the one the document showed.
    const auto find_today = [&]() -> std::optional<sales::PresentCompany> {
        try {
            return company_today(own);
        } catch (const std::exception& error) { // a document closes while its database is out of reach, too
            LOG.warning("Firmenprofil nicht gelesen: {}", error.what());
            return {};
        }
    };
    auto today = find_today();
    // If today's record is not found or cannot be read, there is nothing to match against, and the
    // first company put aside is taken.
    const auto kept = std::ranges::find_if(
        aside_, [&](const Typed& typed) { return !today || belong_together(typed.forms, own); });
    if (kept != aside_.end()) {
        // The forms are moved out before erase() makes the iterator invalid.
        own = std::move(kept->forms);
        aside_.erase(kept);
        today = find_today();
    } else if (today && shows_document(own)) {
        // Nothing suitable was put aside: the document's company stays, but with its data of today
        // instead of those from when the document was written.
        fill_company(own, *today);
    }
    if (today) {
        // Id, profile and label follow the record found today, so that later lookups and the
        // preset list agree with the refreshed values.
        own.filled_company.refill(own.company, today->form, today->source);
        own.active_company_profile_id = today->id;
        own.seller_profile = own.active_company_profile_label = today->profile; // it may have a new name
    }
    forget_saved();
    show(Whose::next, [&](sales::PartyForms& forms) { copy_company(forms, own); });
    load_start_profile_if_empty();
}

bool CompanyActions::has_unsaved() const
{
    // A new one is meant for later documents, too, when it was entered for the open one.
    const bool is_new = trimmed(forms_.filled_company.database.name).empty();
    return PartyActions::has_unsaved() || (is_new && !kind_.is_saved(forms_));
}

std::optional<sales::PresentCompany> CompanyActions::company_today(const sales::PartyForms& forms) const
{
    auto filled = forms;
    filled.company = forms.filled_company.database; // another name may have been typed
    const parties::PartyKey key{{}, forms.active_company_profile_id, trimmed(filled.company.name), {}};
    // A company that came from the database is looked up there first. If it is gone or the read
    // fails, present_company() decides, as it does for the other sources. The result may be empty,
    // and callers have to allow for that.
    if (forms.filled_company.source == PartySource::database)
        if (const auto stored = find_stored(key))
            return sales::to_present(*stored);
    return sales::present_company(tab_.app().repositories().repo().get(), filled);
}

void CompanyActions::save_preset()
{
    PartyActions::save_preset([this](const parties::PartyKey& place) {
        const auto& filled = forms_.filled_company;
        const auto preset = presets_.find(place);
        auto kept = company_today(forms_);
        // If the place already holds a preset of this same company, that preset is the base which
        // the form completes. A preset of another company under that name is not used as a base;
        // it only goes to the audit as the former state.
        if (preset && equals_ignoring_case(trimmed_at(*preset, "name"), trimmed(filled.database.name)))
            kept = {place.name, {}, sales::company_from_preset(*preset), PartySource::presets};
        const auto company = filled.whole(forms_.company, kept);
        presets_.save(place, sales::company_preset(company, place.name));
        if (const auto store = tab_.app().repositories().repo()) // new documents take it from the preset
            parties::audit_saved_company(
                *store, preset ? std::optional(sales::company_from_preset(*preset)) : std::nullopt, company);
        take_saved();
        tab_.change_forms(
            [&](sales::PartyForms& forms) {
                forms.filled_company.save(PartySource::presets, forms.company);
                // An open document keeps the profile name it already has, even if the company is
                // saved under another one.
                if (!is_in_document() || forms.seller_profile.empty())
                    forms.seller_profile = place.name;
            },
            ChangedBy::program);
        return place.name;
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
            look_up(fill_with(sales::to_present(*company)));
        else
            notify_error("Fehler", "Firma '" + database_list_->currentText() + "' nicht gefunden.", &tab_);
    });
}

void CompanyActions::save_to_database()
{
    // Both tests come before anything is read or asked, so a refused save leaves form and stores
    // as they were.
    if (tell_refusals(*panel_) || !tab_.may_write())
        return;
    if (trimmed(forms_.company.name).empty()) {
        notify_warning("Speichern", "Bitte Firmenname angeben.", &tab_);
        return;
    }
    tab_.attempt("Firma konnte nicht in DB gespeichert werden:\n", [this] {
        Companies companies(*tab_.store());
        const auto& filled = forms_.filled_company;
        const auto today = company_today(forms_);
        const auto whole = filled.whole(forms_.company, today);
        const auto name = trimmed(whole.name); // an old document may show a former one
        // Looks up by the id of the form together with the given name; it is used for the former
        // name and for the typed one.
        const auto find = [&](const std::string& called) {
            return companies.find_present_company({{}, forms_.active_company_profile_id, called, {}});
        };
        // The name the company had before the user typed. A document may show an outdated one, so
        // the name of today's record is used for it where there is one.
        const auto& known = shows_document(forms_) && today ? today->form : filled.database;
        const auto former = trimmed(known.name);
        const auto own = find(former);
        auto stored = find(name);
        // The question about a new name comes only if no record has the typed one. With "Alt GmbH"
        // typed over to "Neu GmbH", a yes makes the record of "Alt GmbH" the one to change. A no
        // leaves `stored` empty, and "Neu GmbH" becomes a further company.
        const bool is_renamed = !stored && has_new_name(former, name);
        if (is_renamed)
            stored = own;
        const auto form = stored ? typed_on_stored(*stored, whole, former) : whole;
        // The user kept the existing company of that name; nothing has been written up to here.
        if (!form)
            return;
        const auto company = stored ? sales::changed_by(*form, *stored) : sales::company_from_form(*form);
        const bool is_changed = !stored || company != *stored;
        // An unchanged record is not written, but the steps below still run: a preset may lag
        // behind the database. The former name is passed on only for a renaming.
        if (is_changed)
            companies.upsert_company(company, is_renamed ? former : "");
        // The next choice of a preset would bring the former data back. One of them may have been saved
        // first: the others still need what is new to the database.
        auto before = filled.database;
        auto now = forms_.company;
        // `before` and `now` describe the change that the presets shall take over. Usually it runs
        // from the values filled in to those in the form. For a document, or a record under
        // another name, the filled values are no fitting start, so it runs from the stored record
        // to the new one.
        if (stored && (shows_document(forms_) || !has_name(*stored, before.name))) {
            before = sales::form_from_company(*stored);
            now = *form;
        } else if (shows_document(forms_) && today) {
            before = today->form;
            now = whole;
        }
        // Presets still carry the former name after a renaming and are searched by it;
        // update_presets() goes by the company's name, not by its id.
        const bool is_in_preset = update_presets(is_renamed ? former : name, before, now);
        // Read again, because a new company has its id only after writing. value() throws if the
        // record is missing, which ends the save in the error path.
        const auto saved = companies.find_present_company(key_of(company)).value();
        // The typed name belongs to another record than the one the document had, so it counts as
        // a change of company. Without an open document, or with the same id, the form just takes
        // over the saved state.
        if (is_in_document() && own && own->company_profile_id != saved.company_profile_id) {
            take_back_typed(); // typed over it: does the document go along?
            look_up(fill_with(sales::to_present(saved)));
            refresh_database_list(key_of(saved));
        } else {
            show_stored(saved, is_in_preset);
        }
        tab_.tell_lists_changed();
        auto text = is_changed ? "Firma '" + to_qt(name) + "' in Datenbank gespeichert."
                               : unchanged_text(to_qt(name));
        // A faulty IBAN does not stop the save. It is added to the message, which then appears as
        // information instead of as a plain confirmation.
        const auto fault = sales::fault_of_iban(company.iban);
        if (!fault.empty())
            text += "\n\n" + to_qt(fault);
        const auto tell = is_changed && fault.empty() ? notify_saved : notify_info;
        tell(is_changed ? "In DB gespeichert" : "Nicht gespeichert", text, &tab_);
    });
}

// Nothing when the user keeps another company of that name. `known_name`: of the shown one, as it is today.
std::optional<parties::Company> CompanyActions::typed_on_stored(
    const parties::Company& stored, const parties::Company& whole, const std::string& known_name)
{
    const auto& filled = forms_.filled_company;
    // The typed name has led to a record that is not the shown company. Replacing it takes the
    // whole form, not just what was typed, and needs the user's consent.
    if (!has_name(stored, known_name))
        return notify_confirm("Firma vorhanden",
                   to_qt("Es gibt schon eine Firma „" + stored.name
                       + "“.\n\nSollen ihre Daten ersetzt werden?"),
                   &tab_, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true})
            ? std::optional(whole)
            : std::nullopt;
    // For the company's own record, what was typed is laid over the stored data, so that values
    // the form merely shows from elsewhere do not replace newer ones.
    const auto kept = sales::form_from_company(stored);
    const auto typed = sales::with_typed_address(
        filled.typed_on(kept, PartySource::database, forms_.company), kept, forms_.company);
    // Both versions are applied to the record and compared. They differ if the preset would change
    // more than the user typed; then the user decides whether its values go to the database too.
    const bool is_other_preset = filled.source == PartySource::presets
        && sales::changed_by(typed, stored) != sales::changed_by(whole, stored);
    return is_other_preset && may_take_over_preset(forms_.seller_profile, trimmed(stored.name), &tab_)
        ? whole
        : typed;
}

// What came from a preset, or belongs to an open document, stays as it is shown.
void CompanyActions::show_stored(const parties::Company& stored, bool is_in_preset)
{
    take_saved();
    const bool is_open = is_in_document();
    const auto company = sales::to_present(stored);
    tab_.change_forms(
        [&](sales::PartyForms& forms) {
            auto& filled = forms.filled_company;
            // True when the form was filled with one company and saved under the name of another.
            // A preset that took the change and is still found under the profile speaks against
            // it: the form then stays with that preset.
            const bool is_another = has_name(stored, forms.company.name)
                && !has_name(stored, filled.database.name)
                && !(is_in_preset && presets_.find({.name = forms.seller_profile}));
            filled.save(PartySource::database, forms.company);
            if (is_in_preset)
                filled.save(PartySource::presets, forms.company);
            // Values from the database are refreshed as stored. An open document and a form filled
            // from a preset keep what they show.
            if (!is_open && filled.source == PartySource::database)
                filled.refill(forms.company, company.form, PartySource::database);
            // Up to here the form has only been marked as saved. Id, label and profile stay as
            // they are for a document's company, or for an open document that has a profile,
            // unless the company became another one.
            if (!is_another && (shows_document(forms) || (is_open && !forms.seller_profile.empty())))
                return;
            forms.active_company_profile_id = company.id;
            forms.active_company_profile_label = company.profile;
            // A profile already set is kept, so saving to the database does not take the form away
            // from its preset.
            if (is_another || forms.seller_profile.empty())
                forms.seller_profile = company.profile;
        },
        ChangedBy::program);
    refresh_database_list(key_of(stored));
}

// A company that is saved while no document is open is that of the next one.
void CompanyActions::take_saved()
{
    if (!tab_.has_open_document())
        whose_ = Whose::next;
}

// False when it is another company.
bool CompanyActions::has_new_name(const std::string& former, const std::string& name)
{
    // A company without a former name is new, and a change between upper and lower case is no
    // renaming. Neither case asks the user.
    if (former.empty() || equals_ignoring_case(former, name))
        return false;
    // The start profile may name a company that only the database has. A preset of that name keeps
    // its own name when its company is renamed, so the setting then stays.
    const bool is_start_profile = start_profile_.name() == former && !presets_.find({.name = former});
    const bool is_in_presets = std::ranges::any_of(presets_.entries(), [&](const auto& entry) {
        const auto preset = presets_.find(entry.key);
        return preset && has_name(sales::company_from_preset(*preset), former);
    });
    // Asked only if the former name is known as start profile, in a preset or in the database.
    // Otherwise there is nothing that could be renamed, and the company counts as another.
    if (!(is_start_profile || is_in_presets || find_stored({.name = former}))
        || !notify_confirm("Neuer Name?",
            to_qt("Heißt „" + former + "“ jetzt „" + name
                + "“?\n\nMit „Ja“ bleibt es dieselbe Firma, auch für Entwürfe, Serien und Presets. Mit "
                  "„Nein“ "
                  "ist es eine weitere."),
            &tab_, {.loses_data = true}))
        return false;
    // The setting holds a name, not an id: without this step the next start would look for the
    // former name.
    if (is_start_profile)
        start_profile_.set_name(name);
    return true;
}

// The chosen preset of the company, or its only one, takes what has changed. Several differ on purpose: the
// others follow where they still had the former value. False when none was meant.
bool CompanyActions::update_presets(
    const std::string& company, const parties::Company& before, const parties::Company& now)
{
    // All presets of the company are gathered before the first is saved, because their number
    // decides which one is meant.
    std::vector<std::pair<parties::PartyKey, parties::Company>> own;
    for (const auto& entry : presets_.entries())
        if (const auto preset = presets_.find(entry.key))
            if (auto form = sales::company_from_preset(*preset); has_name(form, company))
                own.emplace_back(entry.key, std::move(form));
    bool has_meant = false;
    for (const auto& [key, preset] : own) {
        const bool is_meant = own.size() == 1 || key.name == forms_.seller_profile;
        // If the phone number changes from 1 to 2, another preset that has 1 follows to 2, while
        // one with 7 keeps its 7. The meant preset goes through changes_on() instead.
        const auto changed
            = is_meant ? changes_on(preset, before, now) : sales::follow_change(preset, before, now);
        if (changed != preset)
            presets_.save(key, sales::company_preset(changed, key.name));
        // Counts the meant preset even if it needed no change, since it then agrees with the saved
        // company as well.
        has_meant = has_meant || is_meant;
    }
    return has_meant;
}

// The company in the form is meant, whatever the list shows.
void CompanyActions::delete_from_database()
{
    if (!tab_.may_write())
        return;
    // Taken from the form as typed, with its id.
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
        // The list is read anew without a choice, since the chosen entry may be the deleted one.
        // The form keeps its data.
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
        // The id of these keys is the number of the deleted row, not that of a company, so they
        // serve for the labels here and not for a lookup.
        for (const auto& record : deleted)
            entries.push_back({.key = {{}, text_at(record, "deleted_row"), trimmed_at(record, "name"),
                                   trimmed_at(record, "city")},
                .street = trimmed_at(record, "street")});
        QStringList labels;
        // The labels have to stay in the order of `deleted`: the record is found again by the
        // position of its label.
        for (const auto& entry : labelled(std::move(entries)))
            labels << to_qt(entry.label);
        if (labels.isEmpty()) {
            notify_info("Restore", "Keine gelöschten Profile vorhanden.", &tab_);
            return;
        }
        const auto choice
            = ask_option_dialog(&tab_, {"Wiederherstellen", "Profil wählen:", labels, {}, true});
        // The user cancelled; nothing has been restored yet.
        if (!choice)
            return;
        // indexOf() gives the first match, so two equal labels would both lead to the first
        // record.
        const Json& record = deleted[size_t(labels.indexOf(*choice))];
        companies.restore_company(as_int(record["deleted_row"]));
        // Asks for the restored company by name, so that the list can show it as chosen.
        refresh_database_list({.name = trimmed_at(record, "name")});
        tab_.tell_lists_changed();
        notify_info("Wiederhergestellt", "Profil '" + *choice + "' wiederhergestellt.", &tab_);
    });
}

}
