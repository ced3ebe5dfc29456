/*
 * Imports chosen e-invoices in two phases. First the files are read and unsuitable or unwanted
 * duplicate ones are sorted out with questions to the user; then the rest is stored and checked in
 * groups under a progress window. A single Outcome runs through both phases and collects counts
 * and reasons for the closing message. Each chosen file ends up in exactly one of its three
 * counters, so these add up to the number of chosen files.
 */
#include "ui/finance/incoming/einvoice_import.h"

#include "einvoice/incoming/intake.h"
#include "finance/incoming/duplicates.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QFileDialog>
#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::ui {

namespace {

using finance::EInvoiceDuplicates;

constexpr size_t CHECKED_TOGETHER = 10; // loading the rules takes most of the time

// The content is read once in examine and serves both the search for duplicates and the choice of
// the counter later.
struct ChosenFile {
    std::filesystem::path path;
    EInvoiceDuplicates::File content;
};

// What came of the files.
struct Outcome {
    int xml = 0;
    int pdf = 0;
    int failed = 0; // skipped ones too
    std::vector<std::pair<std::string, int>> reasons; // in the order of their first occurrence
    std::string sent_before;

    // Counts a file as failed and notes why, whereas note alone adds a reason without touching the
    // counter.
    void fail(const std::string& reason)
    {
        ++failed;
        note(reason);
    }

    void note(std::string reason)
    {
        // With the full stop gone, "Abgebrochen." and "Abgebrochen" also count as one reason.
        if (reason.ends_with('.'))
            reason.pop_back(); // its count follows
        const auto known = std::ranges::find(reasons, reason, &std::pair<std::string, int>::first);
        if (known == reasons.end())
            reasons.emplace_back(reason, 1);
        else
            ++known->second;
    }

    std::string text() const
    {
        constexpr size_t NAMED = 5;
        auto text = fmt::format(
            "XML importiert: {}\nPDF importiert: {}\nFehlgeschlagen/übersprungen: {}", xml, pdf, failed);
        auto ranked = reasons;
        // The sort is stable, so reasons with equal counts keep the order of their first
        // occurrence. Counts of 1, 3 and 1 for A, B and C give B, A, C.
        std::ranges::stable_sort(ranked, std::greater(), &std::pair<std::string, int>::second);
        if (!ranked.empty())
            text += "\n\nFehler (Top):";
        for (size_t i = 0; i < std::min(NAMED, ranked.size()); ++i)
            text += fmt::format("\n- {}: {}", ranked[i].first, ranked[i].second);
        if (!sent_before.empty())
            text += "\n\nSchon vorhanden, bitte nicht doppelt zahlen:" + sent_before;
        return text;
    }
};

std::vector<ChosenFile> examine(QWidget* parent, const QStringList& paths)
{
    std::vector<ChosenFile> files;
    run_with_progress(parent, "Dateien werden gelesen …", [&] {
        for (const auto& path : paths)
            files.push_back({path_from_qt(path), EInvoiceDuplicates::examine(path_from_qt(path))});
    });
    return files;
}

// Before the long run, so that nobody has to wait for its questions.
void leave_out_unwanted(
    const database::SQLiteStore& store, std::vector<ChosenFile>& files, Outcome& outcome, QWidget* parent)
{
    EInvoiceDuplicates duplicates(store);
    // The predicate runs exactly once for each file, which matters because it asks the user and
    // changes outcome and duplicates.
    std::erase_if(files, [&](const ChosenFile& file) {
        if (file.content.source_type.empty()) {
            outcome.fail("Weder XML noch PDF");
            return true;
        }
        // An unknown file is wanted without a question, since notify_confirm runs only if a
        // duplicate was found.
        const auto known = duplicates.find(file.content);
        const bool wanted = !known
            || notify_confirm("Exaktes Duplikat erkannt",
                to_qt(EInvoiceDuplicates::question(file.path, file.content, *known)), parent,
                {.loses_data = true});
        // A file that stays is added to the known ones, so that the files after it are compared
        // with it as well.
        if (wanted)
            duplicates.add(file.content);
        else
            outcome.fail("Bereits vorhanden");
        return !wanted;
    });
}

// Where a group stands within the whole choice, counting the files sorted out before, so that the
// progress runs on across groups.
struct Place {
    size_t first; // of the group
    size_t of;
};

// Answers the id of the last stored document.
std::string take_in_group(const std::shared_ptr<database::SQLiteStore>& store,
    std::span<const ChosenFile> files, const Place& place, Outcome& outcome, const Progress& progress)
{
    std::vector<std::string> ids;
    std::string last_id;
    auto number = place.first;
    for (const auto& [path, content] : files) {
        // After a cancel the loop still visits the remaining files, and later groups do the same,
        // so that each is counted as cancelled.
        if (progress.is_cancelled()) {
            outcome.fail("Abgebrochen");
            continue;
        }
        // Reported before the file is taken in, so number is the count of files already dealt
        // with. The 13th of 25 files shows 12 and a fraction of 0.48.
        progress.report(
            fmt::format("Aktuelle Datei: {}\nGesamt: {} | Verarbeitet: {} | Erfolgreich: {} | "
                        "Fehlerhaft: {}",
                from_path(path.filename()), place.of, number, outcome.xml + outcome.pdf, outcome.failed),
            double(number) / double(place.of));
        ++number;
        const auto received = einvoice::take_in(store, path, [&] { return progress.is_cancelled(); });
        if (!received.error_code.empty()) {
            outcome.fail(text_or(received.message, received.error_code));
            continue;
        }
        last_id = received.id;
        if (!received.sent_before.empty())
            outcome.sent_before += "\n- " + received.sent_before;
        // A document with a status has an id and sets last_id, but it counts as failed and is left
        // out of the check below.
        if (!received.status.empty()) {
            outcome.fail(received.message); // stored all the same, with that verdict
            continue;
        }
        ids.push_back(received.id);
        // Files without a source type were sorted out earlier, so what is not EINV_XML counts as
        // PDF.
        ++(content.source_type == "EINV_XML" ? outcome.xml : outcome.pdf);
    }
    // Checks the whole group at once after storing it. A failed check adds a reason but leaves the
    // counters alone, so the message can name an error beside zero failures.
    for (const auto& checked : einvoice::check_received(store, ids, [&] { return progress.is_cancelled(); }))
        if (!checked.error_code.empty())
            outcome.note(text_or(checked.message, checked.error_code)); // stored all the same
    return last_id;
}

}

void import_einvoices(AppContext& app, QWidget* parent)
{
    if (!app.ensure_shared_db_write_allowed(QString("E-Rechnungen importieren"), parent))
        return;
    const auto paths = QFileDialog::getOpenFileNames(parent, "E-Rechnungen importieren", {},
        "E-Rechnungen (*.xml *.pdf *.XML *.PDF);;XML (*.xml *.XML);;PDF (*.pdf *.PDF);;Alle Dateien (*)");
    // An empty choice, as after a cancelled dialog, ends without a message.
    if (!paths.isEmpty())
        import_einvoices(app, paths, parent);
}

void import_einvoices(AppContext& app, const QStringList& paths, QWidget* parent)
{
    auto store = app.repositories().repo();
    if (!store)
        return;
    Outcome outcome;
    auto files = examine(parent, paths);
    leave_out_unwanted(*store, files, outcome, parent);
    store = app.repositories().repo(); // another one may be bound since the question
    if (!store)
        return;

    // Files sorted out count as processed. With 25 chosen and 2 skipped, the groups start at 2, 12
    // and 22 and hold 10, 10 and 3 files.
    const auto skipped = paths.size() - files.size();
    std::string last_id;
    const auto take_in_all = [&](const Progress& progress) {
        for (size_t first = 0; first < files.size(); first += CHECKED_TOGETHER) {
            const std::span rest(files.begin() + first, files.end());
            // A group that stored nothing answers an empty id, and the one from an earlier group
            // is kept.
            last_id = text_or(take_in_group(store, rest.first(std::min(CHECKED_TOGETHER, rest.size())),
                                  {skipped + first, size_t(paths.size())}, outcome, progress),
                last_id);
        }
    };
    run_with_progress(parent, "Inbox-Batchimport läuft", take_in_all, "E-Rechnungs-Batchimport");
    // Announced once after the whole run, with the last stored id, and not at all if nothing was
    // stored.
    if (!last_id.empty())
        app.received_document_changed(last_id);
    notify_info("Inbox-Import abgeschlossen", to_qt(outcome.text()), parent);
}

}
