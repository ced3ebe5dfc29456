/*
 * Produces a dunning letter as a PDF where the user wants it and a second copy in the artifacts
 * folder. The letter's data is read from the JSON context first, because it supplies the dialog's
 * title and the suggested file name. Then come the choice of place, the language, the rendering
 * and the copy, and each step that fails ends the run with an empty result. The caller gets the
 * path of the internal copy, not the one the user chose.
 */
#include "ui/shell/dunning_pdf.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/mode_paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/render/html_renderer.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>
#include <QFileDialog>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("dunning_pdf");

QString ask_for_pdf(AppContext& app, QWidget* window, const QString& title, const std::string& name)
{
    const QDir folder(app.resolve_default_export_dir());
    auto path = QFileDialog::getSaveFileName(
        window, title, folder.filePath(to_qt(name)), "PDF-Dateien (*.pdf);;Alle Dateien (*)");
    // A name typed without a suffix gets one: "Mahnung" becomes "Mahnung.pdf". A name that has a
    // suffix stays as typed, and an empty path still means cancelled.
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

// The example below becomes 20260131_101500_123456, which has no colon and can stand in a file
// name on Windows.
std::string file_stamp_with_microseconds()
{
    // 2026-01-31T10:15:00.123456
    auto stamp = replace_all(replace_all(local_now_iso(), "-", ""), ":", "");
    return replace_all(replace_all(stamp, "T", "_"), ".", "_");
}

}

// The paths are listed in order of preference. The number ends as "Unbekannt" when none is filled,
// whereas invoice_id may stay empty.
DunningLetter read_dunning_letter(const Json& context)
{
    DunningLetter letter;
    letter.number = first_text(context,
        {"dunning.dunning_number", "dunning.invoice_number", "invoice.number", "doc.document_number",
            "doc.document_id"});
    if (letter.number.empty())
        letter.number = "Unbekannt";
    // The inner call supplies the fallback of the outer one: dunning.stage, then
    // dunning.stage_level, then 1.
    letter.stage
        = as_int(get_path(context, "dunning.stage"), as_int(get_path(context, "dunning.stage_level"), 1));
    letter.invoice_id = first_text(context, {"invoice.id", "doc.document_id", "doc.document_number"});
    return letter;
}

// The setting is overwritten each time, while a language already in the document stays.
void set_dunning_language(Json& context, const std::string& language)
{
    ensure_object(context, "settings")["pdf_lang"] = language;
    set_path_if_empty(context, "doc.language", language);
}

// Throws when the folder or the copy cannot be made; generate_dunning_pdf catches that. An
// existing file is not overwritten, because copy_file without options fails on one, so the
// microseconds keep repeated letters apart.
std::filesystem::path keep_dunning_copy(const std::filesystem::path& pdf, const DunningLetter& letter)
{
    const auto folder = get_artifacts_root() / "dunning_letters";
    std::filesystem::create_directories(folder);
    const auto copy = folder
        / fmt::format("dunning_{}_stage_{}_{}.pdf", safe_segment(letter.invoice_id), letter.stage,
            file_stamp_with_microseconds());
    std::filesystem::copy_file(pdf, copy);
    // The copy takes over the time of the PDF, so both files show the same moment of change.
    std::filesystem::last_write_time(copy, std::filesystem::last_write_time(pdf));
    LOG.info("Dunning PDF internal artifact successfully written to: {}", from_path(copy));
    return copy;
}

// The context is taken by value: the language set below does not reach the caller's JSON.
std::optional<std::filesystem::path> generate_dunning_pdf(AppContext& app, QWidget* window, Json context)
{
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
    bool written = false;
    run_with_progress(window, "PDF wird erstellt …", [&] {
        // Counts as written only if the renderer reports success and the file is really there. The
        // result comes out through the captured variable, so it is read only after the progress
        // call has returned.
        written = pdf::PDFRenderer().render_dunning_pdf(context, path) && std::filesystem::exists(path);
    });
    if (!written) {
        notify_error("Fehler", "PDF-Generierung am Zielort fehlgeschlagen.", window);
        return {};
    }
    try {
        const auto copy = keep_dunning_copy(path, letter);
        offer_to_open(app, window, chosen);
        return copy;
    } catch (const std::exception& e) {
        // The user's own PDF is not removed here; only the result is empty.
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
