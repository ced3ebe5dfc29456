/*
 * Decides which records belong to a period and turns them into table rows. Selections drop what
 * lies outside the period or, where a company filter applies, belongs to another company, and then
 * sort newest first. Amounts that are due or open come from LastDay, which rebuilds invoices and
 * payments as they stood at the period's end. Most tables take rows that the caller has selected;
 * invoice_table and dunning_overview_table select their own. Cells follow the headings by
 * position, so a new column has to be added at the same place in both.
 */
#include "exports/lists/period_rows.h"

#include "einvoice/incoming/incoming_documents.h"
#include "exports/runs/booked_invoices.h"
#include "exports/runs/export_period.h"
#include "exports/runs/left_out.h"
#include "exports/runs/listed_documents.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/bank_transactions.h"
#include "finance/bank/transaction_list.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/known_customers.h"
#include "sales/store/document_reader.h"
#include "sales/store/invoice_claims.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <map>
#include <unordered_map>

namespace orvedo::exports {

namespace {

// The days are compared as ISO text, where a later day is also the greater text: "2024-03-10"
// comes before "2024-03-09". Rows of the same day keep the order they came in, because the sort is
// stable.
template <class Row>
void sort_newest_first(std::vector<Row>& rows)
{
    std::ranges::stable_sort(rows, std::greater(), [](const Row& row) { return iso_day(row.date); });
}

// `id` points to the member that holds the invoice's id, as the company filter is asked about
// invoices. For a letter that is not its own id but the one of the invoice it belongs to.
template <class Row, class Id>
std::vector<Row> in_period(const ExportJob& job, std::vector<Row> rows, Id id)
{
    const CompanyFilter company(job);
    std::erase_if(
        rows, [&](const Row& row) { return !is_in_period(job.period, row.date) || !company.takes(row.*id); });
    sort_newest_first(rows);
    return rows;
}

// All of them, with their status at the end of the period.
std::vector<sales::ArchiveRow> invoices_on_last_day(const ExportJob& job)
{
    auto invoices = list_invoices(job.source);
    // An invoice archived after the last day was still FINAL on it, so its present status is set
    // back: archived on 5 May, it shows as FINAL in a list for April. A period without an end
    // keeps the present status.
    if (job.period.last) {
        const auto later
            = sales::read_invoices_archived_after(*job.source.documents, to_iso(*job.period.last));
        for (auto& row : invoices)
            if (later.contains(row.id))
                row.status = sales::DocumentStatus::FINAL;
    }
    return invoices;
}

// What was issued and paid by the end of the period.
struct LastDay {
    // The order matters: the invoices are loaded first, then cut down to the last day, and only
    // then is the money received read for those that remain. The company filter is not applied
    // here; callers do that with their own rows.
    explicit LastDay(const ExportJob& job) : invoices(invoices_on_last_day(job))
    {
        const auto last = last_day(job.period);
        if (!last.empty()) {
            // Never later than today: for a period ending on 30 June, a run on 10 June reckons
            // with 10 June and a run on 5 July with 30 June. Without an end it stays today.
            day = std::min(day, *job.period.last);
            // Without a readable date nobody knows better: it counts.
            std::erase_if(invoices, [&](const sales::ArchiveRow& row) { return iso_day(row.date) > last; });
        }
        received = sales::read_money_received(*job.source.store, invoices, last);
    }

    finance::InvoicePayments payments() const
    {
        return finance::read_invoice_payments(received, invoices, day);
    }
    std::vector<finance::OpenItem> open_items() const
    {
        return finance::list_open_items(received, invoices, {}, day);
    }

    // Starts as today and is moved back by the constructor if the period ended earlier.
    Date day = today();
    std::vector<sales::ArchiveRow> invoices;
    sales::MoneyReceived received;
};

// Below zero for money that the customer gets.
double due_amount(const finance::InvoicePayments& payments, const std::string& invoice_id)
{
    // An invoice without an entry gives 0.0, which looks the same as one with nothing left to pay.
    // A refund with 50 due gives -50.0.
    const auto found = payments.find(invoice_id);
    if (found == payments.end())
        return 0.0;
    const auto& payment = found->second;
    return (payment.is_refund ? -payment.due : payment.due).to_double();
}

// The test comes first because the other overload answers 0.0 for an unknown invoice. A letter
// whose invoice has no entry, such as one dated after the last day, falls back to the gross amount
// stored with the letter.
double due_amount(const finance::InvoicePayments& payments, const finance::StoredLetter& letter)
{
    return payments.contains(letter.invoice_id) ? due_amount(payments, letter.invoice_id)
                                                : letter.invoice_gross;
}

// Whatever is neither ignored nor linked counts as OPEN.
const char* state_code(finance::LinkState state)
{
    if (state == finance::LinkState::ignored)
        return "IGNORED";
    return state == finance::LinkState::linked ? "MAPPED" : "OPEN";
}

// By invoice, the id under which its customer stands in a list of customers.
std::unordered_map<std::string, std::string> customer_ids(
    const ExportJob& job, std::span<const sales::ArchiveRow> invoices)
{
    sales::KnownCustomers known(*job.source.store);
    std::unordered_map<std::string, const sales::ArchiveRow*> rows;
    std::vector<std::string> invoice_ids;
    std::unordered_map<std::string, std::string> ids;
    // The first pass settles what number and name alone can decide, without opening a document. An
    // empty `told` means undecided: the invoice is noted for the second pass. A `told` that holds
    // a null pointer is decided as well, but there is no customer, so no id is entered.
    for (const auto& row : invoices) {
        const auto told = known.find_without_buyer(trimmed(row.customer_number), row.customer);
        if (!told) {
            rows.emplace(row.id, &row);
            invoice_ids.push_back(row.id);
        } else if (*told) {
            ids.emplace(row.id, known.id_of(**told));
        }
    }
    // Only the undecided invoices are read, since the buyer stands in the document and not in the
    // row. If that finds nobody either, the invoice gets no entry, and the caller has to provide a
    // substitute.
    sales::read_documents(*job.source.documents, sales::DocumentType::INVOICE, invoice_ids,
        [&](const std::string& id, const Json& invoice) {
            const auto& row = *rows.at(id);
            if (const auto* customer
                = known.find(row.customer_number, row.customer, object_at(invoice, "buyer")))
                ids.emplace(id, known.id_of(*customer));
        });
    return ids;
}

// How a person knows the document to which a payment belongs.
class TargetNames {
public:
    explicit TargetNames(const ExportJob& job)
    {
        // All invoices, not only those of the period, because a payment may settle an older one.
        for (const auto& row : list_invoices(job.source))
            invoices_[row.id] = row.number;
        // The first of these fields that has a text is the name, so a document without an invoice
        // number goes by its vendor.
        for (const auto& document : einvoice::IncomingDocuments(*job.source.store).list_incoming_documents())
            received_[text_at(document, "id")]
                = first_text(document, {"invoice_number", "vendor_name_raw", "vendor_number", "id"});
    }

    // Any type that is not an incoming one is looked up among the invoices. A document that is not
    // found shows its id, and if that is empty as well, a word for its kind.
    std::string name(const std::string& type, const std::string& id) const
    {
        const bool is_received = finance::is_incoming_bank_link_target_type(type);
        const auto& names = is_received ? received_ : invoices_;
        const auto found = names.find(id);
        if (found != names.end())
            return found->second;
        return text_or(id, is_received ? "INCOMING" : sales::DocumentType::INVOICE);
    }

private:
    std::unordered_map<std::string, std::string> invoices_;
    std::unordered_map<std::string, std::string> received_;
};

}

std::vector<sales::ArchiveRow> invoices_in_period(const ExportJob& job)
{
    return in_period(job, invoices_on_last_day(job), &sales::ArchiveRow::id);
}

std::vector<finance::OpenItem> open_items_on_last_day(const ExportJob& job)
{
    auto items = LastDay(job).open_items();
    const CompanyFilter company(job);
    // The date is asked only of paid items. In a list for March, an invoice of January that is
    // still open stays, while one of January that was paid by then goes.
    std::erase_if(items, [&](const finance::OpenItem& item) {
        const bool is_paid = item.payment.status == finance::PaymentStatus::paid;
        return item.is_draft || (is_paid && !is_in_period(job.period, item.date)) || !company.takes(item.id);
    });
    sort_newest_first(items);
    return items;
}

std::vector<finance::StoredLetter> letters_in_period(const ExportJob& job)
{
    return in_period(
        job, finance::list_stored_letters(*job.source.store), &finance::StoredLetter::invoice_id);
}

database::Records bank_transactions_in_period(const ExportJob& job)
{
    auto transactions = finance::BankTransactions(*job.source.store).list_bank_transactions();
    // No company filter here: the transactions of the period are taken whole. Both the test and
    // the order use the booking date as it is stored.
    std::erase_if(transactions,
        [&](const Json& each) { return !is_in_period(job.period, text_at(each, "booking_date")); });
    std::ranges::stable_sort(
        transactions, std::greater(), [](const Json& each) { return text_at(each, "booking_date"); });
    return transactions;
}

ListTable invoice_table(const ExportJob& job)
{
    ListTable table{
        {"invoice_id", "invoice_number", "invoice_date", "customer_id", "customer", "status", "net_amount",
            "tax_amount", "gross_amount", "currency", "due_amount", "revenue_amount"},
        {}};
    const auto all = list_invoices(job.source);
    // The payments are a value of their own and outlive the temporary LastDay.
    const auto payments = LastDay(job).payments();
    const BookedInvoices booked(job, all);
    const auto invoices = invoices_in_period(job);
    auto customers = customer_ids(job, invoices);
    // An invoice without a known customer gets an empty entry from customers[...], so text_or
    // falls back to the number on the invoice. That access may insert, which is why the map is not
    // const.
    for (const auto& row : invoices)
        table.rows.push_back({row.id, row.number, iso_day(row.date),
            text_or(customers[row.id], row.customer_number), row.customer, row.status,
            signed_amount(row, row.net), signed_amount(row, row.tax), signed_amount(row, row.gross),
            row.currency, due_amount(payments, row.id), booked.revenue(row.id).to_double()});
    return table;
}

ListTable open_item_table(std::span<const finance::OpenItem> items)
{
    ListTable table{{"invoice_id", "invoice_number", "customer", "invoice_date", "due_date", "gross_amount",
                        "allocated_amount", "open_amount", "status", "currency", "due_amount"},
        {}};
    // `allocated_amount` is what was paid, `open_amount` what open() leaves of the item, and
    // `due_amount` the payment's due figure as it stands.
    for (const auto& item : items) {
        const auto& payment = item.payment;
        table.rows.push_back({item.id, item.number, item.customer, iso_day(item.date), item.due_date,
            item.gross.to_double(), payment.paid.to_double(), payment.open().to_double(),
            payment_code(payment.status), item.currency, payment.due.to_double()});
    }
    return table;
}

ListTable letter_table(const ExportJob& job, std::span<const finance::StoredLetter> letters)
{
    ListTable table{
        {"dunning_id", "invoice_number", "date", "customer", "amount", "status", "pdf_path", "currency"}, {}};
    const auto payments = LastDay(job).payments();
    // The column invoice_number shows the letter's title here, and the status is the same word for
    // every letter.
    for (const auto& letter : letters)
        table.rows.push_back({letter.id, letter.title(), letter.date, letter.customer,
            due_amount(payments, letter), "Erstellt", letter.pdf_path, letter.currency});
    return table;
}

ListTable dunning_overview_table(const ExportJob& job)
{
    ListTable table{
        {"invoice_id", "invoice_number", "customer", "invoice_date", "due_date", "dunning_level",
            "last_dunning_date", "gross_amount", "open_amount", "status", "currency", "due_amount"},
        {}};
    // One LastDay serves both the payments and the open items, so the two amounts in a row rest on
    // the same day and the same money received.
    const LastDay last(job);
    const auto payments = last.payments();
    std::map<std::string, finance::OpenItem> items;
    for (auto& item : last.open_items())
        items.emplace(item.id, item);
    // One row per letter: an invoice with two letters in the period appears twice, each time with
    // the letter's own stage and date but the same open amount.
    for (const auto& letter : letters_in_period(job)) {
        const auto found = items.find(letter.invoice_id);
        const auto item = found == items.end() ? finance::OpenItem() : found->second; // else it is closed
        table.rows.push_back({letter.invoice_id, letter.invoice_number, letter.customer, iso_day(item.date),
            item.due_date, std::to_string(letter.stage), letter.date, letter.invoice_gross,
            item.payment.open().to_double(), "Erstellt", letter.currency, due_amount(payments, letter)});
    }
    return table;
}

ListTable bank_transaction_table(const ExportJob& job, const database::Records& transactions)
{
    ListTable table{
        {"tx_id", "date", "amount", "currency", "direction", "counterparty", "purpose", "status"}, {}};
    // The link states come from another listing than the transactions and are joined by the
    // numeric id. An id missing there would get a value-initialised state from states[...] below.
    std::unordered_map<long long, finance::LinkState> states;
    for (const auto& row : finance::list_transactions(*job.source.store))
        states.emplace(row.id, finance::link_state(row));
    for (const auto& each : transactions) {
        // A stored direction wins; otherwise the sign decides, so -12.50 gives debit, while 12.50
        // and 0 give credit.
        const auto amount = number_at(each, "amount");
        table.rows.push_back({text_at(each, "id"), text_at(each, "booking_date"), amount,
            text_or(text_at(each, "currency"), "EUR"),
            text_or(text_at(each, "direction"), amount < 0.0 ? "debit" : "credit"),
            text_at(each, "counterparty_name"), text_at(each, "purpose"),
            state_code(states[get(each, "id").get<long long>()])});
    }
    return table;
}

// Follows the order of the given transactions and adds to both tables in step, so row n means the
// same link in each. A transaction without links leaves no row.
BankLinkTables bank_link_tables(const ExportJob& job, const database::Records& transactions)
{
    BankLinkTables tables{{{"tx_id", "target_type", "target_id", "allocated_amount", "currency", "match_type",
                               "confidence", "created_at"},
                              {}},
        {{"tx_id", "booking_date", "amount", "currency", "counterparty", "target_type", "target_id",
             "target_display", "allocated_amount", "match_type", "confidence", "created_at"},
            {}}};
    const TargetNames names(job);
    const auto links = finance::BankLinks(*job.source.store).get_links_by_bank_tx();
    for (const auto& transaction : transactions) {
        const auto found = links.find(get(transaction, "id").get<long long>());
        if (found == links.end())
            continue;
        const auto currency = text_or(text_at(transaction, "currency"), "EUR");
        for (const auto& link : found->second) {
            const auto id = text_at(link, "bank_transaction_id");
            const auto type = text_at(link, "target_type");
            const auto target = text_at(link, "target_id");
            const auto amount = number_at(link, "mapped_amount");
            const auto created_at = text_at(link, "created_at");
            tables.links.rows.push_back({id, type, target, amount, currency, "manual", "", created_at});
            // `amount` is that of the whole transaction and is repeated for each link: 100 split
            // into 60 and 40 gives two rows with amount 100 and allocated 60 and 40. Only the
            // allocated column can be added up.
            tables.readable.rows.push_back({id, text_at(transaction, "booking_date"),
                number_at(transaction, "amount"), currency, text_at(transaction, "counterparty_name"), type,
                target, names.name(type, target), amount, "manual", "", created_at});
        }
    }
    return tables;
}

}
