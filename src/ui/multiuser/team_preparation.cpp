/*
 * Shows a modal dialog that prepares a database for one of the team modes in the table below and
 * hands the path back to the caller. The user picks a mode and a file, and prepare() does the
 * database work behind a progress window, stores the path in the settings, and only after both
 * shows the id and notes the path as prepared. Shared use is not switched on here, and settings
 * that are already enabled keep their path and mode.
 */
#include "foundation/event_log.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/settings_store.h"
#include "platform/identity.h"
#include "ui/contracts/mode/operating_mode.h"
#include "ui/multiuser/setup_assistant.h"
#include "ui/multiuser/setup_dialog.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "upkeep/team_database.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

namespace orvedo::ui {

namespace {

const Logger LOG("team_setup");

// What a database can be prepared for.
constexpr struct {
    // Stored in the settings, used as the object name of the radio button, and compared with the
    // mode the caller passes in.
    const char* mode;
    const char* label;
    // Offered in the file dialog only while the path field is empty.
    const char* file;
} FUTURE_MODES[] = {
    {SHARED_TEAM, "Shared-Datenbank (Live)", "Orvedo_Shared_DB.db"},
    {TEAM_CHECKOUT_MODE, "Team Checkout", "Orvedo_Team_Checkout_DB.db"},
    {TEAM_SERVICE_MODE, "Team-Service", "Orvedo_Team_Service_Config.db"},
};

// A finished run leaves the dialog open, so several databases can be prepared in a row; prepared()
// then names the last one that went through.
class PreparationDialog final : public SetupDialog {
public:
    PreparationDialog(QWidget* parent, const QString& path, const std::string& chosen)
        : SetupDialog(parent, "team_preparation", "Shared-DB vorbereiten", "Shared-DB vorbereiten",
            "Datenbank vorbereiten und DB-ID für Team / Shared verwenden.", 640),
          mode_(new QButtonGroup(this))
    {
        body_->addWidget(wrapped("Vorbereitung erzeugt nur die Datenbank und die DB-ID."));
        auto* modes = new QWidget;
        auto* choices = new QHBoxLayout(modes);
        choices->setContentsMargins(0, 0, 0, 0);
        choices->setSpacing(GAP);
        for (const auto& future : FUTURE_MODES) {
            auto* choice = named(new QRadioButton(future.label), future.mode);
            // The first button is checked because the group has none yet; a later match unchecks
            // it on joining the exclusive group. With the third mode chosen, button 0 is checked
            // first and then gives way to button 2. An unknown mode leaves button 0 checked.
            choice->setChecked(future.mode == chosen || !mode_->checkedButton());
            // The id is the index in the table, which future() relies on. The pointer difference
            // holds only because the loop variable is a reference into the array, not a copy.
            mode_->addButton(choice, static_cast<int>(&future - FUTURE_MODES));
            choices->addWidget(choice);
        }
        choices->addStretch();

        auto* form = new FormColumn;
        form->add("Zukünftiger Betriebsmodus:", modes);
        path_ = named(new QLineEdit(path), "path");
        auto* browse = make_button("browse", "Datei...");
        connect(
            browse, &QPushButton::clicked, this, guarded("team_preparation.browse", [this] { choose(); }));
        form->add("DB-Datei:", path_, browse);
        auto* prepare = make_button("prepare", "DB vorbereiten", Tone::normal, Emphasis::filled);
        connect(
            prepare, &QPushButton::clicked, this, guarded("team_preparation", [this] { this->prepare(); }));
        auto* action = new QWidget;
        auto* left = new QHBoxLayout(action);
        left->setContentsMargins(0, 0, 0, 0);
        left->addWidget(prepare);
        left->addStretch();
        form->add({}, action);
        id_ = named(new QLineEdit, "db_id");
        id_->setReadOnly(true);
        status_ = named(wrapped({}, TextRole::caption), "status");
        form->add("DB-ID:", id_, make_copy_button(id_, status_));
        body_->addWidget(form);
        buttons_->addWidget(status_, 1);
        add_button("close", "Schließen", Emphasis::soft, [this] { accept(); });
    }

    QString prepared() const { return prepared_; }

private:
    // Needs a checked button: without one checkedId() is -1, which lies outside the table. The
    // constructor sees to it that one is checked.
    const auto& future() const { return FUTURE_MODES[mode_->checkedId()]; }

    void choose()
    {
        // A save dialog, so that a file can be named that does not exist yet. Choosing an existing
        // one replaces nothing at this point, hence no question about overwriting.
        const auto file = QFileDialog::getSaveFileName(this, "Shared-DB auswählen oder neu anlegen",
            path_->text().isEmpty() ? future().file : path_->text(), DATABASE_FILES, nullptr,
            QFileDialog::DontConfirmOverwrite);
        if (!file.isEmpty())
            path_->setText(database_file(file));
    }

    void tell(const QString& text, bool wrong = false)
    {
        status_->setText(text);
        set_invalid(status_, wrong);
    }

    // The service mode gets no database: it may go without a path, its id stays empty, and only
    // the settings are written.
    void prepare()
    {
        const auto path = path_->text().trimmed();
        // The string_view compares the text; two plain char pointers would compare addresses.
        const bool service = future().mode == std::string_view(TEAM_SERVICE_MODE);
        if (path.isEmpty() && !service)
            return notify_warning("Shared-DB", "Bitte zuerst einen DB-Pfad auswählen.", this);
        std::string id;
        try {
            if (!service)
                run_with_progress(this, "Die Datenbank wird vorbereitet …",
                    [&] { id = upkeep::prepare_team_database(path_from_qt(path)); });
            // Inside the try block on purpose: when the settings cannot be written, the run counts
            // as failed even if the database is there by then. The id field and prepared_ keep
            // what an earlier run left in them.
            remember(from_qt(path));
        } catch (const std::exception& error) {
            LOG.error("Shared-DB Provisioning fehlgeschlagen: {}", error.what());
            tell(QString("Fehler bei der Vorbereitung: ") + reason_of(error), true);
            return notify_error(
                "Shared-DB", "DB konnte nicht vorbereitet werden. Details stehen im Log.", this);
        }
        id_->setText(to_qt(id));
        prepared_ = path;
        if (!service)
            log_safe_event(
                "shared_db_provisioned", {{"db_instance_id", id}, {"host", platform::host_name()}});
        tell(service ? "Team-Service-Modus wurde vorbereitet. Die technische Service-Einrichtung folgt in "
                       "einem späteren Stand."
                     : QString("Datenbank vorbereitet. Ausgewählter Modus: %1.").arg(future().label));
    }

    // The database in use stays the one in use.
    void remember(const std::string& path) const
    {
        SettingsStore settings(get_config_path());
        const auto stored = settings.get_shared_db_settings();
        // While shared use is off, path and mode are noted for later; the false keeps it off, and
        // the stale time is passed on unchanged.
        if (!stored.enabled)
            settings.set_shared_db_settings(false, path, stored.stale_minutes, future().mode);
        // Kept per mode and written even when shared use is on, so each mode has its own last
        // path.
        settings.set_setting(last_path_setting(future().mode), path);
    }

    QButtonGroup* mode_;
    QLineEdit* path_;
    QLineEdit* id_;
    QLabel* status_;
    // Set only after a run without an exception; for the service mode it may be empty even then.
    QString prepared_;
};

}

// Blocks until the dialog is closed. The result is empty when nothing was prepared; a failed run
// after a good one still returns the earlier path.
QString open_team_preparation(QWidget* parent, const QString& path, const std::string& mode)
{
    PreparationDialog dialog(parent, path, mode);
    dialog.exec();
    return dialog.prepared();
}

}
