/*
 * Builds the card for the user's own backups, the status report and the procedure documentation,
 * and offers the functions about the backup folder to other cards. That folder is taken from the
 * form of the record and not from the settings file. Confirming a backup copies nothing: the
 * folder is checked, the user is asked, and note_own_backup stores folder and time and updates the
 * label. The report computes its figures once, shows them in a modal dialog and exports the same
 * figures as CSV or PDF.
 */
#include "ui/settings/gobd_card.h"

#include "database/store.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "ui/contracts/app_context.h"
#include "ui/settings/procedure_wizard.h"
#include "ui/settings/settings_fields.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "upkeep/gobd_status.h"

#include <QBoxLayout>
#include <QDateTime>
#include <QDialog>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// Keeps "nothing typed" apart from a real path: an empty text gives an empty path and never
// reaches expand_path. Callers rely on that when they test the folder with empty().
std::filesystem::path typed_folder(const std::string& text)
{
    return text.empty() ? std::filesystem::path() : expand_path(text);
}

// An empty field gives an empty path, which is no directory, so the dialog then starts at what "~"
// expands to. A cancelled dialog leaves the field alone.
void choose_backup_folder(QLineEdit* field)
{
    std::error_code error;
    const auto typed = typed_folder(from_qt(field->text().trimmed()));
    const auto start = std::filesystem::is_directory(typed, error) ? typed : expand_path("~");
    const auto chosen
        = QFileDialog::getExistingDirectory(field->window(), "GoBD Backup-Verzeichnis wählen", to_qt(start));
    if (!chosen.isEmpty())
        field->setText(chosen);
}

// Goes through three checks, each with its own message, before it asks the user. Nothing is stored
// until the question has been answered with yes.
void confirm_backup(SettingsFields& fields, QWidget* parent)
{
    const auto folder = own_backup_folder(fields);
    std::error_code error;
    // This also catches a folder that was never set, since an empty path is no directory. The
    // later checks can thus count on a folder that exists.
    if (!std::filesystem::is_directory(folder, error)) {
        notify_error("Fehler", "Bitte konfigurieren Sie erst einen gültigen Backup-Pfad.", parent);
        return;
    }
    if (!platform::is_folder_writable(folder)) {
        notify_error("Fehler", "Keine Schreibrechte auf Backup-Pfad:\n" + to_qt(folder), parent);
        return;
    }
    if (const auto fault = fault_of_backup_folder(folder); !fault.empty()) {
        notify_error("Fehler", to_qt(fault), parent);
        return;
    }
    if (!notify_confirm("Backup jetzt durchgeführt",
            "Haben Sie Ihre Daten selbst nach " + to_qt(folder) + " kopiert? Hier wird keine Kopie angelegt.",
            parent))
        return;
    // The returned time is the very text that was stored and put on the label, so the message
    // can't differ from them by a minute.
    const auto time = note_own_backup(fields, parent);
    notify_info("Backup bestätigt", "Sicherung am " + to_qt(time) + " wurde vermerkt.", parent);
}

struct Light {
    Tone tone;
    const char* text;
};

// The comparison is exact and in capitals. Any other status, an empty one included, ends as
// "Unbekannt", so a value this code doesn't know is never shown as a confirmed backup.
Light light_of(const std::string& status)
{
    if (status == "GREEN")
        return {Tone::success, "Status: OK - Sicherung bestätigt."};
    if (status == "YELLOW")
        return {Tone::warning, "Status: Warnung - Backup bald fällig."};
    if (status == "RED")
        return {Tone::danger, "Status: KRITISCH - Backup-Bestätigung überfällig!"};
    return {Tone::quiet, "Status: Unbekannt"};
}

// Each pair becomes a row with the caption on the left; the stretch between pushes the value to
// the right edge, so that the figures stand below each other.
Section* make_figures(const char* title, std::initializer_list<std::pair<const char*, QString>> rows)
{
    auto* section = new Section(title);
    for (const auto& [caption, value] : rows) {
        auto* row = new QHBoxLayout;
        auto* label = make_label(value, TextRole::heading);
        row->addWidget(make_label(caption, TextRole::muted));
        row->addStretch();
        row->addWidget(label);
        section->body()->addLayout(row);
    }
    return section;
}

// Asks for a file, lets write produce it and reports the result. write gets the chosen path and
// returns the path it has written, and it is this second one that the message names. A cancelled
// file dialog ends the export without a message.
template <class Write>
void export_report(AppContext& app, QWidget* parent, const QString& kind, Write write)
{
    // One word serves for everything: "CSV" gives the suffix ".csv", the title "CSV Export" and
    // the filter "CSV (*.csv)". The suggested name is "GoBD_Status_" with year, month and day, in
    // the default export folder.
    const auto suffix = "." + kind.toLower();
    const auto name = QDir(app.resolve_default_export_dir())
                          .filePath("GoBD_Status_" + QDate::currentDate().toString("yyyyMMdd"));
    const auto chosen
        = ask_save_file(parent, {kind + " Export", name + suffix, kind + " (*" + suffix + ")", suffix});
    if (chosen.isEmpty())
        return;
    // written is read right after run_with_progress, so the work has to be finished when that call
    // returns. An exception that comes out of it ends in a message, and the report dialog stays
    // open for another try.
    try {
        std::filesystem::path written;
        run_with_progress(
            parent, "Bericht wird geschrieben …", [&] { written = write(path_from_qt(chosen)); });
        notify_info("Erfolg", "Bericht exportiert:\n" + to_qt(written), parent);
    } catch (const std::exception& error) {
        notify_error(
            "Fehler", QString("Bericht konnte nicht geschrieben werden:\n") + reason_of(error), parent);
    }
}

void add_figures(QVBoxLayout* column, const upkeep::GobdStatus& figures)
{
    column->addWidget(make_figures("Dokumente",
        {{"Entwürfe:", QString::number(figures.documents.DRAFT)},
            {"Finalisiert (GoBD-relevant):", QString::number(figures.documents.FINAL)},
            {"Archiviert (Snapshot):", QString::number(figures.documents.ARCHIVED)}}));
    column->addWidget(make_figures("Compliance (Letzte Zeiträume)",
        {{"Audit-Ereignisse (30 Tage):", QString::number(figures.audit_events_30d)},
            {"Exporte (90 Tage):", QString::number(figures.exports_90d)}}));
    column->addWidget(make_figures("Datensicherung",
        {{"Backup-Pfad:", to_qt(text_or(figures.backup.path, "Nicht konfiguriert"))},
            {"Letzte Bestätigung:", to_qt(text_or(figures.backup.last_confirmed, "-"))}}));
    // A database that can't be read doesn't stop the report. The figures above are shown all the
    // same, and this chip marks them as incomplete.
    if (figures.db_status != "OK")
        column->addWidget(new StatusChip("Die Datenbank ist nicht lesbar: Die Kennzahlen sind unvollständig.",
                              Tone::danger),
            0, Qt::AlignLeft);
    const auto light = light_of(figures.backup.status);
    column->addWidget(new StatusChip(light.text, light.tone), 0, Qt::AlignLeft);
}

// The figures are computed before the dialog is made, and a failure there ends the report with a
// message. Both exports use the figures on the screen and don't compute them again, so a file
// agrees with what the user sees.
void show_status_report(AppContext& app, QWidget* parent)
{
    // The service is given the address of settings. Declared first, settings is destroyed last and
    // so outlives the service.
    SettingsStore settings(get_config_path());
    const auto store = app.repositories().repo();
    // With an open store the report looks at the file of that store; without one it falls back to
    // the path from get_db_path().
    const upkeep::GobdStatusService service(store ? store->db_path() : get_db_path(), &settings);
    upkeep::GobdStatus figures;
    try {
        run_with_progress(parent, "Kennzahlen werden berechnet …", [&] { figures = service.compute_kpis(); });
    } catch (const std::exception& error) {
        notify_error("Fehler", QString("KPIs konnten nicht berechnet werden:\n") + reason_of(error), parent);
        return;
    }

    // exec() below doesn't return until the dialog is closed. This is why the dialog can live on
    // the stack and why the buttons may capture the service, the figures and the dialog by
    // reference. Shown without exec(), the slots would refer to variables that are gone.
    QDialog dialog(parent->window());
    dialog.setObjectName("gobd_report");
    dialog.setWindowTitle("GoBD-Statusbericht");
    dialog.setMinimumWidth(480);
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label("GoBD-Status & Compliance", TextRole::page_title));
    add_figures(column, figures);

    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    // name is used twice, as the object name of the button and as the label for guarded. run is
    // taken by value, so guarded gets a callable of its own, though what that callable refers to
    // still belongs to this function.
    const auto add = [&](const char* name, const char* text, Tone tone, auto run) {
        auto* button = make_button(name, text, tone, Emphasis::soft, Place::dialog);
        QObject::connect(button, &QPushButton::clicked, &dialog, guarded(name, run));
        row->addWidget(button);
    };
    add("gobd_csv", "CSV Export", Tone::normal, [&] {
        export_report(
            app, &dialog, "CSV", [&](const auto& path) { return service.export_csv(figures, path); });
    });
    add("gobd_pdf", "PDF Export", Tone::normal, [&] {
        export_report(
            app, &dialog, "PDF", [&](const auto& path) { return service.export_pdf(figures, path); });
    });
    row->addStretch();
    add("close", "Schließen", Tone::quiet, [&] { dialog.accept(); });
    column->addLayout(row);
    dialog.exec();
}

QLabel* wrapped(const char* text)
{
    auto* label = make_label(text, TextRole::muted);
    label->setWordWrap(true);
    return label;
}

}

// The slots keep references to fields and app, so both have to outlive the card. Each slot has the
// card as its context and ends with it.
Card* make_gobd_card(SettingsFields& fields, AppContext& app)
{
    auto* card = named(new Card("GoBD & Compliance"), "gobd_card");
    auto* column = card->body();
    column->addWidget(make_label("Backup-Konfiguration", TextRole::heading));
    column->addWidget(
        wrapped("GoBD fordert die regelmäßige Sicherung Ihrer Daten. Konfigurieren Sie hier Ihren "
                "Backup-Pfad und bestätigen Sie manuell erfolgte Sicherungen."));
    // The button is returned without a parent, so each caller has to place it in a form or a
    // layout.
    const auto add_button = [card](const char* name, const char* text, auto run) {
        auto* button = make_button(name, text);
        QObject::connect(button, &QPushButton::clicked, card, guarded(name, run));
        return button;
    };
    auto* form = new FormColumn;
    auto* folder = fields.line("gobd.backup_path");
    form->add("Backup-Pfad:", folder,
        add_button("choose_backup_folder", "Ordner wählen...", [folder] { choose_backup_folder(folder); }));
    // The time is read from the settings file once, when the card is built. Later changes reach
    // the label through its object name "last_backup", which note_own_backup searches for; the two
    // names have to stay the same.
    const auto last = SettingsStore(get_config_path()).get(settings::LAST_BACKUP_CONFIRMED);
    auto* confirmed = named(make_label(to_qt(text_or(last, "-")), TextRole::heading), "last_backup");
    form->add("Letzte bestätigte Sicherung:", confirmed,
        add_button("confirm_backup", "Backup jetzt durchgeführt",
            [&fields, card] { confirm_backup(fields, card); }));
    column->addWidget(form);
    column->addWidget(add_button("gobd_status", "GoBD-Statusbericht anzeigen...",
                          [&app, card] { show_status_report(app, card); }),
        0, Qt::AlignLeft);
    column->addWidget(make_line());

    column->addWidget(make_label("Verfahrensdokumentation", TextRole::heading));
    column->addWidget(
        wrapped("Erzeugt eine kundenfähige Verfahrensdokumentation. Technische Kapitel werden "
                "automatisch ergänzt, organisatorische Angaben pflegen Sie im nächsten Schritt."));
    auto* row = new FlowLayout;
    row->addWidget(add_button("procedure_markdown", "Markdown erstellen",
        [&app, card] { open_procedure_wizard(app, ProcedureFormat::markdown, card); }));
    row->addWidget(add_button("procedure_pdf", "PDF erstellen",
        [&app, card] { open_procedure_wizard(app, ProcedureFormat::pdf, card); }));
    auto* help = add_button("procedure_help", "Hilfe", [card] {
        notify_info("GoBD Verfahrensdokumentation",
            "Die Eingabeschritte trennen Hersteller-/Produktangaben von Ihren organisatorischen Angaben. "
            "Markdown wird immer erzeugt; PDF zusätzlich, wenn PDF-Rendering verfügbar ist.",
            card);
    });
    // The button itself says only "Hilfe", which out of its place doesn't tell what the help is
    // about.
    help->setAccessibleName("Hilfe: Verfahrensdokumentation");
    row->addWidget(help);
    column->addLayout(row);
    return card;
}

// The text is trimmed first, so a field that holds only blanks counts as no folder.
std::filesystem::path own_backup_folder(SettingsFields& fields)
{
    return typed_folder(trimmed(fields.record().form().backup_folder));
}

// The returned text is both the answer and the message for the user. A folder below the app data
// root gets the text, a folder outside it gets an empty one. Whether the folder exists isn't asked
// here; confirm_backup and MaintenanceCard::create_backup check that themselves.
std::string fault_of_backup_folder(const std::filesystem::path& folder)
{
    if (!is_inside(folder, get_appdata_root()))
        return {};
    return "Der Ordner liegt bei den Daten von Orvedo und ginge mit ihnen verloren. "
           "Bitte wählen Sie einen auf einem anderen Datenträger.";
}

// Called after a confirmation by hand and after an automatic second copy. The window of shown_in
// has to contain the label "last_backup", so this card must be in the same window as the caller's
// widget.
std::string note_own_backup(SettingsFields& fields, const QWidget* shown_in)
{
    auto& record = fields.record();
    const auto time = from_qt(QDateTime::currentDateTime().toString("dd.MM.yyyy HH:mm"));
    // The folder is stored as typed, only trimmed: "~/Backups" stays "~/Backups" and is expanded
    // anew at each use. Both values go into one call, so the time isn't stored without the folder
    // it belongs to.
    const SettingsStore::Changes changes{
        {std::string(settings::BACKUP_FOLDER.path), trimmed(record.form().backup_folder)},
        {std::string(settings::LAST_BACKUP_CONFIRMED.path), time}};
    SettingsStore(get_config_path()).set_settings(changes);
    // The folder has just been written past the normal saving of the record. This hands the record
    // the same changes, so that it knows them as stored.
    record.mark_stored({.file = changes, .table = {}});
    shown_in->window()->findChild<QLabel*>("last_backup")->setText(to_qt(time));
    return time;
}

}
