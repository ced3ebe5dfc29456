/*
 * Shows the transactions of one bank account in a list, with a panel for the selected one. enter()
 * does the loading: it has accounts and rows read together on a worker, then fills the account box
 * and the list from that one result. The reload button, a change of account and a successful
 * import all go through it. Selecting a row starts a second read, whose result show_details()
 * spreads over the grids, the links and the preview. The constructor builds the panel, while
 * make_tools() builds the bar and puts the account box there.
 */
#include "ui/finance/payments/feed/feed_view.h"

#include "finance/bank/transaction_list.h"
#include "foundation/json_access.h"
#include "ui/finance/payments/feed/account_box.h"
#include "ui/finance/payments/feed/feed_rows.h"
#include "ui/finance/payments/feed/import_history.h"
#include "ui/finance/payments/feed/import_texts.h"
#include "ui/finance/payments/feed/statement_import.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/info_grid.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

#include <QBoxLayout>
#include <QMenu>
#include <QPushButton>

namespace orvedo::ui {

namespace {

struct Feed {
    AccountChoice accounts;
    std::vector<Json> rows;
};

// On a worker.
Feed read_feed(const database::SQLiteStore& store, long long account, bool may_write)
{
    // The accounts come first, since their choice decides whose transactions are read. On the
    // first entry the box has no id yet, so 0 is wanted and the default account is taken.
    Feed feed{choose_account(store, account, may_write), {}};
    // With no account at all the rows stay empty.
    if (feed.accounts.chosen)
        feed.rows = feed_rows(finance::list_transactions(store, feed.accounts.chosen));
    return feed;
}

std::vector<ColumnDef> link_columns()
{
    return {{.id = "type", .label = "Typ", .sortable = false},
        {.id = "number", .label = "ID/Nr", .sortable = false, .stretch = true, .is_main = true},
        {.id = "amount", .label = "Betrag", .anchor = Anchor::right, .sortable = false, .is_main = true},
        {.id = "date", .label = "Datum", .sortable = false}};
}

}

FeedView::FeedView(AppContext& app, QWidget* parent)
    : FinancePage(parent), app_(app), account_(new AccountBox),
      list_(named(new DocumentListView(feed_columns(),
                      {.header_text = "Buchungen",
                          .search_placeholder = "Suche Purpose/Gegenpartei...",
                          .search_width = 420,
                          .search_inline_with_header = true,
                          .filter_defs = feed_filters()}),
          "transactions"))
{
    setObjectName("feed");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    // build_panel() sets the widgets that show_details() writes to, so it must run before the
    // first select().
    row->addWidget(new ListPanes(list_, build_panel()));
    list_->on_select = [this](const std::vector<Json>& rows) { select(rows); };
    // Qt emits activated for a choice by the user, not for an index set in code. So
    // show_accounts(), which runs at the end of a load, does not start the next one.
    connect(account_, &QComboBox::activated, this, guarded("feed.account", [this] { enter(); }));
    // Fills the panel with its empty text until a row is picked.
    select({});
}

QWidget* FeedView::build_panel()
{
    panel_ = named(new ArtifactPreviewPanel, "preview");
    auto* card = make_preview_card(panel_);
    auto* details = panel_->get_details_frame();
    details->setSpacing(GAP);
    details->addWidget(make_label("Details & Aktionen", TextRole::card_title));
    details->addWidget(lines_ = new InfoGrid);
    details->addWidget(more_title_ = make_label({}, TextRole::section_title));
    details->addWidget(more_ = new InfoGrid);
    details->addWidget(make_label("Zugeordnete Dokumente:", TextRole::section_title));
    links_ = named(
        new DocumentListView(link_columns(),
            {.show_search = false, .show_status = false, .empty_text = "Keinem Dokument zugeordnet."}),
        "links");
    links_->setFixedHeight(162);
    details->addWidget(links_);
    details->addStretch();
    return card;
}

QWidget* FeedView::make_tools()
{
    auto* tools = new QWidget;
    auto* row = new QHBoxLayout(tools);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    row->addWidget(make_label("Bankprofil:", TextRole::muted));
    // The box was made without a parent; this layout gives it to the tools widget, which owns it
    // from here on.
    row->addWidget(account_);

    auto* import_button = make_button("import", "Importieren ▾", Tone::normal, Emphasis::filled, Place::bar);
    auto* menu = new QMenu(import_button);
    using finance::StatementFormat;
    // The explicit pair in the first entry fixes the element type, so the others can be plain
    // braces. The lambda below takes its own copy of the format, because it runs long after the
    // loop.
    for (const auto& [label, format] : {std::pair("CAMT.053 importieren", StatementFormat::camt053),
             {"MT940 importieren", StatementFormat::mt940}, {"CSV importieren", StatementFormat::csv}})
        connect(menu->addAction(label), &QAction::triggered, this,
            guarded("feed.import", [this, format = format] { import(format); }));
    connect(menu->addAction("Beispiel-CSV herunterladen"), &QAction::triggered, this,
        guarded("feed.sample", [this] { save_sample_statement(app_, this); }));
    connect(import_button, &QPushButton::clicked, this,
        [import_button, menu] { menu->popup(below(*import_button)); });
    row->addWidget(import_button);

    const auto add = [&](QPushButton* button, auto action) {
        connect(button, &QPushButton::clicked, this, guarded("feed.tool", std::move(action)));
        row->addWidget(button);
    };
    add(make_icon_button("import_help", "?", "Hinweise zum Import", Tone::quiet, Place::bar),
        [this] { notify_info("Import-Hinweise", to_qt(import_help()), this); });
    // The dialog deletes itself when closed, so no pointer is kept; each click opens another one.
    add(make_button("import_history", "Historie", Tone::quiet, Emphasis::soft, Place::bar),
        [this] { (new BankImportHistoryDialog(app_, this))->show(); });
    add(make_icon_button("reload", "↻", "Buchungen neu laden", Tone::quiet, Place::bar), [this] { enter(); });
    return tools;
}

void FeedView::enter()
{
    const auto store = app_.repositories().repo();
    // Without a store the box and the list stay as they were.
    if (!store)
        return;
    // The account and may_write are read here, before the worker starts, so that it touches no
    // widget.
    list_reader_.ask([store, account = account_->account(),
                         may_write = app_.may_write()] { return read_feed(*store, account, may_write); },
        [this](Feed& feed) {
            // Box and list are filled from one result, so the account shown is the one whose rows
            // are listed, even when the wanted one was not found.
            account_->show_accounts(feed.accounts);
            list_->show_rows(std::move(feed.rows));
        },
        [this](const std::exception& error) {
            notify_error(
                "Fehler", QString("Buchungen konnten nicht geladen werden: ") + reason_of(error), this);
        });
}

void FeedView::import(finance::StatementFormat format)
{
    // The import goes to the account in the box, which is 0 while there is none. The list is read
    // again only on true.
    if (import_statement(app_, account_->account(), format, this))
        enter();
}

void FeedView::select(const std::vector<Json>& rows)
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (rows.empty() || !store || !repository) {
        // Dropped first, so that a read still under way does not put its transaction over the
        // empty text.
        details_reader_.forget();
        // The fields not named here keep their defaults, so the further lines, links and preview
        // of the last transaction go as well.
        show_details({.lines = {{"Keine Buchung ausgewählt.", ""}}});
        return;
    }
    // Of several selected rows the first is shown. Its id is copied into the task, which must not
    // depend on the rows after this call.
    details_reader_.ask(
        [store, repository, id = rows.front().at("id").get<long long>()] {
            return read_transaction_details(*store, *repository, id);
        },
        [this](const TransactionDetails& details) { show_details(details); });
}

void FeedView::show_details(const TransactionDetails& details)
{
    lines_->show_lines(details.lines);
    more_title_->setText(to_qt(details.more_title));
    // A transaction without further lines shows neither this heading nor the grid below it.
    more_title_->setVisible(!details.more.empty());
    more_->setVisible(!details.more.empty());
    more_->show_lines(details.more);
    links_->set_data(details.links);
    links_->refresh();
    show_preview(*panel_, details.preview);
}

}
