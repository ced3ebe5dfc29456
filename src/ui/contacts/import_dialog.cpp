/*
 * Shows a contact list as a preview, lets the user choose how duplicates are treated, and runs the
 * import from the same dialog. import_contacts builds the preview, moves it into the dialog and
 * returns the dialog's result, which stays empty unless an import ran. The free functions turn
 * preview and result into columns, rows and texts and change neither. Within the dialog everything
 * hangs on preview_: a new strategy rewrites it in place, show_plan draws it again, and
 * start_import hands that same object to the service.
 */
#include "ui/contacts/import_dialog.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QGridLayout>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QTabBar>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using namespace parties;

const QString TITLE = QStringLiteral("Kontakte-Import");

// Reads two keys that preview_rows adds for this purpose. The flag is set for updates alone, so an
// update that hits somebody else's number gets the warning tone, while whatever else is neither
// skipped nor faulty counts as success.
Tone action_tone(const Json& row)
{
    const auto action = RowAction(as_int(get(row, "action_code")));
    return action == RowAction::skip             ? Tone::quiet
        : action == RowAction::faulty            ? Tone::danger
        : flag_at(row, "replaces_somebody_else") ? Tone::warning
                                                 : Tone::success;
}

// What is missing is a dash: red where nothing can be stored without it.
ColumnDef text_column(const char* id, const char* label, Tone missing = Tone::quiet)
{
    ColumnDef column{.id = id, .label = label, .sortable = false};
    // The cell must hold a string: get throws on a number, and the lookup by key below has no
    // fallback for a missing one. So preview_rows has to fill each id that is made here.
    column.formatter = [](const Json& value) { return text_or(value.get<std::string>(), "—"); };
    // The id is copied into the closure because the mark is called after this function has
    // returned.
    column.mark = [key = std::string(id), missing](const Json& row) {
        return row[key].get<std::string>().empty() ? missing : Tone::normal;
    };
    return column;
}

std::vector<ColumnDef> preview_columns()
{
    auto name = text_column("name", "Name", Tone::danger);
    name.stretch = true;
    // The cell shows the text under "action", but the chip gets the whole row and takes its tone
    // from keys that have no column.
    ColumnDef action{.id = "action", .label = "Geplante Aktion", .anchor = Anchor::center, .sortable = false};
    action.chip = action_tone;
    return {
        text_column("type", "Typ"),
        text_column("number", "Nummer", Tone::danger),
        std::move(name),
        text_column("email", "E-Mail"),
        text_column("zip", "PLZ"),
        text_column("city", "Ort"),
        text_column("country", "Land"),
        text_column("datev", "DATEV"),
        std::move(action),
    };
}

// A filled somebody_else is not enough, the row must also be planned as an update. Table, chip and
// the question before the import share this test, so they cannot disagree.
bool replaces_somebody_else(const ContactImportRowPlan& row)
{
    return row.action == RowAction::update && !row.somebody_else.empty();
}

std::vector<Json> preview_rows(const ContactImportPreview& preview)
{
    // The type is detected once for the whole list, so each row shows the same word.
    const char* type = preview.detected_contact_type == ContactType::customer ? "Kunde" : "Lieferant";
    std::vector<Json> rows;
    for (const auto& row : preview.rows) {
        const bool is_other = replaces_somebody_else(row);
        // A row "Neu GmbH" that would update the stored "Alt GmbH" appears as "Neu GmbH (bisher
        // Alt GmbH)".
        rows.push_back({{"type", type}, {"number", row.number},
            {"name", is_other ? row.name + " (bisher " + row.somebody_else + ")" : row.name},
            {"email", row.email}, {"zip", row.postcode}, {"city", row.city}, {"country", row.country},
            {"datev", row.datev_account}, {"action_code", static_cast<int>(row.action)},
            {"action", to_text(row.action)}, {"replaces_somebody_else", is_other}});
    }
    return rows;
}

// Who would be lost under the data of another one.
std::string replaced_text(const ContactImportPreview& preview)
{
    // Seven hits give five lines and "- und 2 weitere"; exactly five are listed in full. No hit
    // gives an empty text, which start_import takes as nothing to ask.
    constexpr size_t NAMED = 5;
    std::vector<std::string> lines;
    for (const auto& row : preview.rows)
        if (replaces_somebody_else(row))
            lines.push_back(
                fmt::format("- {}: {}, in der Liste {}", row.number, row.somebody_else, row.name));
    if (lines.size() > NAMED) {
        // Counted before the resize, after which the size would be 5 and the remainder lost.
        const auto more = lines.size() - NAMED;
        lines.resize(NAMED);
        lines.push_back(fmt::format("- und {} weitere", more));
    }
    return join(lines, "\n");
}

std::vector<ColumnDef> issue_columns()
{
    ColumnDef level{.id = "level", .label = "Level", .sortable = false};
    // The colour depends on the number that issue_rows stores beside the text, so the wording of a
    // level can change freely.
    level.mark = [](const Json& row) {
        const auto level = IssueLevel(as_int(get(row, "level_code")));
        return level == IssueLevel::blocker ? Tone::danger
            : level == IssueLevel::warning  ? Tone::warning
                                            : Tone::quiet;
    };
    return {
        std::move(level),
        {.id = "row", .label = "Zeile", .anchor = Anchor::center, .sortable = false},
        {.id = "message", .label = "Meldung", .sortable = false, .stretch = true},
    };
}

std::vector<Json> issue_rows(const ContactImportPreview& preview)
{
    std::vector<Json> rows;
    // A row_no of 0 or below leaves the cell blank instead of naming a row.
    for (const auto& issue : preview.issues)
        rows.push_back({{"level_code", static_cast<int>(issue.level)}, {"level", to_text(issue.level)},
            {"row", issue.row_no > 0 ? std::to_string(issue.row_no) : ""}, {"message", issue.message}});
    return rows;
}

std::string mapping_text(const ContactImportPreview& preview)
{
    std::vector<std::string> lines;
    for (const auto& column : preview.mapping)
        lines.push_back(fmt::format("- {} <- {}", column.target, column.header));
    // Each line begins with its target field, so this sorts by field, whatever order the mapping
    // came in.
    std::ranges::sort(lines);
    auto text = "Automatisches Mapping (Zielfeld <- Quelldatei):\n\n"
        + text_or(join(lines, "\n"), "- kein Mapping ermittelt")
        + "\n\nUnbekannte Zusatzspalten (werden ignoriert):";
    for (const auto& header : preview.unknown_columns)
        text += "\n- " + header;
    // Without unknown columns the loop added nothing, and "- keine" keeps the heading from
    // standing over an empty list.
    return preview.unknown_columns.empty() ? text + "\n- keine" : text;
}

QString detected_text(const ContactImportPreview& preview)
{
    // One arg call fills all three places in a single pass; chained calls would also replace a
    // place marker that came in with a value.
    return QString("Erkannt: %1 · %2 · %3")
        .arg(preview.detected_contact_type == ContactType::customer ? "Kunde" : "Lieferant",
            preview.detected_structure == ListStructure::reduced ? "reduziert" : "vollständig",
            to_qt(preview.file_format).toUpper());
}

QString status_text(const ContactImportPreview& preview)
{
    // Counts issues, not rows: a row with two warnings adds 2. No blockers give a plain "Blocker:
    // 0", three give a coloured span, and hints stay plain at any number because they pass
    // Tone::normal. The markup relies on the rich text format that the constructor sets on
    // status_.
    const auto count = [&](IssueLevel level, const char* label, Tone tone) {
        const auto found = std::ranges::count(preview.issues, level, &ContactImportIssue::level);
        const auto text = fmt::format("{}: {}", label, found);
        return found == 0 || tone == Tone::normal
            ? text
            : fmt::format("<span style='color:{}'>{}</span>", mark_color(applied_theme(), tone), text);
    };
    return to_qt(fmt::format("Zeilen: {}&nbsp; |&nbsp; Importierbar: {}&nbsp; |&nbsp; {}&nbsp; {}&nbsp; {}",
        preview.row_count(), preview.importable_count, count(IssueLevel::blocker, "Blocker", Tone::danger),
        count(IssueLevel::warning, "Warnungen", Tone::warning),
        count(IssueLevel::hint, "Hinweise", Tone::normal)));
}

QString result_text(const ContactImportResult& result)
{
    auto text
        = fmt::format("Import abgeschlossen.\n\nNeu: {}\nAktualisiert: {}\nÜbersprungen: {}\nFehlerhaft: {}",
            result.created, result.updated, result.skipped, result.failed);
    // Eight reasons give the first five and "- und 3 weitere"; without reasons the heading is left
    // out too. The failed count above comes from the result and is not derived from the reasons.
    constexpr size_t NAMED = 5;
    if (!result.reasons.empty())
        text += "\n\nNicht gespeichert:";
    for (size_t i = 0; i < std::min(NAMED, result.reasons.size()); ++i)
        text += "\n- " + result.reasons[i];
    if (result.reasons.size() > NAMED)
        text += fmt::format("\n- und {} weitere", result.reasons.size() - NAMED);
    return to_qt(text);
}

class ContactImportDialog final : public QDialog {
public:
    // The widgets are made without a parent. The layouts and the page stack built below bring them
    // into the dialog's widget tree, which then deletes them, so each one has to be placed there.
    ContactImportDialog(const ContactsImportService& service, ContactImportPreview preview,
        const QString& variant_label, QWidget* parent)
        : QDialog(parent), service_(service), preview_(std::move(preview)),
          strategy_(named(new QComboBox, "duplicate_strategy")),
          rows_(make_list("preview", preview_columns())), issues_(make_list("issues", issue_columns())),
          status_(named(make_label({}), "import_status"))
    {
        setObjectName("import_contacts");
        status_->setTextFormat(Qt::RichText);
        setWindowTitle("Kontakte importieren");
        resize(1180, 760);
        setMinimumSize(800, 480);
        // strategy() goes by index, so the order of these entries is part of the logic: 0 skips, 1
        // updates.
        strategy_->addItem("Überspringen");
        strategy_->addItem("Aktualisieren");
        strategy_->setMinimumWidth(190);
        // activated fires when the user chooses, not when code sets the index. The plan in
        // preview_ has to be changed first, since show_plan only draws what it finds there.
        connect(strategy_, &QComboBox::activated, this, guarded("import.strategy", [this] {
            ContactsImportService::apply_duplicate_strategy(preview_, strategy());
            show_plan();
        }));

        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
        column->setSpacing(GAP_CARD);
        column->addLayout(make_head(variant_label));
        column->addWidget(make_pages(), 1);
        column->addLayout(make_foot());
        // The issue list is filled once; show_plan leaves it and the mapping text alone when the
        // strategy changes.
        issues_->set_data(issue_rows(preview_));
        issues_->refresh();
        show_plan();
    }

    // Set by start_import once the service has run; stays empty when the user cancels.
    std::optional<ContactImportResult> result;

private:
    // Runs in the constructor's initializer list, before the later members exist, and therefore
    // uses none.
    static DocumentListView* make_list(const char* name, std::vector<ColumnDef> columns)
    {
        auto* list = named(
            new DocumentListView(std::move(columns), {.show_search = false, .show_status = false}), name);
        list->setProperty("role", "plain");
        return list;
    }

    QGridLayout* make_head(const QString& variant_label)
    {
        // Has no parent yet; addLayout in the constructor attaches the layout and its labels to
        // the dialog.
        auto* head = new QGridLayout;
        head->setHorizontalSpacing(GAP);
        head->setVerticalSpacing(GAP_ROW);
        head->setColumnMinimumWidth(0, 110);
        head->setColumnStretch(1, 1);
        auto* path = make_label(to_qt(preview_.file_path));
        // A long path would otherwise force the dialog wide. Ignored lets the label make do with
        // the width that the grid has left, and the tooltip still gives the whole path.
        path->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        path->setToolTip(path->text());
        head->addWidget(make_label("Importdatei:", TextRole::muted), 0, 0);
        head->addWidget(path, 0, 1, 1, 3);
        head->addWidget(make_label("Menüauswahl:", TextRole::muted), 1, 0);
        head->addWidget(make_label(variant_label), 1, 1);
        auto* caption = make_label("Dublettenstrategie:", TextRole::muted);
        caption->setBuddy(strategy_);
        head->addWidget(caption, 1, 2);
        head->addWidget(strategy_, 1, 3);
        return head;
    }

    QWidget* make_pages()
    {
        auto* mapping = named(new QPlainTextEdit(to_qt(mapping_text(preview_))), "mapping");
        mapping->setReadOnly(true);
        mapping->setFrameShape(QFrame::NoFrame);
        auto* pages = new QStackedWidget;
        auto* tabs = named(new QTabBar, "pages");
        set_tab_look(tabs, TabLook::sub);
        // The position in this array is both tab index and page index, which lets currentChanged
        // drive setCurrentIndex directly. A new page belongs here, not in one of the two widgets
        // alone.
        const std::pair<const char*, QWidget*> all[]
            = {{"Vorschau", rows_}, {"Mapping", mapping}, {"Fehlerliste", issues_}};
        for (const auto& [title, page] : all) {
            tabs->addTab(title);
            pages->addWidget(page);
        }
        connect(tabs, &QTabBar::currentChanged, pages, &QStackedWidget::setCurrentIndex);

        auto* card = new Card;
        auto* head = new QHBoxLayout;
        head->addWidget(tabs);
        head->addStretch();
        head->addWidget(make_label(detected_text(preview_)));
        // The card gives up its margins so that line and pages reach its edges; the row with the
        // tabs gets its own below.
        card->body()->setContentsMargins(0, 0, 0, 0);
        card->body()->setSpacing(0);
        head->setContentsMargins(GAP_SMALL, 0, GAP_CARD, 0);
        card->body()->addLayout(head);
        card->body()->addWidget(make_line());
        card->body()->addWidget(pages, 1);
        return card;
    }

    QHBoxLayout* make_foot()
    {
        auto* start = make_button("start", "Import starten", Tone::normal, Emphasis::filled, Place::dialog);
        auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        start->setMinimumWidth(150);
        cancel->setMinimumWidth(120);
        // Closing is left to start_import, which may return early and keep the dialog open.
        connect(start, &QPushButton::clicked, this, guarded("import.start", [this] { start_import(); }));
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* foot = new QHBoxLayout;
        foot->setSpacing(GAP);
        foot->addWidget(status_);
        foot->addStretch();
        foot->addWidget(start);
        foot->addWidget(cancel);
        return foot;
    }

    DuplicateStrategy strategy() const
    {
        // An index of -1, no selection, also counts as skip.
        return strategy_->currentIndex() == 1 ? DuplicateStrategy::update : DuplicateStrategy::skip;
    }

    void show_plan()
    {
        rows_->set_data(preview_rows(preview_));
        rows_->refresh();
        status_->setText(status_text(preview_));
    }

    // Nothing importable ends the attempt; blockers and replaced contacts each need a yes. Every
    // early return leaves the dialog open and result empty, so the user can change the strategy
    // and start again.
    void start_import()
    {
        if (preview_.importable_count <= 0) {
            notify_warning(TITLE, "Keine importierbaren Datensätze vorhanden.", this);
            return;
        }
        if (preview_.has_blockers
            && !notify_confirm(TITLE,
                "Es gibt Blocker in einzelnen Zeilen. Import der gültigen Zeilen trotzdem starten?", this))
            return;
        // Judged by the actions now planned, so the answer can differ after another strategy was
        // chosen.
        if (const auto replaced = replaced_text(preview_); !replaced.empty()
            && !notify_confirm(TITLE,
                to_qt("Unter diesen Nummern ist jemand anderes gespeichert:\n\n" + replaced
                    + "\n\nSollen die Angaben aus der Liste die gespeicherten ersetzen? Sonst geben Sie "
                      "in der Liste bitte freie Nummern ein."),
                this, {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true}))
            return;
        // The strategy is read from the combo box before the work begins and captured by value, so
        // the work reads no widget. result is dereferenced right after, which relies on the work
        // being finished when this call returns.
        run_with_progress(this, "Kontakte werden importiert …",
            [this, strategy = strategy()] { result = service_.execute_import(preview_, strategy); });
        // A single reason turns the closing message into a warning, even if other rows were
        // stored.
        const auto show = result->reasons.empty() ? notify_info : notify_warning;
        show(TITLE, result_text(*result), this);
        accept();
    }

    const ContactsImportService& service_;
    ContactImportPreview preview_;
    QComboBox* strategy_;
    DocumentListView* rows_;
    DocumentListView* issues_;
    QLabel* status_;
};

}

std::optional<ContactImportResult> import_contacts(QWidget* parent, const ContactsImportService& service,
    const ContactImportRequest& request, const QString& variant_label)
{
    ContactImportPreview preview;
    // Filled through the reference and moved on the next line, so the reading has to be finished
    // when this call returns.
    run_with_progress(parent, "Datei wird gelesen …", [&] { preview = service.build_preview(request); });
    ContactImportDialog dialog(service, std::move(preview), variant_label, parent);
    // The return code is ignored, as result alone tells whether an import ran.
    dialog.exec();
    return dialog.result;
}

}
