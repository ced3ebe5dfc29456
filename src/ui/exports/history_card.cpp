/*
 * Shows past export runs in two places, a card with the newest 50 and a dialog with up to 100, and
 * opens the files that belong to the chosen one. Both get their data through read_history, which
 * hands back the runs together with the rows built from them. The runs stay in runs_ while the
 * rows go to the list, and a row finds its run again by the "index" it carries, so the two must be
 * replaced together. The card reads when refresh() is called; the dialog reads once, at the end of
 * its constructor.
 */
#include "ui/exports/history_card.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "platform/desktop.h"
#include "ui/exports/history_files.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int SEVEN_ROWS = 272; // with their heading
constexpr size_t NEWEST = 50;
// The heading of the dialog spells out the 100 itself, so both have to change together.
constexpr size_t MORE = 100;
constexpr const char* TITLE = "DATEV Historie";

ColumnDef status_column()
{
    ColumnDef column{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    // Whatever is neither SUCCESS nor BLOCKED gets the danger tone, also the "UNKNOWN" that
    // history_row puts in where a run has no status.
    column.chip = [](const Json& row) {
        const auto status = text_at(row, "status");
        return status == "SUCCESS" ? Tone::success : status == "BLOCKED" ? Tone::warning : Tone::danger;
    };
    return column;
}

// The ids are the keys that history_row fills, so a key renamed there must be renamed here and in
// dialog_columns() too.
std::vector<ColumnDef> card_columns()
{
    return {{.id = "created_at", .label = "Zeit"}, {.id = "type", .label = "Typ", .anchor = Anchor::center},
        status_column(), {.id = "source", .label = "Quelle", .anchor = Anchor::center, .stretch = true},
        {.id = "batch_id", .label = "ID / Batch"}};
}

std::vector<ColumnDef> dialog_columns()
{
    return {{.id = "created_at", .label = "Zeitpunkt"},
        {.id = "type", .label = "Export-Typ", .anchor = Anchor::center}, status_column(),
        {.id = "source", .label = "Quelle", .anchor = Anchor::center},
        {.id = "path", .label = "ID / Pfad", .stretch = true, .is_main = true}};
}

DocumentListView* make_list(std::vector<ColumnDef> columns, const char* name)
{
    // Created without a parent; the layout of the card or dialog becomes its owner's when the list
    // is added there.
    return named(new DocumentListView(std::move(columns),
                     {.show_search = false, .show_status = false, .empty_text = "Noch kein Export."}),
        name);
}

struct History {
    std::vector<exports::ExportRun> runs;
    std::vector<Json> rows;
};

// Without a repository nothing is asked and `done` is not called, so the list keeps what it shows.
// Otherwise `done` gets the History by reference and may move its parts out.
template <class Done>
void read_history(LatestRead& reader, AppContext& app, size_t limit, Done done)
{
    const auto store = app.repositories().repo();
    if (!store)
        return;
    // The store and the limit are captured by value because the read can outlast this call;
    // neither `app` nor a widget is touched in it.
    reader.ask(
        [store, limit] {
            const auto settings = SettingsStore(get_config_path()).get_all_settings();
            History history{
                exports::ExportHistoryService(store->db_path(), settings).list_export_runs(limit), {}};
            // The position in `runs` becomes the "index" of the row: the row for runs[3] carries
            // 3, however the list may order its rows.
            for (size_t i = 0; i < history.runs.size(); ++i)
                history.rows.push_back(history_row(history.runs[i], i));
            return history;
        },
        std::move(done));
}

// Gives the run behind the first selected row, or null when none is selected. The pointer leads
// into `runs`, so it must not be kept beyond the next read, which replaces that vector. An index
// outside of it makes at() throw instead of reading past the end.
const exports::ExportRun* selected_run(
    const DocumentListView& list, const std::vector<exports::ExportRun>& runs)
{
    const auto rows = list.get_selected();
    return rows.empty() ? nullptr : &runs.at(static_cast<size_t>(as_int(get(rows.front(), "index"))));
}

}

HistoryCard::HistoryCard(AppContext& app, QWidget* parent)
    : QFrame(parent), app_(app), list_(make_list(card_columns(), "export_history"))
{
    setProperty("role", "card");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, GAP, 0, 0);
    column->setSpacing(GAP);
    auto* head = new QHBoxLayout;
    head->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    head->setSpacing(GAP);
    head->addWidget(make_label("Globale Export-Historie", TextRole::card_title));
    head->addStretch();
    const auto add = [&](const char* name, const char* text, Tone tone, auto slot) {
        auto* button = make_button(name, text, tone);
        connect(button, &QPushButton::clicked, this, guarded("exports.history", std::move(slot)));
        head->addWidget(button);
    };
    add("history_refresh", "Aktualisieren", Tone::normal, [this] { refresh(); });
    add("history_readable", "Protokoll", Tone::quiet, [this] {
        open_file(readable_protocol, "Für den gewählten Lauf ist kein menschenlesbares Protokoll vorhanden.");
    });
    add("history_technical", "Technisch", Tone::quiet, [this] {
        open_file(technical_protocol, "Für den gewählten Lauf ist kein technisches JSON vorhanden.");
    });
    // The message is put together before the search, because only here is it known whether a path
    // was recorded at all: a recorded one is named as not found, a missing one is reported as
    // such. With no run selected, open_file asks for a selection first and this text stays unused.
    add("history_zip", "ZIP", Tone::quiet, [this] {
        const auto* run = selected_run(*list_, runs_);
        open_file(packed_file,
            run && !run->zip_path.empty() ? "Datei nicht gefunden:\n" + to_qt(run->zip_path)
                                          : "Für den gewählten Lauf ist kein Pfad hinterlegt.");
    });
    column->addLayout(head);
    list_->setProperty("role", "plain"); // the card around it has the border
    list_->setFixedHeight(SEVEN_ROWS);
    column->addWidget(list_);
}

void HistoryCard::refresh()
{
    // runs_ is replaced before the rows are shown, so that no new row can point into the older
    // runs.
    read_history(reader_, app_, NEWEST, [this](History& history) {
        runs_ = std::move(history.runs);
        list_->show_rows(std::move(history.rows));
    });
}

// The finder answers with an existing path or an empty one, which gives three different messages:
// no run selected, nothing found for it (`nothing_there`), or a file that was found but could not
// be opened.
void HistoryCard::open_file(Finder find, const QString& nothing_there)
{
    const auto* run = selected_run(*list_, runs_);
    if (!run)
        return notify_info(TITLE, "Bitte zuerst einen Exportlauf auswählen.", this);
    const auto path = find(*run);
    if (path.empty())
        return notify_info(TITLE, nothing_there, this);
    if (!platform::open_document(path))
        notify_error(TITLE, "Datei konnte nicht geöffnet werden:\n" + to_qt(path), this);
}

ExportHistoryDialog::ExportHistoryDialog(AppContext& app, QWidget* parent)
    : QDialog(parent), list_(make_list(dialog_columns(), "all_exports"))
{
    setObjectName("export_history_dialog");
    setWindowTitle("Globale Export-Historie");
    // Closing deletes the dialog, so it has to be created with new and must not be used after it
    // was closed.
    setAttribute(Qt::WA_DeleteOnClose);
    resize(900, 500);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label("Export-Historie (Letzte 100 Läufe)", TextRole::card_title));
    column->addWidget(list_, 1);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    const auto add = [&](const char* name, const char* text, auto slot) {
        auto* button = make_button(name, text, Tone::quiet, Emphasis::soft, Place::dialog);
        connect(button, &QPushButton::clicked, this, guarded("exports.history_dialog", std::move(slot)));
        buttons->addWidget(button);
    };
    add("open_report", "Report / TXT öffnen",
        [this] { open_selected(false, "Datei nicht (mehr) vorhanden."); });
    add("open_technical", "Technisch (JSON)",
        [this] { open_selected(true, "Kein technisches JSON vorhanden."); });
    add("open_folder", "Ordner öffnen", [this] { open_folder(); });
    buttons->addStretch();
    add("close", "Schließen", [this] { close(); });
    column->addLayout(buttons);
    read_history(reader_, app, MORE, [this](History& history) {
        runs_ = std::move(history.runs);
        list_->show_rows(std::move(history.rows));
    });
}

// The readable protocol falls back to the technical one and then to the exported files. A run of
// which only the CSV still exists therefore yields the CSV. With `technical` set there is no such
// fallback, and the path is empty both for a missing file and for no selection.
std::filesystem::path ExportHistoryDialog::selected_file(bool technical) const
{
    const auto* run = selected_run(*list_, runs_);
    if (!run)
        return {};
    auto path = technical ? technical_protocol(*run) : readable_protocol(*run);
    if (path.empty() && !technical)
        path = technical_protocol(*run);
    return path.empty() && !technical ? exported_files(*run) : path;
}

void ExportHistoryDialog::open_selected(bool technical, const QString& nothing_there)
{
    // Checked here because selected_file returns an empty path in this case too, and the message
    // about a missing file would then appear without any run being chosen.
    if (!selected_run(*list_, runs_))
        return;
    // A file that is missing and one that cannot be opened end in the same message.
    const auto path = selected_file(technical);
    if (path.empty() || !platform::open_document(path))
        notify_info("Info", nothing_there, this);
}

void ExportHistoryDialog::open_folder()
{
    const auto* run = selected_run(*list_, runs_);
    if (!run)
        return;
    // Where the exported files are; the protocols lie elsewhere.
    auto path = exported_files(*run);
    if (path.empty())
        path = selected_file(false);
    // A folder is opened as it is, a file by the folder around it: out/april.zip becomes out. A
    // bare file name has no parent, so the path turns empty and the message below appears.
    if (!path.empty() && !std::filesystem::is_directory(path))
        path = path.parent_path();
    if (path.empty() || !platform::open_document(path))
        notify_info("Info", "Ordner nicht (mehr) vorhanden.", this);
}

}
