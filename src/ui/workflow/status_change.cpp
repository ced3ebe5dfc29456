/*
 * Carries out one status change on a stored document and tells the user how it ended.
 * change_status refuses incomplete requests, checks the lifecycle rule from the status the caller
 * saw, asks for write access to the shared database and then hands over to change_stored. That
 * loads the snapshot, repeats the rule check if the stored status has moved on, writes, and reads
 * the document again to compare. Standard exceptions from these steps end in change_status, which
 * turns them into a dialog and false.
 */
#include "ui/workflow/status_change.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("workflow");

// The constant false lets a caller report and leave in one return, or put the call to the right of
// || as is_allowed does, where it runs on a refusal alone.
bool fail(const QString& title, const std::string& message, QWidget* window)
{
    notify_error(title, to_qt(message), window);
    return false;
}

// Looks in the same three places that set_status fills. The result is normalised but change.to is
// compared with it as it came, so the caller has to pass the target in its normalised spelling.
std::string stored_status(const Json& snapshot)
{
    return sales::normalize_status(first_text(snapshot, {"meta.status", "doc.status", "status"}));
}

bool is_allowed(const StatusChange& change, const std::string& from, QWidget* window)
{
    const auto check
        = sales::DocumentLifecycleManager::validate_status_transition(change.doc_type, from, change.to);
    return check.allowed || fail("Fehler", "Transition nicht erlaubt:\n" + check.reason, window);
}

const char* write_label(const std::string& doc_type)
{
    if (doc_type == DocumentType::OFFER)
        return "Angebot aktualisieren";
    return doc_type == DocumentType::OC ? "Auftragsbestaetigung aktualisieren" : "Dokument speichern";
}

// All three places get the new status; one left with the old value could be what stored_status
// finds on the next read.
void set_status(Json& snapshot, const StatusChange& change)
{
    set_path(snapshot, "meta.doc_type", change.doc_type);
    for (const char* path : {"meta.status", "doc.status", "status"})
        set_path(snapshot, path, change.to);
    set_path(snapshot, "meta.status_updated_at", local_now_iso());
}

// Offers and order confirmations are updated under their id. For other types the whole snapshot is
// saved, and an empty id in the answer counts as failure.
bool store(sales::SalesRepository& repository, const StatusChange& change, Json& snapshot)
{
    if (change.doc_type == DocumentType::OFFER)
        return repository.update_offer(change.doc_id, snapshot);
    if (change.doc_type == DocumentType::OC)
        return repository.update_oc(change.doc_id, snapshot);
    return !repository.save_document_snapshot(snapshot, {change.doc_type, std::nullopt}).doc_id.empty();
}

bool change_stored(sales::SalesRepository& repository, const StatusChange& change, QWidget* window)
{
    const auto name = change.doc_type + " " + change.doc_id;
    auto snapshot = repository.load_document(change.doc_type, change.doc_id);
    if (!snapshot)
        return fail("Fehler", "Snapshot fuer " + name + " konnte nicht geladen werden.", window);
    // The caller's list may be older than what somebody else has stored.
    if (const auto from = stored_status(*snapshot);
        from != change.from && from != change.to && !is_allowed(change, from, window))
        return false;

    LOG.info("Status-Aenderung: {} von {} -> {}", name, change.from, change.to);
    set_status(*snapshot, change);
    if (!store(repository, change, *snapshot))
        return fail("Fehler",
            "Status konnte nicht gespeichert werden.\n\nBitte prüfen Sie die Log-Dateien für Details.",
            window);
    // A write that reports success is still checked against what the store now holds, so a status
    // that differs from the target is logged and shown with both values.
    const auto stored = repository.load_document(change.doc_type, change.doc_id);
    if (!stored || stored_status(*stored) == change.to)
        return true;
    LOG.error(
        "Status-Update-Verification FAILED: erwartet {}, erhalten {}", change.to, stored_status(*stored));
    return fail("Status-Update fehlgeschlagen",
        "Der Status wurde nicht korrekt gespeichert.\n\nErwartet: " + change.to + "\nAktuell: "
            + stored_status(*stored) + "\n\nBitte versuchen Sie es erneut oder prüfen Sie die Log-Dateien.",
        window);
}

void show_failure(AppContext& app, const std::exception& error, QWidget* window)
{
    LOG.error("Status-Aenderung fehlgeschlagen: {}", error.what());
    if (notify_confirm("Fehler beim Speichern",
            QString("Status konnte nicht gespeichert werden.\n\n") + error.what(), window,
            {NoticeKind::error, "Logs-Ordner öffnen", "Schließen"}))
        app.open_file(to_qt(get_logs_root()));
}

}

bool change_status(AppContext& app, const StatusChange& change, QWidget* window)
{
    const auto repository = app.repositories().sales_repo();
    if (!repository)
        return fail("Fehler", "Repository ist nicht verfuegbar.", window);
    if (change.doc_type.empty() || change.doc_id.empty())
        return fail("Fehler", "Dokument unvollstaendig (Typ oder ID fehlt).", window);
    // Nothing to change counts as success, without a write and without a notice.
    if (change.to.empty() || change.to == change.from)
        return true;
    // The lifecycle rule comes first, so write access is not asked for when the transition is
    // refused anyway.
    if (!is_allowed(change, change.from, window)
        || !app.ensure_shared_db_write_allowed(QString(write_label(change.doc_type)), window))
        return false;
    try {
        if (!change_stored(*repository, change, window))
            return false;
    } catch (const sales::PermissionError& error) {
        // A missing right has its own handler ahead of the general one: it is logged as a warning
        // and explained, without the offer to open the log folder.
        LOG.warning("{}", error.what());
        return fail("Berechtigung fehlt (GoBD Freigabe)",
            std::string(error.what())
                + "\n\nBitte prüfen Sie die Rollen/Freigaben Hilfe für mehr Informationen.",
            window);
    } catch (const std::exception& error) {
        show_failure(app, error, window);
        return false;
    }
    notify_info("Status geaendert", to_qt("Status geaendert: " + change.from + " → " + change.to), window);
    return true;
}

}
