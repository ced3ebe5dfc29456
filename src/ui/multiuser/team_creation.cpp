/*
 * Creates a new team database in a window of three pages: the kind, the place, the result. The
 * work behind the progress window fills a `NewTeamDatabase`, either with a copy of the local data
 * or empty. Only after the user's questions are settled does it take its place, and only then are
 * the settings stored. From that moment a flag makes each way of closing the window call the
 * callback, which lets the program switch. Cancelling or failing before that leaves the settings
 * unchanged.
 */
#include "foundation/log.h"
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
#include <QDesktopServices>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QUrl>
#include <optional>

namespace orvedo::ui {

namespace {

const Logger LOG("team_setup");

// Stopped by the user, it answers nothing.
upkeep::MoveReport copy_local(upkeep::NewTeamDatabase& database, const Progress& progress)
{
    try {
        return database.copy_local([&](const std::string& step, double share_done) {
            progress.report(step, share_done);
            return !progress.is_cancelled();
        });
    } catch (const upkeep::TeamDatabaseError&) {
        if (progress.is_cancelled())
            return {};
        throw;
    }
}

class CreationDialog final : public SetupDialog {
public:
    CreationDialog(QWidget* parent, SetupDone done)
        : SetupDialog(parent, "team_creation", "Shared-DB Assistent", "Neue Team-Datenbank",
            "Ein gemeinsamer Ort für die Dokumente des ganzen Teams", 760),
          done_(std::move(done)), action_(new QButtonGroup(this)), pages_(new QStackedWidget)
    {
        // `copies()` tests for id 0, so the choice to copy must stay the first one.
        pages_->addWidget(choice_page("Was möchten Sie tun?",
            {{"migrate", "1. Lokale DB übernehmen (empfohlen für Umsteiger)",
                 "Kopiert Ihre bestehenden Rechnungen an einen zentralen Ort."},
                {"create", "2. Neue, leere Shared-DB erstellen",
                    "Beginnt mit einer leeren Datenbank. Ideal für Neustart."}},
            action_));
        pages_->addWidget(build_path_page());
        // Stays an empty page until `show_result` fills it, since its content depends on the
        // report.
        result_ = new QWidget;
        pages_->addWidget(result_);
        body_->addWidget(pages_, 1);

        cancel_ = add_button("cancel", "Abbrechen", Emphasis::soft, [this] { reject(); });
        buttons_->addStretch();
        back_ = add_button("back", "Zurück", Emphasis::soft, [this] { show(0); });
        next_ = add_button("next", "Weiter", Emphasis::filled, [this] { next(); });
        next_->setDefault(true);
        // Comes last: it writes to the step label, the buttons and the labels made by
        // `build_path_page`.
        show(0);
    }

    // The settings are stored by then: the switch must not depend on the button that closes the window.
    void done(int result) override
    {
        SetupDialog::done(result);
        if (std::exchange(is_stored_, false))
            done_();
    }

private:
    bool copies() const { return action_->checkedId() == 0; }

    QWidget* build_path_page()
    {
        auto* page = new QWidget;
        auto* column = new QVBoxLayout(page);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(GAP);
        place_ = make_label({}, TextRole::total);
        column->addWidget(place_);
        auto* row = new QHBoxLayout;
        path_ = named(new QLineEdit, "path");
        auto* browse = make_button("browse", "Durchsuchen...");
        connect(browse, &QPushButton::clicked, this, guarded("team_creation.browse", [this] { choose(); }));
        row->addWidget(path_, 1);
        row->addWidget(browse);
        column->addLayout(row);
        warning_ = named(wrapped({}, TextRole::caption), "warning");
        warning_->setProperty("mark", "warning");
        column->addWidget(warning_);
        backup_ = wrapped(
            "Ihre alte lokale DB bleibt als Backup erhalten. Es wird im ersten Schritt zunächst kopiert.");
        column->addWidget(backup_);
        column->addStretch();
        // The literal stands for two backslashes at the start of the path. A mapped drive such as
        // Z: clears the warning again. It is only advice and does not keep the user from going on.
        connect(path_, &QLineEdit::textChanged, this, [this](const QString& path) {
            warning_->setText(path.startsWith("\\\\")
                    ? "⚠️ Warnung: UNC-Pfade (netzwerkpfad beginnend mit "
                      "\\\\) können instabil sein. Ein gemapptes "
                      "Netzlaufwerk (z.B. Z:\\) wird empfohlen."
                    : "");
        });
        return page;
    }

    // Only fills in the path field; nothing is created here.
    void choose()
    {
        const auto suggestion = path_->text().isEmpty()
            ? (copies() ? "orvedo_Shared_DB.db" : "Orvedo_Shared_DB.db")
            : path_->text();
        // The dialog's own question about overwriting is switched off, because `next` asks about
        // an existing file in its own words, also when the path was typed.
        const auto file = QFileDialog::getSaveFileName(this, "Shared-DB Speichern unter", suggestion,
            DATABASE_FILES, nullptr, QFileDialog::DontConfirmOverwrite);
        if (file.isEmpty())
            return;
        // An existing folder without the right to write is refused, and the field keeps its former
        // content. Otherwise the completed name goes into the field, so the user sees the
        // extension before he starts.
        if (const QFileInfo folder(QFileInfo(file).absolutePath()); folder.exists() && !folder.isWritable())
            notify_error("Fehler", "Sie haben keine Schreibrechte in diesem Verzeichnis!", this);
        else
            path_->setText(database_file(file));
    }

    // Brings all that depends on the page and the choice up to date. The texts about the place are
    // set on each call, as the user can go back to page 0 and choose the other kind. On page 2
    // neither back nor cancel is possible: the database is already in use by then.
    void show(int page)
    {
        constexpr const char* TITLES[] = {
            "Schritt 1: Neue Team-Datenbank", "Schritt 2: Preflight & Datenbankpfad", "Schritt 3: Abschluss"};
        pages_->setCurrentIndex(page);
        step_->setText(TITLES[page]);
        back_->setEnabled(page == 1);
        cancel_->setEnabled(page < 2);
        next_->setText(page == 1 ? "Durchführen" : page == 2 ? "Schließen" : "Weiter");
        place_->setText(copies() ? "Speicherort für neue Shared-DB (Kopie Ihrer lokalen DB)"
                                 : "Speicherort für neue Shared-DB");
        backup_->setVisible(copies());
        if (page == 1)
            path_->setFocus();
    }

    // Page 0 leads to page 1, page 2 closes the window, and page 1 does the work. Each return on
    // the way leaves the user on page 1 with his path, so he can try again.
    void next()
    {
        const int page = pages_->currentIndex();
        if (page == 0)
            return show(1);
        if (page == 2)
            return accept();
        const auto typed = path_->text().trimmed();
        if (typed.isEmpty())
            return notify_error("Fehler", "Bitte einen Datenbank-Pfad auswählen.", this);
        // The completed path is written back, so the field shows the file that is really used. A
        // name that `choose` has already completed has an extension and comes out the same.
        const auto path = database_file(typed);
        path_->setText(path);
        // Asked before anything is created, so declining has no effect on the file that is there.
        if (QFileInfo::exists(path)
            && !notify_confirm("Warnung",
                "An diesem Ort liegt schon eine Datei. Sie bleibt unter einem anderen Namen daneben "
                "erhalten. Fortfahren?",
                this))
            return;
        try {
            // Lives outside the work because it is made there but still needed afterwards for
            // `take_place()`. Each return or exception before that call destroys it without its
            // having taken its place.
            std::optional<upkeep::NewTeamDatabase> database;
            // Filled only when local data is copied; for an empty database it stays as
            // constructed.
            upkeep::MoveReport report;
            const bool finished = run_with_progress(
                this, "Die Team-Datenbank wird eingerichtet …", [&](const Progress& progress) {
                    database.emplace(path_from_qt(path));
                    if (copies())
                        report = copy_local(*database, progress);
                    else
                        database->create_empty();
                });
            // False means the user has cancelled. This has to be tested before the report, which
            // is empty in that case and would show no failures.
            if (!finished)
                return notify_info("Abgebrochen",
                    "Orvedo arbeitet weiter mit der lokalen Datenbank. Die Kopie wird nicht verwendet.",
                    this);
            // Failed files do not end the process by themselves; the user decides. When he
            // declines, the database does not take its place and the settings stay. Both texts go
            // into one `arg` call, which replaces them together: a "%1" inside the reason would
            // not be taken for a marker.
            if (report.failures() > 0
                && !notify_confirm("Nicht alle Dateien kopiert",
                    QString("%1 Dateien konnten nicht kopiert werden. %2\n\n"
                            "Erneut versuchen kopiert nur, was noch fehlt.\n\n"
                            "Trotzdem auf die Team-Datenbank umstellen?")
                        .arg(QString::number(report.failures()), to_qt(report.first_reason())),
                    this, {.loses_data = true}))
                return;
            // The order matters. The database is in its place before the settings name it, so a
            // failure in `take_place()` cannot leave them pointing to something unfinished. The
            // flag follows the storing, and precedes the result page: should building that page
            // fail, closing the window still switches the program.
            const auto id = database->take_place();
            store_team_database(path);
            is_stored_ = true;
            show_result(report, path, to_qt(id));
        } catch (const std::exception& error) {
            // Catches failures from the work, the storing and the building of the result page
            // alike. The window stays open after the message.
            LOG.error("Fehler während der Shared-DB Aktion: {}", error.what());
            notify_error("Fehler", QString("Ein Fehler ist aufgetreten:\n") + reason_of(error), this);
        }
    }

    // Fills the empty third page and then turns to it. A widget takes only one layout, so the page
    // must not be filled twice; once it is shown, back is disabled and `next` only closes the
    // window.
    void show_result(const upkeep::MoveReport& report, const QString& path, const QString& db_id)
    {
        auto* column = new QVBoxLayout(result_);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(GAP);
        auto* status = make_label(
            copies() ? "Erfolgreich kopiert und vorbereitet." : "Erfolgreich erstellt.", TextRole::total);
        status->setProperty("mark", "success");
        column->addWidget(status);
        auto* row = new QHBoxLayout;
        auto* id = named(new QLineEdit(db_id), "db_id");
        id->setReadOnly(true);
        auto* copied = wrapped({}, TextRole::caption);
        copied->setProperty("mark", "info");
        row->addWidget(make_label("DB-Bezeichner (ID):", TextRole::section_title));
        row->addWidget(id, 1);
        row->addWidget(make_copy_button(id, copied));
        column->addLayout(row);
        column->addWidget(copied);
        auto* summaries = new QHBoxLayout;
        summaries->setSpacing(GAP_CARD);
        const auto folder = path_from_qt(QFileInfo(path).absolutePath());
        // A summary appears only when there was something to copy. The button opens the report's
        // folder if files are missing and a report was written, otherwise the folder of the
        // attachments. With 10 found and 2 missing it is the report's; with 10 found and none
        // missing it is "document_attachments" beside the database.
        if (const auto& files = report.attachments; files.total_found > 0) {
            const bool has_report = !files.missing.empty() && files.report_path;
            summaries->addWidget(summary(files,
                {"Dateianhänge", "Einige Dateien konnten nicht kopiert werden. Details im Report.",
                    has_report ? "Ordner (Report) öffnen" : "Ordner (Dateianhänge) öffnen",
                    has_report ? files.report_path->parent_path() : folder / "document_attachments"}));
        }
        // Here the report's path alone decides on the folder, whether or not something is missing.
        if (const auto& files = report.artifacts; files.total_found > 0)
            summaries->addWidget(summary(files,
                {"DB-Artefakte", "Artefakt-Report enthält fehlende/konfliktbehaftete Einträge.",
                    "Ordner (Artefakt-Report) öffnen",
                    files.report_json_path ? files.report_json_path->parent_path() : folder / "artifacts"}));
        column->addLayout(summaries);
        column->addWidget(wrapped("Die Anwendung ist nun für den Shared-DB-Modus konfiguriert.\n\n"
                                  "Als Nächstes legen Sie den ersten Administrator an und melden sich an."));
        column->addStretch();
        show(2);
        // Pages share the height of the tallest one, which was not there before.
        resize(width(), std::max(height(), layout()->totalHeightForWidth(width())));
    }

    // What differs between the two summaries apart from the numbers. `problem` is shown only when
    // files are missing or failed.
    struct SummaryTexts {
        QString what;
        const char* problem;
        const char* open;
        std::filesystem::path folder;
    };
    // A template because the two reports have different types. Each must offer `total_found`,
    // `migrated` and `skipped` as numbers, and `missing` and `errors` as containers.
    template <class Report>
    QWidget* summary(const Report& report, const SummaryTexts& texts)
    {
        auto* card = new QFrame;
        card->setProperty("role", "inset");
        auto* column = new QVBoxLayout(card);
        column->addWidget(make_label("Zusammenfassung: " + texts.what, TextRole::section_title));
        // Each `arg` replaces the lowest marker that is left, so the calls must follow the order
        // %1 to %5. Chaining is fine for numbers, as they cannot bring in a marker of their own.
        column->addWidget(
            wrapped(QString("Gefunden: %1 | Kopiert: %2 | Übersprungen: %3 | Fehlend: %4 | Fehler: %5")
                        .arg(report.total_found)
                        .arg(report.migrated)
                        .arg(report.skipped)
                        .arg(report.missing.size())
                        .arg(report.errors.size()),
                TextRole::caption));
        if (!report.missing.empty() || !report.errors.empty()) {
            auto* problem = wrapped(texts.problem, TextRole::caption);
            problem->setProperty("mark", "error");
            column->addWidget(problem);
        }
        auto* open = make_button("open_folder", texts.open, Tone::quiet);
        // The folder is copied into the handler: `texts` is a temporary of the caller and long
        // gone when the button is clicked.
        connect(open, &QPushButton::clicked, this, [folder = to_qt(texts.folder)] {
            // Makes only the last level of the path and does nothing when the folder exists.
            QDir().mkdir(folder); // nothing may have been copied there
            QDesktopServices::openUrl(QUrl::fromLocalFile(folder));
        });
        column->addWidget(open, 0, Qt::AlignLeft);
        return card;
    }

    SetupDone done_;
    // True from the storing of the settings until `done` has passed it on.
    bool is_stored_ = false;
    QButtonGroup* action_;
    QStackedWidget* pages_;
    QWidget* result_;
    QLabel* place_;
    QLineEdit* path_;
    QLabel* warning_;
    QLabel* backup_;
    QPushButton* cancel_;
    QPushButton* back_;
    QPushButton* next_;
};

}

// Returns when the window is closed. If a database was stored, the callback has already run by
// then, from within `exec()`.
void open_team_creation(QWidget* parent, const SetupDone& done)
{
    CreationDialog(parent, done).exec();
}

}
