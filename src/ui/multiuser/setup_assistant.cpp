#include "ui/multiuser/setup_assistant.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/settings_store.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "upkeep/team_database.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QClipboard>
#include <QDesktopServices>
#include <QDialog>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QStackedWidget>
#include <QUrl>

namespace orvedo::ui {

namespace {

const Logger LOG("team_setup");

const QString DATABASE_FILES
    = QStringLiteral("SQLite Datenbank (*.db *.sqlite *.sqlite3);;Alle Dateien (*.*)");
constexpr const char* LAST_PATH = "shared_db.last_path_by_mode.shared_live";

void store_team_database(const QString& path)
{
    SettingsStore settings(get_config_path());
    settings.set_shared_db_settings(
        true, from_qt(path), std::max(1, settings.get_shared_db_settings().stale_minutes), SHARED_TEAM);
    settings.set_setting(LAST_PATH, from_qt(path));
    settings.mark_onboarding_completed();
}

// A tinted head with title and line, the content, the buttons.
class SetupDialog : public QDialog {
public:
    SetupDialog(QWidget* parent, const char* name, const QString& title, const QString& heading,
        const QString& subtitle, int width)
        : QDialog(parent)
    {
        setObjectName(name);
        setWindowTitle(title);
        setMinimumWidth(width);
        auto* outer = new QVBoxLayout(this);
        outer->setContentsMargins(0, 0, 0, 0);
        outer->setSpacing(0);
        auto* head = new QFrame;
        head->setProperty("role", "setup_head");
        auto* head_row = new QHBoxLayout(head);
        head_row->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(GAP_SMALL);
        texts->addWidget(make_label(heading, TextRole::total));
        subtitle_ = make_label(subtitle, TextRole::muted);
        texts->addWidget(subtitle_);
        head_row->addLayout(texts, 1);
        step_ = named(make_label({}, TextRole::section_title), "step");
        step_->setProperty("mark", "info");
        head_row->addWidget(step_);
        outer->addWidget(head);

        body_ = new QVBoxLayout;
        body_->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        body_->setSpacing(GAP);
        outer->addLayout(body_, 1);
        buttons_ = new QHBoxLayout;
        buttons_->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
        buttons_->setSpacing(GAP);
        outer->addLayout(buttons_);
    }

protected:
    QPushButton* add_button(
        const char* name, const QString& text, Emphasis emphasis, std::function<void()> action)
    {
        auto* button = make_button(
            name, text, emphasis == Emphasis::filled ? Tone::normal : Tone::quiet, emphasis, Place::dialog);
        button->setMinimumWidth(120);
        connect(button, &QPushButton::clicked, this, guarded("team_setup", std::move(action)));
        buttons_->addWidget(button);
        return button;
    }

    static QLabel* wrapped(const QString& text, TextRole role = TextRole::muted)
    {
        auto* label = make_label(text, role);
        label->setWordWrap(true);
        return label;
    }

    QLabel* subtitle_;
    QLabel* step_;
    QVBoxLayout* body_;
    QHBoxLayout* buttons_;
};

struct Choice {
    const char* name;
    const char* caption;
    const char* hint;
};

// Each choice in a card of its own. The group tells which one is taken.
QWidget* choice_page(const char* question, std::initializer_list<Choice> choices, QButtonGroup* group)
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(make_label(question, TextRole::total));
    int id = 0;
    for (const auto& [name, caption, hint] : choices) {
        auto* card = new QFrame;
        card->setProperty("role", "inset");
        auto* texts = new QVBoxLayout(card);
        texts->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
        texts->setSpacing(GAP_SMALL);
        auto* radio = named(new QRadioButton(caption), name);
        radio->setChecked(id == 0);
        group->addButton(radio, id++);
        auto* text = make_label(hint, TextRole::muted);
        text->setContentsMargins(24, 0, 0, 0);
        texts->addWidget(radio);
        texts->addWidget(text);
        column->addWidget(card);
    }
    column->addStretch();
    return page;
}

class StartAssistant final : public SetupDialog {
public:
    StartAssistant(QWidget* parent, SetupDone done)
        : SetupDialog(parent, "start_assistant", "Willkommen bei Orvedo", "Willkommen bei Orvedo",
            "Geführter Start: Lokal oder Multi User in vier Schritten", 680),
          done_(std::move(done)), usage_(new QButtonGroup(this)), scenario_(new QButtonGroup(this)),
          mode_(new QButtonGroup(this)), pages_(new QStackedWidget)
    {
        pages_->addWidget(choice_page("Wie möchten Sie Orvedo verwenden?",
            {{"local", "Lokal verwenden", "Ein Arbeitsplatz auf diesem PC, ohne Team-Datenbank."},
                {"multi", "Multi User verwenden", "Gemeinsamer Teambetrieb mit Shared-Datenbank (Live)."}},
            usage_));
        pages_->addWidget(choice_page("Wie möchten Sie im Team starten?",
            {{"join_existing", "Mit bestehender Team-Datenbank verbinden",
                 "Vorhandene Team-DB auswählen und verbinden."},
                {"create_new", "Team-Datenbank neu einrichten",
                    "Neue Team-DB anlegen oder lokale DB in eine neue Team-DB übernehmen."}},
            scenario_));
        pages_->addWidget(choice_page("Welchen Team-Betriebsmodus möchten Sie nutzen?",
            {{"shared_team", "Shared-Datenbank (Live)", "Direkte Arbeit auf der gemeinsamen Datenbank."}},
            mode_));
        auto* summary = new QWidget;
        auto* column = new QVBoxLayout(summary);
        column->setContentsMargins(0, 0, 0, 0);
        column->addWidget(make_label("Bitte prüfen Sie Ihre Auswahl vor dem Start.", TextRole::total));
        summary_ = named(wrapped({}, TextRole::body), "summary");
        column->addWidget(summary_);
        column->addStretch();
        pages_->addWidget(summary);
        body_->addWidget(pages_, 1);

        add_button("cancel", "Abbrechen", Emphasis::soft, [this] { reject(); });
        buttons_->addStretch();
        back_ = add_button("back", "Zurück", Emphasis::soft, [this] { show(is_local() ? 0 : page() - 1); });
        next_ = add_button("next", "Weiter", Emphasis::filled, [this] { next(); });
        next_->setDefault(true);
        show(0);
    }

private:
    int page() const { return pages_->currentIndex(); }
    bool is_local() const { return usage_->checkedId() == 0; }
    bool joins() const { return scenario_->checkedId() == 0; }

    void show(int page)
    {
        constexpr const char* NAMES[] = {"Nutzungsart", "Team-Szenario", "Betriebsmodus", "Prüfen & Starten"};
        pages_->setCurrentIndex(page);
        step_->setText(QString("Schritt %1 von 4: %2").arg(page + 1).arg(NAMES[page]));
        back_->setEnabled(page > 0);
        next_->setText(page == 3 ? "Starten" : "Weiter");
        if (page == 3)
            summary_->setText(describe_choice());
    }

    QString describe_choice() const
    {
        if (is_local())
            return "Gewählte Nutzungsart: Lokal\n\nOrvedo wird lokal ohne Team-Datenbank verwendet. Die "
                   "Dokumente einer "
                   "Team-Datenbank bleiben dort.";
        const QString both
            = "Gewählte Nutzungsart: Multi User\nGewähltes Szenario: %1\nGewählter Betriebsmodus: "
              "Shared-Datenbank (Live)\n\n%2";
        return joins() ? both.arg("Mit bestehender Team-Datenbank verbinden",
                   "Im nächsten Schritt wird die Verbindung zu einer bestehenden Team-Datenbank "
                   "eingerichtet. Ihre "
                   "lokalen Dokumente bleiben auf diesem PC.")
                       : both.arg("Team-Datenbank neu einrichten",
                           "Im nächsten Schritt wird eine neue Team-Datenbank für Shared-Live vorbereitet.");
    }

    void next()
    {
        if (page() < 3)
            return show(page() == 0 && is_local() ? 3 : page() + 1);
        if (is_local()) {
            SettingsStore settings(get_config_path());
            const auto stored = settings.get_shared_db_settings();
            settings.set_shared_db_settings(
                false, stored.db_path, std::max(1, stored.stale_minutes), LOCAL_SINGLE);
            settings.mark_onboarding_completed();
            accept();
            return done_();
        }
        accept();
        joins() ? open_team_join(parentWidget(), done_) : open_team_creation(parentWidget(), done_);
    }

    SetupDone done_;
    QButtonGroup* usage_;
    QButtonGroup* scenario_;
    QButtonGroup* mode_;
    QStackedWidget* pages_;
    QLabel* summary_;
    QPushButton* back_;
    QPushButton* next_;
};

class JoinDialog final : public SetupDialog {
public:
    JoinDialog(QWidget* parent, SetupDone done)
        : SetupDialog(parent, "team_join", "Team beitreten", "Team-Datenbank verbinden",
            "Wählen Sie die bestehende gemeinsam genutzte Team-Datenbank aus.", 500),
          done_(std::move(done))
    {
        body_->addWidget(make_label("Pfad zur Team-Datenbank (.db):", TextRole::muted));
        auto* row = new QHBoxLayout;
        path_ = named(new QLineEdit, "path");
        path_->setReadOnly(true);
        auto* browse = make_button("browse", "Durchsuchen...");
        connect(browse, &QPushButton::clicked, this, guarded("team_join.browse", [this] { choose(); }));
        row->addWidget(path_, 1);
        row->addWidget(browse);
        body_->addLayout(row);
        hint_ = named(wrapped("Bitte wählen Sie eine Team-Datenbank aus.", TextRole::caption), "hint");
        body_->addWidget(hint_);
        body_->addStretch();
        buttons_->addStretch();
        connect_ = add_button("connect", "Verbinden und fortfahren", Emphasis::filled, [this] { join(); });
        connect_->setEnabled(false);
        add_button("cancel", "Abbrechen", Emphasis::soft, [this] { reject(); });
    }

private:
    void tell(const QString& text, bool wrong)
    {
        hint_->setText(text);
        set_invalid(hint_, wrong);
    }

    void choose()
    {
        const auto file
            = QFileDialog::getOpenFileName(this, "Team-Datenbank auswählen", path_->text(), DATABASE_FILES);
        if (file.isEmpty())
            return;
        path_->setText(file);
        auto state = upkeep::TeamDatabaseState::unreachable;
        run_with_progress(this, "Die Datenbank wird geprüft …",
            [&] { state = upkeep::look_at_team_database(path_from_qt(file)); });
        const bool usable = state == upkeep::TeamDatabaseState::prepared
            || state == upkeep::TeamDatabaseState::not_prepared;
        connect_->setEnabled(usable);
        tell(usable ? "Datei ausgewählt. Mit „Verbinden und fortfahren“ fortsetzen." : to_qt(describe(state)),
            !usable);
    }

    void join()
    {
        const auto path = path_->text();
        try {
            run_with_progress(this, "Die Datenbank wird vorbereitet …",
                [&] { upkeep::prepare_team_database(path_from_qt(path)); });
            store_team_database(path);
        } catch (const std::exception& error) {
            LOG.warning("Beitritt fehlgeschlagen: {}", error.what());
            return tell(error.what(), true);
        }
        accept();
        done_();
    }

    SetupDone done_;
    QLineEdit* path_;
    QLabel* hint_;
    QPushButton* connect_;
};

QString counts(int found, int copied, int skipped, size_t missing, size_t errors)
{
    return QString("Gefunden: %1 | Kopiert: %2 | Übersprungen: %3 | Fehlend: %4 | Fehler: %5")
        .arg(found)
        .arg(copied)
        .arg(skipped)
        .arg(missing)
        .arg(errors);
}

class CreationDialog final : public SetupDialog {
public:
    CreationDialog(QWidget* parent, SetupDone done)
        : SetupDialog(parent, "team_creation", "Shared-DB Assistent", "Neue Team-Datenbank",
            "Ein gemeinsamer Ort für die Dokumente des ganzen Teams", 760),
          done_(std::move(done)), action_(new QButtonGroup(this)), pages_(new QStackedWidget)
    {
        pages_->addWidget(choice_page("Was möchten Sie tun?",
            {{"migrate", "1. Lokale DB übernehmen (empfohlen für Umsteiger)",
                 "Kopiert Ihre bestehenden Rechnungen an einen zentralen Ort."},
                {"create", "2. Neue, leere Shared-DB erstellen",
                    "Beginnt mit einer leeren Datenbank. Ideal für Neustart."}},
            action_));
        pages_->addWidget(build_path_page());
        result_ = new QWidget;
        pages_->addWidget(result_);
        body_->addWidget(pages_, 1);

        cancel_ = add_button("cancel", "Abbrechen", Emphasis::soft, [this] { reject(); });
        buttons_->addStretch();
        back_ = add_button("back", "Zurück", Emphasis::soft, [this] { show(0); });
        next_ = add_button("next", "Weiter", Emphasis::filled, [this] { next(); });
        next_->setDefault(true);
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
        column->addWidget(make_label("Speicherort für die neue Shared-DB", TextRole::total));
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
        column->addWidget(wrapped("Ihre lokale Datenbank bleibt als Sicherung auf diesem PC erhalten."));
        column->addStretch();
        connect(path_, &QLineEdit::textChanged, this, [this](const QString& path) {
            warning_->setText(path.startsWith("\\\\")
                    ? "⚠️ Warnung: UNC-Pfade (netzwerkpfad beginnend mit "
                      "\\\\) können instabil sein. Ein gemapptes "
                      "Netzlaufwerk (z.B. Z:\\) wird empfohlen."
                    : "");
        });
        return page;
    }

    void choose()
    {
        const auto suggestion = path_->text().isEmpty()
            ? (copies() ? "orvedo_Shared_DB.db" : "Orvedo_Shared_DB.db")
            : path_->text();
        const auto file = QFileDialog::getSaveFileName(this, "Shared-DB Speichern unter", suggestion,
            DATABASE_FILES, nullptr, QFileDialog::DontConfirmOverwrite);
        if (!file.isEmpty())
            path_->setText(file.contains('.') ? file : file + ".db");
    }

    void show(int page)
    {
        constexpr const char* TITLES[]
            = {"Schritt 1: Neue Team-Datenbank", "Schritt 2: Datenbankpfad", "Schritt 3: Abschluss"};
        pages_->setCurrentIndex(page);
        step_->setText(TITLES[page]);
        back_->setEnabled(page == 1);
        cancel_->setEnabled(page < 2);
        next_->setText(page == 1 ? "Durchführen" : page == 2 ? "Schließen" : "Weiter");
    }

    void next()
    {
        const int page = pages_->currentIndex();
        if (page == 0)
            return show(1);
        if (page == 2)
            return accept();
        const auto path = path_->text().trimmed();
        if (path.isEmpty())
            return notify_error("Fehler", "Bitte einen Datenbank-Pfad auswählen.", this);
        if (QFileInfo::exists(path)
            && !notify_confirm("Warnung",
                "An diesem Ort liegt schon eine Datei. Sie bleibt unter einem anderen Namen daneben "
                "erhalten. Fortfahren?",
                this))
            return;
        try {
            upkeep::MoveReport report;
            run_with_progress(this, "Die Team-Datenbank wird eingerichtet …", [&](const Progress& progress) {
                const auto target = path_from_qt(path);
                if (copies())
                    report = upkeep::move_to_team_database(
                        target, [&](const std::string& step) { progress.report(step); });
                else
                    report.db_id = upkeep::prepare_team_database(target);
            });
            if (report.failures() > 0
                && !notify_confirm("Nicht alle Dateien kopiert",
                    QString("%1 Dateien konnten nicht kopiert werden. Erneut versuchen kopiert nur, was noch "
                            "fehlt.\n\n"
                            "Trotzdem auf die Team-Datenbank umstellen?")
                        .arg(report.failures()),
                    this))
                return;
            store_team_database(path);
            is_stored_ = true;
            show_result(report, path);
        } catch (const std::exception& error) {
            LOG.error("Fehler während der Shared-DB Aktion: {}", error.what());
            notify_error("Fehler", QString("Ein Fehler ist aufgetreten:\n") + error.what(), this);
        }
    }

    void show_result(const upkeep::MoveReport& report, const QString& path)
    {
        auto* column = new QVBoxLayout(result_);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSpacing(GAP);
        auto* status = make_label(
            copies() ? "Erfolgreich kopiert und vorbereitet." : "Erfolgreich erstellt.", TextRole::total);
        status->setProperty("mark", "success");
        column->addWidget(status);
        auto* row = new QHBoxLayout;
        auto* id = named(new QLineEdit(to_qt(report.db_id)), "db_id");
        id->setReadOnly(true);
        auto* copy = make_button("copy_id", "Kopieren");
        connect(
            copy, &QPushButton::clicked, this, [id] { QGuiApplication::clipboard()->setText(id->text()); });
        row->addWidget(make_label("DB-Bezeichner (ID):", TextRole::section_title));
        row->addWidget(id, 1);
        row->addWidget(copy);
        column->addLayout(row);
        const auto folder = QFileInfo(path).absolutePath();
        if (report.attachments.total_found > 0)
            column->addWidget(summary("Zusammenfassung: Dateianhänge",
                counts(report.attachments.total_found, report.attachments.migrated,
                    report.attachments.skipped, report.attachments.missing.size(),
                    report.attachments.errors.size()),
                folder + "/attachments"));
        if (report.artifacts.total_found > 0)
            column->addWidget(summary("Zusammenfassung: DB-Artefakte",
                counts(report.artifacts.total_found, report.artifacts.migrated, report.artifacts.skipped,
                    report.artifacts.missing.size(), report.artifacts.errors.size()),
                folder + "/artifacts"));
        column->addWidget(
            wrapped("Orvedo arbeitet ab jetzt mit der Team-Datenbank. Als Nächstes legen Sie den ersten "
                    "Administrator an und melden sich an."));
        column->addStretch();
        show(2);
    }

    QWidget* summary(const QString& title, const QString& text, const QString& folder)
    {
        auto* card = new QFrame;
        card->setProperty("role", "inset");
        auto* column = new QVBoxLayout(card);
        column->addWidget(make_label(title, TextRole::section_title));
        column->addWidget(wrapped(text, TextRole::caption));
        auto* open = make_button("open_folder", "Ordner öffnen", Tone::quiet);
        connect(open, &QPushButton::clicked, this,
            [folder] { QDesktopServices::openUrl(QUrl::fromLocalFile(folder)); });
        column->addWidget(open, 0, Qt::AlignLeft);
        return card;
    }

    SetupDone done_;
    bool is_stored_ = false;
    QButtonGroup* action_;
    QStackedWidget* pages_;
    QWidget* result_;
    QLineEdit* path_;
    QLabel* warning_;
    QPushButton* cancel_;
    QPushButton* back_;
    QPushButton* next_;
};

class PreparationDialog final : public SetupDialog {
public:
    explicit PreparationDialog(QWidget* parent)
        : SetupDialog(parent, "team_preparation", "Shared-DB vorbereiten", "Shared-DB vorbereiten",
            "Datenbank vorbereiten und DB-ID für Team / Shared verwenden.", 640)
    {
        body_->addWidget(wrapped("Vorbereitung erzeugt nur die Datenbank und die DB-ID."));
        auto* form = new FormColumn;
        path_ = named(new QLineEdit, "path");
        auto* browse = make_button("browse", "Datei...");
        connect(browse, &QPushButton::clicked, this, guarded("team_preparation.browse", [this] {
            const auto file = QFileDialog::getSaveFileName(this, "Shared-DB auswählen oder neu anlegen",
                path_->text().isEmpty() ? "Orvedo_Shared_DB.db" : path_->text(), DATABASE_FILES, nullptr,
                QFileDialog::DontConfirmOverwrite);
            if (!file.isEmpty())
                path_->setText(file);
        }));
        form->add("DB-Datei:", path_, browse);
        id_ = named(new QLineEdit, "db_id");
        id_->setReadOnly(true);
        auto* copy = make_button("copy_id", "Kopieren");
        connect(copy, &QPushButton::clicked, this, [this] {
            if (!id_->text().isEmpty())
                QGuiApplication::clipboard()->setText(id_->text());
        });
        form->add("DB-ID:", id_, copy);
        body_->addWidget(form);
        status_ = named(wrapped({}, TextRole::caption), "status");
        body_->addWidget(status_);
        body_->addStretch();
        buttons_->addStretch();
        add_button("prepare", "DB vorbereiten", Emphasis::filled, [this] { prepare(); });
        add_button("close", "Schließen", Emphasis::soft, [this] { accept(); });
    }

private:
    void prepare()
    {
        const auto path = path_->text().trimmed();
        if (path.isEmpty())
            return notify_warning("Shared-DB", "Bitte zuerst einen DB-Pfad auswählen.", this);
        std::string id;
        try {
            run_with_progress(this, "Die Datenbank wird vorbereitet …",
                [&] { id = upkeep::prepare_team_database(path_from_qt(path)); });
            // Only remembered: the database in use stays the one in use.
            SettingsStore(get_config_path()).set_setting(LAST_PATH, from_qt(path));
        } catch (const std::exception& error) {
            LOG.error("Shared-DB Provisioning fehlgeschlagen: {}", error.what());
            status_->setText(QString("Fehler bei der Vorbereitung: ") + error.what());
            return set_invalid(status_, true);
        }
        id_->setText(to_qt(id));
        status_->setText("Datenbank vorbereitet.");
        set_invalid(status_, false);
    }

    QLineEdit* path_;
    QLineEdit* id_;
    QLabel* status_;
};

}

void open_start_assistant(QWidget* parent, const SetupDone& done)
{
    StartAssistant(parent, done).exec();
}

void open_team_join(QWidget* parent, const SetupDone& done)
{
    JoinDialog(parent, done).exec();
}

void open_team_creation(QWidget* parent, const SetupDone& done)
{
    CreationDialog(parent, done).exec();
}

void open_team_preparation(QWidget* parent)
{
    PreparationDialog(parent).exec();
}

}
