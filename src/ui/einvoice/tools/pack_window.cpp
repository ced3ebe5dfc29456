/*
 * Runs the dialog in which ZUGFeRD packs are imported, installed, activated and diagnosed. Clicks
 * lead through a file picker or the combo box into packs_, whose import, installation, activation
 * and listing run behind a progress dialog. A successful action ends in show_result, which writes
 * the text area and calls refresh; refresh then reads packs_ again and rewrites the list, the
 * status chip and the summary. Besides the ids held by the combo box, no pack data is kept between
 * calls, so packs_ decides what is shown.
 */
#include "ui/einvoice/tools/pack_window.h"

#include "einvoice/zugferd/pack_import.h"
#include "pdf/files/verapdf.h"
#include "platform/desktop.h"
#include "ui/contracts/app_context.h"
#include "ui/einvoice/tools/join_files.h"
#include "ui/einvoice/tools/pack_texts.h"
#include "ui/einvoice/tools/tool_window.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QComboBox>
#include <QFileDialog>
#include <QPlainTextEdit>
#include <QPushButton>

namespace orvedo::ui {

using einvoice::PackError;
using einvoice::PackInfo;

namespace {

// Qt splits this at ";;" into two filters; the second lets the user pick an archive whose name
// doesn't end in .zip. Both file pickers share it.
constexpr const char* ZIP_FILES = "ZIP-Dateien (*.zip);;Alle Dateien (*)";

// Takes a PackError because a plain std::exception has no code. The code gets the first line, as
// in "error_code: pack_verify_failed", and the message the next.
QString with_code(const PackError& error)
{
    return "error_code: " + to_qt(error.code) + "\n" + to_qt(error.what());
}

// Begins with the line break so that callers can append it straight to a label: an id shortened to
// "1a2b3c4d" gives a new line "ID: …1a2b3c4d".
QString id_line(const PackInfo& pack)
{
    return "\nID: …" + to_qt(short_pack_id(pack.pack_id));
}

// The window is the connection's context object, so Qt drops the connection when the window is
// deleted and an act that captured this can't run afterwards. The act runs long after the building
// method has returned, so it must not capture that method's locals by reference.
template <class Act>
QPushButton* add_button(QBoxLayout* row, QWidget* window, const char* name, const QString& text, Act act)
{
    auto* button = make_button(name, text);
    QObject::connect(button, &QPushButton::clicked, window, guarded("pack_window.action", act));
    row->addWidget(button);
    return button;
}

// The row has no parent yet. The caller must add it to a layout, which then owns it.
QHBoxLayout* make_row()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    return row;
}

}

// The four widgets that change later are made in the initializer list because the build methods
// only place them. refresh() comes last, since it writes to them and needs the finished page. If
// it can't read the packs, the window still opens, with the error in place of "Bereit.".
ZugferdPackManagerWindow::ZugferdPackManagerWindow(QWidget* parent, AppContext& app)
    : QDialog(parent), app_(app), status_(named(new StatusChip, "pack_status")),
      summary_(named(make_label({}, TextRole::muted), "pack_summary")),
      installed_(named(new QComboBox, "installed_packs")), result_(named(new QPlainTextEdit, "pack_result"))
{
    setObjectName("pack_window");
    setWindowTitle("ZUGFeRD Pack Manager");
    setMinimumSize(860, 560);
    resize(980, 620);
    auto* note
        = make_label("Option A (Standard): offizielles Infopaket lokal importieren. Orvedo lädt nichts "
                     "herunter und sendet nichts ins Internet.",
            TextRole::muted);
    note->setWordWrap(true);
    result_->setReadOnly(true);
    result_->setPlainText("Bereit.");

    auto* page = new QVBoxLayout(this);
    page->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    page->setSpacing(GAP_CARD);
    page->addWidget(make_label("ZUGFeRD ProfilePack Manager", TextRole::page_title));
    page->addWidget(note);
    page->addWidget(build_active_card());
    page->addWidget(build_packs_card());
    page->addWidget(result_, 1);
    page->addWidget(build_foot());
    refresh();
}

QWidget* ZugferdPackManagerWindow::build_active_card()
{
    auto* card = new Card("Aktives ProfilePack");
    card->head()->addWidget(status_);
    summary_->setWordWrap(true);
    card->body()->addWidget(summary_);
    auto* row = make_row();
    add_button(row, this, "show_diagnosis", "Diagnose anzeigen", [this] { show_diagnosis(); });
    add_button(row, this, "copy_diagnosis", "Diagnose kopieren", [this] { copy_diagnosis(); });
    // A folder that can't be opened is reported here, as nothing else in the window would change
    // and the click would seem to do nothing.
    add_button(row, this, "open_packs", "Pack-Ordner öffnen", [this] {
        if (!platform::open_document(packs_.packs_root()))
            notify_warning("Hinweis", "Pack-Ordner konnte nicht geöffnet werden.", this);
    });
    add_button(row, this, "open_validator", "ZUGFeRD-Validator öffnen",
        [this] { app_.open_erechnung_tab("zugferd_validator"); });
    row->addStretch();
    card->body()->addLayout(row);
    return card;
}

QWidget* ZugferdPackManagerWindow::build_packs_card()
{
    auto* card = new Card("Profilpakete");
    auto* sources = make_row();
    auto* import = add_button(sources, this, "import_package", "📦 Offizielles Infopaket importieren... (ZIP)",
        [this] { choose_package(); });
    set_tone(import, Tone::accent, Emphasis::filled);
    add_button(sources, this, "install_pack", "ProfilePack installieren... (Support/Erweitert)",
        [this] { choose_pack(); });
    sources->addStretch();
    card->body()->addLayout(sources);

    installed_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    installed_->setAccessibleName("Installierte Profilpakete");
    auto* choice = make_row();
    choice->addWidget(installed_, 1);
    add_button(choice, this, "activate_pack", "Aktiv setzen", [this] { activate_selected(); });
    // Picks up changes made in the pack folder outside this window. A choice that was not
    // activated is lost, because refresh selects the active pack again.
    add_button(choice, this, "reload_packs", "Neu laden", [this] { refresh(); });
    card->body()->addLayout(choice);
    return card;
}

// Closing needs no question: an activation takes effect at once, so nothing is pending. When the
// window came from show_tool_window, closing also deletes it.
QWidget* ZugferdPackManagerWindow::build_foot()
{
    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    connect(close, &QPushButton::clicked, this, &QDialog::close);
    auto* foot = new QWidget;
    auto* row = new QHBoxLayout(foot);
    row->setContentsMargins(0, 0, 0, 0);
    add_button(row, this, "join_files", "Erweitert: Hybrid aus vorhandenen Dateien...",
        [this] { join_chosen_files(app_, this); });
    row->addStretch();
    row->addWidget(close);
    return foot;
}

// Works in two steps, first reading, then showing. An exception while reading leaves the list,
// chip and summary as they were and only replaces the text area.
void ZugferdPackManagerWindow::refresh()
{
    std::optional<PackInfo> active;
    std::vector<PackInfo> packs;
    std::string also_needed;
    try {
        // The lambda fills the locals by reference. They are read only after run_with_progress has
        // returned.
        run_with_progress(this, "Profilpakete werden geprüft...", [&] {
            packs = packs_.list_installed_packs();
            active = packs_.get_active_pack();
            also_needed = pdf::missing_verapdf();
        });
    } catch (const std::exception& error) {
        return result_->setPlainText("Fehler beim Laden: " + to_qt(error.what()));
    }
    installed_->clear();
    // The label is for the user; the full pack_id goes along as item data, which activate_selected
    // reads back.
    for (const auto& pack : packs)
        installed_->addItem(to_qt(pack_label(pack)), to_qt(pack.pack_id));
    // This entry carries no data, so activate_selected gets an empty id from it and asks for a
    // choice.
    if (packs.empty())
        installed_->addItem("(keine Packs installiert)");
    // Without an active pack the combo box stays on its first entry, which Qt selects by itself
    // when an empty box is filled.
    if (!active) {
        status_->set("Kein Pack aktiv", Tone::warning);
        summary_->setText("ZUGFeRD-Validierung/Hybrid-Erzeugung bleibt blockiert, bis ein Pack aktiv ist.");
        return;
    }
    // An active pack that is not in the list gives index -1, which leaves the box without a
    // selection.
    installed_->setCurrentIndex(installed_->findData(to_qt(active->pack_id)));
    status_->set(
        active->verified ? "Pack aktiv" : "Pack verändert", active->verified ? Tone::success : Tone::danger);
    // For an altered pack the message comes from a PackError that is made but not thrown, so its
    // wording stays with the error code. It is copied into a string because the temporary error
    // dies with this statement.
    auto summary
        = active->verified ? pack_summary(*active) : std::string(PackError("pack_verify_failed").what());
    // The veraPDF note is added for an altered pack too, but not without an active pack, as the
    // method has returned by then.
    if (!also_needed.empty())
        summary += "\nFür ein ZUGFeRD-PDF fehlt noch veraPDF. " + also_needed;
    summary_->setText(to_qt(summary));
}

// Changes the store but not the window: the caller has to call show_result or refresh afterwards.
// A failure reaches the caller as an exception.
PackInfo ZugferdPackManagerWindow::activate(const std::string& pack_id)
{
    PackInfo pack;
    run_with_progress(this, "Profilpaket wird geprüft...", [&] { pack = packs_.activate_pack(pack_id); });
    return pack;
}

// The lists follow, and say so themselves when they can't.
void ZugferdPackManagerWindow::show_result(const QString& text)
{
    // The text is set before refresh so that an error from there replaces it and stays visible.
    result_->setPlainText(text);
    refresh();
}

void ZugferdPackManagerWindow::activate_selected()
{
    const auto id = from_qt(installed_->currentData().toString());
    if (id.empty())
        return notify_warning("ZUGFeRD", "Bitte zuerst ein installiertes Pack auswählen.", this);
    try {
        // The summary is made from what activate returns, so nothing is announced when it throws.
        // The lists are refreshed before the notice, and the window already shows the new state
        // behind it.
        const auto summary = to_qt(pack_summary(activate(id)));
        show_result("Aktiv gesetzt.\n\n" + summary);
        notify_info("Pack aktiv", summary, this);
    } catch (const std::exception& error) {
        notify_error("Aktivierung fehlgeschlagen",
            "Pack konnte nicht aktiviert werden.\nWas kann ich tun? Bitte Auswahl prüfen und ggf. Pack neu "
            "laden.\n\n"
                + reason_of(error),
            this);
    }
}

void ZugferdPackManagerWindow::choose_pack()
{
    const auto zip = QFileDialog::getOpenFileName(this, "ProfilePack auswählen", {}, ZIP_FILES);
    if (!zip.isEmpty())
        install(path_from_qt(zip));
}

// Installs without activating; the user does that with "Aktiv setzen". Only PackError is handled
// here, other exceptions go on to the caller, which for a click is the guarded slot.
void ZugferdPackManagerWindow::install(const std::filesystem::path& pack_zip)
{
    try {
        PackInfo pack;
        run_with_progress(
            this, "Profilpaket wird installiert...", [&] { pack = packs_.install_pack(pack_zip); });
        const auto label = to_qt(pack_label(pack));
        show_result("ProfilePack installiert.\n\n" + label + id_line(pack));
        notify_info("ProfilePack installiert", label, this);
    } catch (const PackError& error) {
        notify_error("Install fehlgeschlagen",
            with_code(error) + "\n\nWas kann ich tun? ZIP prüfen und ggf. erneut importieren.", this);
    }
}

void ZugferdPackManagerWindow::choose_package()
{
    const auto zip
        = QFileDialog::getOpenFileName(this, "Offizielles ZUGFeRD-Infopaket ZIP auswählen", {}, ZIP_FILES);
    if (!zip.isEmpty())
        import_package(path_from_qt(zip));
}

// Makes a pack from the package and offers to activate it. The question comes before show_result,
// so the refresh in there already shows the answer's effect.
void ZugferdPackManagerWindow::import_package(const std::filesystem::path& infopaket_zip)
{
    try {
        einvoice::ImportedPack imported;
        run_with_progress(this, "Infopaket wird importiert...",
            [&] { imported = einvoice::import_infopaket(packs_, infopaket_zip); });
        const auto& pack = imported.pack;
        const auto label = to_qt(pack_label(pack));
        // The arg call with two strings fills %1 and %2 in one pass, so a percent sign in the id
        // can't be taken for the version's place. The number then fills %3.
        if (notify_confirm("ProfilePack installiert",
                QString("Infopaket wurde lokal verarbeitet und als ProfilePack installiert.\n\npack_id: "
                        "%1\npack_version: %2\nprofile_count: %3\n\nDieses Pack jetzt aktiv setzen?")
                    .arg(to_qt(pack.pack_id), to_qt(pack.pack_version))
                    .arg(pack.profile_count),
                this, {NoticeKind::info, "Aktiv setzen", "Später"}))
            activate(pack.pack_id);
        // File name and folder get separate lines: /x/a.zip is shown as pack_file=a.zip and
        // ordner=/x.
        show_result("Import abgeschlossen.\n\n" + label + id_line(pack) + "\npack_file="
            + to_qt(imported.pack_file.filename()) + "\nordner=" + to_qt(imported.pack_file.parent_path()));
        notify_info("Import abgeschlossen", "Offizielles Infopaket wurde offline verarbeitet.", this);
    } catch (const PackError& error) {
        notify_error("Import fehlgeschlagen", with_code(error), this);
    }
}

// Asks packs_ for the active pack instead of using what refresh last showed. An empty result means
// that the user has been told already, so callers just stop.
QString ZugferdPackManagerWindow::diagnosis()
{
    if (const auto active = packs_.get_active_pack())
        return to_qt(pack_diagnosis(*active, packs_.packs_root()));
    notify_warning("Diagnose", "Kein aktives Pack vorhanden.", this);
    return {};
}

void ZugferdPackManagerWindow::show_diagnosis()
{
    if (const auto text = diagnosis(); !text.isEmpty())
        notify_info("Pack Diagnose", text, this);
}

void ZugferdPackManagerWindow::copy_diagnosis()
{
    const auto text = diagnosis();
    // Leaves the clipboard's content alone when there is nothing to copy.
    if (text.isEmpty())
        return;
    QApplication::clipboard()->setText(text);
    notify_info("Diagnose kopiert", "Pack-Diagnose wurde in die Zwischenablage kopiert.", this);
}

// While the window is open, a further call brings the same one to the front and its parent and app
// arguments have no effect.
QDialog* open_zugferd_pack_manager_window(QWidget* parent, AppContext& app)
{
    return show_tool_window<ZugferdPackManagerWindow>(parent, app);
}

}
