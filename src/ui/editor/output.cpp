#include "ui/editor/output.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/export/pdf_bridge.h"
#include "pdf/letter/formats.h"
#include "platform/open_document.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/letter_look.h"
#include "ui/editor/dialogs/attachments.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/save.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/dialogs/window_prompt.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>
#include <QFileDialog>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;

const Logger LOG("document_editor");

// Nothing when it cannot be built; the user has been told.
std::optional<Json> built_document(DocumentEditor& editor)
{
    auto build = editor.build_document();
    if (build.ok())
        return std::move(build.snapshot);
    notify_error("Snapshot-Fehler", to_qt(build.error), &editor);
    return {};
}

// What goes on paper: the stored version, or the form where the user does not want to store it.
std::optional<Json> document_to_print(DocumentEditor& editor, SaveForOutput save)
{
    if (save == SaveForOutput::without_saving)
        return built_document(editor);
    auto stored = stored_document(editor);
    if (stored)
        take_present_look(*stored, editor.app());
    else
        notify_error("Fehler", "Das gespeicherte Dokument konnte nicht gelesen werden.", &editor);
    return stored;
}

fs::path choose_pdf_file(DocumentEditor& editor, const Json& snapshot)
{
    const auto number = first_text(snapshot, {"doc.document_number", "doc.document_id"});
    const auto name = number.empty() ? std::string("Dokument") : safe_segment(number);
    const QDir folder(editor.app().resolve_default_export_dir());
    auto chosen = QFileDialog::getSaveFileName(&editor,
        to_qt(editor.form().current_doc_type) + "-PDF speichern unter", folder.filePath(to_qt(name) + ".pdf"),
        "PDF-Dateien (*.pdf)");
    if (!chosen.isEmpty() && !chosen.endsWith(".pdf", Qt::CaseInsensitive))
        chosen += ".pdf";
    return path_from_qt(chosen);
}

pdf::PdfExportResult render(DocumentEditor& editor, const Json& document, const fs::path& file)
{
    WindowPrompt prompt(&editor);
    pdf::PdfExportEnvironment environment;
    environment.prompt = &prompt;
    environment.window.default_pdfa_enabled = editor.app().pdf_choices().default_pdfa_enabled;
    environment.window.editor_save_path = editor.form().save_path;
    environment.window.editor_logo_path = editor.form().logo_path;
    environment.run_long = [&editor](const std::function<void()>& work) {
        run_with_progress(&editor, "PDF wird erstellt …", work);
    };
    return pdf::PDFGeneratorBridge(std::move(environment)).generate_pdf_from_editor(document, file);
}

// The file belongs to the version that it shows. Answers what the user should know of it.
QString archive(DocumentEditor& editor, const Json& document, const fs::path& file)
{
    const auto result = sales::register_artifact(
        text_at(document, "meta.snapshot_id"), sales::KIND_PDF, text_at(document, "meta.doc_type"), file);
    if (!result.ok) {
        LOG.warning("Artefakt-Registrierung fehlgeschlagen: {}", result.error);
        notify_warning("PDF nicht archiviert",
            "Das PDF wurde erstellt, fehlt aber im Archiv:\n\n" + to_qt(result.error), &editor);
    }
    auto& app = editor.app();
    app.dispatcher().post([&app] { app.documents_changed(); });
    if (!result.ok || result.stored)
        return {};
    const auto kept = sales::get_artifact(text_at(document, "meta.snapshot_id"), sales::KIND_PDF);
    return kept ? "\n\nIm Archiv bleibt das PDF vom "
            + to_qt(pdf::format_date(kept->created_at.substr(0, 10), "de")) + "."
                : QString();
}

// A position without a rate would leave the house untaxed.
bool confirm_missing_rates(DocumentEditor& editor)
{
    if (editor.parties().company.small_business)
        return true;
    QStringList numbers;
    int number = 0;
    for (const auto& row : editor.form().positions) {
        ++number;
        // A rate that was never chosen comes back as 0 from a stored document.
        if (row.tax_rate.value_or(0.0) == 0.0 && !sales::is_exempt_category(row.vat_category)
            && !trimmed(row.description).empty())
            numbers << QString::number(number);
    }
    return numbers.isEmpty()
        || notify_confirm("MwSt fehlt",
            "Ohne Steuersatz: Position " + numbers.join(", ")
                + ".\n\nAuf dem Dokument steht dafür keine Mehrwertsteuer. Sind 0 % richtig, fehlt "
                  "ihr Grund: „VAT-Kategorie“ in den Details der Position.\n\nTrotzdem fortfahren?",
            &editor, {.loses_data = true});
}

void open_created_file(DocumentEditor& editor, const fs::path& file)
{
    if (!platform::open_document(file))
        notify_warning("Hinweis",
            "Datei wurde erstellt, konnte aber nicht automatisch geöffnet werden:\n" + to_qt(file), &editor);
}

void write_pdf(DocumentEditor& editor)
{
    if (!confirm_missing_rates(editor))
        return;
    complete_date(editor);
    const auto save = offer_save_for_output(editor);
    if (save == SaveForOutput::cancel)
        return;
    const auto document = document_to_print(editor, save);
    if (!document)
        return;
    const auto status = to_qt(editor.form().status);
    if (const auto check = sales::DocumentLifecycleManager::validate_pdf_export(*document); !check.allowed) {
        notify_warning("PDF-Export nicht erlaubt",
            "PDF-Erzeugung nicht möglich:\n\n" + to_qt(check.reason) + "\n\nAktueller Status: " + status,
            &editor);
        return;
    }
    if (!confirm_attachments(editor, &editor))
        return;
    const auto file = choose_pdf_file(editor, *document);
    if (file.empty())
        return;
    const auto result = render(editor, *document, file);
    if (!result.ok) {
        LOG.error("PDF konnte nicht erzeugt werden: {}", result.message);
        notify_error("PDF-Fehler", "PDF konnte nicht erzeugt werden.\n\n" + to_qt(result.message), &editor);
        return;
    }
    const auto archived = save == SaveForOutput::saved ? archive(editor, *document, file) : QString();
    notify_info("PDF erstellt",
        "PDF wurde erfolgreich erstellt:\n\n" + to_qt(file) + "\n\nStatus: " + status + " (unverändert)"
            + archived,
        &editor);
    if (!result.missing_attachments.empty())
        notify_warning("Anhänge fehlen",
            "Diese Dateien konnten nicht ausgegeben werden:\n\n"
                + to_qt(join(result.missing_attachments, "\n")),
            &editor);
    if (notify_confirm("PDF öffnen", "Möchten Sie das PDF jetzt öffnen?", &editor))
        open_created_file(editor, file);
}

}

void create_pdf(DocumentEditor& editor)
{
    if (!editor.has_active_document() || !take_in_fields(editor))
        return;
    try {
        write_pdf(editor);
    } catch (const std::exception& error) {
        LOG.error("PDF-Erzeugung fehlgeschlagen: {}", error.what());
        notify_error("Fehler", QString("PDF-Erzeugung fehlgeschlagen:\n\n") + reason_of(error), &editor);
    }
}

void show_einvoice_form(DocumentEditor& editor, EInvoiceView form)
{
    if (!take_in_fields(editor))
        return;
    if (form == EInvoiceView::xrechnung && !sales::has_described_position(editor.form().positions)) {
        notify_warning("Hinweis",
            "Es wurden keine Positionen gefunden.\n\nFür die Übertragung zu XRechnung ist mindestens eine "
            "Position erforderlich.",
            &editor);
        return;
    }
    const auto doc_type = editor.form().current_doc_type;
    if (form == EInvoiceView::zugferd && doc_type != sales::DocumentType::INVOICE) {
        notify_warning(
            "Nicht verfügbar", "ZUGFeRD Hybrid-PDF kann nur für Rechnungen erzeugt werden.", &editor);
        return;
    }
    hand_over_invoice(editor.app(), doc_type, {}, form);
}

std::optional<Json> stored_document(const DocumentEditor& editor)
{
    const auto& form = editor.form();
    const auto repository = editor.app().repositories().sales_repo();
    return repository ? repository->load_document(form.current_doc_type, form.current_doc_id) : std::nullopt;
}

}
