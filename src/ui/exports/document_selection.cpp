/*
 * Lists archived documents under type, year, status and search fields and hands the picked ones on
 * for export. reload() reads the fields through doc_type() and filter(), has reader_ fetch rows
 * and years, and fills the table and the year box from the answer. filter() and scope() read the
 * same fields, one for the query and one in words, so a new limit belongs in both. The picked rows
 * leave through export_wanted, provided they share one document type. Counts go to on_status,
 * which may be unset.
 */
#include "ui/exports/document_selection.h"

#include "foundation/json_access.h"
#include "ui/exports/selection_rows.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/lists/shared_columns.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <set>

namespace orvedo::ui {

namespace {

constexpr int ELEVEN_ROWS = 400; // with their heading
constexpr const char* ALL = "Alle";
constexpr const char* ONE_TYPE = "Bitte wählen Sie einen Dokumenttyp (Rechnung/Angebot/Auftragsbestätigung).";

std::vector<ColumnDef> selection_columns()
{
    // Sorted by amount_raw, not by the shown text: as text, "1000" would come before "200".
    ColumnDef amount{.id = "amount", .label = "Betrag", .anchor = Anchor::right, .is_main = true};
    amount.sort_accessor = [](const Json& row) { return get(row, "amount_raw"); };
    ColumnDef status{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = [](const Json& row) { return document_status_tone(to_qt(text_at(row, "status_shown"))); };
    return {{.id = "number", .label = "Nummer", .is_main = true},
        {.id = "date", .label = "Datum", .is_second = true},
        {.id = "customer", .label = "Kunde", .stretch = true, .is_main = true}, std::move(amount),
        std::move(status), tick_column("pdf", "PDF"), tick_column("xml", "XML"),
        tick_column("zugferd", "ZUGFeRD")};
}

// The code is stored as item data behind the label, and doc_type() and filter() read that data.
// The status label without a limit still has to read "Alle", because scope() compares the visible
// text.
QComboBox* make_choices(const char* name, std::span<const DocumentChoice> choices, int width)
{
    auto* box = named(new QComboBox, name);
    for (const auto& choice : choices)
        box->addItem(choice.label, choice.code);
    box->setFixedWidth(width);
    return box;
}

}

// Until the first read brings the years, the year box holds just the first entry of
// DOCUMENT_TYPES. Its label has to equal ALL, or filter() would take it for a year.
DocumentSelection::DocumentSelection(AppContext& app, QWidget* parent)
    : QFrame(parent), app_(app), body_(new QWidget),
      toggle_(make_button("toggle_selection", "Auswahl anzeigen", Tone::quiet)),
      type_(make_choices("selection_type", DOCUMENT_TYPES, 170)),
      year_(make_choices("selection_year", std::span(DOCUMENT_TYPES).first(1), 90)),
      status_(make_choices("selection_status", DOCUMENT_STATUSES, 120)),
      search_(make_search_field("selection_search")),
      list_(named(new DocumentListView(selection_columns(),
                      {.multi_select = true, .show_search = false, .show_status = false}),
          "selection_list"))
{
    setObjectName("document_selection");
    setProperty("role", "card");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, GAP, 0, GAP);
    column->setSpacing(GAP);
    column->addLayout(build_head());
    column->addWidget(body_);

    auto* rows = new QVBoxLayout(body_);
    rows->setContentsMargins(0, 0, 0, GAP_SMALL);
    rows->setSpacing(GAP);
    rows->addLayout(build_filters());
    list_->setProperty("role", "plain"); // the card around it has the border
    list_->setFixedHeight(ELEVEN_ROWS);
    list_->on_select = [this](const std::vector<Json>& selected) {
        if (on_status)
            on_status(to_qt(counted(selected.size(), "Dokument ausgewählt", "Dokumente ausgewählt")));
    };
    rows->addWidget(list_);
    rows->addLayout(build_buttons());
    fold(true);
}

QLayout* DocumentSelection::build_head()
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    row->setSpacing(GAP_PAGE);
    row->addWidget(make_label("Dokumentauswahl für manuelle Belegexporte", TextRole::card_title));
    auto* hint = new CutLabel("caption",
        "Diese Auswahl gilt nur für manuelle Belegexporte, nicht für Komplettpakete oder Standardexporte.");
    row->addWidget(hint, 1);
    // isHidden() tells whether the body itself was folded away. isVisible() would also be false
    // while the whole tab is out of sight.
    connect(toggle_, &QPushButton::clicked, this, [this] { fold(!body_->isHidden()); });
    row->addWidget(toggle_);
    return row;
}

QLayout* DocumentSelection::build_filters()
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    row->setSpacing(GAP_SMALL);
    const auto add = [&](const char* caption, QWidget* field, int stretch = 0) {
        auto* label = make_label(caption, TextRole::muted);
        label->setBuddy(field);
        field->setAccessibleName(QString(caption).remove(':'));
        row->addWidget(label);
        row->addWidget(field, stretch);
        row->addSpacing(GAP_CARD);
    };
    add("Dokumenttyp:", type_);
    add("Jahr:", year_);
    add("Status:", status_);
    search_->setPlaceholderText("Nummer, Kunde...");
    add("Suche:", search_, 1);
    auto* find = make_icon_button("selection_find", "🔍", "Suchen");
    auto* refresh = make_button("selection_refresh", "↻ Aktualisieren");
    row->addWidget(find);
    row->addSpacing(GAP_SMALL);
    row->addWidget(refresh);
    // One slot for the boxes, both buttons and Enter in the search field, so typing alone starts
    // no read.
    const auto again = guarded("exports.reload", [this] { reload(); });
    // activated comes only from a choice by the user. A signal for each index change would also
    // fire when show_years() refills the year box, and a reload would set off the next one.
    for (auto* box : {type_, year_, status_})
        connect(box, &QComboBox::activated, this, again);
    for (auto* button : {find, refresh})
        connect(button, &QPushButton::clicked, this, again);
    connect(search_, &QLineEdit::returnPressed, this, again);
    return row;
}

QLayout* DocumentSelection::build_buttons()
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    row->setSpacing(GAP);
    auto* all = make_button("select_all", "Alle auswählen", Tone::quiet);
    auto* none = make_button("select_none", "Auswahl aufheben", Tone::quiet);
    auto* start = make_button("export_selection", "Belege exportieren", Tone::normal, Emphasis::filled);
    // The table is looked up by its object name, so it has to keep the name "rows" inside the
    // list.
    connect(all, &QPushButton::clicked, this, [this] { list_->findChild<QTableView*>("rows")->selectAll(); });
    connect(none, &QPushButton::clicked, this, [this] { list_->clear_selection(); });
    connect(start, &QPushButton::clicked, this, guarded("exports.selection", [this] { export_selected(); }));
    row->addWidget(all);
    row->addWidget(none);
    row->addStretch();
    row->addWidget(start);
    return row;
}

// Hides the fields but leaves their values: filter(), scope() and doc_type() go on reading them
// while the body is folded.
void DocumentSelection::fold(bool away)
{
    body_->setVisible(!away);
    toggle_->setText(away ? "Auswahl anzeigen" : "Auswahl ausblenden");
}

std::string DocumentSelection::doc_type() const
{
    return from_qt(type_->currentData().toString());
}

// The document type is not part of the result; callers pass doc_type() beside it. With year
// "2026", a status entry whose code is empty and the search " Müller ", it holds year "2026", no
// status and the search "Müller".
sales::ArchiveFilter DocumentSelection::filter() const
{
    sales::ArchiveFilter filter;
    if (year_->currentText() != ALL)
        filter.year = from_qt(year_->currentText());
    if (const auto status = from_qt(status_->currentData().toString()); !status.empty())
        filter.status = {status};
    filter.search = from_qt(search_->text().trimmed());
    return filter;
}

// Uses the labels, not the codes. Year "2026", status "Alle" and search "Müller" give "Jahr 2026,
// Suche „Müller“". The document type is left out, as in filter().
QString DocumentSelection::scope() const
{
    QStringList limits;
    if (year_->currentText() != ALL)
        limits << "Jahr " + year_->currentText();
    if (status_->currentText() != ALL)
        limits << "Status " + status_->currentText();
    if (const auto search = search_->text().trimmed(); !search.isEmpty())
        limits << "Suche „" + search + "“";
    return limits.join(", ");
}

void DocumentSelection::reload()
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    // Without a database the call ends silently and the old rows stay.
    if (!store || !repository)
        return;
    // The init captures read type and filter from the widgets now, at the call, so the read itself
    // works on copies and touches no widget.
    reader_.ask([=, type = doc_type(),
                    filter = filter()] { return read_selection_rows(*store, *repository, type, filter); },
        [this](SelectionRows& found) {
            // Counted before the rows are moved into the list.
            const auto count = found.rows.size();
            show_years(found.years);
            list_->show_rows(std::move(found.rows));
            if (on_status)
                on_status(to_qt(counted(count, "Dokument geladen", "Dokumente geladen")));
        },
        [this](const std::exception& error) {
            notify_error(
                "Fehler", QString("Dokumente konnten nicht geladen werden:\n") + reason_of(error), this);
        });
}

// Rebuilds the box without losing the chosen year. If "2024" is chosen and the years found are
// 2026 and 2025, the box ends up with Alle, 2026, 2025 and 2024, and 2024 stays current. Without
// the added entry, setCurrentText() would find no match and the box would show "Alle" above rows
// that were read for 2024.
void DocumentSelection::show_years(const std::vector<std::string>& years)
{
    const auto chosen = year_->currentText();
    year_->clear();
    year_->addItem(ALL);
    for (const auto& year : years)
        year_->addItem(to_qt(year));
    if (year_->findText(chosen) < 0)
        year_->addItem(chosen); // it still filters
    year_->setCurrentText(chosen);
}

void DocumentSelection::export_selected()
{
    // The type comes from the rows, not from the type box, which may stand on all types or have
    // been changed since the rows were read.
    const auto rows = list_->get_selected();
    if (rows.empty())
        return notify_warning("Hinweis", "Bitte wählen Sie Dokumente aus", this);
    std::set<std::string> types;
    std::vector<std::string> ids;
    for (const auto& row : rows) {
        types.insert(text_at(row, "doc_type"));
        ids.push_back(text_at(row, "id"));
    }
    // The set keeps each type once: three invoices give size 1 and pass, two invoices and an offer
    // give 2 and stop here. The check for no rows above makes begin() valid below.
    if (types.size() > 1)
        return notify_warning("Hinweis", ONE_TYPE, this);
    emit export_wanted(*types.begin(), ids);
}

}
