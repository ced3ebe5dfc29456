#include "ui/editor/save.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/letter/specification_page.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_export.h"
#include "sales/store/save_coordinator.h"
#include "ui/contracts/letter_look.h"
#include "ui/contracts/status_request.h"
#include "ui/editor/document_number.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/recovered.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::SalesRepository;
using sales::SnapshotSaveReceipt;

const Logger LOG("document_editor");

bool ask_for_generated_number(ShownDocument& shown)
{
    return notify_confirm("Fehlende Dokumentnummer",
               "Es ist keine Dokumentnummer vorhanden.\n\nMöchten Sie jetzt eine Nummer generieren?",
               shown.window())
        && generate_number(shown);
}

// Where the document is stored, and in place of which version.
struct Target {
    std::string number; // empty: nothing is saved
    std::string based_on;
};

Target ask_for_other_number(
    ShownDocument& shown, SalesRepository& repository, const std::string& doc_type, const std::string& number)
{
    const auto problem = [&](const QString& other) {
        return repository.document_exists(doc_type, from_qt(other))
            ? "Die Nummer '" + other + "' existiert bereits. Bitte wählen Sie eine andere Nummer."
            : QString();
    };
    const auto other
        = ask_text(shown.window(), {"Neues Dokument", "Neue Dokumentnummer:", to_qt(number), problem});
    return other ? Target{from_qt(*other), {}} : Target();
}

// What a customer has in hand exists in one version only.
bool is_issued(const Json& document)
{
    return !sales::can_edit(sales::document_type(document), sales::document_status(document));
}

bool wants_other_number(ShownDocument& shown, const std::string& doc_type, const Json& issued)
{
    return notify_confirm("Nummer vergeben",
        to_qt(
            fmt::format("{} {} hat den Status „{}“ und wird nicht überschrieben.\n\nMöchten Sie das Dokument "
                        "unter einer anderen Nummer speichern?",
                sales::get_doc_type_label(doc_type), sales::snapshot_primary_id(issued),
                sales::get_status_label(sales::document_status(issued)))),
        shown.window(), {.ok_text = "Andere Nummer", .cancel_text = "Abbrechen"});
}

Answer ask_to_replace(ShownDocument& shown, const std::string& number, bool is_own)
{
    return notify_question("Dokument überschreiben?",
        "Ein Dokument mit der Nummer '" + to_qt(number) + "' existiert bereits."
            + (is_own ? "" : " Es ist ein anderes als das, das Sie hier bearbeiten.")
            + "\n\nWenn Sie fortfahren, wird der vorhandene Datensatz überschrieben.\n"
              "Hinweis: Bereits erzeugte PDF/XML im Archiv/Export können dadurch ungültig werden.\n\n"
              "Ja = Überschreiben\nNein = Als neues Dokument speichern\nAbbrechen = Vorgang abbrechen",
        shown.window(), {.enter = is_own ? Answer::yes : Answer::no, .is_foreseen = is_own});
}

Target choose_target(ShownDocument& shown, SalesRepository& repository, bool takes_status)
{
    const auto type = shown.form().current_doc_type;
    const auto number = trimmed(shown.form().doc_number);
    const bool is_own = number == shown.form().current_doc_id;
    const Target own{number, is_own ? shown.form().last_saved_snapshot_id : std::string()};
    const auto stored = shown.is_saved() ? std::nullopt : repository.find_number_holder(type, number);
    if (!stored)
        return own;
    if (is_issued(*stored))
        return wants_other_number(shown, type, *stored)
            ? ask_for_other_number(shown, repository, type, number)
            : Target();
    // Who issues his own draft has said already that this one counts.
    if (is_own && takes_status)
        return own;
    const auto answer = ask_to_replace(shown, number, is_own);
    if (answer == Answer::no)
        return ask_for_other_number(shown, repository, type, number);
    if (answer == Answer::cancel)
        return {};
    // A number that is only written alike stays beside this one.
    const bool is_same = sales::snapshot_primary_id(*stored) == number;
    return is_own ? own : Target{number, is_same ? text_at(*stored, "meta.snapshot_id") : std::string()};
}

// With its files, which may go to a share.
SnapshotSaveReceipt save_beside_window(
    ShownDocument& shown, SalesRepository& repository, Json& snapshot, const sales::SaveOptions& options)
{
    SnapshotSaveReceipt receipt;
    run_with_progress(shown.window(), "Das Dokument wird gespeichert …", [&] {
        receipt = repository.save_document_snapshot(snapshot, options);
        pdf::share_specification(snapshot);
    });
    return receipt;
}

// Nothing when the user leaves the version that somebody else has stored meanwhile.
std::optional<SnapshotSaveReceipt> write(
    ShownDocument& shown, SalesRepository& repository, Json& snapshot, sales::SaveOptions options)
{
    try {
        return save_beside_window(shown, repository, snapshot, options);
    } catch (const sales::SaveConflict& conflict) {
        const auto stored
            = repository.find_number_holder(options.doc_type, sales::snapshot_primary_id(snapshot));
        if (stored && is_issued(*stored))
            throw;
        if (!notify_confirm("Dokument wurde geändert",
                to_qt(std::string_view(conflict.what()))
                    + "\n\nMöchten Sie die andere Fassung überschreiben?",
                shown.window(), {.loses_data = true}))
            return {};
        options.based_on = stored ? text_at(*stored, "meta.snapshot_id") : std::string();
        return save_beside_window(shown, repository, snapshot, options);
    }
}

void show_saved(ShownDocument& shown, const SalesRepository& repository, const SnapshotSaveReceipt& receipt)
{
    remove_recovery_copies(shown.state());
    const auto former = shown.form().current_doc_id;
    shown.set_saved(receipt, repository);
    auto& app = shown.app();
    app.dispatcher().post([&app] { app.documents_changed(); });
    const auto saved = QString("Dokument gespeichert: %1 %2 (%3)")
                           .arg(to_qt(sales::get_doc_type_label(receipt.doc_type)), to_qt(receipt.doc_id),
                               to_qt(sales::get_status_label(receipt.status)));
    // Whoever has only corrected the number would send both.
    if (!former.empty() && former != receipt.doc_id && repository.document_exists(receipt.doc_type, former))
        app.notify(saved + "\nUnter der bisherigen Nummer " + to_qt(former) + " steht es weiterhin.",
            Notice::warning);
    else
        app.notify(saved, Notice::ok);
}

// What a customer has in hand stays as it is.
bool is_open_for_changes(ShownDocument& shown, const std::string& new_status)
{
    const auto& form = shown.form();
    if (form.last_saved_snapshot_id.empty() || !shown.has_unsaved_changes() || shown.can_edit())
        return true;
    const auto way = !new_status.empty()
        ? "Um nur den Status zu ändern, schließen Sie es, ohne zu speichern, und öffnen Sie es wieder."
        : form.current_doc_type == sales::DocumentType::INVOICE
        ? "Laden Sie die Rechnung im Workflow als Vorlage, und machen Sie daraus eine Stornorechnung oder "
          "eine Korrekturrechnung, die diese Rechnung nennt."
        : "Laden Sie das Dokument im Workflow als Vorlage, um ein neues daraus zu machen.";
    notify_warning("Nicht gespeichert",
        to_qt("Das Dokument hat den Status „" + sales::get_status_label(form.status)
            + "“ und kann nicht mehr geändert werden.\n\n" + way),
        shown.window());
    return false;
}

// What a customer has in hand exists in one version only.
bool accepts_stored_version(ShownDocument& shown)
{
    return notify_confirm("Gespeicherte Fassung",
        to_qt("Das Dokument hat den Status „" + sales::get_status_label(shown.form().status)
            + "“. Ihre Änderungen gehören nicht dazu.\n\nDie gespeicherte Fassung ausgeben?"),
        shown.window(), {.ok_text = "Ausgeben", .cancel_text = "Abbrechen"});
}

// All questions come first: what is built is what the user sees when he has answered them.
std::optional<SnapshotSaveReceipt> store(
    ShownDocument& shown, SalesRepository& repository, const std::string& new_status)
{
    if (!take_in_fields(shown) || !is_open_for_changes(shown, new_status))
        return {};
    complete_date(shown);
    if (trimmed(shown.form().doc_number).empty() && !ask_for_generated_number(shown))
        return {};
    const auto target = choose_target(shown, repository, !new_status.empty());
    if (target.number.empty())
        return {};
    if (target.number != trimmed(shown.form().doc_number))
        shown.change_form([&](sales::EditorForm& form) { form.doc_number = target.number; });
    auto build = shown.build_document();
    if (!build.ok()) {
        notify_warning("Warnung", to_qt(build.error), shown.window());
        return {};
    }
    auto& snapshot = build.snapshot;
    if (const auto& context = shown.form().workflow_link_context; !context.empty())
        set_path(snapshot, "meta.workflow_link_context", context);
    if (!new_status.empty()) {
        take_present_look(snapshot, shown.app());
        if (!enter_confirmed_status(repository, snapshot, new_status, shown.window()))
            return {};
    }
    const auto receipt = write(
        shown, repository, snapshot, {shown.form().current_doc_type, target.based_on, !new_status.empty()});
    if (receipt)
        show_saved(shown, repository, *receipt);
    return receipt;
}

// The same, and the user is told of every failure.
std::optional<SnapshotSaveReceipt> try_to_store(
    ShownDocument& shown, SalesRepository& repository, const std::string& new_status)
{
    const auto tell = [&](const char* kind, const std::exception& error) {
        LOG.error("Fehler beim Speichern: {}: {}", kind, error.what());
        notify_error("Fehler",
            QString("Dokument konnte nicht gespeichert werden:\n\n%1: %2").arg(kind, reason_of(error)),
            shown.window());
    };
    try {
        return store(shown, repository, new_status);
    } catch (const sales::InvalidDocument& error) {
        notify_warning("Validierung fehlgeschlagen",
            QString("Dokument konnte nicht gespeichert werden:\n\n") + reason_of(error), shown.window());
    } catch (const sales::PermissionError& error) {
        tell("Berechtigung", error);
    } catch (const sales::SaveConflict& error) {
        tell("Konflikt", error);
    } catch (const sales::StorageError& error) {
        if (!error.recovery_copy().empty()) {
            shown.keep_until_saved(error.recovery_copy());
            notify_warning("Sicherungskopie",
                "Das Dokument wurde als Datei gesichert:\n" + to_qt(error.recovery_copy()), shown.window());
        }
        tell("Datenbank", error);
    } catch (const std::exception& error) {
        tell("Fehler", error);
    }
    return {};
}

}

bool take_in_fields(ShownDocument& shown)
{
    finish_typing(*shown.window()->window()); // Ctrl+P may come from the master data
    select_typed_parties(shown);
    auto messages = take_refusals(*shown.window()->window());
    for (const auto& problem : shown.fields_to_mend())
        messages << to_qt(problem.message);
    if (messages.isEmpty())
        return true;
    notify_warning("Eingaben prüfen", "Bitte zuerst berichtigen:\n\n" + messages.join("\n"), shown.window());
    return false;
}

void complete_date(ShownDocument& shown)
{
    if (!shown.can_edit())
        return;
    if (trimmed(shown.form().doc_date).empty())
        shown.change_form([](sales::EditorForm& form) { form.doc_date = to_iso(today()); });
    renew_number_of_day(shown); // it may have been proposed last year, or dated in the e-invoice form
}

bool save_open_document(ShownDocument& shown, const std::string& new_status)
{
    if (!shown.has_active_document()) {
        notify_info("Kein Dokument geöffnet",
            "Bitte zuerst ein neues Dokument anlegen oder ein bestehendes Dokument laden.", shown.window());
        return false;
    }
    auto& app = shown.app();
    // Today's settings are no part of what a customer has in hand.
    if (new_status.empty() && shown.is_saved() && !shown.can_edit()) {
        app.notify("Das Dokument ist bereits gespeichert.", Notice::info);
        return true;
    }
    sales::SaveCoordinator coordinator(app.repositories(), &app);
    const auto result = coordinator.user_save(
        [&](SalesRepository& repository) { return try_to_store(shown, repository, new_status); });
    // A refused right and a failed save have told the user themselves.
    const auto& code = coordinator.last_error().code;
    if (!code.empty() && code != "shared_db_write_denied")
        notify_error(
            "Fehler", "Dokument konnte nicht gespeichert werden:\n\n" + to_qt(result.error), shown.window());
    return result.ok;
}

bool change_open_status(ShownDocument& shown, const std::string& status)
{
    const auto& form = shown.form();
    const sales::StatusChange change{form.current_doc_type, form.current_doc_id,
        sales::validate_status(form.current_doc_type, form.status), status, form.last_saved_snapshot_id};
    if (change.to.empty() || change.to == change.from)
        return true;
    if (trimmed(form.doc_number).empty()) {
        notify_info("Status",
            "Statusänderung über das Dropdown ist nur für bereits gespeicherte Dokumente verfügbar.",
            shown.window());
        return false;
    }
    if (!take_in_fields(shown))
        return false;
    if (!shown.is_saved())
        return is_open_for_changes(shown, change.to) && may_take_status(change, shown.window())
            && save_open_document(shown, change.to);
    if (!request_status(shown.app(), change, shown.window()))
        return false;
    shown.follow_stored_version();
    return true;
}

SaveForOutput offer_save_for_output(ShownDocument& shown)
{
    if (shown.is_saved())
        return SaveForOutput::saved;
    if (!shown.form().last_saved_snapshot_id.empty() && !shown.can_edit())
        return accepts_stored_version(shown) ? SaveForOutput::saved : SaveForOutput::cancel;
    const auto answer = notify_question("Hinweis",
        "Dieser Stand ist noch nicht in der Datenbank gespeichert. Möchten Sie jetzt speichern, damit "
        "PDF/XML im Archiv & Export verfügbar ist?",
        shown.window());
    if (answer == Answer::no)
        return SaveForOutput::without_saving;
    const bool saved = answer == Answer::yes && save_open_document(shown) && shown.is_saved();
    return saved ? SaveForOutput::saved : SaveForOutput::cancel;
}

}
