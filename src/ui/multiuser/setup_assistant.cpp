/*
 * Leads the user to a local or a team workstation with two windows. The start assistant collects
 * choices on four pages; for local work it stores the settings itself, for team work it closes and
 * hands over to the join or the creation window together with the callback. The join window checks
 * a chosen file, prepares it as a team database and then stores it. In both windows the callback
 * runs after the settings are stored and the window is accepted, so cancelling leaves the settings
 * as they were.
 */
#include "ui/multiuser/setup_assistant.h"

#include "database/failure_text.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/settings_store.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/multiuser/setup_dialog.h"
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
#include <QStackedWidget>

namespace orvedo::ui {

namespace {

const Logger LOG("team_setup");

// The pages have the indexes 0 to 3: usage, scenario, mode, summary. Local work goes from 0
// straight to 3 and back again, as the two pages between concern only a team.
class StartAssistant final : public SetupDialog {
public:
    StartAssistant(QWidget* parent, AssistantStart start, SetupDone done)
        : SetupDialog(parent, "start_assistant", "Willkommen bei Orvedo", "Willkommen bei Orvedo",
            "Geführter Start: Lokal oder Multi User in vier Schritten", 680),
          done_(std::move(done)), usage_(new QButtonGroup(this)), scenario_(new QButtonGroup(this)),
          mode_(new QButtonGroup(this)), pages_(new QStackedWidget)
    {
        // The order of the entries has a meaning: `choice_page` numbers them from 0, and
        // `is_local()` and `joins()` each test for id 0. Changing the order would turn the choices
        // round.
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
        pages_->addWidget(choice_page("Welchen Team-Betriebsmodus möchten Sie nutzen? (V2)",
            {{"shared_team", "Shared-Datenbank (Live)", "Direkte Arbeit auf der gemeinsamen Datenbank."}},
            mode_));
        auto* summary = new QWidget;
        auto* column = new QVBoxLayout(summary);
        column->setContentsMargins(0, 0, 0, 0);
        column->addWidget(make_label("Bitte prüfen Sie Ihre Auswahl vor dem Start.", TextRole::total));
        auto* card = new QFrame;
        card->setProperty("role", "inset");
        auto* rows = new QVBoxLayout(card);
        auto* form = new FormColumn;
        // Fills in the labels of `chosen_`, which are null until here. `show_choice` writes to
        // them without a check, so this must come before page 3 is first shown.
        for (auto& [caption, value] : chosen_) {
            value = make_label({}, TextRole::section_title);
            form->add(caption, value);
        }
        rows->addWidget(form);
        outcome_ = named(wrapped({}, TextRole::body), "summary");
        outcome_->setProperty("mark", "info");
        rows->addWidget(outcome_);
        column->addWidget(card);
        column->addStretch();
        pages_->addWidget(summary);
        body_->addWidget(pages_, 1);

        add_button("cancel", "Abbrechen", Emphasis::soft, [this] { reject(); });
        buttons_->addStretch();
        // From the summary of local work, back leads to page 0. Pages 1 and 2 are reached only
        // with team work chosen, where it is one page less.
        back_ = add_button("back", "Zurück", Emphasis::soft, [this] { show(is_local() ? 0 : page() - 1); });
        next_ = add_button("next", "Weiter", Emphasis::filled, [this] { next(); });
        next_->setDefault(true);
        // The comparison serves as the id: false is 0, local, and true is 1, team. It must follow
        // `choice_page`, which checks button 0 by itself.
        usage_->button(start == AssistantStart::join_team)->setChecked(true);
        // Comes last, as it uses the step label, both buttons and the pages.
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
        // The summary is written anew on each arrival, since the user may have gone back and
        // chosen otherwise.
        if (page == 3)
            show_choice();
    }

    void show_choice()
    {
        constexpr const char* NOT_ASKED = "Nicht relevant (Lokalbetrieb)";
        // The entries stand in the order of the captions in `chosen_`; the loop below pairs them
        // by index.
        const char* const chosen[] = {is_local() ? "Lokal" : "Multi User",
            is_local()    ? NOT_ASKED
                : joins() ? "Mit bestehender Team-Datenbank verbinden"
                          : "Team-Datenbank neu einrichten",
            is_local() ? NOT_ASKED : "Shared-Datenbank (Live)"};
        for (size_t i = 0; i < std::size(chosen_); ++i)
            chosen_[i].second->setText(chosen[i]);
        outcome_->setText(QString("Ergebnis-Hinweis: ")
            + (is_local() ? "Orvedo wird lokal ohne Team-Datenbank verwendet. Die Dokumente einer "
                            "Team-Datenbank bleiben dort."
                    : joins()
                    ? "Im nächsten Schritt wird die Verbindung zu einer bestehenden Team-Datenbank "
                      "eingerichtet. Ihre lokalen Dokumente bleiben auf diesem PC."
                    : "Im nächsten Schritt wird eine neue Team-Datenbank für Shared-Live vorbereitet."));
    }

    // Turns the page, or acts on the choice when the summary is open. Nothing is stored before
    // that.
    void next()
    {
        // From page 0, local work goes to 3 and team work to 1; from 1 to 2 and from 2 to 3.
        if (page() < 3)
            return show(page() == 0 && is_local() ? 3 : page() + 1);
        if (is_local()) {
            SettingsStore settings(get_config_path());
            const auto stored = settings.get_shared_db_settings();
            // The question comes only when a team database is in use now. If the user declines,
            // the window stays open and nothing has been changed.
            if (stored.enabled && !confirm_leaving_team(stored.db_path, this))
                return;
            // Only the switch and the mode change; the path of the team database is kept. The
            // minutes are raised to at least 1, so a stored 0 becomes 1 while 15 stays 15.
            settings.set_shared_db_settings(
                false, stored.db_path, std::max(1, stored.stale_minutes), LOCAL_SINGLE);
            LOG.info("local_mode_persisted: enabled=False mode={}", LOCAL_SINGLE);
            settings.mark_onboarding_completed();
            accept();
            return done_();
        }
        // This window closes first, and the next one therefore gets its parent instead of this
        // one. The call returns only when that window is closed; until then this object still
        // lives, as its own `exec()` is further up the stack. Cancelling the next window stores
        // nothing.
        accept();
        joins() ? open_team_join(parentWidget(), done_) : open_team_creation(parentWidget(), done_);
    }

    SetupDone done_;
    QButtonGroup* usage_;
    QButtonGroup* scenario_;
    QButtonGroup* mode_;
    QStackedWidget* pages_;
    std::pair<const char*, QLabel*> chosen_[3] = {{"Gewählte Nutzungsart:", nullptr},
        {"Gewähltes Szenario:", nullptr}, {"Gewählter Betriebsmodus:", nullptr}};
    QLabel* outcome_;
    QPushButton* back_;
    QPushButton* next_;
};

// Takes an existing file in two steps: `choose` only looks at it and enables the button, `join`
// prepares it and stores the path. The path field is read-only, so each path in it has come
// through `choose`.
class JoinDialog final : public SetupDialog {
public:
    JoinDialog(QWidget* parent, SetupDone done)
        : SetupDialog(parent, "team_join", "Team beitreten", "Team-Datenbank verbinden",
            "Wählen Sie die bestehende gemeinsam genutzte Team-Datenbank aus.", 500),
          done_(std::move(done))
    {
        auto* target = make_label("Zielmodus: Shared-Datenbank (Live)", TextRole::section_title);
        target->setProperty("mark", "info");
        heading_->addWidget(target);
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
        browse->setFocus();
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
        // When the file dialog is cancelled, the earlier path, its hint and the state of the
        // button stay.
        if (file.isEmpty())
            return;
        path_->setText(file);
        // Starts with a state that does not count as usable, so the button is enabled only by what
        // the look has found.
        auto state = upkeep::TeamDatabaseState::unreachable;
        run_with_progress(this, "Die Datenbank wird geprüft …",
            [&] { state = upkeep::look_at_team_database(path_from_qt(file)); });
        // A database that is not prepared yet will do as well, because `join` prepares it. The
        // other states disable the button, and the hint describes them.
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
            // The state is looked up a second time, as the file may have gone since it was chosen.
            // Storing the path comes after the preparation, so a failure there leaves the settings
            // untouched.
            run_with_progress(this, "Die Datenbank wird vorbereitet …", [file = path_from_qt(path)] {
                // Preparing would create it.
                if (upkeep::look_at_team_database(file) == upkeep::TeamDatabaseState::missing)
                    throw upkeep::TeamDatabaseError("Die ausgewählte Datei existiert nicht.");
                upkeep::prepare_team_database(file);
            });
            store_team_database(path);
        } catch (const std::exception& error) {
            // The window stays open with the reason in the hint. The button remains enabled, so
            // the user can try the same file again or choose another.
            LOG.warning("Beitritt fehlgeschlagen: {}", error.what());
            return tell(to_qt(database::describe_failure(error)), true);
        }
        // Closes the window before the program switches. `done_` still runs inside `exec()`, so
        // the dialog and its members exist during the call.
        accept();
        done_();
    }

    SetupDone done_;
    QLineEdit* path_;
    QLabel* hint_;
    QPushButton* connect_;
};

}

void open_start_assistant(QWidget* parent, AssistantStart start, const SetupDone& done)
{
    StartAssistant(parent, start, done).exec();
}

void open_team_join(QWidget* parent, const SetupDone& done)
{
    JoinDialog(parent, done).exec();
}

}
