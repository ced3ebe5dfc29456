#pragma once

#include "exports/runs/export_job.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/export_access.h"

#include <functional>

namespace orvedo::ui {

// Where an export writes to, as the user is asked for it.
struct ExportTarget {
    enum class Kind { file, folder };

    Kind kind = Kind::folder;
    QString proposed_name; // of a file, without time and suffix: "Steuerberater_Komplettpaket_"
    QString suffix; // ".zip"
};

// What the user can start. Titles, status texts and messages follow from the name.
struct ExportAction {
    QString name;
    ExportTarget target;
    std::function<exports::ExportOutcome(const exports::ExportJob& job, bool option)> run; // on a worker
    QString note = {}; // a line under the heading of its dialog
    QString option = {}; // a check box there
    QString dialog_title = {}; // these three where the dialog says more than the name
    QString dialog_heading = {};
    QString dialog_start = {};
};

// Runs the exports of the tab, one at a time, behind a progress display.
class ExportRunner final : public QObject {
public:
    ExportRunner(AppContext& app, QObject* parent) : QObject(parent), app_(app) { }

    std::function<void(const QString& text)> on_status;
    std::function<void()> on_run; // a run has ended: the history has changed

    struct Choice {
        Period period;
        std::string company_id = {};
        bool option = false;
    };
    // Asks for the target, works and tells the outcome.
    ExportEnd run_export_action(const ExportAction& action, const Choice& choice, QWidget* parent);

    // For runs that tell their outcome themselves. False when it was cancelled or failed; the user knows.
    bool work(const QString& name, exports::ExportJob job,
        const std::function<void(const exports::ExportJob& job)>& work, QWidget* parent);

    // Over the database that is bound now. Nothing when it has no documents to offer; the user knows.
    std::optional<exports::ExportJob> make_job(const Choice& choice, QWidget* parent) const;

private:
    std::filesystem::path ask_target(const ExportAction& action, QWidget* parent) const;
    void tell(const QString& text) const;
    bool ask(const QString& name, const std::string& question, QWidget* parent);

    AppContext& app_;
    bool is_running_ = false;
    ExportEnd last_end_ = ExportEnd::failed;
};

}
