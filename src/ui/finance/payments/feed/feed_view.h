/*
 * Declares a page that lists the transactions of one account and shows the details of the selected
 * one, with the list and the details read separately.
 */
#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"
#include "ui/contracts/latest_read.h"
#include "ui/finance/payments/feed/transaction_details.h"

class QLabel;

namespace orvedo::finance {
enum class StatementFormat;
}

namespace orvedo::ui {

class AccountBox;
class DocumentListView;
class InfoGrid;

// "Feed": what the bank has booked, and the way in for account statements.
class FeedView final : public FinancePage {
public:
    explicit FeedView(AppContext& app, QWidget* parent = nullptr);

    void enter() override;
    // The target is not looked at: a jump loads the page as any other entry does.
    void enter_at(const FinanceTarget&) override { enter(); }
    QWidget* make_tools() override;

private:
    QWidget* build_panel();
    void import(finance::StatementFormat format);
    void select(const std::vector<Json>& rows);
    void show_details(const TransactionDetails& details);

    AppContext& app_;
    AccountBox* account_;
    DocumentListView* list_;
    ArtifactPreviewPanel* panel_;
    InfoGrid* lines_;
    QLabel* more_title_;
    InfoGrid* more_;
    DocumentListView* links_;
    // Apart from list_reader_, so that select() can forget a read of details without touching a
    // list being loaded.
    LatestRead details_reader_;
    LatestRead list_reader_;
};

}
