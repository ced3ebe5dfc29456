/*
 * Turns bank transactions, invoices and received documents into the Json rows of three lists, and
 * defines the columns and filters that present them. Rows carry raw values next to the display
 * text, such as amount_raw beside amount, so that columns can sort and colour by the raw value
 * while the user reads the text. Invoice and receipt rows share the members open, paid and
 * settled_by, which lets is_candidate judge both kinds by one rule. Columns and row builders are
 * tied together by member names alone, so a renamed member has to change on both sides.
 */
#include "ui/finance/payments/matching/matching_rows.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_terms.h"
#include "finance/incoming/receipt_terms.h"
#include "finance/matching/amount_due.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "ui/finance/payments/feed/feed_rows.h"

#include <algorithm>
#include <cmath>

namespace orvedo::ui {

namespace {

using finance::LinkState;
using finance::MetadataState;
using finance::QueueClass;
using sales::DocumentStatus;

// The order of these two arrays is the order in which the filters offer their choices, after
// "Alle".
constexpr QueueClass QUEUES[] = {QueueClass::auto_safe, QueueClass::review, QueueClass::manual};
constexpr LinkState STATES[]
    = {LinkState::unlinked, LinkState::partial, LinkState::linked, LinkState::ignored};

Tone tone_of(QueueClass queue)
{
    return queue == QueueClass::auto_safe ? Tone::success
        : queue == QueueClass::review     ? Tone::warning
                                          : Tone::quiet;
}

Tone tone_of(MetadataState state)
{
    return state == MetadataState::missing ? Tone::danger
        : state == MetadataState::partial  ? Tone::warning
        : state == MetadataState::ready    ? Tone::success
                                           : Tone::quiet;
}

// Sorts by the number in amount_raw, because the formatted money text would sort as text. Rows of
// a list that uses this column must fill both amount and amount_raw.
ColumnDef amount_column(const char* label)
{
    ColumnDef column{.id = "amount", .label = label, .anchor = Anchor::right, .is_main = true};
    column.sort_accessor = [](const Json& row) { return get(row, "amount_raw"); };
    return column;
}

// The same text serves as value and as label of a choice. It has to match what the rows hold under
// the filter's id, which is why queue_rows fills queue and status with the very functions that are
// passed in here.
template <class Value, size_t N>
FilterDef choices(const char* id, const char* label, const Value (&values)[N], const char* (*text)(Value))
{
    FilterDef filter{.id = id, .label = label, .values = {{"", "Alle"}}};
    for (const auto value : values)
        filter.values.push_back({text(value), text(value)});
    return filter;
}

// Gives an empty text for every status except draft and final. invoice_candidates relies on that
// to tell these two from the rest, so a text added here also makes invoices of that status count
// as open.
const char* invoice_status_text(const std::string& status)
{
    return status == DocumentStatus::DRAFT ? "Entwurf" : status == DocumentStatus::FINAL ? "Finalisiert" : "";
}

}

std::vector<ColumnDef> queue_columns()
{
    ColumnDef status{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = link_state_tone;
    ColumnDef queue{.id = "queue", .label = "Queue", .is_second = true};
    // queue_class holds the enum as an int, written by queue_rows, and is cast back here; the
    // visible label in queue plays no part in the colour.
    queue.mark = [](const Json& row) { return tone_of(QueueClass(as_int(get(row, "queue_class")))); };
    return {{.id = "date", .label = "Datum", .is_second = true}, amount_column("Betrag"),
        {.id = "purpose", .label = "Gegenpartei / Zweck", .stretch = true, .is_main = true},
        std::move(status), std::move(queue)};
}

std::vector<FilterDef> queue_filters()
{
    return {choices("queue", "Queue:", QUEUES, finance::queue_label), direction_filter("Typ:"),
        choices("status", "Zuordnung:", STATES, finance::link_state_text)};
}

// Gives one row per transaction, in the order received. The link state and the queue class are
// each worked out once and stored twice, as int for the code and as label for the user; waits is
// there for the view's "Buchungen ohne Beleg" filter and has no column.
std::vector<Json> queue_rows(
    std::span<const finance::TransactionRow> transactions, const finance::Proposals& proposals)
{
    std::vector<Json> rows;
    rows.reserve(transactions.size());
    for (const auto& transaction : transactions) {
        const auto state = finance::link_state(transaction);
        const auto queue = finance::queue_class(proposals, transaction.id);
        rows.push_back({{"id", transaction.id}, {"date", transaction.booking_date},
            {"amount", money_text(transaction.amount, transaction.currency)},
            {"amount_raw", transaction.amount}, {"purpose", finance::party_and_purpose(transaction)},
            {"state", static_cast<int>(state)}, {"status", finance::link_state_text(state)},
            {"queue_class", static_cast<int>(queue)}, {"queue", finance::queue_label(queue)},
            {"direction", direction_text(transaction.amount)},
            {"waits", finance::waits_for_document(transaction)}});
    }
    return rows;
}

std::vector<ColumnDef> invoice_candidate_columns()
{
    ColumnDef status{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = [](const Json& row) {
        // Tests the stored status code, not the translated label that the column displays.
        return text_at(row, "status_code") == DocumentStatus::FINAL ? Tone::success : Tone::warning;
    };
    return {{.id = "number", .label = "Rechnungsnr.", .is_main = true},
        {.id = "customer", .label = "Kunde", .stretch = true, .is_main = true}, amount_column("Betrag"),
        std::move(status)};
}

std::vector<ColumnDef> receipt_candidate_columns()
{
    ColumnDef metadata{.id = "metadata", .label = "Metadaten"};
    metadata.mark
        = [](const Json& row) { return tone_of(MetadataState(as_int(get(row, "metadata_state")))); };
    ColumnDef status{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = [](const Json& row) {
        // A plain comparison is enough, because receipt_candidates has trimmed the code and put it
        // in upper case.
        return text_at(row, "status_code") == "REVIEWED" ? Tone::success : Tone::quiet;
    };
    return {{.id = "number", .label = "Beleg-Nr.", .is_main = true},
        {.id = "file_name", .label = "Dateiname"},
        {.id = "vendor", .label = "Lieferant", .stretch = true, .is_main = true}, amount_column("Brutto"),
        std::move(metadata), std::move(status)};
}

std::vector<Json> invoice_candidates(
    const database::SQLiteStore& store, const sales::SalesRepository& repository)
{
    const auto invoices = repository.list_invoices_for_archive_strict();
    // Payments are read for this very list of invoices, and the lookup by id in the loop counts on
    // an entry for each of them.
    const auto payments = finance::read_invoice_payments(store, invoices);
    const parties::CustomerLabels customers(store);
    std::vector<Json> rows;
    rows.reserve(invoices.size());
    for (const auto& invoice : invoices) {
        const auto& id = invoice.id;
        const auto& payment = payments.at(id);
        // Decides two things below: which label is shown, and whether the open amount counts. With
        // 50.00 open, a final invoice gets open = 5000 cents; one that is neither draft nor final
        // gets 0 unless its payment is marked as reopened.
        const bool is_working = *invoice_status_text(invoice.status) != '\0';
        rows.push_back({{"id", id}, {"type", finance::TARGET_TYPE_OUTGOING_INVOICE},
            {"snapshot_id", invoice.snapshot_id}, {"number", invoice.number},
            {"customer", customers.label(invoice.customer_number, invoice.customer)},
            {"amount", money_text(payment.due.to_double(), invoice.currency)},
            {"amount_raw", payment.due.to_double()}, {"gross", money_text(invoice.gross, invoice.currency)},
            {"open_amount", money_text(payment.open().to_double(), invoice.currency)},
            {"status_code", invoice.status},
            {"status",
                is_working ? invoice_status_text(invoice.status) : sales::get_status_label(invoice.status)},
            {"open", is_working || payment.is_reopened ? payment.open().to_cents() : 0},
            {"paid", payment.paid.to_cents()}, {"currency", invoice.currency},
            {"settled_by", payment.is_refund ? -1 : 1}});
    }
    return rows;
}

std::vector<Json> receipt_candidates(const database::SQLiteStore& store)
{
    const auto payments = finance::LinkedPayments::read(store, finance::TARGET_TYPE_INCOMING_DOC);
    std::vector<Json> rows;
    for (const Json& document : einvoice::IncomingDocuments(store).list_incoming_documents_operational()) {
        const auto id = text_at(document, "id");
        const bool has_payment = payments.has(id);
        const auto amount = finance::receipt_amount(document);
        const auto due = finance::receipt_due(document);
        const auto linked = payments.of(id, due.currency);
        // What is paid for a refund comes in.
        const int settled_by = amount < 0 ? 1 : -1;
        // The sign turns money that settles the receipt into a positive number: for an ordinary
        // receipt settled_by is -1, so -4000 cents linked give 4000 paid. If the linked sum runs
        // the other way the product is negative, and linked.settles decides when it is larger.
        const auto paid = std::max<long long>(linked.settles, settled_by * linked.cents);
        // Without an amount nobody knows what is open; one payment is enough then.
        const long long open = amount == 0 ? !has_payment : finance::open_cents(due, linked);
        const auto status = to_upper(trimmed_at(document, "status"));
        // A closed receipt gets open = 0 below whatever its amounts say, but keeps its paid value,
        // so it can still be offered for money that flows back.
        const bool is_closed = status == "LINKED" || status == "EXPORTED" || status == "ARCHIVED";
        const auto metadata = finance::metadata_state(document, has_payment);
        const auto file_name = finance::receipt_file_name(document);
        // The file name stands in for a missing invoice number, so that the row still has
        // something to be recognised by.
        rows.push_back({{"id", id}, {"type", finance::TARGET_TYPE_INCOMING_DOC},
            {"source_type", text_at(document, "source_type")},
            {"number", text_or(trimmed_at(document, "invoice_number"), file_name)}, {"file_name", file_name},
            {"vendor", text_at(document, "vendor_name_raw")},
            {"amount", money_text(amount, text_at(document, "currency"))}, {"amount_raw", amount},
            {"metadata_state", static_cast<int>(metadata)},
            {"metadata", finance::metadata_state_text(metadata)}, {"status_code", status},
            {"status", finance::receipt_status_text(status)}, {"open", is_closed ? 0 : open}, {"paid", paid},
            {"currency", due.currency}, {"settled_by", settled_by}});
    }
    return rows;
}

// Linked documents pass before any amount is looked at, since a settled one has nothing open and
// would otherwise vanish from the list of its own payment.
bool is_candidate(const Json& document, const SoughtFor& transaction)
{
    if (!transaction.linked.empty() && transaction.linked.contains(text_at(document, "id")))
        return true;
    // Opposite signs mean that money returns. A payment of +50 against a receipt with settled_by
    // -1 gives -50, so paid is asked instead of open; a payment of -50 gives +50 and asks for
    // open. With amount 0, when no payment is selected, open decides.
    const bool flows_back
        = transaction.amount != 0 && transaction.amount * number_at(document, "settled_by") < 0;
    return number_at(document, flows_back ? "paid" : "open") > 0;
}

}
