/*
 * Takes an export from the choice of an action to the message about its result.
 * run_export_action() builds the job, asks for the target, has work() run the action behind a
 * progress display and then tells the outcome. work() is also open to callers that bring a job of
 * their own and tell the result themselves. It lets one run in at a time through is_running_ and
 * notes in last_end_ why a run did not succeed.
 */
#include "ui/exports/export_actions.h"

#include "exports/runs/export_period.h"
#include "foundation/log.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/findings_dialog.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>
#include <QDir>
#include <QFileDialog>

namespace orvedo::ui {

namespace {

const Logger LOG("export_tab");

// Any suffix other than ".zip" and ".xlsx" gets the CSV filter.
QString file_type(const QString& suffix)
{
    if (suffix == ".zip")
        return "ZIP-Archiv (*.zip)";
    return suffix == ".xlsx" ? "Excel-Datei (*.xlsx)" : "CSV-Datei (*.csv)";
}

// A plain message is enough when nothing is missing and nobody was warned; otherwise the findings
// dialog opens. Missing entries decide the verdict: 2 warnings alone read "Erstellt, mit
// Warnungen", 2 warnings and 1 missing entry read "Erstellt, aber nicht vollständig".
void tell_outcome(const QString& name, const exports::ExportOutcome& outcome, QWidget* parent)
{
    const auto headline = from_qt(name) + " erfolgreich erstellt:\n" + from_path(outcome.path);
    const auto details = outcome.lines.empty() ? "" : "\n\n" + join(outcome.lines, "\n");
    if (outcome.missing.empty() && outcome.warnings.empty())
        return notify_info("Erfolg", to_qt(headline + details), parent);
    FindingsReport report{.tone = Tone::warning,
        .title = from_qt(name),
        .verdict = outcome.missing.empty() ? "Erstellt, mit Warnungen" : "Erstellt, aber nicht vollständig"};
    auto result = outcome.lines;
    result.insert(result.begin(), from_path(outcome.path));
    // First, since hundreds of documents may be missing.
    report.groups.push_back({.heading = "Ergebnis", .tone = Tone::accent, .lines = std::move(result)});
    // The pairs hold pointers, so a list is copied only when it becomes a group. An empty list
    // gets neither figure nor group.
    for (const auto& [heading, lines] :
        {std::pair("Warnungen", &outcome.warnings), {"Es fehlt", &outcome.missing}})
        if (!lines->empty()) {
            report.figures.push_back({heading, lines->size(), Tone::warning});
            report.groups.push_back(
                {.heading = heading, .tone = Tone::warning, .lines = *lines, .noun = "Einträge"});
        }
    show_findings_dialog(parent, report);
}

}

void ExportRunner::tell(const QString& text) const
{
    if (on_status)
        on_status(text);
}

// The job comes back without a target and without its callbacks: run_export_action() sets the
// target, work() the callbacks.
std::optional<exports::ExportJob> ExportRunner::make_job(const Choice& choice, QWidget* parent) const
{
    const auto store = app_.repositories().repo();
    const auto documents = app_.repositories().sales_repo();
    if (!store || !documents || is_failclosed_db(store->db_path())) {
        notify_error("Export",
            "Die Datenbank ist nicht erreichbar. Ein Export wäre leer.\n\nBitte stellen Sie zuerst die "
            "Verbindung wieder her.",
            parent);
        return {};
    }
    return exports::ExportJob{.source = exports::open_export_source(store, documents, app_.may_write()),
        .period = choice.period,
        .company_id = choice.company_id};
}

// An empty path means that the user closed the dialog without choosing. For a file, the proposal
// is name, time stamp and suffix joined, so the name should end in its own separator.
std::filesystem::path ExportRunner::ask_target(const ExportAction& action, QWidget* parent) const
{
    const QDir folder(app_.resolve_default_export_dir());
    if (action.target.kind == ExportTarget::Kind::folder)
        return path_from_qt(QFileDialog::getExistingDirectory(
            parent, "Zielordner für " + action.name + " wählen", folder.path()));
    const auto& suffix = action.target.suffix;
    const auto proposal = action.target.proposed_name + to_qt(file_stamp()) + suffix;
    return path_from_qt(ask_save_file(
        parent, {action.name + " speichern", folder.filePath(proposal), file_type(suffix), suffix}));
}

ExportEnd ExportRunner::run_export_action(const ExportAction& action, const Choice& choice, QWidget* parent)
{
    // Before the target, so that nobody picks a folder for an export that cannot start.
    auto job = make_job(choice, parent);
    if (!job)
        return ExportEnd::failed;
    job->target = ask_target(action, parent);
    if (job->target.empty())
        return ExportEnd::cancelled;
    // Filled by the worker through the reference and read only after work() has returned true.
    exports::ExportOutcome outcome;
    if (!work(
            action.name, *job,
            [&](const exports::ExportJob& running) { outcome = action.run(running, choice.option); }, parent))
        return last_end_;
    tell_outcome(action.name, outcome, parent);
    return ExportEnd::written;
}

// Called by the worker, which waits for the answer.
bool ExportRunner::ask(const QString& name, const std::string& question, QWidget* parent)
{
    bool agreed = false;
    // Blocking keeps this frame alive, so the lambda may capture by reference. It also means that
    // ask() must not be called from the thread this object lives in, which would then wait for
    // itself.
    QMetaObject::invokeMethod(
        this,
        [&] {
            auto* above = QApplication::activeModalWidget(); // the progress, which keeps others waiting
            agreed = notify_confirm(name, to_qt(question), above ? above : parent);
        },
        Qt::BlockingQueuedConnection);
    return agreed;
}

bool ExportRunner::work(const QString& name, exports::ExportJob job,
    const std::function<void(const exports::ExportJob& job)>& work, QWidget* parent)
{
    // Set before the check below, so a refused call counts as failed too. A successful run leaves
    // it at failed as well, so it has a meaning only after work() returned false.
    last_end_ = ExportEnd::failed;
    if (is_running_) {
        notify_info("Export", "Es läuft schon ein Export. Bitte warten Sie, bis er fertig ist.", parent);
        return false;
    }
    is_running_ = true;
    tell("Erzeuge " + name + "…");
    bool done = false;
    try {
        run_with_progress(parent, "Erzeuge " + name + "…", [&](const Progress& progress) {
            // The callbacks refer to progress and to locals of this call, so job must not be used
            // after the run. It is a copy, which leaves the caller's job untouched.
            job.progress = [&](const std::string& what, double share) { progress.report(what, share); };
            job.cancelled = [&] { return progress.is_cancelled(); };
            job.agrees = [&](const std::string& question) { return ask(name, question, parent); };
            work(job);
        });
        done = true;
        tell(name + " abgeschlossen");
    } catch (const exports::ExportCancelled&) {
        // A cancel by the user gets a status text but no error dialog.
        last_end_ = ExportEnd::cancelled;
        tell(name + " abgebrochen");
    } catch (const std::exception& error) {
        LOG.error("{} fehlgeschlagen: {}", from_qt(name), error.what());
        tell(name + " fehlgeschlagen");
        notify_error("Fehler", "Export fehlgeschlagen:\n" + reason_of(error), parent);
    }
    // Reached after success, cancel and failure alike. The flag is cleared first, so on_run
    // already finds the runner free.
    is_running_ = false;
    if (on_run)
        on_run();
    return done;
}

}
