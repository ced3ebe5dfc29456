/*
 * Decides for one party, customer or company, whether the fields speak for the document or for
 * someone beside it. The state whose_ governs this: give_to passes data on only for "document" and
 * "next", while "another" and "entered" keep the document's party untouched. Typing moves the
 * state in take_typed, picking from a list goes through look_up or choose, and typed data that
 * must make room wait in aside_ until show_unsaved returns them. Differences between the two kinds
 * come from the function pointers and texts of kind_. Changes of the field record run through the
 * tab, which redraws and calls give_to in turn.
 */
#include "ui/masterdata/party_actions.h"

#include "sales/document/lifecycle.h"
#include "sales/form/form_load.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/masterdata/master_data_tab.h"
#include "ui/masterdata/party_panel.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/qt_text.h"

#include <QComboBox>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

void PartyActions::give_to(sales::PartyForms& document) const
{
    if (!is_beside())
        kind_.copy(document, forms_);
}

void PartyActions::show(Whose whose, const Change& fill)
{
    // Must be set before change_forms, which ends in give_to: with the old state the document
    // could receive a party meant to stand beside it, or miss its own.
    whose_ = whose;
    tab_.change_forms(fill, ChangedBy::program);
}

void PartyActions::show_document()
{
    if (is_beside() && may_replace_typed())
        show(Whose::document, [&](sales::PartyForms& forms) { kind_.copy(forms, tab_.party_forms()); });
}

// Succeeds once per typed party, as the state then leaves "next". Until a document is open the
// data stay marked as typed ahead.
bool PartyActions::hand_over()
{
    if (whose_ != Whose::next || !tab_.has_open_document())
        return false;
    whose_ = Whose::document;
    return true;
}

// Keeps a copy only of what was typed ahead or beside. A looked-up party is stored already, and
// the document's own stays with the document. Resetting the state lets the next change reach the
// document.
void PartyActions::put_aside()
{
    if (whose_ == Whose::next || whose_ == Whose::entered)
        aside_.push_back({forms_, whose_});
    whose_ = Whose::document;
}

void PartyActions::forget_saved()
{
    std::erase_if(aside_, [this](const Typed& typed) { return kind_.is_saved(typed.forms); });
}

bool PartyActions::is_in_document() const
{
    return !is_beside() && tab_.has_open_document();
}

bool PartyActions::shows_unsaved() const
{
    // An open document's own party does not count here, because it is kept with that document.
    // Without an open document the same fields do count, unless they are saved.
    return !is_in_document() && !kind_.is_saved(forms_);
}

bool PartyActions::has_unsaved() const
{
    // With nothing put aside all_of is true, so the answer then rests on the fields alone.
    return shows_unsaved() || !std::ranges::all_of(aside_, kind_.is_saved, &Typed::forms);
}

// Brings back the first unsaved party that was put aside, but not over unsaved fields. Others
// remain in the list for a later call.
void PartyActions::show_unsaved()
{
    const auto unsaved = std::ranges::find_if_not(aside_, kind_.is_saved, &Typed::forms);
    if (shows_unsaved() || unsaved == aside_.end())
        return;
    // Taken out before the erase, which invalidates the iterator. With a document open the party
    // returns beside it, so it cannot replace that document's own.
    const auto typed = std::move(*unsaved);
    aside_.erase(unsaved);
    show(tab_.has_open_document() ? Whose::entered : typed.whose,
        [&](sales::PartyForms& forms) { kind_.copy(forms, typed.forms); });
}

// Typing over a looked-up party turns "another" into "entered"; typing with no document open turns
// "document" into "next". With one open, the party stays the document's unless it is recognised as
// someone else or the document cannot be edited. At the end only "document" and "next" pass the
// typing on.
void PartyActions::take_typed(bool is_another)
{
    if (whose_ == Whose::another)
        whose_ = Whose::entered;
    else if (whose_ == Whose::document && !tab_.has_open_document())
        whose_ = Whose::next;
    else if (whose_ == Whose::document
        && (is_another || !tab_.app().document_editor()->document().can_edit())) {
        whose_ = Whose::entered;
        if (is_another) // whose name came before his number
            take_back_typed();
    }
    if (!is_beside())
        tab_.take_forms(ChangedBy::user);
}

// The document has already received the first keystrokes of the new party, so its own is rebuilt:
// typed parts are forgotten, then the buyer of the last saved version is used where it fits. It
// fits if the names agree and that party was not saved anew since, or if it equals the document's
// present buyer. The fields keep what the user is typing.
void PartyActions::take_back_typed()
{
    const auto& form = tab_.app().document_editor()->document().form();
    const auto repository = tab_.app().repositories().sales_repo();
    const auto stored = repository
        ? repository->load_document(form.current_doc_type, form.last_saved_snapshot_id)
        : std::nullopt;
    tab_.change_document([&](sales::PartyForms& document) {
        auto own = document;
        kind_.forget_typed(own);
        // An address may stand in it alone, or it was saved with the one who was typed.
        const auto saved = sales::load_form(stored.value_or(Json())).parties;
        const bool is_outdated = outdated_version_ == form.last_saved_snapshot_id;
        if ((saved.buyer.name == own.buyer.name && !is_outdated) || saved.buyer == document.buyer)
            copy_buyer(own, saved);
        kind_.copy(document, own);
    });
}

// The order matters: put_aside rescues the typing and points the state at the document, and
// forget_saved then drops copies that are stored by now.
void PartyActions::choose(const Change& fill)
{
    put_aside();
    forget_saved();
    take_refusals(*panel_); // typed for the former one
    // A real copy, since party_forms returns a reference to the record that the next line changes.
    const auto before = tab_.party_forms();
    tab_.change_forms(fill, ChangedBy::user);
    tab_.tell_neighbours([&](PartyConsumer& tab) { (tab.*kind_.on_chosen)(before); });
}

void PartyActions::ask_and_choose(const Change& fill)
{
    if (!is_only_in_document() || tab_.may_lose(kind_.another, kind_.data))
        choose(fill);
}

// True if no name is left once the typed parts are forgotten, though there is one now and it is
// not saved. Choosing another party would then lose this one for good. Data typed ahead ("next")
// are excluded because put_aside keeps them.
bool PartyActions::is_only_in_document() const
{
    const auto& present = tab_.party_forms();
    auto known = present;
    kind_.forget_typed(known);
    return tab_.has_open_document() && whose_ != Whose::next && kind_.name(known).empty()
        && !kind_.name(present).empty() && !kind_.is_saved(present);
}

// Three outcomes: the user keeps his typing, the entry goes into the document, or it is shown
// beside it. In the first case the empty change just redraws, as the list has already moved to the
// new entry.
void PartyActions::look_up(const Change& fill)
{
    if (!may_replace_typed())
        show(whose_, [](sales::PartyForms&) {}); // the list, too, shows it again
    else if (may_go_to_document(fill))
        choose(fill);
    else
        show(Whose::another, fill);
}

void PartyActions::enter_new(const Change& clear)
{
    if (!may_replace_typed())
        return;
    // A lasting party belongs to the next document even while none is open, so an existing one is
    // not cleared; the blank form opens beside it.
    const bool has_document = tab_.has_open_document() || kind_.is_lasting;
    if (has_document && !kind_.name(tab_.party_forms()).empty())
        show(Whose::another, clear);
    else
        choose(clear);
    panel_->enter();
}

// What is typed and stored nowhere is lost only when the user says so.
bool PartyActions::may_replace_typed()
{
    if (shows_unsaved()) {
        if (!tab_.may_lose(kind_.another, kind_.data))
            return false;
        // Takes the fields back to their state without the typing, under the same whose_, so that
        // it is not asked about twice.
        show(whose_, kind_.forget_typed);
    }
    take_refusals(*panel_); // the next one is not to hear of them
    return true;
}

bool PartyActions::may_go_to_document(const Change& fill) const
{
    if (!tab_.has_open_document())
        return true;
    const auto& document = tab_.app().document_editor()->document();
    if (!document.can_edit())
        return false;
    const auto& present = tab_.party_forms();
    // The change is tried on a copy, to learn whom it would bring before anything is altered.
    auto chosen = present;
    fill(chosen);
    if (kind_.name(present).empty() || kind_.is_same(present, chosen))
        return true;
    if (document.form().current_doc_id.empty() && !document.has_unsaved_changes())
        return true; // nothing stands in it yet
    std::vector<parties::PartyEntry> both;
    for (const auto& forms : {present, chosen}) {
        const auto& buyer = forms.buyer;
        both.push_back({{buyer.customer_number, {}, kind_.name(forms), buyer.city, {}, buyer.department},
            buyer.street, {}});
    }
    both = labelled(std::move(both)); // of namesakes "Müller GmbH · Kiel" and "Müller GmbH · Ulm"
    const auto& name = both.front().label;
    const auto& chosen_name = both.back().label;
    // The user could not tell two equal labels apart in the question, so none is asked.
    if (name == chosen_name)
        return true;
    const auto& doc_type = document.form().current_doc_type;
    const auto [words, pronoun] = doc_type == sales::DocumentType::OFFER
        ? std::pair("Das geöffnete Angebot", "es")
        : std::pair(doc_type == sales::DocumentType::INVOICE ? "Die geöffnete Rechnung"
                                                             : "Die geöffnete Auftragsbestätigung",
            "sie");
    // The text comes from kind_ at run time, hence fmt::runtime; its placeholders must suit these
    // four arguments in this order. A "no" makes look_up show the party beside the document.
    auto question = fmt::format(fmt::runtime(kind_.question), words, name, pronoun, chosen_name);
    if (!kind_.is_saved(present))
        question += fmt::format("\n\nWas Sie über {} eingegeben haben, ist nicht gespeichert.", name);
    return notify_confirm(kind_.another, to_qt(question), &tab_, {.loses_data = true});
}

void PartyActions::save_preset(const std::function<std::string(const parties::PartyKey& place)>& store)
{
    if (tell_refusals(*panel_))
        return;
    const QString profile = kind_.profile;
    tab_.attempt(profile + " konnte nicht gespeichert werden:\n", [&] {
        const auto entries = presets_.entries();
        QStringList labels;
        // Labels stand in the order of the entries, so an index found in one is valid in the
        // other: with "Nord" and "Süd", choosing "Süd" gives 1 and the key of entries[1]. A name
        // not found gives -1 and a new key holding only that name.
        for (const auto& entry : entries)
            labels << to_qt(entry.label);
        const auto choice
            = PresetSaveDialog(profile + " speichern", labels, preset_list_->currentText(), &tab_).ask();
        if (!choice)
            return;
        const auto index = labels.indexOf(choice->name);
        const auto name = to_qt(
            store(index < 0 ? parties::PartyKey{.name = from_qt(choice->name)} : entries[size_t(index)].key));
        refresh_lists();
        tab_.tell_lists_changed();
        if (choice->overwrite)
            notify_info("Überschrieben", profile + " '" + name + "' wurde aktualisiert.", &tab_);
        else
            notify_info("Gespeichert", "Neues " + profile + " '" + name + "' erstellt.", &tab_);
    });
}

void PartyActions::delete_preset(const Change& clear)
{
    // Name and key are read before the lists are rebuilt; the last message still needs the name.
    const auto name = preset_list_->currentText();
    const auto preset = chosen_party(preset_list_);
    if (name.isEmpty()) {
        notify_warning("Hinweis", "Kein Preset geladen.", &tab_);
        return;
    }
    if (!notify_confirm("Preset löschen?",
            kind_.profile + QString(" '") + name
                + "' wirklich aus Presets löschen?\n\nHinweis: Daten in der Datenbank bleiben erhalten!",
            &tab_, {.loses_data = true}))
        return;
    tab_.attempt("Preset konnte nicht gelöscht werden:\n", [&] {
        if (!presets_.remove(preset)) {
            notify_info("Hinweis", "Preset '" + name + "' nicht gefunden.", &tab_);
            return;
        }
        // The form is emptied only if no document is open and nothing unsaved stands in it.
        if (!tab_.has_open_document() && !shows_unsaved())
            choose(clear);
        refresh_lists();
        tab_.tell_lists_changed();
        notify_info("Gelöscht", kind_.profile + QString(" '") + name + "' aus Presets entfernt.", &tab_);
    });
}

}
