/*
 * Takes a stored document to another status and tells the user how it went. `request_status`
 * checks the request, the lifecycle, the right to write and the repository in that order, and only
 * then loads the document. `enter_confirmed_status` tries the step on a copy and asks the user;
 * `sales::change_status` does the storing afterwards. Failures arrive as exceptions, and their
 * type decides which dialog the user sees.
 */
#include "ui/contracts/status_request.h"

#include "einvoice/outgoing/before_issuing.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/steps/status_questions.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/letter_look.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("workflow");

// The constant false lets a caller tell the user and leave in one statement.
bool fail(const QString& title, const std::string& message, QWidget* window)
{
    notify_error(title, to_qt(message), window);
    return false;
}

// Names the action when the right to write is asked for. Invoices and all other types share the
// last label.
const char* write_label(const std::string& doc_type)
{
    if (doc_type == DocumentType::OFFER)
        return "Angebot aktualisieren";
    return doc_type == DocumentType::OC ? "Auftragsbestätigung aktualisieren" : "Dokument speichern";
}

// True only for the step across the line: an invoice that is not issued yet and will be. From one
// issued status to another it is false.
bool issues_invoice(const Json& document, const std::string& to)
{
    return sales::document_type(document) == DocumentType::INVOICE
        && !sales::is_issued(sales::normalize_status(sales::document_status(document)))
        && sales::is_issued(to);
}

bool show_failure(AppContext& app, const std::exception& error, QWidget* window)
{
    LOG.error("Statusänderung fehlgeschlagen: {}", error.what());
    // The confirming button opens the log folder; the answer is false either way.
    if (notify_confirm("Fehler beim Speichern",
            "Status konnte nicht gespeichert werden.\n\n" + reason_of(error)
                + "\n\nBitte prüfen Sie die Log-Dateien für Details.",
            window, {NoticeKind::error, "Logs-Ordner öffnen", "Schließen"}))
        app.open_file(to_qt(get_logs_root()));
    return false;
}

}

bool may_take_status(const sales::StatusChange& change, QWidget* window)
{
    const auto refusal = sales::status_refusal(change.doc_type, change.from, change.to);
    return refusal.empty() || fail("Status nicht möglich", refusal, window);
}

bool enter_confirmed_status(
    const sales::SalesRepository& repository, Json& document, const std::string& to, QWidget* window)
{
    // Stands first, so an exception from here comes before any question and leaves `document`
    // untouched.
    repository.check_approval(document, to);
    // The step is tried on a copy. The facts and the question below need the document with its
    // former status, and after a "no" or an exception the caller's document must be unchanged.
    auto changed = document;
    std::string question;
    run_with_progress(window, "Das Dokument wird geprüft …", [&] {
        sales::enter_status(repository, changed, to);
        auto facts = sales::facts_before_status(repository, document, to);
        // The fact about the e-invoice joins the others, so the user gets one question instead of
        // two.
        if (issues_invoice(document, to))
            if (auto fact = einvoice::einvoice_fact_before_issuing(repository, document); !fact.empty())
                facts.push_back(std::move(fact));
        question = sales::question_before_status(repository, std::move(facts), document, to);
    });
    // An empty question means there is nothing to ask, and the document takes the status without a
    // dialog.
    if (!question.empty() && !notify_confirm("Status ändern", to_qt(question), window, {.loses_data = true}))
        return false;
    document = std::move(changed);
    return true;
}

bool request_status(AppContext& app, const sales::StatusChange& change, QWidget* window)
{
    if (change.doc_type.empty() || change.doc_id.empty())
        return fail("Fehler", "Dokument unvollständig (Typ oder ID fehlt).", window);
    // No target, or the status it is in already, counts as done: nothing is asked, stored or
    // announced.
    if (change.to.empty() || change.to == change.from)
        return true;
    if (!may_take_status(change, window))
        return false;
    if (!app.ensure_shared_db_write_allowed(QString(write_label(change.doc_type)), window))
        return false;
    // Fetched only after the right to write is settled, since gaining it may bind another
    // database.
    const auto repository = app.repositories().sales_repo();
    if (!repository)
        return fail("Fehler", "Repository ist nicht verfügbar.", window);
    try {
        auto document = repository->load_document(change.doc_type, change.doc_id);
        // Two copies with different jobs: `document` only serves the check and the question, while
        // `issued` gets the present look and is what `complete` may hand to the storing.
        auto issued = document.value_or(Json::object());
        take_present_look(issued, app);
        if (document && !enter_confirmed_status(*repository, *document, change.to, window))
            return false;
        // Puts in the prepared copy only if the draft still has the same snapshot id. When the
        // document was stored anew in the meantime, the ids differ and the newer draft stays as it
        // is.
        const auto complete = [&](Json& draft) {
            if (get_path(draft, "meta.snapshot_id") == get_path(issued, "meta.snapshot_id"))
                draft = issued;
        };
        run_with_progress(window, "Der Status wird gespeichert …",
            [&] { sales::change_status(*repository, change, complete); });
    } catch (const sales::PermissionError& error) {
        // Handlers are tried from top to bottom, so `std::exception` has to stay last: it would
        // take everything derived from it.
        LOG.warning("{}", error.what());
        return fail("Berechtigung fehlt (GoBD Freigabe)",
            std::string(error.what())
                + "\n\nWas jede Rolle darf, steht in der Hilfe (F1) unter „Gemeinsam arbeiten“.",
            window);
    } catch (const sales::StatusNotStored& failure) {
        return fail("Status-Update fehlgeschlagen", failure.what(), window);
    } catch (const sales::StorageError& error) {
        return show_failure(app, error, window);
    } catch (const sales::SalesError& refusal) {
        return fail("Status nicht geändert", refusal.what(), window);
    } catch (const std::exception& error) {
        return show_failure(app, error, window);
    }
    // Posted instead of called, so the tabs do not refresh from within this function. It holds
    // `app` by reference, which must therefore outlive the posted call.
    app.dispatcher().post([&app] { app.documents_changed(); });
    notify_info("Status geändert",
        to_qt("Status geändert: " + sales::get_status_label(change.from) + " → "
            + sales::get_status_label(change.to)),
        window);
    return true;
}

}
