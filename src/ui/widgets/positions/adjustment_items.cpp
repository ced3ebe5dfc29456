/*
 * Turns stored records of allowances and charges into texts that fields can show, and turns those
 * texts back into records. Reading brings former member names and short codes to one form,
 * checking looks at the texts as typed, and writing parses them again and adds the remaining
 * members of the original record. A text that is no number travels in a member of its own, so it
 * survives being saved and read again.
 */
#include "ui/widgets/positions/adjustment_items.h"

#include "foundation/json_access.h"
#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/adjustment_amounts.h"
#include "ui/widgets/dialogs/code_lists.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

// `tax_rates` goes through this table too, so a category added here gets the single rate 0.
constexpr CodeLabel TAX_CATEGORIES[]
    = {{"S", "Standard"}, {"Z", "Null (0%)"}, {"E", "Befreit"}, {"AE", "Umkehrung"},
        {"K", "Innergemeinschaftliche Lieferung"}, {"G", "Ausfuhr"}, {"O", "Nicht steuerbar"}};

// Older records name their members differently, and a text that was no number is written anew.
constexpr const char* FORMER_NAMES[] = {"percentage", "reason_text", "tax_category", "vatrate",
    sales::UNREADABLE_AMOUNT, sales::UNREADABLE_PERCENT};
constexpr const char* REDUCED_RATE = "AA"; // the category of a reduced rate elsewhere; here it is S too

// Zero becomes an empty text, so the one of amount and percentage that is not used stays blank.
// More than two decimals are kept: 12.5 goes through `format_money`, 12.345 shows as "12,345".
std::string written(double number)
{
    if (number == 0.0)
        return {};
    return round2_half_even(number) == number ? format_money(number)
                                              : replace_all(shortest_text(number), ".", ",");
}

// A stored "9" means the listed "95", as lists have always found it. Longer ones are codes of their own.
template <class Codes>
std::string listed_code(const Codes& codes, const std::string& code)
{
    // The first match in the order of the list wins: among the tax categories "A" becomes "AE",
    // while "E" finds itself. An empty code comes back empty.
    for (const auto& known : codes)
        if (code.size() == 1 && std::string_view(known.code).starts_with(code))
            return known.code;
    return code;
}

// An empty field is not wrong, just not filled in.
bool is_wrong(const std::string& text, const std::optional<double>& number)
{
    return !trimmed(text).empty() && !number;
}

}

CodeList reason_codes(AdjustmentKind kind)
{
    auto codes = code_list(kind == AdjustmentKind::allowance ? einvoice::CodeList::allowance_reasons
                                                             : einvoice::CodeList::charge_reasons);
    // A reason given as text is enough, so the code may be left out.
    codes.may_be_empty = true;
    return codes;
}

std::span<const CodeLabel> tax_categories()
{
    return TAX_CATEGORIES;
}

std::vector<std::string> tax_rates(const std::string& category)
{
    if (category == "S")
        return {"19", "7"};
    for (const CodeLabel& known : TAX_CATEGORIES) {
        if (category == known.code)
            return {"0"};
    }
    // An unknown category gets one empty text. The list thus always has a first element, which
    // `read_adjustment` takes without asking.
    return {""};
}

bool AdjustmentEntry::is_blank() const
{
    return trimmed(amount).empty() && trimmed(percent).empty();
}

// With both filled in, the amount wins.
bool AdjustmentEntry::is_percentage() const
{
    return trimmed(amount).empty() && !trimmed(percent).empty();
}

// Amount and percentage stay empty, so the entry counts as blank until something is typed.
AdjustmentEntry new_adjustment(AdjustmentKind kind, const sales::TaxChoice& tax)
{
    AdjustmentEntry entry;
    entry.kind = kind;
    entry.tax_category = tax.category;
    entry.tax_rate = shortest_text(tax.rate);
    return entry;
}

AdjustmentEntry read_adjustment(const Json& item, AdjustmentKind kind)
{
    AdjustmentEntry entry;
    entry.kind = kind;
    // `write_adjustment` goes through these members later, so anything but an object is replaced
    // by an empty one.
    entry.origin = item.is_object() ? item : Json::object();
    // The amount of a percentage record is left out; shown in its field, it would turn the entry
    // into one with a fixed amount.
    const double amount = sales::is_percentage(item) ? 0.0 : number_at(item, "amount");
    const double percent = sales::percent_of(item);
    // When both are 0 the amount reads "0,00", so the entry is not blank and is not dropped when
    // the dialog closes with OK.
    entry.amount = amount == 0.0 && percent == 0.0 ? "0,00" : written(amount);
    entry.percent = written(percent);
    // The text that could not be read takes the place of the number, so the user finds "12x" again
    // as he typed it.
    for (const auto& [key, field] : {std::pair(sales::UNREADABLE_AMOUNT, &entry.amount),
             std::pair(sales::UNREADABLE_PERCENT, &entry.percent)})
        if (auto text = text_at(item, key); !text.empty())
            *field = std::move(text);
    entry.reason = first_text(item, {"reason", "reason_text"});
    entry.reason_code = listed_code(reason_codes(kind).choices, text_at(item, "reason_code"));
    const std::string category = first_text(item, {"tax_category_code", "tax_category"});
    entry.tax_category
        = category.empty() || category == REDUCED_RATE ? "S" : listed_code(TAX_CATEGORIES, category);

    // As it is counted: without a rate that is 0. The other categories have one rate only.
    entry.tax_rate = tax_rates(entry.tax_category).front();
    // Only S takes its rate from the record, with `vatrate` standing in where `tax_rate` is
    // missing.
    if (entry.tax_category == "S")
        entry.tax_rate
            = shortest_text(as_number(get(item, is_missing(item, "tax_rate") ? "vatrate" : "tax_rate")));
    return entry;
}

EntryFaults check_adjustment(const AdjustmentEntry& entry)
{
    // A blank entry has no faults, so an empty card does not hold up the dialog.
    if (entry.is_blank())
        return {};
    // Text or code is enough as a reason. A rate is asked for only where it counts, which is
    // category S with an amount of its own.
    return {.reason = trimmed(entry.reason).empty() && entry.reason_code.empty(),
        .rate = entry.tax_category == "S" && !entry.is_percentage() && !parse_amount(entry.tax_rate),
        .amount = is_wrong(entry.amount, parse_money(entry.amount)),
        .percent = is_wrong(entry.percent, parse_amount(entry.percent))};
}

Json write_adjustment(const AdjustmentEntry& entry)
{
    const auto amount = parse_money(entry.amount);
    const auto percent = parse_amount(entry.percent);
    Json item = {{"reason_code", entry.reason_code}, {"reason", trimmed(entry.reason)},
        {"amount", amount.value_or(0.0)}, {"percent", percent.value_or(0.0)},
        {"tax_category_code", entry.tax_category.empty() ? "S" : entry.tax_category}, {"tax_rate", nullptr},
        {"type", entry.kind == AdjustmentKind::allowance ? "ALLOWANCE" : "CHARGE"}};
    // A rate that cannot be read leaves the null set above.
    if (const auto rate = parse_amount(entry.tax_rate))
        item["tax_rate"] = *rate;
    // The new values come first and the original adds only names that are not there yet. Former
    // names are dropped, else an old `percentage` would stand beside the new `percent` and
    // contradict it.
    for (const auto& [key, value] : entry.origin.items()) {
        const bool former
            = std::find(std::begin(FORMER_NAMES), std::end(FORMER_NAMES), key) != std::end(FORMER_NAMES);
        if (!former && !item.contains(key))
            item[key] = value;
    }
    // Comes after the loop, which has dropped the old text, so a corrected number leaves none
    // behind. For "abc" the amount is 0 and "abc" stands beside it.
    if (is_wrong(entry.amount, amount))
        item[sales::UNREADABLE_AMOUNT] = trimmed(entry.amount);
    if (is_wrong(entry.percent, percent))
        item[sales::UNREADABLE_PERCENT] = trimmed(entry.percent);
    return item;
}

}
