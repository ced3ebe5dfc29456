#include "ui/editor/save.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_identity.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_export.h"
#include "sales/store/save_coordinator.h"
#include "ui/contracts/letter_look.h"
#include "ui/contracts/status_change.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/document_number.h"
#include "ui/editor/recovered.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::SalesRepository;
using sales::SnapshotSaveReceipt;

const Logger LOG("document_editor");

bool ask_for_generated_number(DocumentEditor& editor)
{
    return notify_confirm("Fehlende Dokumentnummer",
               "Es ist keine Dokumentnummer vorhanden.\n\nMöchten Sie jetzt eine Nummer generieren?", &editor)
        && generate_number(editor);
}

// Where the document is stored, and in place of which version.
struct Target {
    std::string number; // empty: nothing is saved
    std::string based_on;
};

Target ask_for_other_number(DocumentEditor& editor, SalesRepository& repository, const std::string& doc_type,
    const std::string& number)
{
    const auto problem = [&](const QString& other) {
        return repository.document_exists(doc_type, from_qt(other))
            ? "Die Nummer '" + other + "' existiert bereits. Bitte wählen Sie eine andere Nummer."
            : QString();
    };
    const auto other = ask_text(&editor, {"Neues Dokument", "Neue Dokumentnummer:", to_qt(number), problem});
    return other ? Target{from_qt(*other), {}} : Target();
}

// What a customer has in hand exists in one version only.
bool is_issued(const Json& document)
{
    return !sales::can_edit(sales::snapshot_doc_type(document), sales::document_status(document));
}

bool wants_other_number(DocumentEditor& editor, const std::string& doc_type, const Json& issued)
{
    return notify_confirm("Nummer vergeben",
        to_qt(
            fmt::format("{} {} hat den Status „{}“ und wird nicht überschrieben.\n\nMöchten Sie das Dokument "
                        "unter einer anderen Nummer speichern?",
                sales::get_doc_type_label(doc_type), sales::snapshot_primary_id(issued),
                sales::get_status_label(sales::document_status(issued)))),
        &editor, {.ok_text = "Andere Nummer", .cancel_text = "Abbrechen"});
}

Answer ask_to_replace(DocumentEditor& editor, const std::string& number, bool is_own)
{
    return notify_question("Dokument überschreiben?",
        "Ein Dokument mit der Nummer '" + to_qt(number)
            + "' existiert bereits.\n\nWenn Sie fortfahren, wird der vorhandene Datensatz überschrieben.\n"
              "Hinweis: Bereits erzeugte PDF/XML im Archiv/Export können dadurch ungültig werden.\n\n"
              "Ja = Überschreiben\nNein = Als neues Dokument speichern\nAbbrechen = Vorgang abbrechen",
        &editor, {.enter = is_own ? Answer::yes : Answer::no});
}

Target choose_target(DocumentEditor& editor, SalesRepository& repository, bool takes_status)
{
    const auto type = editor.form().current_doc_type;
    const auto number = trimmed(editor.form().doc_number);
    const bool is_own = number == editor.form().current_doc_id;
    const Target own{number, is_own ? editor.form().last_saved_snapshot_id : std::string()};
    const auto stored = editor.is_saved() ? std::nullopt : repository.load_document(type, number);
    if (!stored)
        return own;
    if (is_issued(*stored))
        return wants_other_number(editor, type, *stored)
            ? ask_for_other_number(editor, repository, type, number)
            : Target();
    // Who issues his own draft has said already that this one counts.
    if (is_own && takes_status)
        return own;
    const auto answer = ask_to_replace(editor, number, is_own);
    if (answer == Answer::no)
        return ask_for_other_number(editor, repository, type, number);
    if (answer == Answer::cancel)
        return {};
    // A number that is only written alike stays beside this one.
    const bool is_same = sales::snapshot_primary_id(*stored) == number;
    return is_own ? own : Target{number, is_same ? text_at(*stored, "meta.snapshot_id") : std::string()};
}

// Nothing when the user leaves the version that somebody else has stored meanwhile.
std::optional<SnapshotSaveReceipt> write(
    DocumentEditor& editor, SalesRepository& repository, Json& snapshot, sales::SaveOptions options)
{
    try {
        return repository.save_document_snapshot(snapshot, options);
    } catch (const sales::SaveConflict& conflict) {
        const auto stored = repository.load_document(options.doc_type, sales::snapshot_primary_id(snapshot));
        if (stored && is_issued(*stored))
            throw;
        if (!notify_confirm("Dokument wurde geändert",
                to_qt(std::string_view(conflict.what()))
                    + "\n\nMöchten Sie die andere Fassung überschreiben?",
                &editor, {.loses_data = true}))
            return {};
        options.based_on = stored ? text_at(*stored, "meta.snapshot_id") : std::string();
        return repository.save_document_snapshot(snapshot, options);
    }
}

void show_saved(DocumentEditor& editor, const SalesRepository& repository, const SnapshotSaveReceipt& receipt)
{
    remove_recovery_copies(editor.state());
    editor.set_saved(receipt, repository);
    auto& app = editor.app();
    app.dispatcher().post([&app] { app.documents_changed(); });
    app.notify(QString("Dokument gespeichert: %1 %2 (%3)")
                   .arg(to_qt(sales::get_doc_type_label(receipt.doc_type)), to_qt(receipt.doc_id),
                       to_qt(sales::get_status_label(receipt.status))),
        Notice::ok);
}

// What a customer has in hand stays as it is.
bool is_open_for_changes(DocumentEditor& editor)
{
    const auto& form = editor.form();
    if (form.last_saved_snapshot_id.empty() || !editor.has_unsaved_changes() || editor.can_edit())
        return true;
    const auto way = form.current_doc_type == sales::DocumentType::INVOICE
        ? "Erstellen Sie eine Stornorechnung oder eine Korrekturrechnung, die diese Rechnung nennt."
        : "Laden Sie das Dokument im Workflow als Vorlage, um ein neues daraus zu machen.";
    notify_warning("Nicht gespeichert",
        to_qt("Das Dokument hat den Status „" + sales::get_status_label(form.status)
            + "“ und kann nicht mehr geändert werden.\n\n" + way),
        &editor);
    return false;
}

// What a customer has in hand exists in one version only.
bool accepts_stored_version(DocumentEditor& editor)
{
    return notify_confirm("Gespeicherte Fassung",
        to_qt("Das Dokument hat den Status „" + sales::get_status_label(editor.form().status)
            + "“. Ihre Änderungen gehören nicht dazu.\n\nDie gespeicherte Fassung ausgeben?"),
        &editor, {.ok_text = "Ausgeben", .cancel_text = "Abbrechen"});
}

// All questions come first: what is built is what the user sees when he has answered them.
std::optional<SnapshotSaveReceipt> store(
    DocumentEditor& editor, SalesRepository& repository, const std::string& new_status)
{
    if (!take_in_fields(editor) || !is_open_for_changes(editor))
        return {};
    if (trimmed(editor.form().doc_number).empty() && !ask_for_generated_number(editor))
        return {};
    const auto target = choose_target(editor, repository, !new_status.empty());
    if (target.number.empty())
        return {};
    if (target.number != trimmed(editor.form().doc_number))
        editor.change_form([&](sales::EditorForm& form) { form.doc_number = target.number; });
    complete_date(editor);
    auto build = editor.build_document();
    if (!build.ok()) {
        notify_warning("Warnung", to_qt(build.error), &editor);
        return {};
    }
    auto& snapshot = build.snapshot;
    if (const auto& context = editor.form().workflow_link_context; !context.empty())
        set_path(snapshot, "meta.workflow_link_context", context);
    if (!new_status.empty()) {
        take_present_look(snapshot, editor.app());
        if (!enter_confirmed_status(repository, snapshot, new_status, &editor))
            return {};
    }
    const auto receipt = write(
        editor, repository, snapshot, {editor.form().current_doc_type, target.based_on, !new_status.empty()});
    if (receipt)
        show_saved(editor, repository, *receipt);
    return receipt;
}

// The same, and the user is told of every failure.
std::optional<SnapshotSaveReceipt> try_to_store(
    DocumentEditor& editor, SalesRepository& repository, const std::string& new_status)
{
    const auto tell = [&](const char* kind, const std::exception& error) {
        LOG.error("Fehler beim Speichern: {}: {}", kind, error.what());
        notify_error("Fehler",
            QString("Dokument konnte nicht gespeichert werden:\n\n%1: %2").arg(kind, QString(error.what())),
            &editor);
    };
    try {
        return store(editor, repository, new_status);
    } catch (const sales::InvalidDocument& error) {
        notify_warning("Validierung fehlgeschlagen",
            QString("Dokument konnte nicht gespeichert werden:\n\n") + error.what(), &editor);
    } catch (const sales::PermissionError& error) {
        tell("Berechtigung", error);
    } catch (const sales::SaveConflict& error) {
        tell("Konflikt", error);
    } catch (const sales::StorageError& error) {
        if (!error.recovery_copy().empty()) {
            editor.keep_until_saved(error.recovery_copy());
            notify_warning("Sicherungskopie",
                "Das Dokument wurde als Datei gesichert:\n" + to_qt(error.recovery_copy()), &editor);
        }
        tell("Datenbank", error);
    } catch (const std::exception& error) {
        tell("Fehler", error);
    }
    return {};
}

}

std::vector<sales::FormProblem> fields_to_mend(const DocumentEditor& editor)
{
    const bool is_issued = editor.is_saved() && !editor.can_edit();
    return is_issued ? std::vector<sales::FormProblem>() : sales::unreadable_fields(editor.form());
}

bool take_in_fields(DocumentEditor& editor)
{
    editor.finish_typing();
    QStringList messages;
    for (const auto& problem : fields_to_mend(editor))
        messages << to_qt(problem.message);
    if (messages.isEmpty())
        return true;
    notify_warning("Eingaben prüfen", "Bitte zuerst berichtigen:\n\n" + messages.join("\n"), &editor);
    return false;
}

void complete_date(DocumentEditor& editor)
{
    if (editor.can_edit() && trimmed(editor.form().doc_date).empty())
        editor.change_form([](sales::EditorForm& form) { form.doc_date = to_iso(today()); });
}

bool save_open_document(DocumentEditor& editor, const std::string& new_status)
{
    if (!editor.has_active_document()) {
        notify_info("Kein Dokument geöffnet",
            "Bitte zuerst ein neues Dokument anlegen oder ein bestehendes Dokument laden.", &editor);
        return false;
    }
    auto& app = editor.app();
    sales::SaveCoordinator coordinator(app.repositories(), &app);
    const auto result = coordinator.user_save(
        [&](SalesRepository& repository) { return try_to_store(editor, repository, new_status); });
    // A refused right and a failed save have told the user themselves.
    const auto& code = coordinator.last_error().code;
    if (!code.empty() && code != "shared_db_write_denied")
        notify_error(
            "Fehler", "Dokument konnte nicht gespeichert werden:\n\n" + to_qt(result.error), &editor);
    return result.ok;
}

bool change_open_status(DocumentEditor& editor, const std::string& status)
{
    const auto& form = editor.form();
    const sales::StatusChange change{form.current_doc_type, form.current_doc_id,
        sales::validate_status(form.current_doc_type, form.status), status, form.last_saved_snapshot_id};
    if (change.to.empty() || change.to == change.from)
        return true;
    if (trimmed(form.doc_number).empty()) {
        notify_info("Status",
            "Statusänderung über das Dropdown ist nur für bereits gespeicherte Dokumente verfügbar.",
            &editor);
        return false;
    }
    if (!editor.is_saved())
        return may_take_status(change, &editor) && save_open_document(editor, change.to);
    if (!change_status(editor.app(), change, &editor))
        return false;
    editor.on_documents_changed();
    return true;
}

SaveForOutput offer_save_for_output(DocumentEditor& editor)
{
    if (editor.is_saved())
        return SaveForOutput::saved;
    if (!editor.form().last_saved_snapshot_id.empty() && !editor.can_edit())
        return accepts_stored_version(editor) ? SaveForOutput::saved : SaveForOutput::cancel;
    const auto answer = notify_question("Hinweis",
        "Dieser Stand ist noch nicht in der Datenbank gespeichert. Möchten Sie jetzt speichern, damit "
        "PDF/XML im "
        "Archiv & Export verfügbar ist?",
        &editor);
    if (answer == Answer::no)
        return SaveForOutput::without_saving;
    const bool saved = answer == Answer::yes && save_open_document(editor) && editor.is_saved();
    return saved ? SaveForOutput::saved : SaveForOutput::cancel;
}

}
