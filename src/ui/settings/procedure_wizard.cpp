/*
 * Leads the user from the choice of format through a form of questions to the finished procedure
 * documentation. One Profile, a map from question key to answer, runs through all of it:
 * load_profile fills it from the settings, ask_profile lets the user edit it in place, and the
 * entry point trims it before store_profile and generate receive it. Cancelling the format
 * question or the form ends the run before anything is stored or written.
 */
#include "ui/settings/procedure_wizard.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "platform/desktop.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/stored_folder.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/line_text_edit.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "upkeep/procedure_documentation.h"

#include <QBoxLayout>
#include <QDialog>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>
#include <map>

namespace orvedo::ui {

namespace {

const Logger LOG("procedure_wizard");

constexpr const char* PROFILE = "gobd.verfahrensdoku.customer_profile";
constexpr const char* EXPORT_FOLDER = "export_dir";

// One row of the form. The key serves three times: as name of the answer in the stored profile, as
// key in the Profile map and as object name of the widget, so renaming one loses the answer stored
// under the old key.
struct Question {
    const char* key;
    const char* caption;
    // Chooses a text box of several lines instead of a single-line field.
    bool is_long = false;
};
// The order here is the order in the form. A new row is enough to have a question loaded, shown,
// stored and passed to the generator.
constexpr Question QUESTIONS[] = {
    {"company_name", "Anwenderunternehmen:"},
    {"responsible_role", "Verantwortliche Person / Rolle:"},
    {"backup_path", "Backup-Pfad / Medium:"},
    {"backup_cycle", "Backup-Rhythmus:"},
    {"backup_test_date", "Letzter Rücksicherungstest:"},
    {"backup_tool", "Externes Backup-Tool:"},
    {"archive_retention", "Aufbewahrungsdauer:"},
    {"archive_responsibility", "Archiv-Verantwortung:"},
    {EXPORT_FOLDER, "Exportordner:"},
    {"company_address", "Adresse / Standort:", true},
    {"responsibilities", "Verantwortlichkeiten:", true},
    {"backup_strategy", "Backup-Strategie:", true},
    {"retention_notes", "Lösch- / Aufbewahrungshinweise:", true},
};

using Profile = std::map<std::string, std::string>;

// Goes by QUESTIONS and not by what is stored, so the result has an entry for every question and
// stored keys without a question drop out at the next save.
Profile load_profile(const std::string& export_folder)
{
    const auto stored = SettingsStore(get_config_path()).get_setting(PROFILE);
    Profile profile;
    for (const auto& answer : QUESTIONS)
        profile[answer.key] = text_at(stored, answer.key);
    // A folder of blanks counts as missing too, so the form opens with a usable suggestion.
    if (trimmed(profile[EXPORT_FOLDER]).empty())
        profile[EXPORT_FOLDER] = export_folder;
    return profile;
}

void choose_folder(QLineEdit* field, const std::string& otherwise)
{
    std::error_code error;
    const auto typed = expand_path(from_qt(field->text().trimmed()));
    // The overload with an error code returns false instead of throwing, so a path that is missing
    // or can't be read just makes the dialog start in the other folder.
    const auto start = std::filesystem::is_directory(typed, error) ? typed : expand_path(otherwise);
    const auto chosen = QFileDialog::getExistingDirectory(
        field->window(), "Exportordner für Verfahrensdokumentation wählen", to_qt(start));
    // Cancelling yields an empty string, which must not wipe the folder already in the field.
    if (!chosen.isEmpty())
        field->setText(chosen);
}

QLabel* wrapped(const char* text)
{
    auto* label = make_label(text, TextRole::muted);
    label->setWordWrap(true);
    return label;
}

// Binds each field to its value inside the map, so answers land in profile without being collected
// afterwards. This relies on std::map keeping references to its values valid while other entries
// are added; a container that moves its elements would break the bindings.
FormColumn* make_questions(Profile& profile, FormBinding& binding)
{
    auto* form = new FormColumn;
    for (const auto& answer : QUESTIONS) {
        auto& value = profile[answer.key];
        if (answer.is_long) {
            auto* field = named(new LineTextEdit, answer.key);
            field->setFixedHeight(64);
            binding.bind(field, value);
            form->add(answer.caption, field);
            continue;
        }
        auto* field = named(new QLineEdit, answer.key);
        binding.bind(field, value);
        QPushButton* choose = nullptr;
        // Compares pointers, not text. It matches because the row in QUESTIONS is built from the
        // EXPORT_FOLDER constant itself; a row with the key typed out as its own literal need not
        // match and could lose its button.
        if (answer.key == EXPORT_FOLDER) {
            choose = make_icon_button("choose_folder", "…", "Exportordner wählen");
            // start is a copy of the folder as it was when the form was built, so the fallback
            // stays the same however the field is edited later.
            QObject::connect(choose, &QPushButton::clicked, field,
                guarded("procedure.folder", [field, start = value] { choose_folder(field, start); }));
        }
        form->add(answer.caption, field, choose);
    }
    return form;
}

// True when the user wants the documentation now.
bool ask_profile(Profile& profile, bool as_pdf, QWidget* parent)
{
    // Needs a parent that isn't null, as its window becomes the owner. The widgets below end up as
    // children of this dialog on the stack and go with it when the function returns.
    QDialog dialog(parent->window());
    dialog.setObjectName("procedure_wizard");
    dialog.setWindowTitle("GoBD-Verfahrensdokumentation");
    dialog.resize(680, 640);
    auto* page = new QWidget;
    auto* rows = new QVBoxLayout(page);
    rows->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    rows->setSpacing(GAP_CARD);
    rows->addWidget(make_label("GoBD-Verfahrensdokumentation", TextRole::page_title));
    rows->addWidget(wrapped("Hersteller- und Produktangaben werden automatisch ergänzt. Die folgenden Felder "
                            "beschreiben die kundenindividuellen Abläufe."));
    FormBinding binding({});
    rows->addWidget(make_questions(profile, binding));
    rows->addWidget(wrapped("Rechtlicher Hinweis: Orvedo unterstützt eine GoBD-gerechte Arbeitsweise. Die "
                            "Verantwortung für Vollständigkeit und organisatorische Umsetzung liegt beim "
                            "Unternehmen."));
    // Comes after make_questions because it fills the fields that are bound by then.
    binding.show_record();

    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setFocusPolicy(Qt::NoFocus); // the fields have it
    scroll->setWidget(page);
    auto* create = make_button(
        "create", as_pdf ? "PDF erzeugen" : "Markdown erzeugen", Tone::info, Emphasis::filled, Place::dialog);
    auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
    // Lets Enter in a single-line field start the creation.
    create->setDefault(true);
    QObject::connect(create, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(GAP_PAGE, GAP, GAP_PAGE, GAP_PAGE);
    buttons->setSpacing(GAP);
    buttons->addStretch();
    buttons->addWidget(create);
    buttons->addWidget(cancel);
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(scroll, 1);
    column->addLayout(buttons);
    // Blocks until the user decides. Edits may already be in profile after a cancel, so the caller
    // must drop it when this returns false.
    return dialog.exec() == QDialog::Accepted;
}

// A failure here only warns and does not throw, so the caller goes on to generate the document
// from the answers in memory.
void store_profile(const Profile& profile, QWidget* parent)
{
    try {
        SettingsStore(get_config_path()).set_setting(PROFILE, Json(profile));
    } catch (const std::exception& error) {
        LOG.warning("Verfahrensdoku-Profil konnte nicht gespeichert werden: {}", error.what());
        notify_warning("Angaben nicht gespeichert",
            QString("Ihre Angaben stehen in der Dokumentation, aber beim nächsten Mal nicht mehr in den "
                    "Feldern:\n")
                + reason_of(error),
            parent);
    }
}

// Creates the document behind a progress display, reports where the copies lie and opens one of
// them. A failure while reading the settings or generating ends in an error message, and nothing
// is opened.
void generate(const Profile& profile, bool as_pdf, const std::string& export_folder, QWidget* parent)
{
    upkeep::VerfahrensdokuResult result;
    try {
        const upkeep::VerfahrensdokuService service(
            {SettingsStore(get_config_path()).get_shared_db_settings(), export_folder});
        // The lambda writes into the local result by reference, and everything after the try block
        // reads it from there. The at() call relies on load_profile having made an entry for the
        // export folder.
        run_with_progress(parent, "Verfahrensdokumentation wird erstellt …", [&] {
            result = service.generate_documentation(
                as_pdf ? "pdf" : "md", Json(profile), profile.at(EXPORT_FOLDER));
        });
    } catch (const std::exception& error) {
        LOG.error("Verfahrensdoku Generierung fehlgeschlagen: {}", error.what());
        notify_error(
            "Fehler", QString("Ein technischer Fehler ist aufgetreten: ") + reason_of(error), parent);
        return;
    }
    QStringList lines{"Verfahrensdokumentation erzeugt.", "",
        "Systemablage (MD): " + to_qt(result.internal_md_path),
        "Exportkopie: " + to_qt(result.exported_md_path)};
    if (result.pdf_generated)
        lines << "PDF-Exportkopie: " + to_qt(result.exported_pdf_path);
    else if (as_pdf)
        lines
            << "Ein PDF konnte nicht erzeugt werden, weil die PDF-Ausgabe nicht verfügbar ist. Das Markdown "
               "wurde exportiert.";
    // Asking for a PDF and getting just Markdown is a warning, not an error, since there is still
    // a usable file. With Markdown requested, the same missing PDF is plain success.
    if (as_pdf && !result.pdf_generated)
        notify_warning("Nur Markdown erzeugt", lines.join("\n"), parent);
    else
        notify_info("Erfolg", lines.join("\n"), parent);
    // Prefers the PDF when there is one, otherwise the exported Markdown, so the user sees the
    // copy in the export folder and not the internal one.
    const auto& shown = result.pdf_generated ? result.exported_pdf_path : result.exported_md_path;
    if (!platform::open_document(shown))
        notify_warning("Hinweis", "Die Datei konnte nicht geöffnet werden:\n" + to_qt(shown), parent);
}

// Nothing when the user cancels.
std::optional<bool> ask_for_pdf(QWidget* parent)
{
    // The two buttons carry the formats: yes stands for Markdown and no for PDF. Hence Answer::no
    // gives true, Answer::yes gives false, and cancel gives an empty optional.
    const auto answer = notify_question("Verfahrensdokumentation",
        "Wählen Sie das Zielformat. Danach öffnen sich die Eingabeschritte für Ihre Angaben.", parent,
        {.yes = "Markdown", .no = "PDF"});
    return answer == Answer::cancel ? std::nullopt : std::optional(answer == Answer::no);
}

}

void open_procedure_wizard(AppContext& app, ProcedureFormat format, QWidget* parent)
{
    const auto as_pdf = format == ProcedureFormat::ask ? ask_for_pdf(parent)
                                                       : std::optional(format == ProcedureFormat::pdf);
    // Tests whether there is an answer, not which one: Markdown is an optional holding false and
    // passes, while only a cancelled question is empty and stops here.
    if (!as_pdf)
        return;
    const auto export_folder = text_or(stored_export_folder(app), from_path(expand_path("~/Downloads")));
    auto profile = load_profile(export_folder);
    if (!ask_profile(profile, *as_pdf, parent))
        return;
    // Trimming comes before the check for an empty folder: a folder of "  " becomes "" and is then
    // replaced by the default, whereas untrimmed it would go through as a path.
    for (auto& [key, answer] : profile)
        answer = trimmed(answer);
    if (profile[EXPORT_FOLDER].empty())
        profile[EXPORT_FOLDER] = export_folder;
    // Stored before generating, so the answers are there next time even if the generation fails.
    store_profile(profile, parent);
    generate(profile, *as_pdf, export_folder, parent);
}

}
