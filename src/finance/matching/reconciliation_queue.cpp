/*
 * Sorts payments into three queues by their proposals, finds the payments that fit a given
 * document or invoice, and links the safe ones in a batch. The proposals come from
 * `BankMatchingService`, and the code here relies on their order, best first, and on payments
 * without a proposal being absent from the map. `collect_safe_proposals` picks what
 * `link_safe_proposals` can then write. The search for a waiting payment goes from strong to weak
 * evidence: a named number, then a best proposal, then sender and sum.
 */
#include "finance/matching/reconciliation_queue.h"

#include "finance/bank/bank_links.h"
#include "finance/bank/bank_terms.h"
#include "finance/matching/amount_due.h"
#include "finance/matching/number_index.h"
#include "foundation/log.h"
#include "parties/vendors.h"
#include "sales/worth/invoice_chains.h"

#include <algorithm>
#include <sqlite3.h>

namespace orvedo::finance {

namespace {

const Logger LOG("reconciliation");

// Indexed by the value of `QueueClass`, so both must keep the same order.
constexpr const char* QUEUES[] = {"Sichere Vorschläge", "Prüfen", "Manuell"};

// Under which a customer may pay it: those of the invoices that it corrects, too, and of the down payments
// that it claims anew.
NumberIndex numbers_of(const sales::SalesRepository& repository, const OpenItem& invoice)
{
    const auto rows = repository.list_invoices_for_archive_strict();
    const auto chains = sales::read_invoice_chains(rows);
    const auto own = std::ranges::find(rows, invoice.id, &sales::ArchiveRow::id);
    NumberIndex numbers;
    // All numbers get document 0, because the caller only asks whether any of them is named.
    numbers.add(invoice.number, 0);
    // An invoice that is not among the rows is still found by its own number.
    if (own == rows.end())
        return numbers;
    // The chains refer to invoices by their place in `rows`, so both must come from the same
    // reading.
    const auto chain = chains.chain_of(size_t(own - rows.begin()));
    for (const auto member : chains.members(chain))
        numbers.add(rows[member].number, 0);
    for (const auto& effect : chains.effects)
        if (chains.chain_of(effect.by) == chain)
            for (const auto& deduction : effect.deducts)
                numbers.add(rows[deduction.from].number, 0);
    return numbers;
}

}

const char* queue_label(QueueClass queue)
{
    return QUEUES[static_cast<int>(queue)];
}

QueueClass queue_class(std::span<const MatchingProposal> proposals)
{
    if (proposals.empty())
        return QueueClass::manual;
    // With 95 for a named invoice and 60 for another that is not named, the payment stays safe. A
    // second named one sends it to review, however low its confidence.
    const bool is_safe
        = proposals[0].is_safe() && std::ranges::none_of(proposals.subspan(1), &MatchingProposal::is_named);
    return is_safe ? QueueClass::auto_safe : QueueClass::review;
}

QueueClass queue_class(const Proposals& proposals, long long transaction_id)
{
    const auto found = proposals.find(transaction_id);
    return found == proposals.end() ? QueueClass::manual : queue_class(found->second);
}

std::string party_and_purpose(const TransactionRow& transaction)
{
    const auto& name = transaction.counterparty_name;
    const auto& purpose = transaction.purpose;
    return name + (name.empty() || purpose.empty() ? "" : " | ") + purpose;
}

VendorFilter vendor_filter(const database::SQLiteStore& store, const std::string& vendor_number)
{
    const auto vendor = parties::Vendors(store).get_vendor_by_number(vendor_number);
    // For an unknown number the IBAN stays empty, and `concerns_vendor` then goes by the proposals
    // alone.
    return {vendor_number, vendor ? normalize_bank_match_iban(vendor->iban) : std::string()};
}

bool concerns_vendor(const TransactionRow& transaction, std::span<const MatchingProposal> proposals,
    const VendorFilter& vendor)
{
    const auto iban = normalize_bank_match_iban(transaction.counterparty_iban);
    // Without the check, a payment without an IBAN would belong to each vendor without one. The
    // check of the vendor number below does the same for proposals that carry none.
    return (!iban.empty() && iban == vendor.iban)
        || std::ranges::any_of(proposals, [&](const MatchingProposal& proposal) {
               return !proposal.vendor_number.empty() && proposal.vendor_number == vendor.vendor_number;
           });
}

std::vector<PaymentMatch> find_payments(std::span<const TransactionRow> transactions,
    const Proposals& proposals, const std::string& incoming_document)
{
    std::vector<PaymentMatch> matches;
    for (const auto& transaction : transactions) {
        const auto own = proposals.find(transaction.id);
        if (own == proposals.end())
            continue;
        const auto proposal = std::ranges::find_if(own->second, [&](const MatchingProposal& each) {
            return each.target_type == TARGET_TYPE_INCOMING_DOC && each.invoice_id == incoming_document;
        });
        if (proposal != own->second.end())
            matches.push_back({&transaction, &*proposal});
    }
    // Of equal ones the payment that has this document before others: each month's rent is the same.
    std::ranges::stable_sort(matches, {}, [&](const PaymentMatch& match) {
        // The key is the negative confidence, then the place of the proposal in its payment's own
        // list: (-95, 0) comes before (-95, 1), and that before (-60, 0). Full ties keep the order
        // of the transactions, as the sort is stable.
        return std::pair(
            -match.proposal->confidence, match.proposal - proposals.at(match.payment->id).data());
    });
    return matches;
}

std::optional<TransactionRow> find_waiting_payment(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, const OpenItem& invoice)
{
    auto transactions = list_transactions(store);
    // Only money received that still waits for a document is left for all the steps below.
    std::erase_if(
        transactions, [](const TransactionRow& row) { return row.amount <= 0 || !waits_for_document(row); });
    // Whoever names the invoice has paid it: whatever sum, from whatever account, in whatever currency.
    const auto numbers = numbers_of(repository, invoice);
    // The first hit in list order wins, before any scoring.
    for (auto& transaction : transactions)
        if (!numbers.find(transaction.purpose).empty())
            return std::move(transaction);
    if (transactions.empty()) // no need to read all invoices
        return {};
    const BankMatchingService matching(store, repository);
    // Has to come before the proposals, so that payments for archived invoices are not proposed
    // for this one.
    matching.leave_out_archived(invoice.id, transactions);
    const auto proposals = matching.get_proposals(transactions);
    // This invoice must be as good as the payment's best proposal: 60 beside another 60 is enough,
    // 60 behind a 95 is not, as that payment is more likely for the other document.
    const auto probably_pays_it = [&](const TransactionRow& transaction) {
        const auto own = proposals.find(transaction.id);
        return own != proposals.end()
            && std::ranges::any_of(own->second, [&](const MatchingProposal& proposal) {
                   return proposal.invoice_id == invoice.id
                       && proposal.confidence == own->second.front().confidence;
               });
    };
    const auto found = std::ranges::find_if(transactions, probably_pays_it);
    if (found != transactions.end())
        return std::move(*found);
    // `find_sent_for` expects payments without a proposal, so those that fit some other document
    // go, too.
    std::erase_if(transactions, [&](const TransactionRow& row) { return proposals.contains(row.id); });
    return matching.find_sent_for(invoice.id, transactions);
}

std::vector<MatchingProposal> collect_safe_proposals(
    std::span<const TransactionRow> transactions, const Proposals& proposals)
{
    std::vector<MatchingProposal> safe;
    for (const auto& transaction : transactions)
        if (!transaction.ignored && queue_class(proposals, transaction.id) == QueueClass::auto_safe)
            safe.push_back(proposals.at(transaction.id).front());
    return safe;
}

BatchResult link_safe_proposals(const database::SQLiteStore& store, const sales::SalesRepository& repository,
    std::span<const MatchingProposal> proposals)
{
    BatchResult result;
    BankLinks links(store);
    // Read once for the whole batch instead of for each proposal.
    const auto dues = AmountsDue::read(store, repository);
    for (const auto& proposal : proposals) {
        const auto due = dues.of(proposal.target_type, proposal.invoice_id);
        if (!due) { // the document is gone
            ++result.skipped;
            continue;
        }
        try {
            links.create_bank_tx_link({proposal.transaction_id, proposal.target_type, proposal.invoice_id,
                                          proposal.suggested_allocation_amount},
                due);
            ++result.linked;
        } catch (const LinkRefused&) {
            // A refused link is an expected outcome and counts as skipped, without a log entry.
            ++result.skipped;
        } catch (const SQLite::Exception& error) {
            // A database that cannot be written would fail for each further proposal as well, so
            // this ends the batch, and the counts so far are lost to the caller. Other errors cost
            // only the one proposal.
            if (error.getErrorCode() == SQLITE_READONLY)
                throw;
            LOG.error("Zahlung {} nicht zugeordnet: {}", proposal.transaction_id, error.what());
            ++result.errors;
        } catch (const database::StoreError& error) {
            LOG.error("Zahlung {} nicht zugeordnet: {}", proposal.transaction_id, error.what());
            ++result.errors;
        }
    }
    return result;
}

}
