/*
 * Finds documents whose copies know more than the database does, asks the user about them and
 * takes them over if he agrees. One entry point serves the user's own database, the other the
 * invoices a team's database has lost; both share the list of names, the takeover and the note
 * about what was left out. Both end with a message on what the copies cannot bring back. For the
 * own database the order counts: the release is recorded before the question, and the binding to
 * the copies comes only after a yes or no.
 */
#include "ui/shell/start/newer_copies.h"

#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/files/unfinished_artifacts.h"
#include "sales/related/series.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "sales/store/sales_repository.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("newer_copies");

constexpr size_t NAMED = 8;

std::string names_of(const std::vector<Json>& copies)
{
    std::vector<std::string> names;
    for (const auto& copy : copies)
        if (names.size() < NAMED)
            names.push_back(sales::get_doc_type_label(sales::document_type(copy)) + " "
                + sales::snapshot_primary_id(copy));
    // Of 11 copies 8 are named and the line for the other 3 follows; of 5 all are named and no
    // such line is added.
    const auto others = copies.size() - names.size();
    return join(names, "\n") + (others > 0 ? fmt::format("\nund {} weitere", others) : std::string());
}

std::vector<Json> read_newer_copies(QWidget* window, const sales::SalesRepository& repository)
{
    std::vector<Json> copies;
    // The task fills a local variable by reference, so this relies on run_with_progress returning
    // only when the work is done.
    run_with_progress(window, "Dokumente werden verglichen …", [&] {
        copies = sales::find_newer_copies(repository);
        // Done for each copy found before the user is asked, so it holds whatever he answers.
        std::ranges::for_each(copies, sales::register_issued_files);
    });
    return copies;
}

// What the user is told about them afterwards.
std::string take_over(QWidget* window, sales::SalesRepository& repository, const std::vector<Json>& copies)
{
    std::vector<std::string> refused;
    run_with_progress(window, "Dokumente werden übernommen …",
        [&] { refused = sales::take_over_copies(repository, copies); });
    // With 5 copies and 2 refused it says 3 of 5 and lists the two; without a refusal it only
    // gives the number.
    if (!refused.empty())
        return fmt::format("Wieder in der Datenbank: {} von {} Dokumenten. Diese nicht:\n{}",
            copies.size() - refused.size(), copies.size(), join(refused, "\n"));
    return copies.size() == 1 ? "Das Dokument ist wieder in der Datenbank."
                              : fmt::format("{} Dokumente sind wieder in der Datenbank.", copies.size());
}

// Both callers come here for a plain no only. Putting the question off is not noted, since it will
// be asked again.
void note_left_out(
    QWidget* window, const sales::SalesRepository& repository, const std::vector<Json>& copies)
{
    run_with_progress(
        window, "Das Protokoll wird ergänzt …", [&] { sales::note_left_out(repository.db_path(), copies); });
}

// Asks, carries out the answer and returns the text with which the closing message begins.
std::string settle(QWidget* window, sales::SalesRepository& repository, const std::vector<Json>& copies)
{
    const auto answer = notify_question("Neuere Dokumente gefunden",
        "Die Datenbank ist nicht die vom letzten Start, etwa weil eine Datensicherung wiederhergestellt "
        "wurde. Im Datenordner liegen Dokumente, die sie nicht oder nicht so kennt:\n\n"
            + to_qt(names_of(copies)) + "\n\nSollen sie in die Datenbank übernommen werden?",
        window, {.yes = "Übernehmen", .no = "Datenbank so lassen", .cancel = "Später"});
    // Leaves before the binding below, so that the matter stays open for the next start.
    if (answer == Answer::cancel)
        return "Nach den neueren Dokumenten werden Sie beim nächsten Start wieder gefragt.";
    const auto outcome = answer == Answer::yes ? take_over(window, repository, copies)
                                               : "Die neueren Dokumente stehen nicht in der Datenbank. Die "
                                                 "Nummern der ausgestellten bleiben vergeben.";
    if (answer == Answer::no)
        note_left_out(window, repository, copies);
    // Reached after yes and no alike. If an exception leaves one of the steps before, the database
    // stays unbound.
    sales::bind_to_copies(repository);
    return outcome;
}

// Else the series would bill them again.
void count_runs(const sales::SalesRepository& repository, const std::vector<Json>& copies)
{
    const database::SQLiteStore store(repository.db_path());
    // The try stands inside the loop: a copy that fails is logged, and the others are still
    // counted.
    for (const auto& copy : copies)
        try {
            const auto type = sales::document_type(copy);
            const auto id = sales::snapshot_primary_id(copy);
            // Copies that were refused, declined or put off may be absent from the database; only
            // documents that it holds now count as a run.
            if (repository.document_exists(type, id))
                sales::Series(store).count_as_run(type, id);
        } catch (const std::exception& error) {
            LOG.warning("Run of a series not counted: {}", error.what());
        }
}

// `documents` are those that have no copies, `day` that of the last change that the database knows.
std::string what_is_missing(const std::string& day, const char* documents)
{
    // An empty day means that the last change is unknown: the text then points to a backup instead
    // of listing steps for the time since. `documents` is put straight before the fixed list, so
    // it must be empty or end in a comma and a blank.
    return fmt::format(
        "Es fehlt, {}: {}Zahlungen, Mahnungen, Eingangsbelege, Anhänge, Kontakte, Serien und das Protokoll "
        "der Exporte.\n\n{}",
        day.empty() ? "was nur in der Datenbank stand" : fmt::format("was seit dem {} dazukam", day),
        documents,
        day.empty()
            ? "Haben Sie eine Datensicherung, stellen Sie sie in den Einstellungen mit „DB wiederherstellen“ "
              "wieder her."
            : "• Lesen Sie die Kontoauszüge dieser Zeit noch einmal ein.\n"
              "• Sehen Sie Ihre Serien durch, bevor Sie daraus neue Rechnungen machen.\n"
              "• Sprechen Sie vor dem nächsten Export mit Ihrer Steuerberatung: Sie bekäme Belege, die sie "
              "schon hat, ein zweites Mal.");
}

}

bool offer_newer_copies(QWidget* window, sales::SalesRepository& repository)
{
    if (!sales::may_have_newer_copies(repository))
        return false;
    // A release already on record is preferred to the day read from the database, which may have
    // been changed since then.
    const auto known = sales::find_released_copies();
    const auto released = known.value_or( // before anything is taken over
        sales::ReleasedCopies{sales::day_of_last_change(repository.db_path())});
    const auto copies = read_newer_copies(window, repository);
    // With nothing newer the database is bound at once. Otherwise the release is recorded before
    // the question, so that it is there even if the program ends while the dialog is open.
    if (copies.empty())
        sales::bind_to_copies(repository);
    else
        sales::release_copies(released);
    // Without copies and without a release on record there is no loss to report. With a record the
    // message still comes, because payments, contacts and the like have no copies.
    if (copies.empty() && !known)
        return false;

    auto text = copies.empty() ? std::string() : settle(window, repository, copies) + "\n\n";
    // Has to follow the takeover, since only documents that are in the database by now are
    // counted.
    count_runs(repository, copies);
    // Names the documents that the copies did not cover: all of them when there were no copies,
    // none when the release includes offers, otherwise offers and order confirmations.
    text += what_is_missing(released.last_day,
        copies.empty()             ? "Dokumente, "
            : released.with_offers ? ""
                                   : "Angebote, Auftragsbestätigungen, ");
    text += "\n• Vergleichen Sie vor dem nächsten DATEV-Export die Debitorenkonten Ihrer Kunden mit denen "
            "Ihrer Steuerberatung: Neue Kunden bekämen sonst Konten, die schon anderen gehören.";
    if (copies.empty() || !released.with_offers) // the backup may come from another computer
        text += "\n• Vergeben Sie keine Nummer noch einmal, die Kunden schon bekommen haben.";
    notify_warning("Bitte nachholen", to_qt(text), window);
    // True whenever there were copies, even if the user declined; at worst the caller connects
    // once without need.
    return !copies.empty();
}

// `repository` only gives the path for the note about what was left out. Documents are written
// through the store that `store_for_writing` hands out, and that is asked for only after a yes.
bool offer_lost_invoices(QWidget* window, const sales::SalesRepository& repository,
    const std::vector<Json>& lost, const StoreForWriting& store_for_writing)
{
    const auto answer = notify_question("Ausgestellte Rechnungen fehlen",
        "Die Team-Datenbank kennt Rechnungen nicht mehr, die an diesem PC ausgestellt wurden. Wahrscheinlich "
        "wurde ihr Ordner aus einer Datensicherung wiederhergestellt:\n\n"
            + to_qt(names_of(lost)) + "\n\nSollen sie wieder in die Datenbank übernommen werden?",
        window, {.yes = "Übernehmen", .no = "Datenbank so lassen", .cancel = "Später"});
    // Null after no and after putting it off, but also after a yes when the user may not write
    // now. From here on `store` tells whether a takeover is possible.
    const auto store = answer == Answer::yes ? store_for_writing() : nullptr;
    std::string text = "Die Rechnungen fehlen weiter. Vergeben Sie ihre Nummern nicht noch einmal.";
    if (store) {
        // Unlike in offer_newer_copies, the files are registered only after a yes and with a store
        // to write to.
        run_with_progress(window, "Dateien werden geprüft …",
            [&] { std::ranges::for_each(lost, sales::register_issued_files); });
        text = take_over(window, *store, lost);
    }
    // The second branch covers both the question put off and a yes that could not be carried out
    // for want of a store.
    if (answer == Answer::no)
        note_left_out(window, repository, lost);
    else if (!store)
        text += " Nach der nächsten Anmeldung werden Sie wieder gefragt.";
    notify_warning("Bitte nachholen",
        to_qt(text
            + "\n\n• Stellen Sie im Team keine Rechnung aus, bevor sich alle Kollegen neu angemeldet haben: "
              "Auch an ihren PCs wird nach Rechnungen gesucht, die fehlen.\n"
            + (store ? "" // it is said of each that was refused
                     : "• Hat inzwischen eine andere Rechnung dieselbe Nummer, stellen Sie Ihre unter einer "
                       "neuen aus, und sagen Sie es dem Kunden.\n")
            + "• Es fehlt auch, was sonst seit der Sicherung dazukam: Entwürfe, Angebote, "
              "Auftragsbestätigungen, Zahlungen, Mahnungen, Eingangsbelege, Anhänge, Kontakte und Serien."),
        window);
    // True when a takeover was tried, even if each invoice was refused.
    return store != nullptr;
}

}
