/*
 * Links parts of bank transactions to documents, explains why a link is refused, and takes links
 * away again. What a payment has left is computed from `bank_tx_links` each time, so a check holds
 * only as long as nobody else writes before the insert. `link_payment` checks, inserts and writes
 * the audit row; `free_payments` and `forget_invoice` delete links through `remove_payment_link`,
 * so that each one gets its audit row as well.
 */
#include "finance/bank/payment_link.h"

#include "database/audit.h"
#include "database/store_sql.h"
#include "finance/bank/dunned_invoice.h"
#include "finance/bank/negligible.h"
#include "finance/bank/reminder_sums.h"
#include "foundation/numbers.h"
#include "platform/identity.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::finance {

using namespace database;

namespace {

long long to_cents(double amount)
{
    // Rounds, because 0.29 * 100 is 28.999999999999996 as a double and a plain cast would make 28
    // of it.
    return std::llround(amount * 100);
}

struct Payment {
    long long cents = 0; // below zero when money was paid
    // Without sign, unlike `cents`: a payment of -100.00 with 30.00 linked has cents = -10000 and
    // open = 7000. It falls below zero when the links add up to more than the payment.
    long long open = 0;
    std::string currency;
};

std::optional<Payment> find_payment(SQLite::Database& db, long long transaction_id)
{
    // Each link is rounded to whole cents before the sum, so that fractions of many doubles cannot
    // add up to a cent.
    const auto row = query_row(db,
        "SELECT amount, currency, (SELECT COALESCE(SUM(CAST(ROUND(ABS(mapped_amount) * 100) AS INTEGER)), 0)"
        " FROM bank_tx_links WHERE bank_transaction_id = t.id) AS linked FROM bank_transactions t"
        " WHERE id = ?",
        {transaction_id});
    if (row.is_null())
        return std::nullopt;
    const auto cents = to_cents(number_at(row, "amount"));
    return Payment{cents, std::abs(cents) - get(row, "linked").get<long long>(),
        currency_or_euro(text_at(row, "currency"))};
}

bool is_linked(SQLite::Database& db, const PaymentLink& link)
{
    // A link may be stored under either alias of the type; asking for one alone could miss it and
    // allow a second link.
    const auto names = get_bank_link_target_type_aliases(link.target_type);
    return !query_value(db,
        "SELECT 1 FROM bank_tx_links WHERE target_type IN (?, ?) AND target_id = ?"
        " AND bank_transaction_id = ?",
        {names.front(), names.back(), link.target_id, link.transaction_id})
                .is_null();
}

bool is_settled(const LinkedMoney& linked, long long due)
{
    return linked.settles || is_negligible(std::abs(due - linked.cents));
}

// More than is due, or money back that never came.
bool exceeds(long long flow, long long money, long long due)
{
    // `flow` is what the links have brought so far, with the sign of its direction. Due 10000 and
    // flow 6000: money of 4001 is one cent over and passes, 4002 exceeds. A refund may take the
    // flow down to 0 but not below: with flow 10000, -2000 passes; with flow 0, -500 exceeds.
    const auto after = flow + money;
    return !is_negligible(money > 0 ? after - std::max(0LL, due) : std::min(0LL, due) - after);
}

// With its fee, which the invoice does not ask for.
bool pays_reminder(SQLite::Database& db, const PaymentLink& link, long long money, long long open)
{
    // An invoice without reminders gets an empty list from the [], and no payment matches that.
    return is_outgoing_bank_link_target_type(link.target_type)
        && pays_reminder(read_reminder_sums(db, link.target_id)[link.target_id], money, open);
}

// Of a document on which nothing was paid, for money that flows against what it asks for.
const char* explain_direction(const PaymentLink& link, long long money)
{
    if (is_outgoing_bank_link_target_type(link.target_type) && money > 0)
        return "Der Beleg gibt dem Kunden Geld, diese Zahlung kam aber herein. Hat er ihn von einer Rechnung "
               "abgezogen, ordnen Sie die Zahlung der Rechnung zu. Ist danach auf beiden gleich viel offen, "
               "geben Sie beiden unter „Workflow“ den Status „Archiviert“.";
    return "Diese Zahlung floss in die andere Richtung, als der Beleg verlangt. Wurde er mit einem anderen "
           "verrechnet, ordnen Sie sie jenem zu.";
}

void write_audit(SQLite::Database& db, const char* action, const Json& link)
{
    AuditEvent event;
    event.action = action;
    event.entity = "payment_link";
    // The row is filed under the bank transaction. The document stands in the details alone, and
    // the audit query for a document searches there.
    event.entity_id = text_at(link, "bank_transaction_id");
    event.os_user = platform::user_name();
    event.details = {{"target_type", normalize_bank_link_target_type(text_at(link, "target_type"))},
        {"target_id", get(link, "target_id")}, {"amount", number_at(link, "mapped_amount")},
        {"link_id", get(link, "id")}};
    append_audit_event(db, event);
}

}

std::string find_link_problem(
    SQLite::Database& db, const PaymentLink& link, const std::optional<AmountDue>& due)
{
    const auto payment = find_payment(db, link.transaction_id);
    if (!payment)
        return "Die Buchung ist nicht mehr vorhanden.";
    const auto cents = to_cents(link.amount);
    if (payment->open <= 0)
        return "Transaktion ist bereits vollständig zugeordnet.";
    if (cents <= 0)
        return "Der Betrag der Zuordnung muss größer als 0 sein.";
    if (cents > payment->open)
        return fmt::format("Von der Buchung sind nur noch {} {} frei.",
            format_money(double(payment->open) / 100), payment->currency);
    // From here on the document is in question; without a known amount due the payment's own
    // checks are all there is.
    if (!due || !due->is_known)
        return {};
    // The link's amount has no sign, so it takes the direction of the payment.
    const auto money = payment->cents < 0 ? -cents : cents;
    const auto linked
        = LinkedPayments::read(db, link.target_type, link.target_id).of(link.target_id, due->currency);
    const bool is_comparable = currency_or_euro(due->currency) == payment->currency;
    // In one currency the cents can be compared, and a payment over the amount due still passes if
    // it is what a reminder asked for: 10500 for 10000 open with 500 of charges. In two currencies
    // only a settled document refuses more money in its own direction.
    const bool is_too_much = is_comparable
        ? exceeds(linked.cents, money, due->cents)
            && !pays_reminder(db, link, money, due->cents - linked.cents)
        : (money > 0) == (due->cents > 0) && is_settled(linked, due->cents);
    if (!is_too_much)
        return {};
    if (is_outgoing_bank_link_target_type(link.target_type) && money < 0 && linked.cents > 0)
        return "Es geht mehr zurück, als für die Rechnung gekommen ist. Eine Gebühr der Bank gehört dazu und "
               "wird mit gefordert.";
    if (linked.cents == 0 && due->cents != 0 && (money < 0) != (due->cents < 0))
        return explain_direction(link, money);
    return "Der Beleg ist beglichen, oder es ist weniger offen, als zugeordnet werden soll.";
}

long long link_payment(SQLite::Database& db, const PaymentLink& link, const std::optional<AmountDue>& due)
{
    if (is_linked(db, link))
        throw DuplicateLink("duplicate logical bank_tx_link");
    // The payment is checked alone first. What only the second call finds is therefore the
    // document's doing, and `ExceedsDocument` lets a caller tell the two apart.
    if (const auto problem = find_link_problem(db, link); !problem.empty())
        throw LinkRefused(problem);
    if (const auto problem = find_link_problem(db, link, due); !problem.empty())
        throw ExceedsDocument(problem);
    Json row = {{"bank_transaction_id", link.transaction_id},
        {"target_type", normalize_bank_link_target_type(link.target_type)}, {"target_id", link.target_id},
        {"mapped_amount", link.amount}};
    row["id"] = insert_row(db, "bank_tx_links", row);
    write_audit(db, "payment_link_created", row);
    return row["id"].get<long long>();
}

std::optional<long long> open_cents_of_payment(SQLite::Database& db, long long transaction_id)
{
    const auto payment = find_payment(db, transaction_id);
    return payment ? std::optional(payment->open) : std::nullopt;
}

void remove_payment_link(SQLite::Database& db, long long link_id)
{
    // The whole row is read before the delete, since the audit row is made from its fields.
    const auto link = query_row(db, "SELECT * FROM bank_tx_links WHERE id = ?", {link_id});
    if (link.is_null())
        return;
    execute(db, "DELETE FROM bank_tx_links WHERE id = ?", {link_id});
    write_audit(db, "payment_link_removed", link);
}

void free_payments(SQLite::Database& db, const std::string& target_type, const std::string& target_id)
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    for (const Json& link :
        query(db, "SELECT id FROM bank_tx_links WHERE target_type IN (?, ?) AND target_id = ? ORDER BY id",
            {names.front(), names.back(), target_id}))
        remove_payment_link(db, get(link, "id").get<long long>());
}

void forget_invoice(SQLite::Database& db, const std::string& invoice_id)
{
    free_payments(db, TARGET_TYPE_OUTGOING_INVOICE, invoice_id);
    // Compared through `dunned_invoice_sql` and not with the bare column, which does not keep
    // leading zeros.
    for (const char* table : {"dunning_events", "dunning_cases"})
        execute(db, fmt::format("DELETE FROM {} WHERE {} = ?", table, dunned_invoice_sql("invoice_id")),
            {invoice_id});
}

}
