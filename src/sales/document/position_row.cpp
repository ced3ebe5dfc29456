/*
 * Converts rows of the positions table from and to records and document lines, and works out their
 * amounts. Both readers fill price and quantity first and then share `copy_details`, which needs
 * these two to complete older percentage items. Quantity times price, rounded, is the base for
 * allowances, charges and discounts; `line_net` builds on it, and document lines and totals build
 * on `line_net`. Texts that were no numbers travel beside the row in fields of their own and are
 * written back only when they are not empty.
 */
#include "sales/document/position_row.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/adjustment_amounts.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

struct Unit {
    const char* text;
    const char* code;
};

constexpr const char* DEFAULT_UNIT_CODE = "C62";
constexpr const char* UNREADABLE_QUANTITY = "unreadable_quantity";
constexpr const char* UNREADABLE_PRICE = "unreadable_price";

// The order matters: `display_of` takes the first entry of a code, so C62 is shown as "Stk" and
// HUR as "Std". A new spelling of a known code belongs behind the existing ones unless it is to
// become the shown one.
constexpr Unit UNIT_CODES[] = {{"Stk", "C62"}, {"Stück", "C62"}, {"Pauschal", "C62"}, {"Pauschale", "C62"},
    {"Psch", "C62"}, {"pausch", "C62"}, {"Std", "HUR"}, {"Std.", "HUR"}, {"Tag", "DAY"}, {"Tg", "DAY"},
    {"Nacht", "NAR"}, {"Monat", "MON"}, {"Jahr", "ANN"}, {"m", "MTR"}, {"m²", "MTK"}, {"m³", "MTQ"},
    {"kg", "KGM"}, {"km", "KMT"}, {"kWh", "KWH"}, {"l", "LTR"}};

// The first unit of a code is the one shown for it.
const char* display_of(std::string_view code)
{
    const auto unit = std::ranges::find_if(UNIT_CODES, [&](const auto& entry) { return code == entry.code; });
    return unit == std::end(UNIT_CODES) ? nullptr : unit->text;
}

// Accepts a single object as well as a list and gives an array in either case. Entries that are no
// objects are dropped, and any other value gives an empty array, so the code that reads the items
// can rely on objects.
Json copied_items(const Json& value)
{
    if (value.is_object())
        return Json::array({value});
    auto items = Json::array();
    if (value.is_array())
        std::ranges::copy_if(
            value, std::back_inserter(items), [](const Json& item) { return item.is_object(); });
    return items;
}

// Rounded here already, before allowances and charges are applied.
double line_total(const PositionRow& row)
{
    return round2_half_even(row.quantity * row.unit_price);
}

// Older records hold a percentage with its amount only.
void add_missing_bases(Json& items, double base)
{
    for (auto& item : items)
        if (percent_of(item) != 0.0 && is_empty(get(item, "base_amount"))) {
            // The base is tried on a copy, and the copy replaces the item only if `is_percentage`
            // then accepts it. Otherwise the item keeps its stored form without a base.
            auto share = item;
            share["base_amount"] = base;
            if (is_percentage(share))
                item = std::move(share);
        }
}

// Call it only after `unit_price` and `quantity` are set: the missing bases come from
// `line_total(row)`, which would otherwise use the defaults of the row, 1 times 0.
void copy_details(PositionRow& row, const Json& record)
{
    row.project_ref = text_at(record, "project_ref");
    row.period_start = text_at(record, "period_start");
    row.period_end = text_at(record, "period_end");
    row.notes = text_at(record, "notes");
    row.product_code = text_at(record, "product_code");
    row.line_allowances = copied_items(get(record, "line_allowances"));
    row.line_charges = copied_items(get(record, "line_charges"));
    for (auto* items : {&row.line_allowances, &row.line_charges})
        add_missing_bases(*items, line_total(row));
    row.unreadable_quantity = text_at(record, UNREADABLE_QUANTITY);
    row.unreadable_price = text_at(record, UNREADABLE_PRICE);
}

// Only work that was rescued, not saved, holds such texts.
void add_unreadable(Json& record, const PositionRow& row)
{
    // The keys are left out when there is nothing to say, so an ordinary record or line does not
    // carry them.
    for (const auto& [key, text] : {std::pair(UNREADABLE_QUANTITY, &row.unreadable_quantity),
             std::pair(UNREADABLE_PRICE, &row.unreadable_price)})
        if (!text->empty())
            record[key] = *text;
}

std::string adjustment_summary(const Json& items, const char* sign, const PositionRow& row)
{
    if (items.empty())
        return {};
    // Only the first item is shown, however many there are. Its amount is worked out from the line
    // total; the percentage follows only when it is above 0.
    const auto& item = items.front();
    auto text = fmt::format("{}{:.2f}€", sign, amount_of_item(item, line_total(row)));
    if (const double percent = percent_of(item); percent > 0.0)
        text += fmt::format(" ({:.1f}%)", percent);
    return text;
}

}

bool is_exempt_category(std::string_view vat_category)
{
    constexpr std::string_view EXEMPT[] = {"E", "G", "K", "Z", "AE"};
    return std::ranges::count(EXEMPT, vat_category) > 0;
}

// The comparison ignores blanks around the text but not upper and lower case: " Std. " gives HUR,
// "std" falls back to C62.
std::string unit_code_of(std::string_view unit_text)
{
    const auto text = trimmed(unit_text);
    for (const auto& unit : UNIT_CODES)
        if (text == unit.text)
            return unit.code;
    return DEFAULT_UNIT_CODE;
}

// The steps go from the most to the least specific. A known text wins, so "Stück" with C62 stays
// "Stück" and does not become "Stk". Next the text itself is tried as a code: "hur" gives "Std".
// Then the separate code decides, and "Stk" is the last resort.
std::string unit_display(std::string_view unit_text, std::string_view unit_code)
{
    auto text = trimmed(unit_text);
    if (std::ranges::any_of(UNIT_VALUES, [&](const char* value) { return text == value; }))
        return text;
    if (const auto* named_by_code = display_of(to_upper(text)))
        return named_by_code;
    const auto* display = display_of(to_upper(trimmed(unit_code)));
    return display ? display : "Stk";
}

PositionRow position_from_record(const Json& record)
{
    PositionRow row;
    const auto unit = is_missing(record, "unit") ? row.unit : text_at(record, "unit");
    // The code has to be settled before `unit_display` is called, which falls back on it. Where
    // the record has none it is derived from the unit text, "Tag" giving DAY.
    row.unit_code = to_upper(trimmed_at(record, "unit_code"));
    if (row.unit_code.empty())
        row.unit_code = unit_code_of(unit);
    row.unit = unit_display(unit, row.unit_code);
    row.description = text_at(record, "description");
    row.unit_price = number_or(get(record, "unit_price"));
    // The fallback differs: 1 when the record has no quantity, 0 when it has one.
    row.quantity = number_or(get(record, "quantity"), is_missing(record, "quantity") ? 1.0 : 0.0);
    // An empty rate leaves the optional unset, which is not the same as a rate of 0:
    // `position_record` writes null for the one and 0 for the other.
    if (!is_empty(get(record, "tax_rate")))
        row.tax_rate = number_or(get(record, "tax_rate"));
    row.vat_category = text_at(record, "vat_category", "S");
    row.exempt_reason = text_at(record, "exempt_reason");
    row.exempt_code = text_at(record, "exempt_code");
    copy_details(row, record);
    return row;
}

// Uses the keys that `position_from_record` reads, so a new field of the row must be added on both
// sides or it is lost on the way.
Json position_record(const PositionRow& row)
{
    Json record = {{"description", row.description}, {"unit", row.unit}, {"unit_code", row.unit_code},
        {"unit_price", row.unit_price}, {"quantity", row.quantity},
        {"tax_rate", row.tax_rate ? Json(*row.tax_rate) : Json()}, {"vat_category", row.vat_category},
        {"exempt_reason", row.exempt_reason}, {"exempt_code", row.exempt_code},
        {"line_allowances", row.line_allowances}, {"line_charges", row.line_charges},
        {"project_ref", row.project_ref}, {"period_start", row.period_start}, {"period_end", row.period_end},
        {"notes", row.notes}, {"product_code", row.product_code}};
    add_unreadable(record, row);
    return record;
}

PositionRow position_from_line(const Json& line)
{
    PositionRow row;
    if (const auto code = to_upper(trimmed_at(line, "unit_code")); !code.empty())
        row.unit_code = code;
    row.unit = unit_display(text_at(line, "unit"), row.unit_code);
    // Name and description are merged into one text. With the name "Montage", a description
    // "Montage im EG" replaces it because it starts with the name, while "im EG" is added on a new
    // line. An empty description leaves the name alone.
    row.description = text_at(line, is_missing(line, "name") ? "description" : "name");
    // Documents that were not written here may keep the details apart.
    if (const auto details = text_at(line, "description"); details.starts_with(row.description))
        row.description = details;
    else if (!details.empty())
        row.description += "\n" + details;
    row.unit_price = number_or(get(line, "line_extension_amount_per_unit"));
    row.quantity = number_or(get(line, "invoiced_quantity"), 1.0);
    // `tax_percent` goes first and `tax_rate` is read only when that is empty. When both are empty
    // the row has no rate.
    if (const auto* rate = is_empty(get(line, "tax_percent")) ? "tax_rate" : "tax_percent";
        !is_empty(get(line, rate)))
        row.tax_rate = number_or(get(line, rate));
    row.vat_category = text_at(line, "vat_category", "S");
    row.exempt_reason = text_at(line, "vat_exempt_reason_text");
    row.exempt_code = text_at(line, "vat_exempt_reason_code");
    copy_details(row, line);
    return row;
}

Json document_line(const PositionRow& row, int line_no)
{
    const double net = line_net(row);
    const double total = line_total(row);
    // Covers allowances only; charges do not reduce the discount. With a total of 200.00 and
    // allowances of 10.00, `discount_percent` becomes 5.0. A total of 0 gives 0, as it cannot be
    // divided by.
    const double discount = sum_of_amounts(row.line_allowances, total);
    const Json rate = row.tax_rate ? Json(*row.tax_rate) : Json();
    // Many values stand under several keys, the net amount under three, so a change must reach
    // each of them. A missing rate is written as null but counts as 0 for the gross amount: 190.00
    // net at 19 percent gives 226.10.
    Json line = {{"name", row.description}, {"description", row.description}, {"unit", row.unit},
        {"unit_code", row.unit_code}, {"invoiced_quantity", row.quantity}, {"quantity", row.quantity},
        {"line_extension_amount_per_unit", row.unit_price}, {"unit_price", row.unit_price},
        {"tax_percent", rate}, {"line_extension_amount", net}, {"amount_net", net}, {"net_amount", net},
        {"gross_amount", round2_half_even(net * (1.0 + row.tax_rate.value_or(0.0) / 100.0))},
        {"tax_rate", rate}, {"tax_category_code", row.vat_category.empty() ? "S" : row.vat_category},
        {"item_id", trimmed(row.product_code)}, {"line_no", line_no}, {"discount_amount", discount},
        {"discount_percent", total != 0.0 ? round2_half_even(discount / total * 100.0) : 0.0},
        {"notes", row.notes}, {"project_ref", row.project_ref}, {"period_start", row.period_start},
        {"period_end", row.period_end}, {"product_code", row.product_code},
        {"vat_category", row.vat_category}, {"vat_category_code", row.vat_category},
        {"vat_exempt_reason_text", row.exempt_reason}, {"vat_exempt_reason_code", row.exempt_code},
        {"exempt_reason", row.exempt_reason}, {"exempt_code", row.exempt_code},
        {"line_allowances", priced_items(row.line_allowances, total)},
        {"line_charges", priced_items(row.line_charges, total)}};
    add_unreadable(line, row);
    return line;
}

Json document_lines(std::span<const PositionRow> rows)
{
    auto lines = Json::array();
    // The number is taken from the size before the line is added, so numbering starts at 1 and has
    // no gaps.
    for (const auto& row : rows)
        lines.push_back(document_line(row, static_cast<int>(lines.size()) + 1));
    return lines;
}

Json get_lines_for_calculation(std::span<const PositionRow> rows)
{
    auto lines = Json::array();
    // Built from finished document lines so that the net amount is the one a document would hold.
    // The keys read here must remain among those that `document_line` writes.
    for (const auto& line : document_lines(rows))
        lines.push_back(
            {{"quantity", line["invoiced_quantity"]}, {"unit_price", line["line_extension_amount_per_unit"]},
                {"tax_rate", as_number(line["tax_percent"])}, {"net_amount", line["line_extension_amount"]},
                {"line_allowances", line["line_allowances"]}, {"line_charges", line["line_charges"]}});
    return lines;
}

double line_net(const PositionRow& row)
{
    const double total = line_total(row);
    if (row.line_allowances.empty() && row.line_charges.empty())
        return total;
    // Allowances and charges are both worked out from the same total, so a charge is not reduced
    // by an allowance before it. For 2 times 100.00 with 10.00 off and 4.00 added the result is
    // 194.00.
    return round2_half_even(
        total - sum_of_amounts(row.line_allowances, total) + sum_of_amounts(row.line_charges, total));
}

void set_vat_category(PositionRow& row, const std::string& category)
{
    row.vat_category = category;
    // An exempt category forces the rate to 0 and keeps reason and code. Any other category drops
    // both, since they explain an exemption, and leaves the rate as it stands.
    if (is_exempt_category(category)) {
        row.tax_rate = 0.0;
    } else {
        row.exempt_reason.clear();
        row.exempt_code.clear();
    }
}

std::string allowance_summary(const PositionRow& row)
{
    return adjustment_summary(row.line_allowances, "−", row);
}

std::string charge_summary(const PositionRow& row)
{
    return adjustment_summary(row.line_charges, "+", row);
}

LinesCheck validate_lines_for_snapshot(std::span<const PositionRow> rows)
{
    LinesCheck check;
    // An empty table is a warning and no error, so the check still counts as valid.
    if (rows.empty())
        check.warnings.emplace_back("Keine Positionen vorhanden");
    int number = 0;
    for (const auto& row : rows) {
        // Captures `number` by reference and so reports the row that the loop has reached. One row
        // can yield several errors.
        const auto report = [&](const char* problem) {
            check.errors.push_back(fmt::format("Zeile {}: {}", number, problem));
        };
        ++number;
        if (trimmed(row.description).empty())
            report("Beschreibung fehlt");
        // A quantity of 0 is refused, whereas a price of 0 passes below.
        if (row.quantity <= 0.0)
            report("Ungültige Menge");
        if (row.unit_price < 0.0)
            report("Negativer Einzelpreis");
    }
    return check;
}

PositionTotals position_totals(std::span<const PositionRow> rows)
{
    PositionTotals totals;
    auto& rates = totals.tax_breakdown;
    for (const auto& row : rows) {
        const double rate = row.tax_rate.value_or(0.0);
        const double net = line_net(row);
        // Rates are grouped by exact equality, in the order in which they first appear. A row
        // without a rate joins the group of 0 percent.
        auto entry = std::ranges::find(rates, rate, &PositionTotals::Rate::rate);
        if (entry == rates.end())
            entry = rates.insert(entry, {rate, 0.0, 0.0});
        entry->net += net;
        // Tax is rounded for each row and then added up. Two rows of 1.03 net at 19 percent give
        // 0.20 each and 0.40 together, while 2.06 taxed at once would give 0.39.
        entry->tax += round2_half_even(net * rate / 100.0);
        totals.subtotal_net += net;
    }
    for (const auto& entry : rates)
        totals.tax_total += entry.tax;
    // Taken from the sums before they are rounded themselves, so keep this ahead of the next two
    // lines.
    totals.total_gross = round2_half_even(totals.subtotal_net + totals.tax_total);
    totals.subtotal_net = round2_half_even(totals.subtotal_net);
    totals.tax_total = round2_half_even(totals.tax_total);
    return totals;
}

bool has_described_position(std::span<const PositionRow> rows)
{
    // Blanks do not count as a description, and neither does a row that has only a price or a
    // quantity.
    return std::ranges::any_of(rows, [](const auto& row) { return !trimmed(row.description).empty(); });
}

}
