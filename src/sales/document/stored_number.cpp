/*
 * Reads numbers and flags from stored JSON, where they may be real values or text. stored_number
 * does the reading and returns nothing for what it cannot read; number_or and first_number build
 * on it and throw in that case, but pass over empty values and booleans.
 */
#include "sales/document/stored_number.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::sales {

std::optional<Decimal> stored_number(const Json& value)
{
    if (value.is_number_integer())
        return Decimal(value.get<long long>());
    if (value.is_number())
        return Decimal::from_double(value.get<double>());
    if (!value.is_string())
        return std::nullopt;
    const auto& text = value.get_ref<const std::string&>();
    // The exact parse comes first, so a text that it accepts never goes through a double. Only
    // what it rejects is left to parse_amount.
    if (const auto exact = Decimal::parse(trimmed(text)))
        return exact;
    const auto number = parse_amount(replace_all(text, "EUR", ""));
    return number ? std::optional(Decimal::from_double(*number)) : std::nullopt;
}

double number_or(const Json& value, double fallback)
{
    if (value.is_number())
        return value.get<double>();
    if (is_empty(value) || value.is_boolean())
        return fallback;
    if (const auto number = stored_number(value))
        return number->to_double();
    throw std::invalid_argument(fmt::format("„{}“ ist keine Zahl", as_text(value, value.dump())));
}

Decimal first_number(const Json& record, std::initializer_list<const char*> keys)
{
    for (const auto* key : keys)
        if (const auto& value = get(record, key); !is_empty(value) && !value.is_boolean()) {
            // An unreadable value makes number_or throw instead of giving way to a later key: with
            // the keys "a" and "b", {"a": "abc", "b": 5} fails and does not yield 5.
            const auto number = stored_number(value);
            return number ? *number : Decimal::from_double(number_or(value));
        }
    return {};
}

bool stored_flag(const Json& value)
{
    if (!value.is_string())
        return as_flag(value);
    constexpr std::string_view YES[] = {"true", "1", "yes", "ja", "on"};
    return std::ranges::count(YES, to_lower(trimmed(as_text(value)))) > 0;
}

}
