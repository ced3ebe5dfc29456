#pragma once

#include "finance/bank/payment_link.h"
#include "finance/matching/vendor_suggestion.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"
#include "ui/contracts/latest_read.h"
#include "ui/finance/payments/feed/bank_accounts.h"
#include "ui/finance/payments/feed/transaction_details.h"
#include "ui/finance/payments/matching/matching_rows.h"

namespace orvedo::ui {

class AccountBox;
class CandidateLists;
class DocumentListView;
class ListStack;
class MatchingPanel;

// "Abgleich": the bank's transactions as a work queue, the documents that they may settle, and the links
// between both.
class MatchingView final : public FinancePage {
public:
    explicit MatchingView(AppContext& app, QWidget* parent = nullptr);

    void enter() override { enter_at({}); }
    void enter_at(const FinanceTarget& target) override;
    QWidget* make_tools() override;

    // All that the view shows before something is selected.
    struct Data {
        AccountChoice accounts;
        std::vector<finance::TransactionRow> transactions;
        finance::Proposals proposals;
        std::vector<Json> queue;
        std::vector<Json> invoices;
        std::vector<Json> receipts;
    };
    // What is known of the selected transaction.
    struct Transaction {
        long long id = 0;
        TransactionDetails details;
        std::optional<finance::VendorSuggestion> vendor;
    };

private:
    void connect_panel();
    void reload();
    void show_data(Data&& data);
    void select_target_of_jump();
    void take_safe_proposals();

    void select_transaction(const std::vector<Json>& rows);
    void show_transaction(Transaction transaction);
    void select_document(const Json& document);
    void drop_document();
    void show_document();
    void refresh_commands();

    const finance::TransactionRow* transaction() const; // none while none is selected
    const std::vector<finance::MatchingProposal>& proposals() const; // of the selected transaction
    QString reverse_matches() const;
    void select_best_payment();

    std::optional<finance::PaymentLink> selected_pair() const; // with all that the payment has left
    void link(const finance::PaymentLink& pair, const QString& success);
    void link_all();
    void reload_linked();
    void link_part();
    void link_proposal(const finance::MatchingProposal& proposal);
    void look_at(const finance::MatchingProposal& proposal);
    void open_receipt(FinanceStep step);
    void create_vendor();
    void complete_vendor();

    AppContext& app_;
    FinanceTarget target_; // the vendor holds until the next entry, a document until it is selected
    AccountBox* account_;
    DocumentListView* queue_;
    CandidateLists* candidates_;
    ListStack* lists_;
    MatchingPanel* panel_;

    Data data_;
    long long selected_ = 0; // the transaction
    Transaction transaction_;
    Json document_; // the selected candidate, or null
    std::set<std::string> named_; // documents that a jump has led to
    std::string linked_document_; // selected because the transaction pays it, not by the user
    LatestRead booking_reader_;
    LatestRead list_reader_;
};

}
