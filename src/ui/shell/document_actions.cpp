/*
 * Carries out what the window and other tabs want from the document editor: start, load, extend,
 * print and leave a document. The editor is fetched anew from the app context in each call and may
 * be absent, so nothing about the document is held here. Whatever replaces the document can first
 * pass through confirm_discard, and ending the program goes through confirm_end or, without a
 * user, end_unasked. After a successful start or load the editor's tab is shown and the header
 * status refreshed.
 */
#include "ui/shell/document_actions.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/shell/header_status.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_actions");

constexpr const char* EDITOR_MISSING = "Dokumenten-Editor nicht verfügbar";

}

// False without an editor. The other methods rely on this: once it has answered true they use the
// editor without a further null check.
bool DocumentActions::has_unsaved_changes() const
{
    auto* editor = app_.document_editor();
    return editor && editor->document().has_unsaved_changes();
}

// True means the caller may go on. The other tabs are asked before the document, and a no from
// either ends the matter.
bool DocumentActions::confirm_discard(const QString& action_name) const
{
    if (!confirm_leaving_tabs(app_, action_name, true))
        return false;
    if (!has_unsaved_changes())
        return true;
    const auto answer = ask_about_changes(app_.document_editor()->document(), action_name, window_);
    // Answer::no means discard, so the action goes on; what remains besides yes is cancel, which
    // stops it.
    if (answer != Answer::yes)
        return answer == Answer::no;
    app_.document_editor()->save();
    // The changes are looked up again after saving: if any are still there, the save did not go
    // through and the caller must not replace the document.
    return !has_unsaved_changes();
}

bool DocumentActions::confirm_end(const std::optional<WriteRefusal>& refusal) const
{
    constexpr const char* TITLE = "Orvedo beenden";
    if (!confirm_leaving_tabs(app_, TITLE, false))
        return false;
    // Without a refusal the document can be saved as usual, so the ordinary question does. It also
    // covers the case in which only the tabs have something to ask.
    if (!refusal || !has_unsaved_changes())
        return confirm_discard(TITLE);
    if (!confirm_leaving_tabs(app_, TITLE, true))
        return false;
    // Saving is refused here, so yes means keeping the input on this PC rather than storing the
    // document.
    const auto answer = notify_question(TITLE,
        to_qt(refusal->text)
            + "\n\nSollen Ihre Eingaben auf diesem PC aufgehoben werden? Orvedo bietet sie beim nächsten "
              "Start wieder an.",
        window_, {.yes = "Aufheben", .no = "Verwerfen", .cancel = "Nicht beenden"});
    if (answer != Answer::yes)
        return answer == Answer::no;
    const auto problem = app_.document_editor()->keep_for_next_start();
    if (!problem.empty())
        notify_error("Nicht aufgehoben",
            "Ihre Eingaben konnten auf diesem PC nicht aufgehoben werden:\n\n" + to_qt(problem), window_);
    // If the input could not be kept, the program stays open and the user still has it on the
    // screen.
    return problem.empty();
}

void DocumentActions::end_unasked() const
{
    if (!has_unsaved_changes())
        return;
    // An empty text means success. A failure only reaches the log, since a dialog would wait for
    // somebody who is not there.
    if (const auto problem = app_.document_editor()->keep_for_next_start(); !problem.empty())
        LOG.warning("Open document not kept: {}", problem);
}

void DocumentActions::start_new(const QString& doc_type, bool ask_first)
{
    if (ask_first && !confirm_discard("Neues Dokument"))
        return;
    auto* editor = app_.document_editor();
    if (!editor) {
        app_.notify(QString("Fehler bei Neu: ") + EDITOR_MISSING, Notice::error);
        return;
    }
    // A blank type becomes an invoice; others are trimmed and put in capitals, so " oc " is
    // compared below as "OC".
    const auto type
        = doc_type.trimmed().isEmpty() ? QString(sales::DocumentType::INVOICE) : doc_type.trimmed().toUpper();
    try {
        editor->new_document(type);
    } catch (const std::exception& e) {
        const auto problem = "Fehler bei Neu: " + reason_of(e);
        app_.notify(problem, Notice::error);
        notify_error("Neues Dokument", problem, window_);
        // Leaves before the status refresh and the change of tab, so a failed start reports no new
        // document.
        return;
    }
    const auto label = to_qt(doc_type_label(from_qt(type)));
    // Picks the German ending for the label's gender: "Neue Rechnung", but "Neues Angebot".
    const bool neuter
        = type != sales::DocumentType::INVOICE && type != sales::DocumentType::OC; // Angebot, Dokument
    app_.notify((neuter ? "Neues " : "Neue ") + label + " erstellt", Notice::ok);
    app_.refresh_document_status();
    app_.show_neighbour<DocumentEditorAccess>();
}

// Gives false both when the editor turns the snapshot down and when something throws; only the
// exception is logged. The message on the screen comes from open.
bool DocumentActions::load_snapshot(const Json& snapshot)
{
    try {
        auto* editor = app_.document_editor();
        if (!editor)
            throw std::runtime_error(EDITOR_MISSING);
        if (!editor->open_snapshot(snapshot))
            return false;
        app_.show_neighbour<DocumentEditorAccess>();
        app_.refresh_document_status();
        return true;
    } catch (const std::exception& e) {
        LOG.error("Fehler beim Laden des Snapshots in Editor: {}", e.what());
        return false;
    }
}

bool DocumentActions::open(const QString& doc_type, const QString& doc_id, Json snapshot, bool ask_first)
{
    if (ask_first && !confirm_discard("Dokument laden"))
        return false;
    // A snapshot that is passed in wins over the id, which then serves only for the closing
    // message. The repository is asked only when there is an id and no snapshot.
    if (snapshot.is_null() && !doc_id.isEmpty()) {
        try {
            const auto sales_repo = app_.repositories().sales_repo();
            // Without a sales repository the result is empty and takes the same "nicht gefunden"
            // path as an unknown id.
            const auto stored = sales_repo
                ? sales_repo->get_document_snapshot(from_qt(doc_type), from_qt(doc_id))
                : std::optional<Json>();
            if (!stored)
                throw std::runtime_error(from_qt("Dokument " + doc_id + " nicht gefunden"));
            snapshot = *stored;
        } catch (const std::exception& e) {
            LOG.error("Fehler beim Öffnen des Dokuments: {}", e.what());
            app_.notify(QString("Fehler beim Laden: ") + reason_of(e), Notice::error);
            return false;
        }
    }
    // Still null when neither id nor snapshot was given, or when the stored snapshot is itself
    // null.
    if (snapshot.is_null())
        snapshot = sales::create_empty_snapshot(from_qt(doc_type));
    if (!load_snapshot(snapshot)) {
        app_.notify("Fehler beim Laden: Das Dokument konnte nicht geöffnet werden.", Notice::error);
        return false;
    }
    app_.notify("Dokument " + (doc_id.isEmpty() ? "Neu" : doc_id) + " geladen", Notice::ok);
    return true;
}

void DocumentActions::add_position()
{
    if (auto* editor = app_.document_editor())
        editor->add_position();
    // The tab is shown even if there was no editor to add a position to.
    app_.show_neighbour<DocumentEditorAccess>();
}

void DocumentActions::make_pdf()
{
    auto* editor = app_.document_editor();
    if (editor && editor->document().has_active_document())
        editor->generate_pdf();
    else
        app_.notify("Kein Dokument geöffnet", Notice::warning);
}

}
