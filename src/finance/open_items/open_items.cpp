/*
 * Computes from the stored invoices and the money received what is still to be paid, and builds on
 * it the lists of open items, the look-up of one item and the credits of a customer. `payments_of`
 * is the core: it turns worths in cents into due, paid and status, in the order of the invoices,
 * so callers pair rows and payments by index. Filters run after it, because invoices settle each
 * other and a missing one would change the figures. Whose an item is gets decided last, from the
 * row if that is enough, otherwise from the invoice document.
 */
#include "finance/open_items/open_items.h"

#include "finance/bank/bank_links.h"
#include "finance/bank/negligible.h"
#include "finance/bank/reminder_sums.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/known_customers.h"
#include "sales/store/document_reader.h"
#include "sales/store/invoice_claims.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

// Indexed by the value of `PaymentStatus`, so both must keep the same order.
constexpr std::array CODES = {"OPEN", "PARTIAL", "PAID", "OVERDUE"};

bool is_open_item(const sales::ArchiveRow& row, const InvoicePayment& payment)
{
    // An archived invoice comes back in through `is_reopened`, which `payments_of` has to have set
    // before.
    return (row.status == sales::DocumentStatus::FINAL || row.status == sales::DocumentStatus::DRAFT
               || payment.is_reopened)
        && !payment.is_refund;
}

PaymentStatus status_of(long long due, long long paid)
{
    // Compared in cents. Due 10000 and paid 4000 leaves 6000, so it is `partial`; due 0 and paid 0
    // is `paid`. `overdue` never comes from here, since it needs the date.
    if (is_negligible(due - paid))
        return PaymentStatus::paid;
    return is_negligible(paid) ? PaymentStatus::open : PaymentStatus::partial;
}

bool is_iso(std::string_view date)
{
    // Checks the shape alone, not the digits: ten characters with dashes at places 4 and 7.
    return date.size() == 10 && date[4] == '-' && date[7] == '-';
}

// Older documents have "14.03.2026". What is no date stays for people to read.
std::string iso_day(std::string text)
{
    // `day` must be worked out before the text is moved away in the return.
    const auto day = text.empty() || is_iso(text) ? std::nullopt : parse_date(text);
    return day ? to_iso(*day) : std::move(text);
}

// Tells which days are over. Long lists are nearly all in ISO form, where the texts compare as the days do.
class PastDays {
public:
    explicit PastDays(Date today) : today_(today), iso_(to_iso(today)) { }

    bool contain(const std::string& due_date) const
    {
        // Ten characters are enough for a day in either form and cut off a time behind it.
        const auto text = std::string_view(due_date).substr(0, 10);
        // Strictly earlier: what is due today is not over yet. On 2026-02-01 a due date of
        // 2026-01-31 is past, 2026-02-01 is not.
        if (is_iso(text))
            return text < iso_;
        // A text that is no date counts as not past, so such an invoice does not become overdue.
        const auto date = parse_date(text);
        return date && *date < today_;
    }

private:
    Date today_;
    std::string iso_;
};

bool contains(std::string_view text, std::string_view part)
{
    // Lowers `text` alone; `part` has to arrive in lower case, or it is not found.
    return to_lower(text).find(part) != std::string::npos;
}

// Turns signed worths into figures that read as positive for a refund, too. With -10000 due, -4000
// paid and nothing owed again, the result is 10000 due, 4000 paid, `partial` and `is_refund`.
InvoicePayment payment_of(const sales::ArchiveRow& row, const sales::InvoiceWorth& worth)
{
    // Money that went to the customer beyond what he was to get is owed.
    const bool is_owed_again = worth.open() > 0 && (worth.due <= 0 || worth.paid < 0);
    const auto due = is_owed_again ? worth.open() : std::abs(worth.due);
    const auto paid = is_owed_again ? 0 : worth.due < 0 ? -worth.paid : worth.paid;
    // Filled by position, so the order follows the fields of `InvoicePayment`. The plain `false`
    // is `is_reopened`, which needs the other worths and is set in `payments_of`.
    return {Decimal::from_cents(due), Decimal::from_cents(paid), status_of(due, paid),
        !is_owed_again && (worth.due < 0 || sales::is_refund(row)), Decimal::from_cents(worth.bank_fees),
        worth.is_cancelled || worth.replaced_by, false, Decimal::from_cents(worth.claim)};
}

// What the invoices were worth before money went back on archived ones; nothing when none has.
std::vector<sales::InvoiceWorth> worths_when_archived(
    const sales::MoneyReceived& received, std::span<const sales::ArchiveRow> invoices)
{
    if (std::ranges::none_of(received,
            [](const auto& each) { return std::ranges::any_of(each.second, &sales::Payment::reopens); }))
        return {};
    // A copy, because the current worths are read from the same money with the reopening payments
    // still in it.
    auto kept = received;
    for (auto& [id, payments] : kept)
        std::erase_if(payments, [](const sales::Payment& payment) { return payment.reopens; });
    return sales::read_invoice_worths(invoices, kept).invoices;
}

// In the order of the invoices.
std::vector<InvoicePayment> payments_of(
    const sales::MoneyReceived& received, std::span<const sales::ArchiveRow> invoices, Date today)
{
    const auto worths = sales::read_invoice_worths(invoices, received).invoices;
    const auto when_archived = worths_when_archived(received, invoices);
    const PastDays past(today);
    std::vector<InvoicePayment> payments;
    payments.reserve(invoices.size());
    for (size_t place = 0; place < invoices.size(); ++place) {
        const auto& row = invoices[place];
        auto& payment = payments.emplace_back(payment_of(row, worths[place]));
        // What is settled or goes to the customer can be neither reopened nor overdue.
        if (payment.status == PaymentStatus::paid || payment.is_refund)
            continue;
        // Reopened means: archived, not paid now, but paid if the money that went back is left
        // out. An invoice that was already open when archived fails the last test and stays
        // closed.
        payment.is_reopened = !when_archived.empty() && row.status == sales::DocumentStatus::ARCHIVED
            && payment_of(row, when_archived[place]).status == PaymentStatus::paid;
        // Overwrites `open` or `partial`, so afterwards the status no longer tells whether a part
        // was paid. Drafts are left out here.
        if ((row.status == sales::DocumentStatus::FINAL || payment.is_reopened) && past.contain(row.due_date))
            payment.status = PaymentStatus::overdue;
    }
    return payments;
}

}

const char* payment_code(PaymentStatus status)
{
    return CODES[static_cast<size_t>(status)];
}

bool InvoicePayment::is_partly_paid() const
{
    // Worked out again from the figures, since `overdue` may have replaced `partial` in `status`.
    return status_of(due.to_cents(), paid.to_cents()) == PaymentStatus::partial;
}

InvoicePayments read_invoice_payments(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices, Date today)
{
    return read_invoice_payments(sales::read_money_received(store, invoices), invoices, today);
}

InvoicePayments read_invoice_payments(
    const sales::MoneyReceived& received, std::span<const sales::ArchiveRow> invoices, Date today)
{
    auto found = payments_of(received, invoices, today);
    InvoicePayments payments;
    payments.reserve(invoices.size());
    // If an id comes twice, the first row's payment stays.
    for (size_t place = 0; place < invoices.size(); ++place)
        payments.try_emplace(invoices[place].id, std::move(found[place]));
    return payments;
}

std::vector<OpenItem> list_open_items(const database::SQLiteStore& store,
    std::vector<sales::ArchiveRow> invoices, const OpenItemFilter& filter, Date today)
{
    // Has to be read before the next line moves the invoices away.
    const auto received = sales::read_money_received(store, invoices);
    return list_open_items(received, std::move(invoices), filter, today);
}

std::vector<OpenItem> list_open_items(const sales::MoneyReceived& received,
    std::vector<sales::ArchiveRow> invoices, const OpenItemFilter& filter, Date today)
{
    auto payments = payments_of(received, invoices, today);
    const auto search = to_lower(filter.search);
    std::vector<OpenItem> items;
    items.reserve(invoices.size());
    for (size_t place = 0; place < invoices.size(); ++place) {
        auto& row = invoices[place];
        // With `closed` set, rows of any status pass, but refunds still do not.
        if (!is_open_item(row, payments[place]) && !(filter.closed && !payments[place].is_refund))
            continue;
        const auto status = payments[place].status;
        if (!filter.status.empty() && std::ranges::find(filter.status, status) == filter.status.end())
            continue;
        if (!search.empty() && !contains(row.number, search) && !contains(row.customer, search))
            continue;
        // Uses up the row and its payment, so the filters above must be done with them by now.
        items.push_back({std::move(row.id), std::move(row.number), std::move(row.customer),
            std::move(row.customer_number), std::move(row.date), iso_day(std::move(row.due_date)),
            std::move(row.currency), std::move(payments[place]), row.status == sales::DocumentStatus::DRAFT,
            Decimal::from_double(signed_amount(row, row.gross)).rounded(), std::move(row.cash_discounts)});
    }
    return items;
}

std::string figures_key(const parties::Customer& customer)
{
    // The "#" marks a row id, so that it is not taken for a customer number.
    return text_or(trimmed(customer.customer_number), "#" + customer.id);
}

// Works in two passes: first the rows alone, then the documents of those that stayed unclear,
// whose buyer may settle it. Each item has an entry after the first pass, so callers may use `at`.
std::unordered_map<std::string, std::string> find_customers(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const OpenItem> items,
    const std::string& wanted_number)
{
    sales::KnownCustomers known(store);
    std::unordered_map<std::string, std::string> customers;
    std::unordered_map<std::string, const OpenItem*> unclear;
    std::vector<std::string> ids;
    for (const auto& item : items) {
        const auto number = trimmed(item.customer_number);
        // Three answers: nothing when the row leaves it unclear, an empty inner value when no
        // customer is stored, or the customer.
        const auto told = known.find_without_buyer(number, item.customer);
        customers.emplace(item.id, told && *told ? figures_key(**told) : number);
        // The `emplace` also keeps an id that occurs twice from being read twice.
        if (!told && (wanted_number.empty() || known.may_mean(wanted_number, number, item.customer))
            && unclear.emplace(item.id, &item).second)
            ids.push_back(item.id);
    }
    sales::read_documents(
        repository, sales::DocumentType::INVOICE, ids, [&](const std::string& id, const Json& invoice) {
            const auto& item = *unclear.at(id);
            // Without a match the number from the first pass stays.
            if (const auto* customer
                = known.find(item.customer_number, item.customer, object_at(invoice, "buyer")))
                customers[id] = figures_key(*customer);
        });
    return customers;
}

std::vector<OpenItem> OpenItems::list(const OpenItemFilter& filter, Date today) const
{
    std::vector<sales::ArchiveRow> invoices;
    try {
        invoices = repository_.list_invoices_for_archive_strict();
    } catch (const std::exception& error) {
        throw OpenItemsError(fmt::format("Open Items cannot be computed: {}", error.what()));
    }
    auto items = list_open_items(store_, std::move(invoices), filter, today);
    // A blank number means all customers and saves the search for whom each item belongs to.
    if (auto number = trimmed(filter.customer_number); !number.empty()) {
        // He may have got another one while his items were on display.
        if (const auto customer = parties::Customers(store_).find_meant_customer({.number = number}))
            number = text_or(trimmed(customer->customer_number), number);
        const auto customers = find_customers(store_, repository_, items, number);
        std::erase_if(items, [&](const OpenItem& item) { return customers.at(item.id) != number; });
    }
    return items;
}

std::optional<OpenItem> OpenItems::find(const std::string& id, Date today) const
{
    // Lists all items for the sake of one, since its worth depends on the others. The empty filter
    // leaves out what archiving has closed.
    for (auto& item : list({}, today))
        if (item.id == id)
            return std::move(item);
    return std::nullopt;
}

std::vector<OpenCredit> OpenItems::credits_beside(const OpenItem& item) const
{
    const auto invoices = repository_.list_invoices_for_archive_strict();
    const auto payments = read_invoice_payments(store_, invoices);
    auto db = store_.conn();
    auto reminders = read_reminder_sums(db);
    std::vector<OpenCredit> credits;
    // The item itself stands first, so its customer is found in the same pass. The credit at `i`
    // therefore belongs to `of_whom[i + 1]`.
    std::vector<OpenItem> of_whom{item};
    for (const auto& row : invoices) {
        if (row.status != sales::DocumentStatus::FINAL)
            continue;
        const auto& payment = payments.at(row.id);
        const auto sum = payment.is_refund ? payment.open() : payment.paid - payment.due;
        // Money beyond the due sum may have paid reminder charges. With 105.00 paid on 100.00 and
        // a reminder charging 5.00, the 5.00 are no credit. A refund is not affected by this.
        const auto was_asked_for = [&](const ReminderSum& reminder) {
            return !payment.is_refund && reminder.charges >= sum.to_cents();
        };
        if (!is_trifle(sum.to_cents()) && std::ranges::none_of(reminders[row.id], was_asked_for)) {
            credits.push_back({row.number, row.currency, sum});
            of_whom.push_back({row.id, row.number, row.customer, row.customer_number});
        }
    }
    const auto customers = find_customers(store_, repository_, of_whom);
    const auto written = [](const OpenItem& each) {
        return parties::PartyKey{.number = trimmed(each.customer_number), .name = each.customer};
    };
    const auto is_his = [&](const OpenItem& each) {
        // An empty key means neither a stored customer nor a number, so the number and name as
        // written have to decide.
        const auto &one = customers.at(item.id), &other = customers.at(each.id);
        return one.empty() || other.empty() ? means_the_same(written(item), written(each)) : one == other;
    };
    std::vector<OpenCredit> own;
    for (size_t i = 0; i < credits.size(); ++i)
        if (is_his(of_whom[i + 1]))
            own.push_back(std::move(credits[i]));
    return own;
}

database::Records OpenItems::linked_transactions(const std::string& id) const
{
    return BankLinks(store_).list_bank_transactions_for_target(TARGET_TYPE_OUTGOING_INVOICE, id);
}

}
