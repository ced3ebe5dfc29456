/*
 * Takes an account statement from the write check through file choice, import and duplicate
 * question to the closing message, and saves a sample CSV on request. The import runs once with
 * the order to ask about likely duplicates; when it reports some, it runs a second time with the
 * user's decision. Both runs fill the same result, from which the closing message is made. The
 * repository is fetched before and again after the file dialog, and the import goes on only if
 * both belong to the same database path.
 */
#include "ui/finance/payments/feed/statement_import.h"

#include "platform/file.h"
#include "ui/contracts/app_context.h"
#include "ui/finance/payments/feed/import_texts.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QDir>
#include <QFileDialog>
#include <sqlite3.h>

namespace orvedo::ui {

namespace {

using finance::StatementFormat;

struct Question {
    const char* title;
    const char* filter;
};

// The switch has no default, so a compiler can warn when a format is added and not handled. CSV
// leaves the switch for the return at the end, which also keeps the function defined for a value
// outside the enum.
Question question_for(StatementFormat format)
{
    switch (format) {
    case StatementFormat::camt053:
        return {"CAMT.053 Datei auswählen", "XML CAMT (*.xml);;Alle Dateien (*.*)"};
    case StatementFormat::mt940:
        return {"MT940 Datei auswählen", "MT940 Dateien (*.mt940 *.sta *.txt);;Alle Dateien (*.*)"};
    case StatementFormat::csv:
        break;
    }
    return {"CSV Datei auswählen", "CSV Dateien (*.csv);;Text/CSV (*.txt *.csv);;Alle Dateien (*.*)"};
}

// With 3 likely duplicates among 40 bookings the text starts "3 von 40 Buchungen". Yes means
// leaving them out, no means importing them as well; the caller depends on that order of the two
// labels.
Answer ask_about_duplicates(const finance::ImportResult& result, QWidget* parent)
{
    return notify_question("Buchungen schon vorhanden",
        QString("%1 von %2 Buchungen dieser Datei hat wahrscheinlich schon eine andere Datei gebracht: Tag, "
                "Betrag und Verwendungszweck stimmen überein.\n\nSollen sie ausgelassen werden?")
            .arg(result.likely_duplicates)
            .arg(result.total),
        parent, {.yes = "Auslassen", .no = "Trotzdem importieren"});
}

// Success and info both end in the plain information dialog, as would a kind added later without a
// branch of its own.
void tell(const ImportNotice& notice, QWidget* parent)
{
    const auto title = to_qt(notice.title);
    const auto text = to_qt(notice.text);
    if (notice.kind == ImportNotice::Kind::error)
        notify_error(title, text, parent);
    else if (notice.kind == ImportNotice::Kind::warning)
        notify_warning(title, text, parent);
    else
        notify_info(title, text, parent);
}

}

// True means that an import ran and its notice was shown, even if that notice is an error. The
// result alone does not tell the caller that bookings were added.
bool import_statement(AppContext& app, long long account, StatementFormat format, QWidget* parent)
{
    if (!app.ensure_shared_db_write_allowed(QString("Kontoauszug importieren"), parent))
        return false;
    const auto shown = app.repositories().repo();
    // Account 0 stands for no selection. `shown` is kept beyond this check because its path is
    // what the later comparison needs.
    if (!shown || account == 0) {
        notify_error("Fehler", "Kein Bankprofil ausgewählt.", parent);
        return false;
    }
    const auto [title, filter] = question_for(format);
    const auto chosen = QFileDialog::getOpenFileName(parent, title, {}, filter);
    if (chosen.isEmpty())
        return false;
    // Bound anew meanwhile, it may be another database, in which the account has another number.
    const auto store = app.repositories().repo();
    // Paths are compared, not pointers: a repository bound anew to the same file passes, and the
    // import then works on `store`, the current one.
    if (!store || store->db_path() != shown->db_path()) {
        notify_warning("Import nicht möglich",
            "Inzwischen ist eine andere Datenbank geöffnet. Bitte wählen Sie das Bankprofil noch einmal.",
            parent);
        return false;
    }

    finance::ImportResult result;
    // The result is read right after each call, so this relies on the progress helper returning
    // only when the work is done. The account, format and chosen path stay the same in both runs.
    const auto import = [&](finance::LikelyDuplicates likely_duplicates) {
        run_with_progress(parent, "Kontoauszug wird importiert …", [&] {
            result = finance::BankImportService(*store).import_file(
                path_from_qt(chosen), account, format, likely_duplicates);
        });
    };
    try {
        import(finance::LikelyDuplicates::ask);
        // Cancelling leaves without any closing message. Either other answer replaces `result`, so
        // the first run's reason is not what the user reads in the end.
        if (result.reason == finance::ImportReason::likely_duplicates) {
            const auto answer = ask_about_duplicates(result, parent);
            if (answer == Answer::cancel)
                return false;
            import(answer == Answer::yes ? finance::LikelyDuplicates::leave_out
                                         : finance::LikelyDuplicates::import);
        }
    } catch (const SQLite::Exception& error) {
        // Only the read-only case has advice for the user; other database errors are thrown on
        // unchanged to the caller.
        if (error.getErrorCode() != SQLITE_READONLY)
            throw;
        notify_warning("Import nicht möglich",
            "Die aktuelle Datenbankverbindung ist noch im Nur-Lesen-Modus.\n\n"
            "Bitte Schreibrecht anfordern und den Import erneut starten.",
            parent);
        return false;
    }
    tell(import_notice(result), parent);
    return true;
}

// A cancelled dialog ends silently. The success message stands behind the try block and is reached
// only if writing threw nothing.
void save_sample_statement(AppContext& app, QWidget* parent)
{
    const auto suggestion = QDir(app.resolve_default_export_dir()).filePath("beispiel_bankimport.csv");
    const auto path
        = ask_save_file(parent, {"Beispiel-CSV speichern", suggestion, "CSV-Dateien (*.csv)", ".csv"});
    if (path.isEmpty())
        return;
    try {
        platform::write_file_atomic(path_from_qt(path), sample_statement_csv());
    } catch (const std::exception& error) {
        notify_error("Speichern fehlgeschlagen",
            QString("Die Beispiel-CSV konnte nicht gespeichert werden.\n\nDetails: ") + reason_of(error),
            parent);
        return;
    }
    notify_info("Beispiel gespeichert",
        "Die Beispiel-CSV wurde gespeichert.\n\nHinweis: Diese Vorlage entspricht dem aktuellen "
        "CSV-Standardprofil und kann an Ihre Bankdatei angepasst werden.",
        parent);
}

}
