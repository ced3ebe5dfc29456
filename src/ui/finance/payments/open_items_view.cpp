/*
 * Lists open invoices beside a panel with the preview, details and linked payments of the selected
 * one. enter_at stores the target and calls reload, whose result reaches the list through
 * show_rows; each selection goes through select to read_payments, which fills the panel. List and
 * panel are read separately, through list_reader_ and details_reader_. make_tools has to run
 * before the first enter_at, which writes into the filter field created there.
 */
#include "ui/finance/payments/open_items_view.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/finance/payments/feed/document_preview.h"
#include "ui/finance/payments/feed/feed_rows.h"
#include "ui/finance/payments/open_items_rows.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QPushButton>
#include <cmath>

namespace orvedo::ui {

namespace {

// No column can be sorted: the payments stay in the order in which linked_transactions returns
// them.
std::vector<ColumnDef> payment_columns()
{
    return {{.id = "date", .label = "Datum", .sortable = false},
        {.id = "amount", .label = "Betrag", .anchor = Anchor::right, .sortable = false, .is_main = true},
        {.id = "purpose", .label = "Zweck (kurz)", .sortable = false, .stretch = true, .is_main = true}};
}

// What one read brings for an invoice. Rows and preview travel together, so the panel changes both
// at once.
struct Payments {
    std::vector<Json> rows;
    PreviewSource preview;
};

// On a worker.
Payments read_payments_of(const database::SQLiteStore& store, const sales::SalesRepository& repository,
    const std::string& invoice_id)
{
    Payments payments{{}, invoice_preview(repository, invoice_id)};
    // The size comes from the share linked to this invoice, the sign from the whole transaction:
    // 40.00 linked from a transaction of -100.00 is shown as -40.00.
    for (const Json& payment : finance::OpenItems(store, repository).linked_transactions(invoice_id)) {
        // A returned payment takes back what came in.
        const auto amount = std::copysign(number_at(payment, "mapped_amount"), number_at(payment, "amount"));
        payments.rows.push_back({{"date", text_at(payment, "booking_date")},
            {"amount", money_text(amount, text_at(payment, "currency"))},
            {"purpose", text_at(payment, "purpose")}});
    }
    return payments;
}

}

OpenItemsView::OpenItemsView(AppContext& app, QWidget* parent)
    : FinancePage(parent), app_(app), list_(named(new DocumentListView(open_item_columns(),
                                                      {.header_text = "Offene Posten",
                                                          .search_placeholder = "Suche Nummer/Kunde...",
                                                          .search_width = 340,
                                                          .search_inline_with_header = true,
                                                          .filter_defs = open_item_filters()}),
                                          "open_items"))
{
    setObjectName("open_items_view");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    // build_panel sets the buttons, the lines and the payment list that select uses, so it has to
    // run before select is called or connected.
    row->addWidget(new ListPanes(list_, build_panel()));
    list_->on_select = [this](const std::vector<Json>& rows) { select(rows); };
    // Brings the panel into its empty state, with the buttons disabled, before anything has been
    // read.
    select({});
}

// Fills the members panel_, lines_, payments_ and the three buttons, and returns the card that
// holds them.
QWidget* OpenItemsView::build_panel()
{
    panel_ = named(new ArtifactPreviewPanel, "preview");
    auto* card = make_preview_card(panel_);
    auto* details = panel_->get_details_frame();
    details->setSpacing(GAP);
    details->addWidget(make_label("Details & Aktionen", TextRole::card_title));
    details->addWidget(lines_ = new InfoGrid);
    details->addWidget(make_label("Zugeordnete Zahlungen:", TextRole::section_title));
    payments_ = named(new DocumentListView(payment_columns(),
                          {.show_search = false, .show_status = false, .empty_text = "Noch keine Zahlung."}),
        "payments");
    payments_->setFixedHeight(194);
    details->addWidget(payments_);
    // Connects a button, appends it to the details and returns it for the member. The order of the
    // calls below is thus the order on screen.
    const auto add = [&](QPushButton* button, auto action) {
        connect(button, &QPushButton::clicked, this, guarded("open_items.action", std::move(action)));
        details->addWidget(button);
        return button;
    };
    match_ = add(make_button("match_payment", "Zahlung zuordnen", Tone::normal, Emphasis::filled),
        [this] { open(FinanceView::matching); });
    remind_ = add(make_button("create_reminder", "Mahnung erstellen...", Tone::quiet),
        [this] { open(FinanceView::dunning); });
    // Reads only the payments and the preview of the selected invoice again. The row in the list,
    // with its status and amount paid, changes only with reload.
    refresh_ = add(make_button("refresh_payments", "Zahlung(en) aktualisieren", Tone::quiet),
        [this] { read_payments(); });
    details->addStretch();
    return card;
}

QWidget* OpenItemsView::make_tools()
{
    const auto tools = make_list_tools(*this, [this] { reload(); });
    // Kept because enter_at writes into it the customer to which the list is restricted.
    filter_ = tools.contact;
    return tools.box;
}

void OpenItemsView::enter_at(const FinanceTarget& target)
{
    if (target.names_something())
        list_->set_choices_aside();
    else
        list_->take_choices_back();
    // The customer number stays until the next entry, so each later reload keeps to that customer.
    // The invoice is used up by the first show_rows.
    target_ = target;
    filter_->setText(contact_filter_text(target.customer_number, text_or(target.contact_name, "Kunde")));
    warn_of_missing_number("Finanzen / Offene Posten", target, this);
    if (!target.invoice_id.empty() || !target.invoice_number.empty()) {
        list_->clear_selection(); // until the invoice is there, nothing is done with the former one
        // Called directly, so the panel is emptied and the buttons are disabled whether or not
        // clear_selection reports the change.
        select({});
    }
    reload();
}

// Without an open database the list stays as it is.
void OpenItemsView::reload()
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (!store || !repository)
        return;
    // The shared pointers keep store and repository alive during the read, even if the application
    // switches to another database. The customer number is copied, because target_ may change in
    // the meantime.
    list_reader_.ask(
        [store, repository, customer = target_.customer_number] {
            return open_item_rows(finance::OpenItems(*store, *repository).list({.customer_number = customer}),
                parties::CustomerLabels(*store));
        },
        [this](std::vector<Json>& rows) { show_rows(std::move(rows)); },
        [this](const std::exception& error) {
            show_rows({}); // those of another customer would mislead
            notify_unreadable_invoices("Fehler beim Laden der offenen Posten", error, this);
        });
}

// The rows have to be in the list before an invoice can be looked for among them.
void OpenItemsView::show_rows(std::vector<Json> rows)
{
    list_->show_rows(std::move(rows));
    // Taking the values out of target_ makes the jump happen once. Otherwise each reload would
    // lead back to that invoice after the user has moved on to another.
    const auto id = std::exchange(target_.invoice_id, {});
    const auto number = std::exchange(target_.invoice_number, {});
    const auto reveal = [&](const char* key, const std::string& value) {
        // An empty value is not searched for, as it would match a row that lacks this field.
        return !value.empty() && list_->reveal([&](const Json& row) { return text_at(row, key) == value; });
    };
    // The id decides; the number is tried only when the id is not given or is not in the list.
    if (!reveal("id", id))
        reveal("number", number);
}

// Runs for each change of the selection and also with no rows. Of several rows the first one
// counts; null in selected_ means that none is selected.
void OpenItemsView::select(const std::vector<Json>& rows)
{
    selected_ = rows.empty() ? Json() : rows.front();
    const bool has_selection = !selected_.is_null();
    match_->setEnabled(has_selection);
    refresh_->setEnabled(has_selection);
    // The first condition keeps may_remind from being asked about a null row.
    remind_->setEnabled(has_selection && may_remind(selected_));
    if (has_selection)
        lines_->show_lines(describe_open_item(selected_));
    else
        lines_->show_lines({{"Keine Rechnung ausgewählt.", ""}});
    // Also needed without a selection, to clear the payments and preview of the former invoice.
    read_payments();
}

void OpenItemsView::read_payments()
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    // Used for the answer of a read and for emptying, so both leave the panel in a consistent
    // state.
    const auto show = [this](const Payments& payments) {
        payments_->set_data(payments.rows);
        payments_->refresh();
        show_preview(*panel_, payments.preview);
    };
    if (selected_.is_null() || !store || !repository) {
        // A read for the former invoice may still be under way; if it were not forgotten, its
        // answer could fill the panel that is emptied here.
        details_reader_.forget();
        show({});
        return;
    }
    // The id is copied when the read is asked for, so a later selection cannot change which
    // invoice the worker reads.
    details_reader_.ask(
        [store, repository, id = text_at(selected_, "id")] {
            return read_payments_of(*store, *repository, id);
        },
        show);
}

void OpenItemsView::open(FinanceView view)
{
    // Does nothing when no neighbour offers FinanceAccess. Both id and number are passed on, just
    // as enter_at here accepts either. The buttons that lead here are enabled only while an
    // invoice is selected.
    if (auto* finance = app_.neighbour<FinanceAccess>())
        finance->open({.view = view,
            .invoice_id = text_at(selected_, "id"),
            .invoice_number = text_at(selected_, "number")});
}

}
