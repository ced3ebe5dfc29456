/*
 * Flattens a snapshot into the row that the archive lists show, and decides whether such a row
 * passes a filter. `extract_archive_row` tries several paths for many values, because snapshots
 * may hold the same fact in different places. It settles the snapshot once and takes the claim,
 * the currency and, for invoices, the deducted prepayments from that result.
 * `archive_filter_matches` works on the finished row alone, so it can only filter by what
 * extraction has put there.
 */
#include "sales/worth/archive_row.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

// The first path that is set decides, even when its value is no number: the amount is then 0 and
// later paths are not tried.
double first_amount(const Json& snapshot, std::initializer_list<std::string_view> paths)
{
    for (const auto path : paths)
        if (const Json& value = get_path(snapshot, path); !is_unset(value))
            return stored_number(value).value_or(Decimal()).to_double();
    return 0.0;
}

bool contains_folded(std::string_view text, std::string_view part)
{
    return to_lower(text).find(to_lower(part)) != std::string::npos;
}

bool has_status(const ArchiveRow& row, const std::vector<std::string>& wanted)
{
    bool filters = false;
    // Blank entries are skipped and do not count as a filter: a list of only "" lets all rows
    // pass, while "" and "PAID" together let only PAID pass.
    for (const auto& status : wanted) {
        const auto name = to_upper(trimmed(status));
        if (name.empty())
            continue;
        if (name == to_upper(trimmed(row.status)))
            return true;
        filters = true;
    }
    return !filters;
}

// What the invoice tells programs: "#SKONTO#TAGE=7#PROZENT=2.00#", once for each discount.
std::vector<CashDiscount> read_cash_discounts(const Json& invoice)
{
    std::vector<CashDiscount> discounts;
    const auto terms = first_text(invoice,
        {"payment.terms_text", "invoice.payment_terms", "payment.payment_terms", "terms.payment.method"});
    if (terms.find("#SKONTO#") == std::string::npos)
        return discounts;
    int days = 0;
    // The parts are read in order. In the example above, TAGE=7 is held in `days` until
    // PROZENT=2.00 completes the discount {7, 2.0}. A BASISBETRAG belongs to the discount
    // completed last, so it has to follow its PROZENT.
    for (const auto& part : split(terms, "#"))
        if (part.starts_with("TAGE="))
            days = as_int(part.substr(5));
        else if (part.starts_with("PROZENT=")) {
            // `exchange` uses the days up. A further PROZENT without a TAGE of its own is dropped
            // and does not inherit the days of the discount before it.
            if (const auto percent = stored_number(part.substr(8)); percent && days > 0)
                discounts.push_back({std::exchange(days, 0), percent->to_double()});
        } else if (part.starts_with("BASISBETRAG=") && !discounts.empty())
            discounts.back().base = stored_number(part.substr(12)).value_or(Decimal()).to_double();
    return discounts;
}

void read_invoice(ArchiveRow& row, const Json& invoice, const Settlement& settlement)
{
    const auto kind = resolve_invoice_kind(invoice);
    row.type_code = kind.type_code;
    row.variant = kind.variant;
    row.preceding_number = trimmed_at(invoice, "invoice.preceding_number");
    row.preceding_effect = text_at(invoice, PrecedingEffect::PATH);
    for (const auto& payment : settlement.prepayments)
        row.deducted.push_back({payment.invoice_reference, payment.reference, payment.tax_rate.to_double(),
            payment.paid.gross.to_double()});
    row.cash_discounts = read_cash_discounts(invoice);
}

}

long long CashDiscount::cents_of(long long asked) const
{
    // A base of its own replaces the amount asked. At 2 percent, 10000 cents asked give 200 cents;
    // with a base of 50.00 the result is 100 cents, whatever was asked.
    const auto whole = base > 0 ? Decimal::from_double(base).rounded() : Decimal::from_cents(asked);
    return whole.percent(Decimal::from_double(percent)).rounded().to_cents();
}

ArchiveRow extract_archive_row(const Json& snapshot, const std::string& doc_type)
{
    ArchiveRow row;
    row.id = snapshot_primary_id(snapshot);
    row.snapshot_id = text_at(snapshot, "meta.snapshot_id");
    row.doc_type = doc_type;
    row.number = text_or(document_number(snapshot), row.id);
    row.date = document_date(snapshot);
    row.customer = trimmed(first_text(snapshot,
        {"buyer.name", "buyer.company", "customer_name", "doc.customer_name", "selected_customer"}));
    row.customer_number = trimmed(first_text(snapshot,
        {"buyer.customer_number", "buyer.number", "buyer.customer_id", "invoice.customer_number",
            "doc.customer_number", "meta.customer_number"}));
    row.gross = first_amount(snapshot,
        {"amounts.gross_total", "amounts.total_gross", "amounts.payable", "amounts.tax_inclusive",
            "totals.gross_total", "totals.total_gross", "gross_total"});
    row.tax = first_amount(snapshot, {"amounts.tax_total", "totals.tax_total"});
    // Net is derived and not read, so it fits the gross and tax of this row. Rounding removes the
    // residue of binary subtraction: 0.3 - 0.1 gives 0.19999999999999998 and becomes 0.2.
    row.net = round2_half_even(row.gross - row.tax);
    const auto settlement = settle(snapshot);
    // Without a due amount in the settlement, the whole gross counts as the claim.
    row.claim = settlement.due ? settlement.claim().to_double() : row.gross;
    row.status = normalize_status(document_status(snapshot));
    // The one column means something else for each type: when an invoice is due, how long an offer
    // is valid, or when an order is delivered. A type that is neither invoice nor offer is read as
    // an order confirmation.
    row.due_date = doc_type == DocumentType::INVOICE
        ? document_due_date(snapshot)
        : text_at(snapshot, doc_type == DocumentType::OFFER ? "offer.valid_until" : "oc.delivery_date");
    row.currency = settlement.currency;
    row.created_at = first_text(snapshot, {"meta.created_at", "doc.created_at", "created_at"});
    row.updated_at = first_text(snapshot, {"meta.updated_at", "doc.updated_at", "updated_at"});
    if (doc_type == DocumentType::INVOICE)
        read_invoice(row, snapshot, settlement);
    return row;
}

bool archive_filter_matches(const ArchiveRow& row, const ArchiveFilter& filter)
{
    const auto year = trimmed(filter.year);
    // A row without a date fails any year filter.
    if (!year.empty() && (row.date.size() < 4 || row.date.substr(0, 4) != year))
        return false;
    // Cutting off the time lets 2024-05-31T14:00 still match a `date_to` of 2024-05-31. The
    // comparison is one of text, so it needs dates written as year, month, day. A row without a
    // date fails once `date_from` is set, but passes when only `date_to` is.
    const auto day = row.date.substr(0, 10);
    if (day < filter.date_from || (!filter.date_to.empty() && day > filter.date_to))
        return false;
    if (!has_status(row, filter.status))
        return false;
    const auto search = trimmed(filter.search);
    // Number and customer are searched as one text, so a search may run from the end of the number
    // into the name.
    if (!search.empty() && !contains_folded(row.number + " " + row.customer, search))
        return false;
    if (!filter.customer.empty()
        && !contains_folded(row.customer + " " + row.customer_number, filter.customer))
        return false;
    // The number must match as a whole, unlike the customer filter above, which finds parts: 12
    // does not find 112. Former numbers count only when a customer number is asked for, and they
    // are compared untrimmed.
    const auto customer_number = trimmed(filter.customer_number), own = trimmed(row.customer_number);
    return customer_number.empty() || own == customer_number
        || std::ranges::count(filter.former_numbers, own) > 0;
}

}
