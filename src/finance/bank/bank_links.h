#pragma once

#include "database/store.h"
#include "finance/bank/payment_link.h"

#include <map>

namespace orvedo::finance {

// Which bank transaction pays which outgoing invoice or received document. Each change is a transaction of
// its own; `payment_link.h` has the rules.
class BankLinks {
public:
    explicit BankLinks(const database::SQLiteStore& store) : store_(store) { }

    // Throws LinkRefused.
    long long create_bank_tx_link(
        const PaymentLink& link, const std::optional<AmountDue>& due = std::nullopt) const;
    // As much of it as the payment has left, whatever the document asks for.
    long long create_bank_tx_link(long long tx_id, const std::string& target_id, double amount,
        const std::string& target_type = TARGET_TYPE_OUTGOING_INVOICE) const
    {
        return create_bank_tx_link({tx_id, target_type, target_id, amount});
    }
    // All links of that payment.
    void delete_links_of_bank_tx(long long tx_id) const;
    void delete_bank_tx_link_by_target(long long tx_id, const std::string& target_id,
        const std::string& target_type = TARGET_TYPE_OUTGOING_INVOICE) const;

    database::Records list_bank_transactions_for_target(
        const std::string& target_type, const std::string& target_id) const;
    database::Records get_links_for_bank_tx(long long tx_id) const;
    // The same for all transactions at once, by their id.
    std::map<long long, database::Records> get_links_by_bank_tx() const;
    database::Records get_bank_tx_links_for_target(
        const std::string& target_type, const std::string& target_id) const;

    // Called by nothing yet: what is paid says `finance/bank/allocations.h`.
    void delete_bank_tx_link(long long link_id) const;
    int count_bank_tx_links_for_target(const std::string& target_type, const std::string& target_id) const;
    // What has been paid on each invoice; 0 for those without a payment.
    std::map<std::string, double> sum_allocated_for_invoices(
        const std::vector<std::string>& invoice_ids) const;
    double sum_allocated_for_invoice(const std::string& invoice_id) const;
    double sum_allocated_for_incoming_document(const std::string& doc_id) const;

private:
    const database::SQLiteStore& store_;
};

}
