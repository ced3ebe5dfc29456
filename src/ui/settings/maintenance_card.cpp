/*
 * Brings the upkeep of data and database into one card: folders, backup, restore, cleanup, hard
 * reset and support bundle. The constructor builds two sections and ends with refresh, which has
 * the database status read and passes it to show_status. The work is done by functions of the
 * database, upkeep and start code; the methods here ask where data may be lost, start the work and
 * tell the result. Backup and restore end with another refresh. The lock that guards the status
 * read is also handed to the restore.
 */
#include "ui/settings/maintenance_card.h"

#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/mode/mode_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/settings/gobd_card.h"
#include "ui/settings/system_cards.h"
#include "ui/shell/start/restore_database.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "upkeep/cleanup.h"
#include "upkeep/reset.h"
#include "upkeep/support_bundle.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTimer>

namespace orvedo::ui {

namespace {

// Serves as the text of the button, as the title of the questions and as the action named to
// confirm_leaving_database.
constexpr const char* RESTORE = "DB wiederherstellen";
// Both the first value of the retention field and the fallback when its text isn't a number.
constexpr int RETENTION = 10;

// The enumerators are the indexes of OPTIONS and of the checkboxes in options_, so all three have
// to keep one order. A new option needs an enumerator, a row and a case in clean; without the case
// it would clear the bundle cache.
enum Option { LOGS, TEMP, BACKUPS, AUTOGEN, BUNDLE_CACHE };
// label stands beside the checkbox, report at the start of the line in the result. is_on is only
// the first state of the box: logs and temporary files start ticked, while the others have to be
// chosen by the user.
constexpr struct {
    const char* label;
    const char* report;
    bool is_on;
} OPTIONS[] = {
    {"Logs", "Logs", true},
    {"Temp/Cache", "Temp", true},
    {"Alte Backups", "Backups", false},
    {"XR-Autogen", "XR-Autogen", false},
    {"XR-Bundle Cache", "XR-Bundle Cache", false},
};

// Returns the number that the upkeep function gives back, which clean_up prints behind the name of
// the option. retention matters for BACKUPS alone. BUNDLE_CACHE has no case of its own and is
// served by default.
int clean(int option, int retention)
{
    switch (option) {
    case LOGS:
        return upkeep::cleanup_logs();
    case TEMP:
        return upkeep::cleanup_temp();
    case BACKUPS:
        return upkeep::cleanup_old_backups(retention);
    case AUTOGEN:
        return upkeep::cleanup_autogen();
    default:
        return upkeep::cleanup_bundle_cache();
    }
}

}

// The labels and the field that other methods need are made in the initializer list, since
// build_data and build_database already put them into layouts. refresh has to come last, when
// these widgets have their places.
MaintenanceCard::MaintenanceCard(SettingsFields& fields, AppContext& app)
    : Card("Daten & Datenbank"), fields_(fields), app_(app),
      no_bundle_(make_label("Kein Bundle installiert/aktiv – bitte Bundle installieren.")),
      shared_hint_(make_label("Betrifft die lokale Datenbank, nicht die Team-Datenbank.", TextRole::muted)),
      status_(named(make_label("DB-Typ: SQLite  |  Schema: n/a  |  Health: n/a  |  Migration: n/a"),
          "database_status")),
      retention_(named(new QLineEdit(QString::number(RETENTION)), "backup_retention"))
{
    setObjectName("maintenance");
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP_CARD);
    // The database section gets twice the width of the data section: of 900 pixels about 300 and
    // 600.
    row->addWidget(build_data(), 1);
    row->addWidget(build_database(), 2);
    body()->addLayout(row);
    refresh();
}

// no_bundle_ is only placed here; refresh decides whether it is seen. Both buttons hand themselves
// to their slot, because the menu opens below the button that was clicked.
QWidget* MaintenanceCard::build_data()
{
    auto* section = new Section("Daten");
    no_bundle_->setProperty("mark", "error");
    no_bundle_->setWordWrap(true);
    auto* places = make_button("open_places", "Speicherorte öffnen …");
    auto* actions = make_button("open_actions", "Aktionen öffnen …");
    section->body()->addWidget(make_label("Speicherorte:", TextRole::muted));
    section->body()->addWidget(no_bundle_);
    section->body()->addWidget(places, 0, Qt::AlignLeft);
    section->body()->addWidget(make_line());
    section->body()->addWidget(make_label("Weitere Aktionen:", TextRole::muted));
    section->body()->addWidget(actions, 0, Qt::AlignLeft);
    section->body()->addStretch();
    connect(places, &QPushButton::clicked, this,
        guarded("maintenance.places", [this, places] { open_places(places); }));
    connect(actions, &QPushButton::clicked, this,
        guarded("maintenance.actions", [this, actions] { open_actions(actions); }));
    return section;
}

QWidget* MaintenanceCard::build_database()
{
    auto* section = new Section("Datenbank");
    auto* column = section->body();
    column->addWidget(shared_hint_);
    status_->setWordWrap(true);
    column->addWidget(make_label("Status", TextRole::heading));
    column->addWidget(status_);
    // Takes a pointer to a member function, so each button below names its action directly. The
    // pointer is copied into the slot, as this helper is gone by the time someone clicks. The
    // methods used with it must take no arguments and return nothing.
    const auto button = [this](const char* name, const char* text, void (MaintenanceCard::*run)()) {
        auto* made = make_button(name, text);
        connect(made, &QPushButton::clicked, this, guarded(name, [this, run] { (this->*run)(); }));
        return made;
    };
    column->addWidget(
        button("refresh_database", "Status aktualisieren", &MaintenanceCard::refresh), 0, Qt::AlignLeft);
    column->addWidget(make_line());

    column->addWidget(make_label("Backup & Restore", TextRole::heading));
    auto* copies = new FlowLayout;
    copies->addWidget(button("create_backup", "Backup erstellen", &MaintenanceCard::create_backup));
    copies->addWidget(button("restore_database", RESTORE, &MaintenanceCard::restore));
    column->addLayout(copies);
    column->addWidget(make_line());

    column->addWidget(make_label("Cleanup-Assistent", TextRole::heading));
    auto* grid = new QGridLayout;
    for (const auto& option : OPTIONS) {
        auto* box = new QCheckBox(option.label);
        box->setChecked(option.is_on);
        // The size before push_back is the index of the new box. Two boxes go into a row: index 3
        // lands in row 1, column 1, and the fifth box with index 4 in row 2, column 0.
        const int index = static_cast<int>(options_.size());
        grid->addWidget(box, index / 2, index % 2);
        options_.push_back(box);
    }
    column->addLayout(grid);
    auto* keep = new QHBoxLayout;
    auto* caption = make_label("Backup-Retention:", TextRole::muted);
    caption->setBuddy(retention_);
    retention_->setFixedWidth(60);
    retention_->setAlignment(Qt::AlignRight);
    keep->addWidget(caption);
    keep->addWidget(retention_);
    keep->addStretch();
    column->addLayout(keep);
    return section;
}

// Updates the two hints at once and then asks for the database status, which show_status puts on
// the screen. Until that answer comes the old status text stays.
void MaintenanceCard::refresh()
{
    no_bundle_->setVisible(!get_active_bundle_dir_optional());
    shared_hint_->setVisible(app_.multi_user_state()->shared_db_enabled);
    // The first function gets a copy of the pointer to the lock and doesn't touch the card, so the
    // read needs neither its widgets nor its members. The lock is held until the status is
    // complete. What concerns widgets is left to the second function.
    reader_.ask(
        [reading = reading_] {
            const std::lock_guard lock(*reading);
            return database::get_db_status();
        },
        [this](const database::DbStatus& status) { show_status(status); });
}

void MaintenanceCard::show_status(const database::DbStatus& status)
{
    // One arg call with all four texts replaces the markers in a single pass. With chained calls a
    // "%2" inside a value would be taken for a marker.
    status_->setText(QString("DB-Typ: %1  |  Schema: %2  |  Health: %3  |  Migration: %4")
                         .arg(to_qt(status.db_type), to_qt(status.schema_version), to_qt(status.health),
                             to_qt(status.last_migration)));
    // One error stands on each line. Without errors the text is empty, which also removes the
    // tooltip of an earlier status.
    status_->setToolTip(to_qt(join(status.errors, "\n")));
}

// The paths are looked up at each click, so a bundle that was installed or changed since the card
// was built is found. Without an active bundle the entry leads to the root of the bundles.
void MaintenanceCard::open_places(const QPushButton* button)
{
    const auto bundle = get_active_bundle_dir_optional();
    const std::pair<const char*, std::filesystem::path> places[] = {
        {"AppData Root", get_appdata_root()},
        {"DB-Pfad", get_db_path()},
        {"DB-Backups", get_db_backup_dir()},
        {"Logs", get_logs_root()},
        {"Exports", get_exports_root()},
        {"XR-Bundles (current)", bundle ? *bundle : get_xr_bundle_root()},
        {"XR-Autogen", get_xr_autogen_root()},
    };
    QMenu menu;
    // Each entry keeps its own copy of the path. The menu can live on the stack because exec
    // returns only after it has closed.
    for (const auto& [name, path] : places)
        menu.addAction(
            name, this, guarded("maintenance.folder", [this, path = path] { open_folder(path, this); }));
    menu.exec(below(*button));
}

void MaintenanceCard::open_actions(const QPushButton* button)
{
    QMenu menu;
    menu.addAction("Cleanup ausführen", this, guarded("maintenance.cleanup", [this] { clean_up(); }));
    menu.addAction("Hard Reset", this, guarded("maintenance.reset", [this] { reset_all(); }));
    menu.addSeparator();
    menu.addAction("Support-Paket exportieren", this,
        guarded("maintenance.support", [this] { export_support_bundle(); }));
    menu.exec(below(*button));
}

// The second question comes only if the first was answered with yes, and both need a yes for true.
// It asks and does nothing else, so a caller can still stop without any trace.
bool MaintenanceCard::confirm_twice(const QString& title, const QString& message)
{
    const ConfirmOptions options{.loses_data = true};
    return notify_confirm(title, message, this, options)
        && notify_confirm(
            title, "Bitte bestätigen Sie mit Ja: Ich verstehe die Konsequenzen.", this, options);
}

// Makes the normal backup first and then, if that went well, a second copy in the user's own
// folder. The work only fills result and copy; the messages follow when the progress display is
// done. They are tried from worst to best: failed, database damaged, second copy missing, all
// done.
void MaintenanceCard::create_backup()
{
    const auto state = app_.multi_user_state();
    // A team database whose start was blocked counts as team too. folder then stays empty, so
    // there is neither a second copy nor a warning about a missing one, and the final text
    // explains that only the local database was saved.
    const bool is_team = state->shared_db_enabled || state->shared_db_startup_blocked;
    const auto folder = is_team ? std::filesystem::path() : own_backup_folder(fields_);
    database::DbAdminResult result;
    // The code below relies on ok being false in a fresh result, because copy stays untouched when
    // no second copy is tried.
    database::DbAdminResult copy;
    run_with_progress(this, "Backup wird erstellt …", [&] {
        result = database::create_backup();
        std::error_code error;
        // Stops after a failed backup, after one with warnings, and when there is no own folder.
        // With warnings the database itself is damaged, and a copy of it would be of no use in the
        // second place.
        if (!result.ok || !result.warnings.empty() || folder.empty())
            return;
        // The text doubles as a flag: if it isn't empty the folder is refused, and the same text
        // later tells the user why.
        copy.error = fault_of_backup_folder(folder);
        if (!copy.error.empty())
            return;
        if (std::filesystem::is_directory(folder, error)) // never made anew: the disk may be unplugged
            copy = database::create_backup({}, folder);
        else
            copy.error = "Der Ordner ist nicht erreichbar.";
    });
    const auto made = "Backup erstellt:\n" + to_qt(result.backup_path);
    // A second copy that was really made counts like a backup confirmed by hand, so its time is
    // stored and shown on the GoBD card. The normal backup alone doesn't change that time.
    if (copy.ok)
        note_own_backup(fields_, this);
    // For example, the backup works but the external disk isn't plugged in: result.ok is true,
    // there are no warnings, folder is set and copy.ok is false. This gives the third message,
    // with the folder and "Der Ordner ist nicht erreichbar."
    if (!result.ok)
        notify_error("Fehler", "Backup fehlgeschlagen:\n" + to_qt(result.error), this);
    else if (!result.warnings.empty())
        notify_warning("Datenbank beschädigt",
            "Die Datenbank ist beschädigt und ihre Kopie ebenso:\n" + to_qt(result.backup_path)
                + "\n\nBitte stellen Sie eine ältere Sicherung wieder her, bevor Sie "
                  "weiterarbeiten.\n\nBefund: "
                + to_qt(result.warnings.front()),
            this);
    else if (!folder.empty() && !copy.ok)
        notify_warning("Backup nur auf diesem PC",
            made + "\n\nIn Ihrem Backup-Pfad liegt keine zweite Kopie:\n" + to_qt(folder) + '\n'
                + to_qt(copy.error),
            this);
    else
        notify_info("Backup erstellt",
            made
                + (copy.ok ? "\n\nEine zweite Kopie liegt in Ihrem Backup-Pfad:\n" + to_qt(copy.backup_path)
                           : QString())
                + (is_team
                        ? "\n\nDarin ist nur die lokale Datenbank dieses PCs. Was Ihr Team schreibt, fehlt. "
                          "Bitte sichern Sie dafür diesen Ordner, während niemand mit Orvedo arbeitet:\n"
                            + to_qt(to_path(state->shared_db_path).parent_path())
                            + "\n\nVorlagen der Nummern und Einstellungen liegen auf jedem PC für sich, "
                              "auf diesem hier:\n"
                        : "\n\nDarin ist die Datenbank. PDF- und XML-Dateien, Anhänge, Vorlagen der "
                          "Nummern und die Einstellungen dieses PCs sind nicht enthalten. Bitte sichern "
                          "Sie dafür auch diesen Ordner:\n")
                + to_qt(get_appdata_root()),
            this);
    refresh();
}

// The two questions come before the file dialog, and the restore starts only when all of them have
// been passed. refresh runs after the restore whatever its outcome, so the status fits the
// database that is in place then.
void MaintenanceCard::restore()
{
    if (!confirm_twice(RESTORE,
            "Warnung: Das Wiederherstellen kann bestehende Daten ersetzen.\nVor dem Restore wird automatisch "
            "ein Backup erstellt.\nMöchten Sie fortfahren?"))
        return;
    const auto chosen = QFileDialog::getOpenFileName(
        this, "DB-Datei auswählen", to_qt(get_db_backup_dir()), "SQLite-DB (*.db);;Alle Dateien (*)");
    // The question about leaving the database comes only once a file has been chosen. Asked
    // earlier, it could make the user give up unsaved work for a restore that is then cancelled in
    // the file dialog.
    if (chosen.isEmpty() || !confirm_leaving_database(app_, RESTORE))
        return;
    // Handed to the restore as the step that ties the program to the database again. The mode, if
    // there is one, reconnects first, and the repository is fetched after that.
    const auto bind_anew = [this] {
        if (auto* mode = app_.mode_access())
            mode->reconnect();
        return app_.repositories().sales_repo();
    };
    restore_local_database(this, path_from_qt(chosen), bind_anew, reading_.get());
    refresh();
}

// Runs the ticked options in the order of OPTIONS and collects one line for each. If one of them
// throws, the remaining ones are skipped and no report is shown, but what was already cleaned
// stays cleaned.
void MaintenanceCard::clean_up()
{
    const auto typed = parse_integer(from_qt(retention_->text().trimmed()));
    // "25" gives 25, "-5" gives 0 and "500000" gives 100000; text that isn't a number gives 10.
    // The limits are applied before the cast, so a huge number can't wrap around in the int.
    const int retention = typed ? static_cast<int>(std::clamp(*typed, 0LL, 100'000LL)) : RETENTION;
    // The boxes are read before the work begins, so the work itself needs no widgets.
    std::vector<int> chosen;
    for (size_t option = 0; option < options_.size(); ++option)
        if (options_[option]->isChecked())
            chosen.push_back(static_cast<int>(option));
    QStringList report;
    try {
        run_with_progress(this, "Aufräumen …", [&] {
            // Each option adds a line such as "Logs: 3", made of its report name and the number
            // from clean.
            for (const int option : chosen)
                report << QString("%1: %2").arg(OPTIONS[option].report).arg(clean(option, retention));
        });
    } catch (const std::exception& error) {
        notify_error("Fehler", QString("Cleanup fehlgeschlagen:\n") + reason_of(error), this);
        return;
    }
    // An empty report can only mean that no box was ticked, as each chosen option adds a line and
    // a failure has already returned.
    notify_info("Cleanup abgeschlossen",
        report.isEmpty() ? QString("Keine Auswahl getroffen.") : report.join("\n"), this);
}

// Puts the data aside and then ends the program, because it is to begin anew with the next start.
// Both confirmations and the question about unsaved work come first, and a no to one of them
// leaves everything as it was.
void MaintenanceCard::reset_all()
{
    if (!confirm_twice("Hard Reset",
            "Warnung: Das Programm beginnt danach wie neu, auch mit den Nummern der Rechnungen. Datenbank, "
            "Belege, Vorlagen und Einstellungen kommen in einen Ordner neben den Daten; Logs und "
            "Zwischenspeicher werden gelöscht.\n"
            "Möchten Sie fortfahren?")
        || !confirm_leaving_database(app_, "Hard Reset"))
        return;
    upkeep::ResetResult result;
    run_with_progress(this, "Daten werden beiseite gelegt …", [&] { result = upkeep::hard_reset(); });
    // After a failed reset the program keeps running: the return comes before the exit is
    // scheduled.
    if (!result.ok) {
        notify_error("Fehler", "Hard Reset fehlgeschlagen:\n" + to_qt(result.error), this);
        return;
    }
    // The message has to come before the exit, as it tells the user where the old data lies and
    // which number the next invoice needs.
    notify_info("Hard Reset",
        "Hard Reset abgeschlossen. Das Programm wird jetzt beendet und beginnt beim nächsten Start neu.\n\n"
        "Alle bisherigen Daten liegen hier:\n"
            + to_qt(result.kept_in)
            + "\n\nBitte löschen Sie diesen Ordner nicht: Rechnungen, Belege und Buchungen müssen bis zu "
              "zehn Jahre aufbewahrt werden.\n\nDie Nummern beginnen von vorn. Geben Sie der nächsten "
              "Rechnung die Nummer, die auf Ihre letzte folgt.",
        this);
    // Not quit(): the window would ask once more about what was given up, and could store it nowhere.
    QTimer::singleShot(0, qApp, [] { QApplication::exit(); });
}

// Needs no question first, unlike the cleanup of old data by a reset. Success and failure are told
// apart by ok in the result: it comes with the path of the archive or with an error text.
void MaintenanceCard::export_support_bundle()
{
    upkeep::SupportBundleResult result;
    run_with_progress(
        this, "Support-Paket wird erstellt …", [&] { result = upkeep::create_support_bundle(); });
    if (result.ok)
        notify_info("Support-Paket", "Support-Paket erstellt:\n" + to_qt(result.zip_path), this);
    else
        notify_error("Fehler", "Support-Paket fehlgeschlagen:\n" + to_qt(result.error), this);
}

}
