#pragma once

#include "database/store.h"
#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"

#include <optional>
#include <string>

// The one place where payments are linked to documents and freed from them. Everything here works on the
// caller's connection, within the transaction that he has open: check, link and audit row are stored together
// or not at all. Nothing here opens a connection or waits for one.
namespace orvedo::finance {

struct PaymentLink {
    long long transaction_id = 0;
    std::string target_type = TARGET_TYPE_OUTGOING_INVOICE;
    std::string target_id;
    double amount = 0.0; // as much of the payment, without sign and in its own currency
};

// The text says why, in German.
struct LinkRefused : database::StoreError {
    using StoreError::StoreError;
};
// The payment has enough left, but the document does not ask for as much any more.
struct ExceedsDocument : LinkRefused {
    using LinkRefused::LinkRefused;
};
// The bank transaction is already linked to that document.
struct DuplicateLink : LinkRefused {
    using LinkRefused::LinkRefused;
};

// Why the payment cannot be linked so, in German; empty when it can. The payment must have enough left. With
// an amount due the document must have it open as well; leave it out when the user was asked, or when only
// the payment is in question.
std::string find_link_problem(
    SQLite::Database& db, const PaymentLink& link, const std::optional<AmountDue>& due = std::nullopt);
// Answers the link's id. Throws LinkRefused.
long long link_payment(
    SQLite::Database& db, const PaymentLink& link, const std::optional<AmountDue>& due = std::nullopt);

// What no document covers yet, in cents and without sign; nothing when there is no such payment.
std::optional<long long> open_cents_of_payment(SQLite::Database& db, long long transaction_id);

// Does nothing when there is no such link.
void remove_payment_link(SQLite::Database& db, long long link_id);
// For a document that is deleted.
void free_payments(SQLite::Database& db, const std::string& target_type, const std::string& target_id);
// Frees the payments of an invoice and takes its reminders away: the next invoice of that number must not
// inherit them. Call it while the invoice is still stored.
void forget_invoice(SQLite::Database& db, const std::string& invoice_id);

}
