/*
 * Reads numbers as people type them and settles what a point or a blank means before
 * `parse_amount` does the conversion. Text that could be meant in two ways gives no number instead
 * of a guess. `parse_money` builds on `parse_typed_number` and answers in whole cents.
 */
#include "foundation/money_input.h"

#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>

namespace orvedo {

namespace {

bool is_digits(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

// "2.000", "-1.234.567": points, no comma, and no leading 0.
bool is_grouped(const std::vector<std::string>& groups)
{
    std::string_view first = groups.front();
    if (first.starts_with('-'))
        first.remove_prefix(1);
    // The leading 0 decides that "0.125" is a fraction. An empty first group fails `is_digits`, so
    // `first[0]` is not read then.
    return groups.size() > 1 && is_digits(first) && first.size() <= 3 && first[0] != '0'
        && std::all_of(groups.begin() + 1, groups.end(),
            [](const auto& group) { return is_digits(group) && group.size() == 3; });
}

// "1 234,50", but not "12 50": that may have been meant as 12,50.
bool has_other_gap(const std::string& typed)
{
    // A minus sign set apart from its number is no gap.
    const auto groups = split(replace_all(typed, "- ", "-"), " ");
    return std::any_of(groups.begin() + 1, groups.end(), [](const auto& group) {
        const auto digits = group.substr(0, group.find_first_of(",."));
        return !is_digits(digits) || digits.size() != 3;
    });
}

}

std::optional<double> parse_typed_number(std::string_view text)
{
    // `parse_amount` would drop the percent sign and read "1e3" as 1000, so both are refused
    // beforehand.
    if (text.find_first_of("%eE") != std::string_view::npos)
        return std::nullopt; // a share, or a power of ten that nobody means
    // The euro sign becomes a blank and not nothing: "12€50" is then refused as "12 50" and not
    // read as 1250.
    const auto typed = collapse_blanks(replace_all(without_hidden_signs(text), "€", " "));
    if (has_other_gap(typed))
        return std::nullopt;
    const auto groups = split(typed, ".");
    // With a comma, as in "1.234,50", the last group is not all digits; the text goes on unchanged
    // and `parse_amount` takes out the points.
    return parse_amount(is_grouped(groups) ? join(groups, "") : typed);
}

std::optional<double> parse_money(std::string_view text)
{
    const auto amount = parse_typed_number(text);
    if (!amount)
        return std::nullopt;
    const double cents = std::round(*amount * 100);
    return std::abs(*amount * 100 - cents) < 1e-6 * std::max(1.0, std::abs(cents))
        ? std::optional(cents / 100)
        : std::nullopt;
}

}
