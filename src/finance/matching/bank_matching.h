#pragma once

#include "finance/bank/transaction_list.h"
#include "finance/matching/match_score.h"
#include "finance/open_items/open_items.h"

#include <map>
#include <span>

namespace orvedo::finance {

// Scores from which a document is proposed, and from which it is nearly certain.
inline constexpr int PROPOSED_FROM = 55;
inline constexpr int SAFE_FROM = 90;

// A document that a payment probably settles.
struct MatchingProposal {
    long long transaction_id = 0;
    std::string invoice_id; // of an outgoing invoice or an incoming document
    std::string target_type;
    std::string invoice_number;
    std::string vendor_number; // of an incoming document
    double invoice_amount = 0.0; // what was due
    PaymentStatus computed_status = PaymentStatus::open;
    int confidence = 0; // 0 to 100
    std::vector<std::string> reason_codes;
    std::vector<std::string> matched_fields;
    std::vector<std::string> conflicts;
    double suggested_allocation_amount = 0.0;

    // The payment names the document's number.
    bool is_named() const;
    // Good enough to be linked unseen: the number and the exact amount agree.
    bool is_safe() const;

    // Called by nothing yet.
    // "HIGH" or "MEDIUM".
    const char* confidence_level() const;
};

// Best first, by transaction. Transactions without a proposal are missing.
using Proposals = std::map<long long, std::vector<MatchingProposal>>;

// Proposes which document each payment settles: money received an outgoing invoice, money paid an incoming
// document. What a payment has left counts as its amount. It links nothing. Meant for a worker.
class BankMatchingService {
public:
    BankMatchingService(const database::SQLiteStore& store, const sales::SalesRepository& repository)
        : store_(store), repository_(repository)
    {
    }

    // Reads the open documents once, however many transactions there are.
    Proposals get_proposals(std::span<const TransactionRow> transactions) const;
    // Whoever archives what was paid need not link the payment: those of the sum of this invoice go, unless
    // he has paid it more often than archived invoices ask for it. Hand in the newest first.
    void leave_out_archived(const std::string& invoice_id, std::vector<TransactionRow>& transactions) const;
    // The first that names no document, but may be for this invoice by its sender and its sum. Hand in only
    // payments without a proposal.
    std::optional<TransactionRow> find_sent_for(
        const std::string& invoice_id, std::span<const TransactionRow> transactions) const;

    // Called by nothing yet: the program calls `get_proposals`.
    Proposals get_all_proposals(long long profile_id) const;
    std::vector<MatchingProposal> get_proposals_for_transaction(const TransactionRow& transaction) const;

private:
    const database::SQLiteStore& store_;
    const sales::SalesRepository& repository_;
};

}
