/*
 * Builds the cards for bundles with the veraPDF command, for third-party licences and for
 * shortcuts, and opens folders in the system's file browser. The veraPDF row works on the record
 * behind SettingsFields: choosing a file changes only the form value, saving writes it to the
 * configuration file and marks it as stored, and checking saves first. Click handlers go through
 * guarded and use the card as their context, so Qt drops the connections together with the card.
 */
#include "ui/settings/system_cards.h"

#include "foundation/paths.h"
#include "foundation/program/desktop_links.h"
#include "foundation/safe_path.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "pdf/files/verapdf.h"
#include "pdf/files/verapdf_command.h"
#include "platform/desktop.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/settings/settings_fields.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTimer>

namespace orvedo::ui {

namespace {

// One key serves for the entry in the configuration file and for marking the value as stored in
// the record.
constexpr std::string_view VERAPDF = settings::VERAPDF_COMMAND.path;

// Throws when it can't be stored.
void store_verapdf(SettingsFields& fields)
{
    auto& record = fields.record();
    const auto command = pdf::normalized_verapdf_command(record.form().verapdf);
    // The file is written before the record changes. When this throws, neither the form value nor
    // the record's stored state has been touched.
    SettingsStore(get_config_path()).set(settings::VERAPDF_COMMAND, command);
    record.form().verapdf = command;
    // Only this one key is marked. Other edits in the same record stay open for the general save.
    record.mark_stored({.file = {{std::string(VERAPDF), command}}, .table = {}});
    // Normalizing can change what was typed, so the field has to be drawn again from the record.
    fields.show_record();
}

void choose_verapdf(SettingsFields& fields, QWidget* parent)
{
    // Quotes are taken out so that the text can serve as the start path of the file dialog:
    // "C:\Tools\verapdf.bat" with its quotes becomes the bare path.
    auto typed = replace_all(trimmed(fields.record().form().verapdf), "\"", "");
    // An empty field starts at the command that was found by itself. The last token is taken
    // because a command can begin with its launcher: of java, -jar and a jar path, only the jar
    // path is of use to the dialog. The tokens must not be empty when the mode says something was
    // found.
    if (typed.empty())
        if (const auto found = pdf::resolve_verapdf_command(); found.mode != "not_found")
            typed = found.tokens.back();
    const auto chosen = QFileDialog::getOpenFileName(parent, "veraPDF ausführbare Datei auswählen",
        to_qt(typed), "veraPDF / Java-Artefakte (*.exe *.cmd *.bat *.jar);;Alle Dateien (*)");
    // The dialog gives an empty name when it is cancelled; the typed value then stays.
    if (chosen.isEmpty())
        return;
    // This changes only the form. The file is written by store_verapdf(), when the user saves or
    // checks.
    fields.record().form().verapdf = pdf::normalized_verapdf_command(from_qt(chosen));
    fields.show_record();
}

// The command is stored first, so that what the field shows is tried.
void probe_verapdf(SettingsFields& fields, QWidget* parent)
{
    store_verapdf(fields);
    // Filled by reference from inside the progress run and read right after it, so the run must
    // have ended when run_with_progress returns.
    pdf::VerapdfProbe probe;
    run_with_progress(parent, "veraPDF wird geprüft …",
        [&] { probe = pdf::PdfaValidationService().probe_verapdf(std::chrono::seconds(3)); });
    if (probe.found) {
        notify_info("veraPDF erkannt",
            to_qt("veraPDF wurde gefunden.\nQuelle: " + text_or(probe.resolved_from, "-")
                + "\nVersion: " + text_or(probe.version_hint, "-")),
            parent);
        return;
    }
    QStringList lines{to_qt(probe.install_hint_short), "",
        "error_code: " + to_qt(text_or(probe.error_code, "verapdf_missing")), "Geprüft:"};
    // Keeps the message short: of eight checked places the first five are listed, of two both, and
    // with none a single dash stands in the list.
    constexpr size_t SHOWN = 5;
    for (size_t i = 0; i < std::min(SHOWN, probe.checked_locations.size()); ++i)
        lines << "- " + to_qt(probe.checked_locations[i]);
    if (probe.checked_locations.empty())
        lines << "-";
    notify_warning("veraPDF nicht gefunden", lines.join("\n"), parent);
}

QHBoxLayout* make_verapdf_row(SettingsFields& fields, QWidget* card)
{
    auto* field = fields.line("tools.verapdf.cmd");
    const auto found = pdf::resolve_verapdf_command();
    // Qt shows the placeholder only while the field is empty, so it tells which command is found
    // without an entry. It is worked out once, when the row is built.
    field->setPlaceholderText(found.mode == "not_found" ? "z. B. C:\\Program Files\\veraPDF\\verapdf.bat"
                                                        : to_qt(join(found.tokens, " ")));
    auto* caption = make_label("veraPDF Pfad/Command:", TextRole::muted);
    caption->setBuddy(field);
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(caption);
    row->addWidget(field, 1);
    constexpr const char* NOT_STORED = "veraPDF-Einstellung konnte nicht gespeichert werden:\n";
    // The handler outlives this function, so it copies run, failure and card instead of referring
    // to the locals. The fields are captured by reference in the callers below and must therefore
    // outlive the card.
    const auto add = [&](const char* name, const char* text, const char* failure, auto run) {
        auto* button = make_button(name, text);
        QObject::connect(
            button, &QPushButton::clicked, card, guarded("settings.verapdf", [run, failure, card] {
                // Caught inside guarded so that the message carries this button's own failure
                // text. Whatever isn't a std::exception passes on to guarded.
                try {
                    run();
                } catch (const std::exception& error) {
                    notify_error("veraPDF", QString(failure) + reason_of(error), card);
                }
            }));
        row->addWidget(button);
    };
    add("choose_verapdf", "Pfad wählen...", NOT_STORED, [&fields, card] { choose_verapdf(fields, card); });
    add("probe_verapdf", "Prüfen", "veraPDF-Prüfung fehlgeschlagen:\n",
        [&fields, card] { probe_verapdf(fields, card); });
    add("save_verapdf", "Speichern", NOT_STORED, [&fields, card] {
        store_verapdf(fields);
        notify_info("veraPDF", "veraPDF-Einstellung gespeichert.", card);
    });
    return row;
}

void open_licences(QWidget* parent)
{
    // With an error code, exists() returns false instead of throwing, so a page that can't be
    // looked at is skipped like a missing one.
    std::error_code error;
    QString reason = "Third-Party-Lizenzliste nicht gefunden.";
    for (const auto& page : {get_resource_path("resources/third_party_licenses/THIRDPARTY_LICENSES_INDEX.md"),
             get_help_system_root() / "de" / "license_third_party.html"})
        if (std::filesystem::exists(page, error)) {
            if (platform::open_document(page))
                return;
            // When both pages exist and neither opens, the message names the second, since each
            // failure overwrites the reason.
            reason = to_qt(page); // it is there, but nothing shows it
        }
    notify_error("Fehler", "Third-Party-Lizenzen konnten nicht geöffnet werden:\n" + reason, parent);
}

void show_shortcuts(QLabel* desktop, QLabel* startmenu)
{
    const auto status = shortcut_status();
    desktop->setText(status.desktop.exists ? "vorhanden" : "nicht vorhanden");
    startmenu->setText(status.startmenu.exists ? "vorhanden" : "nicht vorhanden");
}

// One menu entry with its action. The title and the done text are used only on success; a failure
// shows the error from the result under a general title.
struct ShortcutAction {
    const char* entry;
    const char* title;
    const char* done;
    ShortcutResult (*run)();
};
// The menu handlers keep references to these elements, which is possible because the table lives
// as long as the program.
constexpr ShortcutAction SHORTCUT_ACTIONS[] = {
    {"Desktop-Verknüpfung erstellen", "Desktop-Shortcut", "Desktop-Verknüpfung erstellt.",
        create_desktop_shortcut},
    {"Desktop-Verknüpfung entfernen", "Desktop-Shortcut", "Desktop-Verknüpfung entfernt.",
        remove_desktop_shortcut},
    {"Startmenü-Eintrag erstellen", "Startmenü", "Startmenü-Eintrag erstellt.", create_startmenu_shortcut},
    {"Startmenü-Eintrag entfernen", "Startmenü", "Startmenü-Eintrag entfernt.", remove_startmenu_shortcut},
};

void run_shortcut_action(const ShortcutAction& action, QWidget* parent)
{
    const auto result = action.run();
    if (result.ok())
        notify_info(action.title, action.done, parent);
    else
        notify_error("Fehler", to_qt(result.error), parent);
}

}

Card* make_bundles_card(SettingsFields& fields, AppContext& app)
{
    auto* card = new Card("Bundles & Updates");
    card->body()->addWidget(make_label(
        "Verwalten Sie XR-Bundles und ZUGFeRD ProfilePacks zentral in den Einstellungen.", TextRole::muted));
    auto* row = new FlowLayout;
    // The neighbour is asked for at the click, not when the card is built. Without one the click
    // does nothing.
    const auto add = [&](const char* name, const char* text, void (EInvoiceAccess::*open)()) {
        auto* button = make_button(name, text);
        QObject::connect(button, &QPushButton::clicked, card, guarded("settings.bundles", [&app, open] {
            if (auto* tab = app.ask_neighbour<EInvoiceAccess>())
                (tab->*open)();
        }));
        row->addWidget(button);
    };
    add("open_bundles", "XR-Bundle Manager", &EInvoiceAccess::open_bundle_window);
    add("open_packs", "ZUGFeRD Pack Manager", &EInvoiceAccess::open_pack_window);
    card->body()->addLayout(row);
    card->body()->addLayout(make_verapdf_row(fields, card));
    return card;
}

Card* make_licence_card()
{
    auto* card = new Card("Lizenzen");
    auto* button = make_button("open_licences", "Third-Party Lizenzen");
    card->body()->addWidget(button, 0, Qt::AlignLeft);
    QObject::connect(
        button, &QPushButton::clicked, card, guarded("settings.licences", [card] { open_licences(card); }));
    return card;
}

Card* make_shortcut_card()
{
    auto* card = new Card("Installation / Shortcuts");
    auto* grid = new QGridLayout;
    grid->setSpacing(GAP);
    grid->setColumnStretch(1, 1);
    auto* desktop = named(make_label("n/a"), "shortcut_desktop");
    auto* startmenu = named(make_label("n/a"), "shortcut_startmenu");
    auto* refresh = make_button("refresh_shortcuts", "Status aktualisieren");
    auto* manage = make_button("manage_shortcuts", "Shortcuts verwalten …");
    grid->addWidget(make_label("Desktop-Shortcut:", TextRole::muted), 0, 0);
    grid->addWidget(desktop, 0, 1);
    grid->addWidget(refresh, 0, 2);
    grid->addWidget(make_label("Startmenü-Shortcut:", TextRole::muted), 1, 0);
    grid->addWidget(startmenu, 1, 1);
    grid->addWidget(manage, 1, 2);
    card->body()->addLayout(grid);

    // Used for the refresh button, after each menu action and for the first display, so the labels
    // change in one place only.
    auto show = guarded("settings.shortcuts", [=] { show_shortcuts(desktop, startmenu); });
    QObject::connect(refresh, &QPushButton::clicked, card, show);
    QObject::connect(manage, &QPushButton::clicked, card, guarded("settings.shortcut", [=]() mutable {
        // The menu and its actions live on the stack. exec() blocks until an entry is chosen or
        // the menu is closed, so the handlers run while they still exist.
        QMenu menu;
        for (const auto& action : SHORTCUT_ACTIONS)
            menu.addAction(action.entry, card, guarded("settings.shortcut", [&action, card, show]() mutable {
                // A failed action is reported and doesn't stop here, so the status is read again
                // in both cases.
                run_shortcut_action(action, card);
                show();
            }));
        menu.exec(below(*manage));
    }));
    // The first look at the shortcuts waits until the event loop runs, so building the card isn't
    // held up by it. Until then both labels read "n/a". If the card is gone by then, Qt drops the
    // call.
    QTimer::singleShot(0, card, show);
    return card;
}

void open_folder(const std::filesystem::path& path, QWidget* parent)
{
    std::error_code error;
    // A file leads to its folder: C:\data\team.db opens C:\data. A path that doesn't exist isn't a
    // regular file, so it is kept whole, and the message below names it rather than its parent.
    const auto folder = std::filesystem::is_regular_file(path, error) ? path.parent_path() : path;
    if (!std::filesystem::is_directory(folder, error))
        notify_error("Fehler", "Ordner nicht gefunden:\n" + to_qt(folder), parent);
    else if (!platform::open_document(folder))
        notify_error("Fehler", "Ordner konnte nicht geöffnet werden:\n" + to_qt(folder), parent);
}

}
