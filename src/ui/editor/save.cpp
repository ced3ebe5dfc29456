#include "ui/editor/save.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_export.h"
#include "sales/store/sales_repository.h"
#include "sales/store/save_coordinator.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/document_number.h"
#include "ui/editor/recovered.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

#include <QPointer>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::SalesRepository;

const Logger LOG("document_editor");

std::string ask_for_generated_number(DocumentEditor& editor)
{
    if (!notify_confirm("Fehlende Dokumentnummer",
            "Es ist keine Dokumentnummer vorhanden.\n\nMöchten Sie jetzt eine Nummer generieren?", &editor))
        return {};
    if (!generate_number(editor))
        return {};
    return trimmed(editor.form().doc_number);
}

// What the user wants to happen to the document that has the number already.
struct Target {
    std::string number; // empty: nothing is saved
    std::optional<std::string> based_on;
};

std::string ask_for_other_number(DocumentEditor& editor, SalesRepository& repository,
    const std::string& doc_type, const std::string& number)
{
    const auto problem = [&](const QString& other) {
        return repository.document_exists(doc_type, from_qt(other))
            ? "Die Nummer '" + other + "' existiert bereits. Bitte wählen Sie eine andere Nummer."
            : QString();
    };
    const auto other = ask_text(&editor, {"Neues Dokument", "Neue Dokumentnummer:", to_qt(number), problem});
    return other ? from_qt(*other) : std::string();
}

Target choose_target(DocumentEditor& editor, SalesRepository& repository, const std::string& doc_type,
    const std::string& number)
{
    const auto& form = editor.form();
    const bool is_own = number == form.current_doc_id && doc_type == form.current_doc_type;
    const auto own_version = is_own ? std::optional(form.last_saved_snapshot_id) : std::nullopt;
    if (!repository.document_exists(doc_type, number))
        return {number, own_version.value_or("")};
    if (editor.is_saved())
        return {number, own_version};
    const auto answer = notify_question("Dokument überschreiben?",
        "Ein Dokument mit der Nummer '" + to_qt(number)
            + "' existiert bereits.\n\nWenn Sie fortfahren, wird der vorhandene Datensatz überschrieben.\n"
              "Hinweis: Bereits erzeugte PDF/XML im Archiv/Export können dadurch ungültig werden.\n\n"
              "Ja = Überschreiben\nNein = Als neues Dokument speichern\nAbbrechen = Vorgang abbrechen",
        &editor, {.enter = is_own ? Answer::yes : Answer::no});
    if (answer == Answer::cancel)
        return {};
    if (answer == Answer::yes)
        return {number, own_version};
    return {ask_for_other_number(editor, repository, doc_type, number), std::string()};
}

// Nothing when the user leaves the version that somebody else has stored meanwhile.
std::optional<sales::SnapshotSaveReceipt> write(
    DocumentEditor& editor, SalesRepository& repository, Json& snapshot, sales::SaveOptions options)
{
    try {
        return repository.save_document_snapshot(snapshot, options);
    } catch (const sales::SaveConflict& conflict) {
        if (!options.based_on)
            throw;
        if (!notify_confirm("Dokument wurde geändert",
                to_qt(std::string_view(conflict.what()))
                    + "\n\nMöchten Sie die andere Fassung überschreiben?",
                &editor, {.loses_data = true}))
            return {};
        options.based_on.reset();
        return repository.save_document_snapshot(snapshot, options);
    }
}

void verify(const SalesRepository& repository, const sales::SnapshotSaveReceipt& receipt)
{
    if (receipt.doc_id.empty())
        throw sales::SalesError("Repository lieferte keine gültige Dokument-ID nach dem Speichern");
    if (!repository.load_document(receipt.doc_type, receipt.doc_id))
        throw sales::SalesError(fmt::format(
            "Speichern konnte nicht verifiziert werden ({} {}). Kein persistierter Datensatz gefunden.",
            receipt.doc_type, receipt.doc_id));
}

void show_saved(DocumentEditor& editor, const sales::SnapshotSaveReceipt& receipt)
{
    editor.set_saved(
        {receipt.doc_id, receipt.snapshot_id, receipt.doc_type}, receipt.thread_id, receipt.status);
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

bool store(DocumentEditor& editor, SalesRepository& repository)
{
    if (!take_in_fields(editor) || !is_open_for_changes(editor))
        return false;
    complete_date(editor);
    const auto doc_type = editor.form().current_doc_type;
    auto build = editor.build_document();
    if (!build.ok()) {
        notify_warning("Warnung", to_qt(build.error), &editor);
        return false;
    }
    auto number = trimmed(editor.form().doc_number);
    if (number.empty())
        number = ask_for_generated_number(editor);
    if (number.empty())
        return false;
    const auto target = choose_target(editor, repository, doc_type, number);
    if (target.number.empty())
        return false;
    if (target.number != trimmed(editor.form().doc_number))
        editor.change_form([&](sales::EditorForm& form) { form.doc_number = target.number; });

    auto& snapshot = build.snapshot;
    sales::set_document_number(snapshot, target.number);
    if (const auto& context = editor.form().workflow_link_context; !context.empty())
        set_path(snapshot, "meta.workflow_link_context", context);
    const auto receipt = write(editor, repository, snapshot, {doc_type, target.based_on});
    if (!receipt)
        return false;
    verify(repository, *receipt);
    show_saved(editor, *receipt);
    remove_recovery_copies(editor);
    return true;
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

bool store_document(DocumentEditor& editor, SalesRepository& repository)
{
    const auto tell = [&](const char* kind, const std::exception& error) {
        LOG.error("Fehler beim Speichern: {}: {}", kind, error.what());
        notify_error("Fehler",
            QString("Dokument konnte nicht gespeichert werden:\n\n%1: %2").arg(kind, QString(error.what())),
            &editor);
        return false;
    };
    try {
        return store(editor, repository);
    } catch (const sales::InvalidDocument& error) {
        notify_warning("Validierung fehlgeschlagen",
            QString("Dokument konnte nicht gespeichert werden:\n\n") + error.what(), &editor);
        return false;
    } catch (const sales::PermissionError& error) {
        return tell("Berechtigung", error);
    } catch (const sales::SaveConflict& error) {
        return tell("Konflikt", error);
    } catch (const sales::StorageError& error) {
        if (!error.recovery_copy().empty()) {
            keep_until_saved(editor, error.recovery_copy());
            notify_warning("Sicherungskopie",
                "Das Dokument wurde als Datei gesichert:\n" + to_qt(error.recovery_copy()), &editor);
        }
        return tell("Datenbank", error);
    } catch (const std::exception& error) {
        return tell("Fehler", error);
    }
}

bool save_open_document(DocumentEditor& editor)
{
    if (!editor.has_active_document()) {
        notify_info("Kein Dokument geöffnet",
            "Bitte zuerst ein neues Dokument anlegen oder ein bestehendes Dokument laden.", &editor);
        return false;
    }
    auto& app = editor.app();
    sales::SaveCoordinator coordinator(app.repositories(), &app);
    const auto result = coordinator.user_save(editor);
    // A refused right and a failed save have told the user themselves.
    const auto& code = coordinator.last_error().code;
    if (!code.empty() && code != "shared_db_write_denied")
        notify_error(
            "Fehler", "Dokument konnte nicht gespeichert werden:\n\n" + to_qt(result.error), &editor);
    return result.ok;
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
