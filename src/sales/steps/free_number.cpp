/*
 * Finds the next document number by counting on from the stored ones, or makes one from the time.
 * The numbering's frame says what stands before and after the running part. next_free_number reads
 * that part from each stored number with the prefix, takes the highest and offers candidates from
 * there.
 */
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

// Nine digits fit a long long with ample room for counting on. A longer run isn't taken for a
// running part.
constexpr size_t MAX_DIGITS = 9;

// The running part of a number of this kind; empty for any other, such as that of another customer or year.
std::string running_part(const std::string& number, const NumberFrame& frame)
{
    // Keeps the length below from wrapping around. With A- before and -24 after, A-24 matches both
    // ends but has 4 characters against 5.
    if (number.size() <= frame.before.size() + frame.after.size() || !number.starts_with(frame.before)
        || !number.ends_with(frame.after))
        return {};
    // With the same frame, A-007-24 gives 8 - 2 - 3 = 3 characters: 007.
    auto part = number.substr(frame.before.size(), number.size() - frame.before.size() - frame.after.size());
    const bool counts = part.size() <= MAX_DIGITS && part.find_first_not_of("0123456789") == part.npos;
    return counts ? part : std::string();
}

long long value_of(const std::string& running_part)
{
    return parse_integer(running_part).value_or(0);
}

}

std::optional<std::string> next_free_number(
    const SalesRepository& repository, const NumberingContext& context, const std::string& former)
{
    auto& numbering = shared_numbering();
    const auto type = normalize_doc_type(context.doc_type);
    const auto frame = numbering.frame(context);
    long long highest = 0;
    if (frame.is_counted)
        for (const auto& number : repository.ids_with_prefix(type, frame.before))
            highest = std::max(highest, value_of(running_part(number, frame)));
    const auto former_stage = frame.counts_stages ? running_part(trimmed(former), frame) : std::string();
    // A stage keeps the width it had: 003 is followed by 004, while a single 3 is followed by 04.
    const auto width = std::max<size_t>(former_stage.size(), 2);
    // The former stage is itself the first candidate if nothing stored is as high. With 5 stored
    // and 3 given, counting starts at 6.
    auto running = std::max(highest + 1, value_of(former_stage));
    auto next = context;
    return repository.first_free_number(type, [&] {
        if (frame.counts_stages)
            next.stage = fmt::format("{:0{}}", running, width);
        else
            next.at_least = running;
        // Must advance with each call, or a taken number would be offered again.
        ++running;
        return numbering.generate_number(next);
    });
}

std::string makeshift_number(const std::string& doc_type)
{
    constexpr std::pair<const char*, const char*> PREFIXES[]
        = {{DocumentType::INVOICE, "RE"}, {DocumentType::OFFER, "AN"}, {DocumentType::OC, "AB"}};
    std::string prefix = "DOC";
    // The type is compared as given, without normalize_doc_type. One that isn't listed keeps DOC.
    for (const auto& [type, letters] : PREFIXES)
        if (doc_type == type)
            prefix = letters;
    return prefix + "-" + replace_all(file_stamp(), "_", "-");
}

}
