/*
 * Turns the open document into a PDF or hands it on to the e-invoice form. For a PDF the form is
 * built and checked, then saving is offered, and what gets printed is either the stored version or
 * the form as it stands. Each question can end the process, and nothing is rendered before a file
 * is chosen. Only a PDF of the stored version is registered in the archive, under the snapshot id
 * that it carries.
 */
#include "ui/editor/output.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/export/pdf_bridge.h"
#include "pdf/letter/formats.h"
#include "platform/desktop.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/rules/final_check.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/letter_look.h"
#include "ui/editor/dialogs/attachments.h"
#include "ui/editor/save.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/dialogs/window_prompt.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;

const Logger LOG("document_editor");

// Nothing when it cannot be built; the user has been told.
std::optional<Json> built_document(ShownDocument& shown)
{
    auto build = shown.build_document();
    if (build.ok())
        return std::move(build.snapshot);
    notify_error("Snapshot-Fehler", to_qt(build.error), shown.window());
    return {};
}

// What goes on paper: the stored version, or the form where the user does not want to store it.
std::optional<Json> document_to_print(ShownDocument& shown, SaveForOutput save)
{
    if (save == SaveForOutput::without_saving)
        return built_document(shown);
    auto stored = stored_document(shown);
    // An empty result is passed on after the message, and write_pdf stops there without another
    // one.
    if (stored)
        take_present_look(*stored, shown.app());
    else
        notify_error("Fehler", "Das gespeicherte Dokument konnte nicht gelesen werden.", shown.window());
    return stored;
}

fs::path choose_pdf_file(ShownDocument& shown, const Json& snapshot)
{
    const auto number = sales::document_number(snapshot);
    // The number becomes part of a file name, so it goes through safe_segment first; without a
    // number the proposal is "Dokument.pdf".
    const auto name = number.empty() ? std::string("Dokument") : safe_segment(number);
    const QDir folder(shown.app().resolve_default_export_dir());
    return path_from_qt(ask_save_file(shown.window(),
        {to_qt(sales::get_doc_type_label(shown.form().current_doc_type)) + " als PDF speichern",
            folder.filePath(to_qt(name) + ".pdf"), "PDF-Dateien (*.pdf)", ".pdf"}));
}

pdf::PdfExportResult render(ShownDocument& shown, const Json& document, const fs::path& file)
{
    // The environment keeps only a pointer to the prompt, so it has to live until the generator
    // has returned.
    WindowPrompt prompt(shown.window());
    pdf::PdfExportEnvironment environment;
    environment.prompt = &prompt;
    environment.window.default_pdfa_enabled = shown.app().pdf_choices().default_pdfa_enabled;
    environment.window.editor_save_path = shown.form().save_path;
    environment.window.editor_logo_path = shown.form().logo_path;
    // The generator hands its long work to this function, which runs it under a progress window.
    // The inner callback lets the work ask whether the user has cancelled. Everything is captured
    // by reference, which holds because the generator is called before this function returns.
    environment.run_long = [&](const pdf::PdfExportEnvironment::Work& work) {
        run_with_progress(shown.window(), "PDF wird erstellt …", [&](const Progress& progress) {
            progress.report(from_path(file.filename()));
            work([&] { return progress.is_cancelled(); });
        });
    };
    return pdf::PDFGeneratorBridge(std::move(environment)).generate_pdf_from_editor(document, file);
}

// The file belongs to the version that it shows. Answers what the user should know of it.
QString archive(ShownDocument& shown, const Json& document, const fs::path& file)
{
    // The id is read from the printed document and not from the form, so the file is filed under
    // the version that it was made from.
    const auto result = sales::register_artifact(
        text_at(document, "meta.snapshot_id"), sales::KIND_PDF, sales::document_type(document), file);
    if (!result.ok) {
        LOG.warning("Artefakt-Registrierung fehlgeschlagen: {}", result.error);
        notify_warning("PDF nicht archiviert",
            "Das PDF wurde erstellt, fehlt aber im Archiv:\n\n" + to_qt(result.error), shown.window());
    }
    auto& app = shown.app();
    // Posted even when the registration failed. The task holds the application context and not the
    // shown document, so it does not matter if that is closed before the task runs.
    app.dispatcher().post([&app] { app.documents_changed(); });
    // Nothing to add in two cases: the failure was told above, or the new file is in the archive.
    // What remains is a registration that went well but kept an earlier PDF.
    if (!result.ok || result.stored)
        return {};
    const auto kept = sales::get_artifact(text_at(document, "meta.snapshot_id"), sales::KIND_PDF);
    // The first ten characters of the timestamp are its date, as in 2026-03-05, which is then
    // formatted the German way.
    return kept ? "\n\nIm Archiv bleibt das PDF vom "
            + to_qt(pdf::format_date(kept->created_at.substr(0, 10), "de")) + "."
                : QString();
}

// A position without a rate would leave the house untaxed.
bool confirm_missing_rates(ShownDocument& shown, const Json& document)
{
    QStringList numbers;
    for (const auto position : sales::positions_without_tax(document))
        numbers << QString::number(position);
    // With no such position the answer is yes without a question. Otherwise the numbers are listed
    // in one question, for example "Position 2, 5".
    return numbers.isEmpty()
        || notify_confirm("MwSt fehlt",
            "Ohne Steuersatz: Position " + numbers.join(", ")
                + ".\n\nAuf dem Dokument steht dafür keine Mehrwertsteuer. Sind 0 % richtig, fehlt "
                  "ihr Grund: „VAT-Kategorie“ in den Details der Position.\n\nTrotzdem fortfahren?",
            shown.window(), {.loses_data = true});
}

void open_created_file(ShownDocument& shown, const fs::path& file)
{
    if (!platform::open_document(file))
        notify_warning("Hinweis",
            "Datei wurde erstellt, konnte aber nicht automatisch geöffnet werden:\n" + to_qt(file),
            shown.window());
}

void write_pdf(ShownDocument& shown)
{
    // This draft serves the checks only. It comes before the offer to save, so a user who stops
    // here has not stored anything yet; what is printed is fetched anew below.
    if (const auto draft = built_document(shown); !draft || !confirm_missing_rates(shown, *draft))
        return;
    // Has to come before the saving, so that what it changes in the form can reach the stored
    // version and the paper.
    complete_date(shown);
    const auto save = offer_save_for_output(shown);
    if (save == SaveForOutput::cancel)
        return;
    const auto document = document_to_print(shown, save);
    if (!document)
        return;
    // Taken from the form for the messages only; whether the export is allowed is decided from the
    // document to be printed.
    const auto status = to_qt(sales::get_status_label(shown.form().status));
    if (const auto check = sales::DocumentLifecycleManager::validate_pdf_export(*document); !check.allowed) {
        notify_warning("PDF-Export nicht erlaubt",
            "PDF-Erzeugung nicht möglich:\n\n" + to_qt(check.reason) + "\n\nAktueller Status: " + status,
            shown.window());
        return;
    }
    if (!confirm_attachments(shown, shown.window()))
        return;
    // An empty path means that no file was chosen, and the process ends without a message.
    const auto file = choose_pdf_file(shown, *document);
    if (file.empty())
        return;
    const auto result = render(shown, *document, file);
    if (!result.ok) {
        LOG.error("PDF konnte nicht erzeugt werden: {}", result.message);
        // The generator may have told the user already, so a second message is left out; the log
        // gets the error in both cases.
        if (!result.user_knows)
            notify_error(
                "PDF-Fehler", "PDF konnte nicht erzeugt werden.\n\n" + to_qt(result.message), shown.window());
        return;
    }
    // A PDF of an unsaved form has no stored version that it could belong to, so it is not
    // archived.
    const auto archived = save == SaveForOutput::saved ? archive(shown, *document, file) : QString();
    notify_info("PDF erstellt",
        "PDF wurde erfolgreich erstellt:\n\n" + to_qt(file) + "\n\nStatus: " + status + " (unverändert)"
            + archived,
        shown.window());
    // Missing attachments do not undo the PDF: it exists by now, and the user learns which files
    // are not in it.
    if (!result.missing_attachments.empty())
        notify_warning("Anhänge fehlen",
            "Diese Dateien konnten nicht ausgegeben werden:\n\n"
                + to_qt(join(result.missing_attachments, "\n")),
            shown.window());
    if (notify_confirm("PDF öffnen", "Möchten Sie das PDF jetzt öffnen?", shown.window()))
        open_created_file(shown, file);
}

}

void create_pdf(ShownDocument& shown)
{
    // What is still being typed has to be in the record before a document is built from it.
    if (!shown.has_active_document() || !take_in_fields(shown))
        return;
    // Refusals and known failures come back as values inside write_pdf; this catches what
    // building, storing or rendering throws, so that it ends in a message.
    try {
        write_pdf(shown);
    } catch (const std::exception& error) {
        LOG.error("PDF-Erzeugung fehlgeschlagen: {}", error.what());
        notify_error(
            "Fehler", QString("PDF-Erzeugung fehlgeschlagen:\n\n") + reason_of(error), shown.window());
    }
}

void show_einvoice_form(ShownDocument& shown, EInvoiceView form)
{
    if (!take_in_fields(shown))
        return;
    // Asked for XRechnung only: a ZUGFeRD request without positions passes this point and meets
    // just the check of the document type below.
    if (form == EInvoiceView::xrechnung && !sales::has_described_position(shown.form().positions)) {
        notify_warning("Hinweis",
            "Es wurden keine Positionen gefunden.\n\nFür die Übertragung zu XRechnung ist mindestens eine "
            "Position erforderlich.",
            shown.window());
        return;
    }
    const auto doc_type = shown.form().current_doc_type;
    if (form == EInvoiceView::zugferd && doc_type != sales::DocumentType::INVOICE) {
        notify_warning(
            "Nicht verfügbar", "ZUGFeRD Hybrid-PDF kann nur für Rechnungen erzeugt werden.", shown.window());
        return;
    }
    hand_over_invoice(shown.app(), doc_type, {}, form);
}

// Looks up type and number of the form in the store, so changes in the form that are not saved do
// not show. Empty when there is no repository or nothing is found.
std::optional<Json> stored_document(const ShownDocument& shown)
{
    const auto& form = shown.form();
    const auto repository = shown.app().repositories().sales_repo();
    return repository ? repository->load_document(form.current_doc_type, form.current_doc_id) : std::nullopt;
}

}
