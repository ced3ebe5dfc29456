/*
 * Shows the gaps between bank and receipts in two tabs and starts the steps that close them.
 * reload() reads both sides on a worker and fills the lists when the answer arrives; the receipts
 * stay in receipts_, and a chosen row finds its receipt there by index. A receipt for a payment is
 * added through the ReceiptCommands, while steps for a document go out through on_step, which has
 * to be set before one of those buttons is used.
 */
#include "ui/finance/incoming/missing_report.h"

#include "finance/incoming/missing_receipts.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QTabWidget>

namespace orvedo::ui {

namespace {

const QString TITLE = QStringLiteral("Missing-Beleg-Report");

DocumentListView* make_list(const char* name, std::vector<ColumnDef> columns)
{
    return named(
        new DocumentListView(std::move(columns), {.show_search = false, .show_status = false}), name);
}

// Shows the text in "shown_amount" but sorts by the value in "amount", because as text "1000"
// would come before "200". Rows for this column need both keys.
ColumnDef amount_column(const char* label)
{
    ColumnDef column{.id = "shown_amount", .label = label, .anchor = Anchor::right, .is_main = true};
    column.sort_accessor = [](const Json& row) { return get(row, "amount"); };
    return column;
}

// The result of one read, handed from the worker to the dialog as a whole. The payments are
// finished rows; the receipts still go through document_rows.
struct Gaps {
    std::vector<Json> payments;
    std::vector<finance::Receipt> receipts;
};

// On a worker.
Gaps read_gaps(const database::SQLiteStore& store)
{
    Gaps gaps{finance::read_payments_without_receipt(store), finance::read_receipts(store)};
    // The text goes under a key of its own, so that "amount" keeps the value to sort by.
    for (auto& payment : gaps.payments)
        payment["shown_amount"] = finance::receipt_amount_text(get(payment, "amount"), payment);
    // One link is enough to count as covered, whatever the amounts on both sides are.
    std::erase_if(gaps.receipts, [](const finance::Receipt& receipt) { return receipt.links > 0; });
    // Newest first. Dates written as YYYY-MM-DD sort correctly as text, and an empty one ends up
    // last: 2024-03-01, 2024-02-10, then no date. Equal dates keep the order in which they were
    // read.
    std::ranges::stable_sort(gaps.receipts, std::greater(),
        [](const finance::Receipt& receipt) { return text_at(receipt.document, "invoice_date"); });
    return gaps;
}

std::vector<Json> document_rows(const std::vector<finance::Receipt>& receipts)
{
    std::vector<Json> rows;
    for (const auto& receipt : receipts) {
        // rows.size() is the position of the receipt, as its row is not in the list yet: 0 for the
        // first, 1 for the second. take() uses it to index receipts_, so no receipt may be skipped
        // here.
        auto row = receipt_row(receipt, rows.size(), ReceiptsMode::inbox);
        // The text has to be saved before the next line puts the sortable value in its place.
        row["shown_amount"] = row["amount"];
        row["amount"] = row["amount_sort"];
        rows.push_back(std::move(row));
    }
    return rows;
}

}

// The window opens with empty lists, which reload() at the end starts to fill. The problem label
// stays hidden until a read fails.
MissingReport::MissingReport(AppContext& app, ReceiptCommands& commands, QWidget* parent)
    : QDialog(parent), app_(app), commands_(commands),
      payments_(make_list("payments",
          {{.id = "booking_date", .label = "Datum"}, amount_column("Betrag"),
              {.id = "counterparty_name", .label = "Gegenpartei", .is_main = true},
              {.id = "purpose", .label = "Verwendungszweck", .stretch = true, .is_main = true}})),
      documents_(make_list("documents",
          {{.id = "invoice_date", .label = "Datum"},
              {.id = "file_name", .label = "Dateiname", .stretch = true}, amount_column("Brutto"),
              {.id = "vendor", .label = "Lieferant", .is_main = true},
              {.id = "invoice_number", .label = "Beleg-Nr.", .is_main = true},
              {.id = "metadata_status", .label = "Metadaten"},
              {.id = "status", .label = "Status", .is_main = true}})),
      problem_(named(make_label({}), "problem"))
{
    setObjectName("missing_report");
    setWindowTitle(TITLE);
    resize(1040, 620);
    set_invalid(problem_, true);
    problem_->setWordWrap(true);
    problem_->hide();

    auto* pages = new QTabWidget;
    pages->addTab(make_payments_page(), "Bankbuchungen ohne Beleg");
    pages->addTab(make_documents_page(), "Belege ohne Bankbuchung");
    auto* refresh = make_button("reload", "Aktualisieren", Tone::normal, Emphasis::soft, Place::dialog);
    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    connect(refresh, &QPushButton::clicked, this, guarded("missing.reload", [this] { reload(); }));
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    auto* foot = new QHBoxLayout;
    foot->addWidget(refresh);
    foot->addStretch();
    foot->addWidget(close);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(
        make_label("Coverage: Bankbuchungen ohne Beleg / Belege ohne Bankbuchung", TextRole::card_title));
    column->addWidget(problem_);
    column->addWidget(pages, 1);
    column->addLayout(foot);
    reload();
}

QWidget* MissingReport::make_payments_page()
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    auto* add
        = make_button("add_receipt", "Beleg hinzufügen und verknüpfen…", Tone::normal, Emphasis::filled);
    connect(add, &QPushButton::clicked, this, guarded("missing.add", [this] { add_receipt(); }));
    column->addWidget(payments_, 1);
    column->addWidget(add, 0, Qt::AlignLeft);
    return page;
}

QWidget* MissingReport::make_documents_page()
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->addWidget(documents_, 1);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    const std::tuple<const char*, const char*, MissingReceiptStep> steps[]
        = {{"find_payment", "Mit Bankbuchung verknüpfen…", MissingReceiptStep::find_payment},
            {"edit_metadata", "Metadaten ergänzen…", MissingReceiptStep::edit_metadata},
            {"assign_vendor", "Lieferant zuordnen…", MissingReceiptStep::assign_vendor}};
    for (const auto& [name, label, step] : steps) {
        auto* button = make_button(name, label);
        // The step is copied into the handler, because the array is gone by the time of a click.
        connect(button, &QPushButton::clicked, this, guarded(name, [this, step = step] { take(step); }));
        buttons->addWidget(button);
    }
    buttons->addStretch();
    column->addLayout(buttons);
    return page;
}

// Without a store the lists stay as they are. The worker gets its own copy of store, since this
// local is gone when it runs, and it touches no member; the members are changed in the answer.
void MissingReport::reload()
{
    const auto store = app_.repositories().repo();
    if (!store)
        return;
    reader_.ask([store] { return read_gaps(*store); },
        [this](Gaps& gaps) {
            problem_->hide();
            // Replaced together with the rows built from it. Old rows over new receipts would make
            // an index point to a different document.
            receipts_.swap(gaps.receipts);
            payments_->show_rows(std::move(gaps.payments));
            documents_->show_rows(document_rows(receipts_));
        },
        // An empty list would look like full coverage.
        [this](const std::exception& error) {
            problem_->setText("Die Daten konnten nicht gelesen werden: " + reason_of(error));
            problem_->show();
        });
}

void MissingReport::add_receipt()
{
    const auto rows = payments_->get_selected();
    if (rows.empty()) {
        notify_info(TITLE, "Bitte zuerst eine Bankbuchung auswählen.", this);
        return;
    }
    // The report is passed as parent, so that the file dialog and messages belong to it. The lists
    // are read again even if the user cancels.
    commands_.add_receipt(rows.front(), this);
    reload();
}

void MissingReport::take(MissingReceiptStep step)
{
    const auto rows = documents_->get_selected();
    if (rows.empty()) {
        notify_info(TITLE, "Bitte zuerst einen Beleg auswählen.", this);
        return;
    }
    // A copy, because on_step may run dialogs, and an answer that arrives meanwhile swaps
    // receipts_. at() throws if the index is out of range.
    const auto receipt = receipts_.at(rows.front()["index"].get<size_t>());
    // The other two steps start with the report already closed. Assigning a vendor leaves it open,
    // and the reload below then shows the new state.
    if (step != MissingReceiptStep::assign_vendor)
        accept();
    on_step(receipt, step);
    if (step == MissingReceiptStep::assign_vendor)
        reload();
}

}
