#include "sales/steps/free_number.h"

#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

constexpr size_t MAX_DIGITS = 9;

std::string digits_at_end(const std::string& number)
{
    const auto last_other = number.find_last_not_of("0123456789");
    auto digits = last_other == std::string::npos ? number : number.substr(last_other + 1);
    return digits.size() > MAX_DIGITS ? digits.substr(digits.size() - MAX_DIGITS) : digits;
}

long long highest(const std::vector<std::string>& numbers, const NumberFrame& frame)
{
    long long result = 0;
    for (const auto& number : numbers) {
        if (number.size() <= frame.before.size() + frame.after.size() || !number.ends_with(frame.after))
            continue;
        const auto middle = std::string_view(number).substr(
            frame.before.size(), number.size() - frame.before.size() - frame.after.size());
        if (middle.size() <= MAX_DIGITS && middle.find_first_not_of("0123456789") == middle.npos)
            result = std::max(result, parse_integer(middle).value_or(0));
    }
    return result;
}

}

std::optional<std::string> next_free_number(
    const SalesRepository& repository, const NumberingContext& context, const std::string& former)
{
    auto& numbering = shared_numbering();
    const auto type = normalize_doc_type(context.doc_type);
    const auto frame = numbering.frame(context);
    const auto former_stage = frame.counts_stages ? digits_at_end(trimmed(former)) : std::string();
    const auto width = std::max<size_t>(former_stage.size(), 2);
    const auto stored
        = frame.is_counted ? repository.ids_with_prefix(type, frame.before) : std::vector<std::string>();
    auto next = context;
    next.at_least = std::max(highest(stored, frame) + 1, parse_integer(former_stage).value_or(1));
    return repository.first_free_number(type, [&] {
        if (frame.counts_stages)
            next.stage = fmt::format("{:0{}}", next.at_least, width);
        auto number = numbering.generate_number(next);
        ++next.at_least;
        return number;
    });
}

std::string makeshift_number(const std::string& doc_type)
{
    constexpr std::pair<const char*, const char*> PREFIXES[]
        = {{DocumentType::INVOICE, "RE"}, {DocumentType::OFFER, "AN"}, {DocumentType::OC, "AB"}};
    std::string prefix = "DOC";
    for (const auto& [type, letters] : PREFIXES)
        if (doc_type == type)
            prefix = letters;
    return prefix + "-" + replace_all(file_stamp(), "_", "-");
}

}
