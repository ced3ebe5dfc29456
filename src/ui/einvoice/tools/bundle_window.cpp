/*
 * Runs the window that keeps a list of bundles, an activity log and a status chip in step with the
 * bundle store. A button calls its method through guarded; import, activation, renaming and
 * deletion hand their result to tell, which logs it and then either reloads the list or shows the
 * error. A successful activation, and an import that asks for it, go on to run_pipeline. The
 * methods know a bundle by the name stored in its row, and refresh reads the store again and
 * replaces bundles_, so nothing may hold on to an entry of it across a change.
 */
#include "ui/einvoice/tools/bundle_window.h"

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/validator_set.h"
#include "foundation/paths.h"
#include "foundation/settings/ui_texts.h"
#include "platform/desktop.h"
#include "ui/einvoice/tools/bundle_rows.h"
#include "ui/einvoice/tools/tool_window.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QScrollArea>
#include <QTextEdit>
#include <QTime>
#include <algorithm>
#include <optional>

namespace orvedo::ui {

using einvoice::BundleResult;

namespace {

constexpr int ACTIONS_WIDTH = 280;
constexpr const char* WANTED_FILE
    = "Gebraucht wird das offizielle XRechnung-Bundle der KoSIT als ZIP-Datei, zum Beispiel "
      "„xrechnung-3.0.2-bundle-2026-01-31.zip“. Nach „Importieren…“ das Bundle aktivieren.";

QString text(const char* key)
{
    // The keys are given without their common prefix: "title" looks up "dialog_bundles.title".
    return to_qt(ui_texts::t(std::string("dialog_bundles.") + key));
}

QString with_details(const QString& message, const std::string& details)
{
    return details.empty() ? message : message + "\n\n" + to_qt(details);
}

// Activating a bundle lets the program in it run: the user sees which one.
QString activation_question(const einvoice::BundleInfo& bundle)
{
    auto question = "Version '" + to_qt(bundle.name) + "' aktivieren?";
    // The extra paragraph appears only when the bundle holds a validator. File name and hash let
    // the user compare the program with a published one before agreeing.
    if (const auto validator = einvoice::find_validator_program(einvoice::BundleFiles(bundle.path)))
        question += "\n\nDas Bundle bringt den amtlichen Validator mit. Orvedo startet dieses Programm, um "
                    "Rechnungen zu prüfen:\n"
            + to_qt(validator->jar.filename()) + "\nSHA-256: " + to_qt(validator->sha256);
    return question;
}

}

// The status, the list and the log are created before the body runs, because the build functions
// put them into their layouts and the last two calls write to them.
BundlesAndUpdatesWindow::BundlesAndUpdatesWindow(QWidget* parent)
    : QDialog(parent), status_(named(new StatusChip, "bundle_status")),
      list_(named(new QListWidget, "bundles")), log_(named(new QTextEdit, "bundle_log"))
{
    setObjectName("bundle_window");
    setWindowTitle(text("title"));
    resize(960, 540);
    auto* columns = new QHBoxLayout;
    columns->setSpacing(GAP_CARD);
    // The lists take the spare width, while the column of actions keeps its fixed one.
    columns->addWidget(build_lists(), 1);
    columns->addWidget(build_actions());
    auto* page = new QVBoxLayout(this);
    page->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    page->setSpacing(GAP_CARD);
    page->addWidget(build_head());
    auto* wanted = make_label(WANTED_FILE, TextRole::muted);
    wanted->setWordWrap(true);
    page->addWidget(wanted);
    page->addLayout(columns, 1);
    log("Bundle Manager initialisiert.");
    refresh();
}

QWidget* BundlesAndUpdatesWindow::build_head()
{
    auto* head = new QWidget;
    auto* row = new QHBoxLayout(head);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(make_label("📦 " + text("header_title"), TextRole::page_title));
    row->addStretch();
    row->addWidget(status_);
    return head;
}

QWidget* BundlesAndUpdatesWindow::build_lists()
{
    log_->setReadOnly(true);
    auto* versions = new Card("Installierte Versionen");
    versions->body()->addWidget(list_);
    auto* activity = new Card("Activity Log");
    activity->body()->addWidget(log_);
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_CARD);
    // The versions get three parts of the height and the log two.
    column->addWidget(versions, 3);
    column->addWidget(activity, 2);
    return box;
}

QWidget* BundlesAndUpdatesWindow::build_actions()
{
    using Self = BundlesAndUpdatesWindow;
    auto* groups = new QWidget;
    auto* stack = new QVBoxLayout(groups);
    stack->setContentsMargins(0, 0, 0, 0);
    stack->setSpacing(GAP);
    stack->addWidget(build_group("Aktionen",
        {{"import", "btn_install", &Self::choose_import},
            {"activate", "btn_activate", &Self::activate_selected}}));
    stack->addWidget(build_group("Verwaltung",
        {{"rename", "btn_rename", &Self::rename_selected},
            {"delete", "btn_delete", &Self::delete_selected}}));
    stack->addWidget(build_group("Details & Prüfung",
        {{"details", "btn_details", &Self::show_details}, {"repair", "btn_repair", &Self::repair}}));
    stack->addWidget(build_group("Ordner",
        {{"active_folder", "btn_active_folder", &Self::open_active_folder},
            {"store_folder", "btn_store_folder", &Self::open_store_folder}}));
    stack->addWidget(build_group("System", {{"pipeline", "btn_autogen", &Self::run_pipeline}}));
    stack->addStretch();
    // The buttons are found by their object names, so these strings must match the first entry of
    // the actions above. Renaming an action there without changing it here would leave findChild
    // with nothing to colour.
    set_tone(groups->findChild<QPushButton*>("import"), Tone::accent, Emphasis::filled);
    set_tone(groups->findChild<QPushButton*>("delete"), Tone::danger);
    set_tone(groups->findChild<QPushButton*>("pipeline"), Tone::warning);

    auto* scroll = new QScrollArea;
    // Lets the groups follow the width of the scroll area, which matters because there is no
    // horizontal bar to reach what sticks out.
    scroll->setWidgetResizable(true);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidget(groups);
    // Stands outside the scroll area, so it stays in view when the window is too low for all the
    // groups.
    auto* close = make_button("close", text("btn_close"), Tone::quiet, Emphasis::soft, Place::dialog);
    connect(close, &QPushButton::clicked, this, &QDialog::close);
    auto* box = new QWidget;
    box->setFixedWidth(ACTIONS_WIDTH);
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_CARD);
    column->addWidget(scroll, 1);
    column->addWidget(close);
    return box;
}

QWidget* BundlesAndUpdatesWindow::build_group(const QString& title, std::initializer_list<Action> actions)
{
    auto* group = new QWidget;
    auto* column = new QVBoxLayout(group);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_ROW);
    column->addWidget(make_label(title, TextRole::heading));
    for (const auto& action : actions) {
        auto* button = make_button(action.name, text(action.text));
        // The member pointer is copied into the slot, because the list of actions is gone by the
        // time the button is clicked.
        connect(button, &QPushButton::clicked, this,
            guarded("bundle_window.action", [this, run = action.run] { (this->*run)(); }));
        column->addWidget(button);
    }
    return group;
}

void BundlesAndUpdatesWindow::choose_import()
{
    const auto zip
        = QFileDialog::getOpenFileName(this, text("btn_install"), {}, "Zip Bundle (*.zip);;All (*)");
    // The path is empty when the user cancels the file dialog.
    if (!zip.isEmpty())
        import_bundle(path_from_qt(zip));
}

void BundlesAndUpdatesWindow::import_bundle(const std::filesystem::path& zip)
{
    log("Importiere: " + to_qt(zip.filename()) + "...");
    BundleResult result;
    // The work writes into result by reference, so it is declared before the call and read once
    // the progress dialog has returned.
    run_with_progress(this, "Bundle wird importiert...", [&] { result = store_.install_bundle(zip); });
    // tell comes first: it logs and reloads the list whether or not a pipeline run follows. After
    // a failed import the pipeline is not started, whatever needs_pipeline says.
    if (tell(result, "ERFOLG: ", "FEHLER: ", "Import Fehler") && result.needs_pipeline)
        run_pipeline();
}

void BundlesAndUpdatesWindow::activate_selected()
{
    const auto name = selected();
    // Without a selected row the name is empty, the search finds nothing and the user is asked to
    // choose.
    const auto bundle = std::ranges::find(bundles_, name, &einvoice::BundleInfo::name);
    if (bundle == bundles_.end())
        return notify_warning("Hinweis", "Bitte Version auswählen.", this);
    // The question comes before the store is touched, so a refusal leaves the active bundle as it
    // was.
    if (!notify_confirm("Aktivieren", activation_question(*bundle), this))
        return;
    log("Aktiviere " + to_qt(name) + "...");
    // On success tell reloads bundles_, and the iterator from above is no longer valid after that.
    // The name is a copy and can still be used.
    if (tell(store_.activate_bundle(name), "Aktiv: ", "Aktivierung FEHLGESCHLAGEN: ", "Fehler"))
        run_pipeline();
}

void BundlesAndUpdatesWindow::rename_selected()
{
    const auto name = selected();
    if (name.empty())
        return;
    const auto new_name = ask_text(this,
        {.title = "Umbenennen", .prompt = "Neuer Name für '" + to_qt(name) + "':", .initial = to_qt(name)});
    // A cancelled dialog and an unchanged name both end here without a call to the store. The
    // prefix for success is empty, so the log then shows the store's message alone.
    if (new_name && from_qt(*new_name) != name)
        tell(store_.rename_bundle(name, from_qt(*new_name)), {}, "Fehler: ", "Fehler");
}

void BundlesAndUpdatesWindow::delete_selected()
{
    const auto name = selected();
    // The name is tested first, so no question appears when nothing is selected.
    if (!name.empty()
        && notify_confirm("Löschen", "'" + to_qt(name) + "' wirklich löschen?", this, {.loses_data = true}))
        tell(store_.delete_bundle(name), {}, "Löschen fehlgeschlagen: ", "Fehler");
}

void BundlesAndUpdatesWindow::show_details()
{
    const auto name = selected();
    if (name.empty())
        return;
    BundleResult result;
    run_with_progress(this, "Bundle wird geprüft...", [&] { result = store_.verify_bundle(name); });
    // A failed check is a finding to show, not a failed action, and the list does not change by
    // it; that is why the result does not go through tell.
    const auto status
        = result.success ? QString("Integrität OK") : "Integritäts-Probleme: " + to_qt(result.message);
    log("Details '" + to_qt(name) + "': " + status);
    auto message = "Bundle: " + to_qt(name) + "\n\n" + status;
    if (!result.details.empty())
        message += "\n\nDetails:\n" + to_qt(result.details);
    notify_info("Details", message, this);
}

void BundlesAndUpdatesWindow::repair()
{
    log("Starte Repair-Check...");
    const auto result = store_.repair_store();
    // Message and details become separate log entries, each with its own time and colour, while
    // the dialog shows them together.
    log("Repair: " + to_qt(result.message));
    if (!result.details.empty())
        log(to_qt(result.details));
    notify_info("Repair", with_details(to_qt(result.message), result.details), this);
}

void BundlesAndUpdatesWindow::open_active_folder()
{
    const auto active = std::ranges::find(bundles_, true, &einvoice::BundleInfo::is_active);
    // The test for the end stands first, because path may be read only from an entry that was
    // found. The entries are those of the last refresh.
    if (active == bundles_.end() || !platform::open_document(active->path))
        notify_warning("Fehler", "Keine aktive Version gefunden.", this);
}

void BundlesAndUpdatesWindow::open_store_folder()
{
    platform::open_document(store_.bundles_root());
}

void BundlesAndUpdatesWindow::run_pipeline()
{
    using Outcome = einvoice::PipelineResult::Outcome;
    const auto log_file = to_qt(get_logs_root() / "autogen_run.log");
    log("Starte Autogen Pipeline...");
    log("Autogen Log: " + log_file);
    einvoice::PipelineResult result;
    run_with_progress(this, "Bundle wird vorbereitet...", [&] {
        // The callback may be called away from the window's thread, and widgets may be used only
        // there. The queued call hands the text over, and the slot owns a converted copy because
        // the line itself may be gone when it runs. Lines without a result are dropped before
        // that.
        result = einvoice::run_pipeline([this](const std::string& line) {
            if (const auto message = pipeline_result(line))
                QMetaObject::invokeMethod(
                    this, [this, shown = to_qt(*message)] { log(shown); }, Qt::QueuedConnection);
        });
    });
    // A failed run ends here, before the success line is logged. A run without a validator counts
    // as a success and gets a warning on top.
    if (result.outcome == Outcome::failed) {
        log("❌ Autogen fehlgeschlagen.");
        return notify_error("Autogen Fehler",
            "Autogen fehlgeschlagen. Log: " + log_file + "\n\n" + to_qt(result.message), this);
    }
    log("✅ Autogen erfolgreich.");
    if (result.outcome == Outcome::no_validator)
        notify_warning("Kein Validator", to_qt(result.message), this);
}

void BundlesAndUpdatesWindow::refresh()
{
    // Read before the list is cleared, since clearing it also drops the current row.
    const auto chosen = selected();
    bundles_ = store_.get_installed_bundles();
    list_->clear();
    QString active;
    for (const auto& bundle : bundles_) {
        auto* row = new QListWidgetItem(to_qt(bundle_row_text(bundle)), list_);
        // The visible text carries marks such as "✅", so the plain name is kept beside it for
        // selected to read.
        row->setData(Qt::UserRole, to_qt(bundle.name));
        // The selection is restored by name. After a renaming the old name matches no row, and
        // nothing is selected unless a single bundle is left.
        if (bundle.name == chosen)
            list_->setCurrentItem(row);
        if (bundle.is_active)
            active = to_qt(bundle.name);
    }
    // With one bundle there is nothing to choose, so the actions work without a click.
    if (bundles_.size() == 1)
        list_->setCurrentRow(0);
    status_->set(
        "Aktiv: " + (active.isEmpty() ? "Keine" : active), active.isEmpty() ? Tone::warning : Tone::success);
}

void BundlesAndUpdatesWindow::log(const QString& message)
{
    // The colour follows from words in the message, so changing the wording of a log text can
    // change its colour.
    const auto tone = activity_tone(from_qt(message));
    const auto color
        = tone == Tone::normal ? applied_theme().color("text") : mark_color(applied_theme(), tone);
    // Escaping makes a name with "<" appear as text instead of markup, and pre-wrap keeps line
    // breaks and runs of spaces that HTML would fold. Both values go into one call of arg, so a
    // "%1" inside the message is not replaced.
    log_->append(
        QString("<span style='color:%1; white-space:pre-wrap'>%2</span>")
            .arg(to_qt(color), (QTime::currentTime().toString("[HH:mm:ss] ") + message).toHtmlEscaped()));
}

bool BundlesAndUpdatesWindow::tell(
    const BundleResult& result, const QString& good, const QString& bad, const QString& error_title)
{
    const auto message = to_qt(result.message);
    // The prefixes belong to the log; the error dialog shows the bare message with its details.
    log((result.success ? good : bad) + message);
    if (result.success)
        refresh();
    else
        notify_error(error_title, with_details(message, result.details), this);
    return result.success;
}

std::string BundlesAndUpdatesWindow::selected() const
{
    const auto* row = list_->currentItem();
    // The empty string stands for no selection, and the callers test for it before they change
    // anything.
    return row ? from_qt(row->data(Qt::UserRole).toString()) : std::string();
}

QDialog* open_bundles_updates_window(QWidget* parent)
{
    return show_tool_window<BundlesAndUpdatesWindow>(parent);
}

}
