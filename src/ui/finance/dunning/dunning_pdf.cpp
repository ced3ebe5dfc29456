/*
 * Asks the user for a target path, renders the dunning letter there from a Json context and then
 * has a copy kept. A DunningPdf comes back only when both files were made. The early ends return
 * an empty optional, and apart from the cancelled file dialog each shows a message first.
 * offer_to_open takes such a result and opens the user's file after a confirmation.
 */
#include "ui/finance/dunning/dunning_pdf.h"

#include "finance/dunning/dunning_letter.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "pdf/render/html_renderer.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>

namespace orvedo::ui {

namespace {

const Logger LOG("dunning_pdf");

QString ask_for_pdf(AppContext& app, QWidget* window, const QString& title, const std::string& name)
{
    const QDir folder(app.resolve_default_export_dir());
    return ask_save_file(
        window, {title, folder.filePath(to_qt(name)), "PDF-Dateien (*.pdf);;Alle Dateien (*)", ".pdf"});
}

}

std::optional<DunningPdf> generate_dunning_pdf(AppContext& app, QWidget* window, Json context)
{
    const auto letter = finance::read_dunning_letter(context);
    const auto title = QString("Mahnung (Stufe %1) speichern unter").arg(letter.stage);
    const auto chosen = ask_for_pdf(app, window, title, safe_segment(letter.number, "Unbekannt") + ".pdf");
    if (chosen.isEmpty())
        return {};
    // The context came in by value, so setting the language here leaves the caller's Json as it
    // was.
    finance::set_dunning_language(context, from_qt(app.pdf_language()));

    const auto path = path_from_qt(chosen);
    if (!pdf::html_renderer_available()) {
        LOG.error("PDFRenderer not available");
        notify_error("PDF-Fehler", pdf::HTML_RENDERER_MISSING, window);
        return {};
    }
    bool written = false;
    std::string fault;
    // The lambda writes to written and fault by reference, and both are read right after the call,
    // so the call may return only once the lambda is done.
    run_with_progress(window, "PDF wird erstellt …", [&] {
        // The file is looked for only after the renderer has reported success. If it is missing
        // then, fault may be empty, and trimmed() below removes the blank lines left at the end of
        // the message.
        written = pdf::PDFRenderer().render_dunning_pdf(context, path, {.fault = &fault})
            && std::filesystem::exists(path);
    });
    if (!written) {
        notify_error(
            "Fehler", to_qt("PDF-Generierung am Zielort fehlgeschlagen.\n\n" + fault).trimmed(), window);
        return {};
    }
    try {
        // If keeping the copy throws, the caller gets nothing, though the letter already written
        // at the chosen path stays there.
        return DunningPdf{path, finance::keep_dunning_copy(path, letter)};
    } catch (const std::exception& e) {
        LOG.error("Failed to copy to artifact store: {}", e.what());
        notify_error("Systemfehler",
            "Lokale Speicherung der Mahnungskopie in der Datenbank fehlgeschlagen.\nVorgang "
            "abgebrochen.\nGrund: "
                + reason_of(e),
            window);
        return {};
    }
}

void offer_to_open(AppContext& app, QWidget* window, const DunningPdf& pdf)
{
    const auto path = to_qt(from_path(pdf.file));
    if (notify_confirm("PDF erstellt",
            "PDF erfolgreich erstellt:\n" + path + "\n\nMöchten Sie die Datei öffnen?", window,
            {.kind = NoticeKind::success}))
        app.open_file(path);
}

}
