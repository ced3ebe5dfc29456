/*
 * Leads the user from a save dialog to a finished PDF, once for the document open in the editor
 * and once for a dunning letter. Both ways ask for the target first, end without a notice when the
 * dialog is cancelled, turn failures into notices and finish by offering to open the file. The
 * editor's document is written by the producer that is passed in. The dunning way renders the
 * letter itself and then needs a second file, the copy with the artifacts, before it counts as
 * done.
 */
#include "ui/shell/pdf_export.h"

#include "foundation/doc_texts.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/mode_paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/html_renderer.h"
#include "ui/widgets/notifications.h"
#include "ui/widgets/qt_text.h"

#include <QDir>
#include <QFileDialog>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("pdf_export");

constexpr std::pair<std::string_view, const char*> PREFIXES[] = {
    {DOC_TYPE_INVOICE, "Rechnung"},
    {DOC_TYPE_OFFER, "Angebot"},
    {DOC_TYPE_OC, "Auftragsbestaetigung"},
};

QString ask_for_pdf(AppContext& app, QWidget* window, const QString& title, const std::string& name)
{
    const QDir folder(app.resolve_default_export_dir());
    auto path = QFileDialog::getSaveFileName(
        window, title, folder.filePath(to_qt(name)), "PDF-Dateien (*.pdf);;Alle Dateien (*)");
    // Only a name without an ending gets one: "Mahnung" becomes "Mahnung.pdf", while "Mahnung.txt"
    // is kept as the user typed it.
    if (!path.isEmpty() && QFileInfo(path).suffix().isEmpty())
        path += ".pdf";
    return path;
}

void offer_to_open(AppContext& app, QWidget* window, const QString& path)
{
    if (notify_confirm("PDF erstellt",
            "PDF erfolgreich erstellt:\n" + path + "\n\nMöchten Sie die Datei öffnen?", window,
            {.kind = NoticeKind::success}))
        app.open_file(path);
}

// The producer has already told the user about these.
bool is_refusal(std::string_view message)
{
    // The first text is matched by its beginning because more may follow it; the second must match
    // as a whole. Rewording either message at the producer brings up a second notice.
    return message.starts_with("Export blockiert") || message == "Export vom User abgebrochen";
}

// Takes the separators out so that the time can stand in a file name: the time below becomes
// 20260131_101500_123456.
std::string file_stamp_with_microseconds()
{
    // 2026-01-31T10:15:00.123456
    auto stamp = replace_all(replace_all(local_now_iso(), "-", ""), ":", "");
    return replace_all(replace_all(stamp, "T", "_"), ".", "_");
}

}

std::string suggest_pdf_name(std::string_view doc_type, std::string_view number)
{
    const auto* known
        = std::ranges::find(PREFIXES, doc_type, &std::pair<std::string_view, const char*>::first);
    const std::string prefix = known == std::end(PREFIXES) ? "Dokument" : known->second;
    // A number of blanks alone counts as none, so an offer without a number is called
    // "Angebot.pdf" and an unknown type "Dokument.pdf".
    return trimmed(number).empty() ? prefix + ".pdf" : prefix + "_" + safe_segment(number) + ".pdf";
}

void export_document_pdf(AppContext& app, QWidget* window, const PdfProducer& produce)
{
    auto* editor = app.document_editor();
    // An empty std::function would throw when called, so it is turned away before the user is
    // asked for a place.
    if (!editor || !produce)
        return;
    const auto doc_type = from_qt(editor->current_doc_type());
    const auto path = ask_for_pdf(
        app, window, "PDF speichern", suggest_pdf_name(doc_type, from_qt(editor->current_doc_number())));
    if (path.isEmpty())
        return;

    load_locale(from_qt(app.pdf_language()));
    const auto outcome = produce(doc_type, path_from_qt(path));
    if (outcome.ok) {
        app.notify("PDF erstellt: " + QFileInfo(path).fileName(), Notice::ok);
        offer_to_open(app, window, path);
    } else if (!is_refusal(outcome.message)) {
        // The message about PDF/A is shown as it is under its own title; other messages get an
        // introductory line.
        const bool pdfa = outcome.message.find("PDF/A-Standardausgabe") != std::string::npos;
        notify_error(pdfa ? "PDF/A-Erzeugung fehlgeschlagen" : "Fehler",
            pdfa ? to_qt(outcome.message) : "PDF-Erstellung fehlgeschlagen:\n" + to_qt(outcome.message),
            window);
    }
}

DunningLetter read_dunning_letter(const Json& context)
{
    DunningLetter letter;
    letter.number = first_text(context,
        {"dunning.dunning_number", "dunning.invoice_number", "invoice.number", "doc.document_number",
            "doc.document_id"});
    if (letter.number.empty())
        letter.number = "Unbekannt";
    // The inner call supplies the default of the outer one: without "stage", a "stage_level" of 2
    // gives 2, and with neither the letter counts as stage 1.
    letter.stage
        = as_int(get_path(context, "dunning.stage"), as_int(get_path(context, "dunning.stage_level"), 1));
    letter.invoice_id = first_text(context, {"invoice.id", "doc.document_id", "doc.document_number"});
    return letter;
}

void set_dunning_language(Json& context, const std::string& language)
{
    // The setting is overwritten in any case, but a language that the document already carries
    // stays.
    ensure_object(context, "settings")["pdf_lang"] = language;
    set_path_if_empty(context, "doc.language", language);
}

std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter)
{
    const auto folder = get_artifacts_root() / "dunning_letters";
    std::filesystem::create_directories(folder);
    const auto copy = folder
        / fmt::format("dunning_{}_stage_{}_{}.pdf", safe_segment(letter.invoice_id), letter.stage,
            file_stamp_with_microseconds());
    // Without further options copy_file throws when the target exists, so an earlier copy is never
    // overwritten. The caller has to catch this and the other file errors.
    std::filesystem::copy_file(pdf, copy);
    std::filesystem::last_write_time(copy, std::filesystem::last_write_time(pdf));
    LOG.info("Dunning PDF internal artifact successfully written to: {}", from_path(copy));
    return copy;
}

std::optional<std::filesystem::path> generate_dunning_pdf(AppContext& app, QWidget* window, Json context)
{
    // The letter is read before the dialog, which needs its stage and number. The context is a
    // copy of the caller's, so the language set below does not reach him.
    const auto letter = read_dunning_letter(context);
    const auto title = QString("Mahnung (Stufe %1) speichern unter").arg(letter.stage);
    const auto chosen = ask_for_pdf(app, window, title, safe_segment(letter.number, "Unbekannt") + ".pdf");
    if (chosen.isEmpty())
        return {};
    set_dunning_language(context, from_qt(app.pdf_language()));

    const auto path = path_from_qt(chosen);
    if (!pdf::html_renderer_available()) {
        LOG.error("PDFRenderer not available");
        notify_error("Fehler", "PDF-Erstellung ist nicht möglich: Das Programm WeasyPrint fehlt.", window);
        return {};
    }
    // The renderer's word alone is not enough: the file must also be there before it is copied.
    if (!pdf::PDFRenderer().render_dunning_pdf(context, path) || !std::filesystem::exists(path)) {
        notify_error("Fehler", "PDF-Generierung am Zielort fehlgeschlagen.", window);
        return {};
    }
    // The letter at the chosen place stays when the copy fails, yet the answer is empty, so a
    // caller must not take an empty answer to mean that no PDF was written.
    try {
        const auto copy = keep_dunning_copy(path, letter);
        offer_to_open(app, window, chosen);
        return copy;
    } catch (const std::exception& e) {
        LOG.error("Failed to copy to artifact store: {}", e.what());
        notify_error("Systemfehler",
            "Lokale Speicherung der Mahnungskopie in der Datenbank fehlgeschlagen.\nAction "
            "abgebrochen.\nGrund: "
                + to_qt(e.what()),
            window);
        return {};
    }
}

}
