/*
 * Turns the allowances and charges of the editor's form into those of a document and back, and
 * calculates the form's totals. Tax is owed per rate, so a percentage is spread over the tax
 * groups of the positions, and each part carries a PART_OF mark when there are several.
 * adjustment_entries uses that mark to make one entry of the parts again. document_adjustments and
 * form_totals share the same spreading, so stored entries and totals agree.
 */
#include "sales/form/adjustments.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/adjustment_amounts.h"
#include "sales/document/stored_number.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Builds a new object from the listed keys, taking an older key where today's is empty. Other keys
// are lost, except a base amount that isn't zero and the marks of copy_marks.
Json with_todays_keys(const Json& item, const char* type)
{
    const auto either = [&](const char* key, const char* older) -> const Json& {
        return is_empty(get(item, key)) ? get(item, older) : get(item, key);
    };
    Json result = {{"reason_code", text_at(item, "reason_code")},
        {"reason", as_text(either("reason", "reason_text"))}, {"amount", number_or(get(item, "amount"))},
        {"percent", percent_of(item)},
        {"tax_category_code", as_text(either("tax_category_code", "tax_category"))},
        {"tax_rate", number_or(either("tax_rate", "vatrate"))}, {"type", type}};
    if (const double base = number_or(get(item, "base_amount")); base != 0.0)
        result["base_amount"] = base;
    copy_marks(result, item);
    return result;
}

// What the positions come to at each of their tax rates.
std::vector<VatBreakdownEntry> taxed_groups(const Json& lines)
{
    auto groups = InvoiceCalculator().calculate_totals(lines).tax_breakdown;
    // A group that comes to zero would only add parts of zero, and would make positions with one
    // real rate look like several.
    std::erase_if(groups, [](const auto& group) { return group.taxable_amount == 0.0; });
    return groups;
}

double share(double base, double percent)
{
    return Decimal::from_double(base).percent(Decimal::from_double(percent)).rounded().to_double();
}

Json part(const Json& entry, const VatBreakdownEntry& group)
{
    auto item = entry;
    item["amount"] = share(group.taxable_amount, percent_of(entry));
    item["tax_category_code"] = group.category;
    item["tax_rate"] = group.rate;
    return item;
}

// An amount that is no share of the whole net names its percentage in words.
void name_percentage(Json& item)
{
    // A percentage of 2.5 turns the reason "Rabatt" into "Rabatt 2,5 %". A reason that already has
    // a percent sign stays as it is.
    const auto percent = replace_all(shortest_text(percent_of(item)), ".", ",");
    if (const auto reason = text_at(item, "reason"); reason.find('%') == std::string::npos)
        item["reason"] = trimmed(fmt::format("{} {} %", reason, percent));
    // From here on the entry is a fixed amount. The percentage has to be read before this, as the
    // text above needs it.
    item["percent"] = 0.0;
}

void name_source(Json& item, const Json& entry, size_t number)
{
    name_percentage(item);
    // Percentage and reason come from the entry, because the item has just had both changed.
    // adjustment_entries restores them from here.
    item[PART_OF] = {{"entry", number}, {"percent", percent_of(entry)}, {"reason", text_at(entry, "reason")}};
}

// 10 % on groups of 100 at 19 % and 200 at 7 % gives two items of 10 and 20, both marked as parts
// of entry 1. Fixed amounts pass through unspread, as does everything when no group is left.
Json spread(const Json& entries, const char* type, const std::vector<VatBreakdownEntry>& groups)
{
    auto items = Json::array();
    size_t number = 0;
    for (const auto& given : entries) {
        // Fixed amounts are counted as well. The number keeps two entries with the same percentage
        // and reason apart when the parts are joined again.
        ++number;
        const auto entry = with_todays_keys(given, type);
        if (!is_percentage(entry) || groups.empty()) {
            items.push_back(entry);
            continue;
        }
        for (const auto& group : groups) {
            auto item = part(entry, group);
            // With one group the share is that of the whole net, so the percentage can stay beside
            // its base and no mark is needed.
            if (groups.size() == 1)
                item["base_amount"] = group.taxable_amount;
            else
                name_source(item, entry, number);
            items.push_back(std::move(item));
        }
    }
    return items;
}

bool has_adjustments(const EditorForm& form)
{
    return !form.allowances.empty() || !form.charges.empty();
}

DocumentAdjustments adjustments_of(const EditorForm& form, const Json& lines)
{
    const auto groups = taxed_groups(lines);
    return {spread(form.allowances, "ALLOWANCE", groups), spread(form.charges, "CHARGE", groups)};
}

}

void copy_marks(Json& item, const Json& source)
{
    for (const auto* key : {PART_OF, UNREADABLE_AMOUNT, UNREADABLE_PERCENT})
        if (const auto& mark = get(source, key); !mark.is_null())
            item[key] = Json(mark);
}

DocumentAdjustments document_adjustments(const EditorForm& form)
{
    if (!has_adjustments(form))
        return {};
    return adjustments_of(form, document_lines(form.positions));
}

CalculatorTotals form_totals(const EditorForm& form)
{
    const auto lines = document_lines(form.positions);
    if (!has_adjustments(form))
        return InvoiceCalculator().calculate_totals(lines);
    const auto [allowances, charges] = adjustments_of(form, lines);
    return InvoiceCalculator().calculate_totals(lines, allowances, charges);
}

Json adjustment_entries(const Json& items, const char* type, bool can_edit)
{
    auto entries = Json::array();
    Json source;
    for (const auto& given : items) {
        if (!given.is_object())
            continue;
        auto entry = with_todays_keys(given, type);
        for (const auto* key : {"base_amount", PART_OF}) // without a base an amount stays as it is
            entry.erase(key);
        const auto& part_of = get(given, PART_OF);
        if (part_of.is_object()) {
            // Exchange stores this mark and hands back the former one, so only the first of
            // several neighbouring parts makes an entry. This relies on spread putting the parts
            // of one entry next to each other.
            if (std::exchange(source, part_of) == part_of)
                continue;
            entry["reason"] = text_at(part_of, "reason");
            entry["percent"] = number_at(part_of, "percent");
        }
        // A part's amount is only a piece of the entry's, such as 10 of 30, so it is cleared and
        // left to be calculated anew. The given item is asked, as the entry has lost its base
        // amount by now.
        if (part_of.is_object() || (can_edit && is_percentage(given)))
            entry["amount"] = 0.0;
        entries.push_back(std::move(entry));
    }
    return entries;
}

// Here the amount counts and not the percentage, which moves into the reason so that nothing
// calculates with it.
void keep_amounts(Json& items)
{
    for (auto& item : items)
        if (percent_of(item) != 0.0 && !is_percentage(item))
            name_percentage(item);
}

// Replaces the form's adjustments by those of the cancelled document only if the form misses that
// document's gross total and the printed ones reach it. For a total of 107.10, a form that comes
// to 107.09 is replaced when the printed entries give 107.10. Otherwise the form stays untouched
// and the answer is false.
bool keep_printed_adjustments(EditorForm& form, const Json& cancelled)
{
    const auto comes_to_the_same
        = [total = number_at(cancelled, "amounts.total_gross")](
              const EditorForm& each) { return form_totals(each).tax_inclusive == total; };
    // Tried on a copy, since the form may have to stay as it is.
    auto printed = form;
    printed.allowances = adjustment_entries(list_at(cancelled, "allowances"), "ALLOWANCE", false);
    printed.charges = adjustment_entries(list_at(cancelled, "charges"), "CHARGE", false);
    for (auto* items : {&printed.allowances, &printed.charges})
        keep_amounts(*items);
    if (comes_to_the_same(form) || !comes_to_the_same(printed))
        return false;
    form = std::move(printed);
    return true;
}

// The first position with a tax rate decides, with "S" where its category is empty. Without such a
// position the answer is a default TaxChoice.
TaxChoice usual_tax(std::span<const PositionRow> positions)
{
    for (const auto& row : positions)
        if (row.tax_rate)
            return {text_or(row.vat_category, "S"), *row.tax_rate};
    return {};
}

}
