/*
 * Turns a stored invoice into net, tax and gross per VAT rate and decides whether they can be
 * booked. Stored totals come first; without a usable entry there, the lines are added up instead.
 * The sum of the rates is then held against the invoice total. Problems are gathered as blockers
 * in the result, not thrown, and any of them empties the rates. Signs are turned last, after the
 * comparison.
 */
#include "exports/runs/booked_amounts.h"

#include "foundation/json_access.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/stored_number.h"
#include "sales/document/tax_hints.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <optional>

namespace orvedo::exports {

namespace {

using Keys = std::initializer_list<std::string_view>;

// 0 counts as a value, a blank text does not.
const Json& first_value(const Json& record, Keys paths)
{
    static const Json NONE;
    for (const auto path : paths)
        if (const auto& value = get_path(record, path); !is_empty(value))
            return value;
    return NONE;
}

// The first filled key decides: if its value is no readable number, the result is empty and later
// keys are not tried.
std::optional<Decimal> first_cents(const Json& record, Keys keys)
{
    const auto number = sales::stored_number(first_value(record, keys));
    return number ? std::optional(number->rounded()) : std::nullopt;
}

// The totals per rate as the invoice shows them, document allowances and charges included.
std::vector<RateAmount> rates_of_totals(const Json& invoice)
{
    std::vector<RateAmount> rates;
    const auto& by_category = list_at(invoice, "amounts.tax_breakdown");
    const auto& by_rate = list_at(invoice, "amounts.by_tax_rate"); // the same sums without their category
    const auto& entries = by_rate.empty() ? by_category : by_rate;
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto& entry = entries[i];
        const auto rate = sales::stored_number(first_value(entry, {"rate", "tax_rate", "vat_rate"}));
        if (!rate)
            continue;
        std::string untaxed;
        // The category is found by position, so it is looked up only when both lists have the same
        // length. Without by_tax_rate, entries is the category list itself.
        if (rate->is_zero() && entries.size() == by_category.size())
            untaxed = sales::vat_category_of({{"tax_category", get(by_category[i], "category")}}, invoice);
        const auto net
            = first_cents(entry, {"net", "taxable_amount", "net_amount", "base_amount"}).value_or(Decimal());
        // Missing sums follow from the others: net 100.00 at 19 gives tax 19.00 and gross 119.00.
        // The rate is rounded as in its key, so that both agree.
        const auto tax
            = first_cents(entry, {"tax", "tax_amount"}).value_or(net.percent(rate->rounded(1)).rounded());
        rates.push_back({vat_rate_key(*rate), net, tax,
            first_cents(entry, {"gross", "gross_amount"}).value_or(net + tax), untaxed});
    }
    return rates;
}

// Adds up the nets per rate and works out the tax once per rate at the end. Two lines of 0.03 at
// 19 % give 0.06 net and 0.01 tax; rounding each line would give 0.02. A line that cannot be read
// becomes a blocker in the shared result and adds nothing.
class LineReader {
public:
    explicit LineReader(BookedAmounts& result) : result_(result) { }

    void add(const Json& line, size_t index)
    {
        const auto stop = [&](const char* code, const char* message, const char* field) {
            result_.blockers.push_back({code, message, fmt::format("invoice.lines[{}]{}", index, field)});
        };
        if (!line.is_object())
            return stop("DATEV_LINE_INVALID", "Rechnungsposition ist ungültig.", "");
        const auto& stored_rate = first_value(line, {"tax_rate", "tax_percent", "vat_rate", "vat_percent"});
        const auto rate = sales::stored_number(stored_rate);
        // A small business may leave the rate blank, and the line then counts under 0.0. A filled
        // but unreadable rate stops the line even there.
        if (!rate && !(result_.is_small_business && is_empty(stored_rate)))
            return stop("DATEV_LINE_TAX_RATE_MISSING", "Steuersatz fehlt in Rechnungsposition.", ".tax_rate");
        const auto net = net_of(line);
        if (!net)
            return stop("DATEV_LINE_AMOUNT_INVALID", "Positionsbetrag ist nicht lesbar.", ".total");
        nets_[vat_rate_key(rate.value_or(Decimal()))] += *net;
    }

    std::vector<RateAmount> rates() const
    {
        std::vector<RateAmount> rates;
        for (const auto& [rate, net] : nets_) {
            const auto tax = net.percent(*Decimal::parse(rate)).rounded();
            rates.push_back({rate, net, tax, net + tax});
        }
        return rates;
    }

private:
    static std::optional<Decimal> net_of(const Json& line)
    {
        // A filled total is final: if it is unreadable, the line is refused and not recalculated
        // from quantity and price.
        const auto& total = first_value(line,
            {"total", "line_extension_amount", "amount_net", "net_amount", "taxable_amount", "line_total"});
        if (!is_empty(total)) {
            const auto number = sales::stored_number(total);
            return number ? std::optional(number->rounded()) : std::nullopt;
        }
        // A blank factor counts as zero, so a line without a price adds 0.00 instead of blocking.
        const auto factor = [&](Keys keys) {
            const auto& value = first_value(line, keys);
            return is_empty(value) ? std::optional(Decimal()) : sales::stored_number(value);
        };
        const auto quantity = factor({"quantity", "invoiced_quantity"});
        const auto price = factor({"unit_price"});
        return quantity && price ? std::optional((*quantity * *price).rounded()) : std::nullopt;
    }

    BookedAmounts& result_;
    std::map<std::string, Decimal> nets_;
};

// For older invoices that carry no totals.
std::vector<RateAmount> rates_of_lines(const Json& invoice, const std::string& name, BookedAmounts& result)
{
    const auto& newer = list_at(invoice, "lines");
    const auto& lines = newer.empty() ? list_at(invoice, "items") : newer;
    if (lines.empty())
        result.blockers.push_back(
            {"DATEV_INVOICE_LINES_MISSING", "Rechnungspositionen fehlen (" + name + ").", "snapshot.lines"});
    LineReader reader(result);
    for (size_t i = 0; i < lines.size(); ++i)
        reader.add(lines[i], i);
    return reader.rates();
}

Decimal gross_sum(const std::vector<RateAmount>& rates)
{
    Decimal sum;
    for (const auto& each : rates)
        sum += each.gross;
    return sum;
}

void turn(BookedAmounts& result)
{
    for (auto& each : result.rates)
        each = {each.vat_rate, -each.net, -each.tax, -each.gross, each.untaxed};
    result.total = -result.total;
}

}

BookedAmounts read_booked_amounts(const Json& invoice, const std::string& name)
{
    BookedAmounts result;
    result.variant = sales::resolve_invoice_kind(invoice).variant;
    // Has to be set before the lines are read, because LineReader looks at it through the result.
    result.is_small_business = sales::is_small_business(invoice);
    result.rates = rates_of_totals(invoice);
    if (result.rates.empty())
        result.rates = rates_of_lines(invoice, name, result);
    const auto stop = [&](const char* code, const std::string& message) {
        result.blockers.push_back({code, message + " (" + name + ").", "snapshot.amounts.total_gross"});
    };

    const auto& stored = first_value(invoice,
        {"amounts.total_gross", "amounts.payable", "amounts.tax_inclusive", "gross_total", "invoice.total",
            "doc.total"});
    const auto total = sales::stored_number(stored);
    result.total = total ? total->rounded() : gross_sum(result.rates);
    if (!is_empty(stored) && !total)
        stop("DATEV_AMOUNT_INVALID", "Rechnungsbetrag ist nicht lesbar");
    // Whatever rates were read, the whole total becomes net at 0.0. This comes after the total,
    // which may itself be the sum of those rates.
    if (result.is_small_business)
        result.rates = {{"0.0", result.total, Decimal(), result.total}};
    const auto difference = result.total - gross_sum(result.rates);
    const auto tolerance = Decimal::from_cents(2);
    // Two cents either way are accepted: rates of 118.98 pass for a total of 119.00, 118.97 do
    // not. After an earlier blocker a mismatch would tell nothing new.
    if (result.blockers.empty() && (difference > tolerance || -difference > tolerance))
        stop("DATEV_TOTAL_MISMATCH", "Steuer-Split stimmt nicht mit Rechnungsbetrag überein");
    if (!result.blockers.empty()) {
        result.rates.clear();
        return result;
    }

    // The keys are sorted as text, so 19.0 comes before 7.0. Entries with the same rate but
    // another category keep their stored order.
    std::ranges::stable_sort(result.rates, {}, &RateAmount::vat_rate);
    if (sales::counts_turned(invoice, result.total))
        turn(result);
    return result;
}

std::string vat_rate_key(const Decimal& rate)
{
    return rate.to_fixed(1);
}

}
