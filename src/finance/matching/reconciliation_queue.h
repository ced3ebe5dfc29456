#pragma once

#include "finance/matching/bank_matching.h"

// The work queue of bank transactions: what can be taken over, what has to be looked at.
namespace orvedo::finance {

enum class QueueClass { auto_safe, review, manual };
const char* queue_label(QueueClass queue); // "Sichere Vorschläge", "Prüfen", "Manuell"
// A payment that names two documents has to be looked at: it may be for both.
QueueClass queue_class(std::span<const MatchingProposal> proposals);
QueueClass queue_class(const Proposals& proposals, long long transaction_id);

// "Müller GmbH | Rechnung 7"
std::string party_and_purpose(const TransactionRow& transaction);

struct VendorFilter {
    std::string vendor_number;
    std::string iban; // of the vendor, normalised
};
VendorFilter vendor_filter(const database::SQLiteStore& store, const std::string& vendor_number);
// True for money that went to the vendor's account, and where a document of his is proposed.
bool concerns_vendor(const TransactionRow& transaction, std::span<const MatchingProposal> proposals,
    const VendorFilter& vendor);

// A payment that probably settles a received document.
struct PaymentMatch {
    const TransactionRow* payment;
    const MatchingProposal* proposal;
};
// The best first; they point into what was handed in.
std::vector<PaymentMatch> find_payments(std::span<const TransactionRow> transactions,
    const Proposals& proposals, const std::string& incoming_document);

// Money received that names this invoice, probably settles it, or came from its customer since and fits
// nothing else. It is not linked yet, or not all of it. Meant for a worker.
std::optional<TransactionRow> find_waiting_payment(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, const OpenItem& invoice);

// The proposals to link without asking for each, in the order of the transactions.
std::vector<MatchingProposal> collect_safe_proposals(
    std::span<const TransactionRow> transactions, const Proposals& proposals);

struct BatchResult {
    int linked = 0;
    int skipped = 0; // settled or linked meanwhile, perhaps by another payment of the same batch
    int errors = 0;
};
// Throws SQLite::Exception when the database may not be written; links made so far stay.
BatchResult link_safe_proposals(const database::SQLiteStore& store, const sales::SalesRepository& repository,
    std::span<const MatchingProposal> proposals);

}
