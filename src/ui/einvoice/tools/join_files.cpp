/*
 * Leads the user through joining a PDF and an invoice XML into one hybrid PDF. Both sources and
 * the target are asked for first, then the result is built under a progress dialog, copied to the
 * target and offered to the validator. Cancelling one of the file dialogs ends the run before
 * anything is built.
 */
#include "ui/einvoice/tools/join_files.h"

#include "einvoice/outgoing/output_run.h"
#include "foundation/files/file_copy.h"
#include "foundation/safe_path.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>
#include <QFileDialog>

namespace orvedo::ui {

namespace {

constexpr const char* PDF_FILES = "PDF-Dateien (*.pdf);;Alle Dateien (*)";

QString outcome(const einvoice::OutputResult& result, const std::filesystem::path& target)
{
    QStringList parts{"Hybrid-PDF erfolgreich erstellt.", to_qt(target)};
    for (const auto& note : result.notes)
        parts << to_qt(note);
    return parts.join("\n\n");
}

}

void join_chosen_files(AppContext& app, QWidget* window)
{
    const auto base = QFileDialog::getOpenFileName(window, "Basis-PDF auswählen", {}, PDF_FILES);
    if (base.isEmpty())
        return;
    const auto xml = QFileDialog::getOpenFileName(
        window, "CII-XML auswählen", QFileInfo(base).path(), "XML-Dateien (*.xml);;Alle Dateien (*)");
    if (xml.isEmpty())
        return;
    // Just the last extension is cut off: "rechnung.2026.pdf" becomes
    // "zugferd_hybrid_rechnung.2026.pdf".
    const auto name = "zugferd_hybrid_" + QFileInfo(base).completeBaseName() + ".pdf";
    const auto target = path_from_qt(ask_save_file(window,
        {"ZUGFeRD Hybrid-PDF speichern",
            QDir(app.resolve_default_export_dir(QFileInfo(base).path())).filePath(name), PDF_FILES, ".pdf"}));
    if (target.empty())
        return;

    einvoice::OutputResult result;
    run_with_progress(window, "Hybrid-PDF wird erstellt...",
        [&] { result = einvoice::join_to_zugferd_pdf(path_from_qt(base), path_from_qt(xml)); });
    if (!result.ok())
        return notify_error("Hybrid-PDF fehlgeschlagen", to_qt(result.message), window);
    // The PDF is complete at this point but not yet where the user wants it. Copying can still
    // fail, for instance on a full disk, so it has a message of its own.
    try {
        copy_file_atomic(result.file, target);
    } catch (const std::exception& error) {
        return notify_error("Hybrid-PDF fehlgeschlagen",
            "Die Datei konnte nicht gespeichert werden:\n" + reason_of(error), window);
    }
    // Notes do not stop the run; they turn the closing message into a warning and are listed in
    // it.
    const auto kind = result.notes.empty() ? NoticeKind::success : NoticeKind::warning;
    // The validator gets the saved copy, the file that the user will pass on.
    if (notify_confirm(
            "Hybrid-PDF", outcome(result, target), window, {kind, "Im Validator prüfen", "Schließen"}))
        app.open_validator_for_file(target, true);
}

}
