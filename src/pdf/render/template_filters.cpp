/*
 * Builds the table of filters that a template can apply to a value. Each entry pairs a filter's
 * name with its parameter names and a function over the argument list, where index 0 holds the
 * filtered value and the filter's own arguments follow. Helpers take over where an entry needs
 * more than a short lambda. Nothing here keeps state between calls.
 */
#include "foundation/decimal.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "pdf/render/template_engine.h"
#include "pdf/render/template_expression.h"

namespace orvedo::pdf {

namespace {

Json length(const Json& value)
{
    // Text counts in code points, not bytes: "ä" takes two bytes in UTF-8 but has length 1.
    // Otherwise size() gives the number of elements, 0 for null and 1 for a number or flag.
    return value.is_string() ? to_code_points(value.get_ref<const std::string&>()).size() : value.size();
}

Json joined(const TemplateArguments& arguments)
{
    std::vector<std::string> texts;
    // Null yields no items, and an object yields its values without the keys.
    for (const auto& item : arguments[0])
        texts.push_back(as_text(item));
    return join(texts, as_text(arguments[1]));
}

Json rounded(const TemplateArguments& arguments)
{
    const int decimals = as_int(arguments[1]);
    return Decimal::from_double(templates::number_of(arguments[0])).rounded(decimals).to_double();
}

Json first_or_last(const Json& list, bool first)
{
    // front() and back() are undefined on an empty array, so this gives null, as for a value that
    // is no list.
    if (!list.is_array() || list.empty())
        return nullptr;
    return first ? list.front() : list.back();
}

Json items(const Json& record)
{
    // {"a": 1} becomes [["a", 1]]; whatever is no object gives an empty list, so a loop over it
    // just does nothing.
    auto pairs = Json::array();
    if (record.is_object())
        for (const auto& [key, value] : record.items())
            pairs.push_back(Json::array({key, value}));
    return pairs;
}

Json whole_number(const Json& value)
{
    // The cast cuts towards zero: 2.9 gives 2 and -2.9 gives -2.
    return static_cast<long long>(as_number(value));
}

Json fallback(const TemplateArguments& arguments)
{
    const bool also_unset = as_flag(arguments[2]);
    // Without the flag only null is replaced; with it, whatever is_unset accepts.
    const bool missing = also_unset ? is_unset(arguments[0]) : arguments[0].is_null();
    return missing ? arguments[1] : arguments[0];
}

}

// The parameter names belong to the arguments from index 1 on: for replace, "old" is a[1] and
// "new" is a[2].
TemplateFunctions common_filters()
{
    using Arguments = const TemplateArguments&;
    const auto on_text = [](std::string (*change)(std::string_view)) {
        // The function pointer is captured by copy, because the filter outlives this call.
        return TemplateFunction{{}, [change](Arguments a) -> Json { return change(as_text(a[0])); }};
    };
    return {
        {"upper", on_text(to_upper)},
        {"lower", on_text(to_lower)},
        {"trim", on_text(trimmed)},
        {"strip", on_text(trimmed)},
        {"string", {{}, [](Arguments a) -> Json { return as_text(a[0]); }}},
        {"replace",
            {{"old", "new"},
                [](Arguments a) -> Json {
                    return replace_all(as_text(a[0]), as_text(a[1]), as_text(a[2]));
                }}},
        {"split", {{"sep"}, [](Arguments a) -> Json { return split(as_text(a[0]), as_text(a[1])); }}},
        {"startswith", {{}, [](Arguments a) -> Json { return as_text(a[0]).starts_with(as_text(a[1])); }}},
        {"join", {{"d"}, joined}},
        {"default", {{"default_value", "boolean"}, fallback}},
        {"length", {{}, [](Arguments a) { return length(a[0]); }}},
        {"count", {{}, [](Arguments a) { return length(a[0]); }}},
        {"first", {{}, [](Arguments a) { return first_or_last(a[0], true); }}},
        {"last", {{}, [](Arguments a) { return first_or_last(a[0], false); }}},
        {"abs", {{}, [](Arguments a) -> Json { return std::abs(templates::number_of(a[0])); }}},
        {"round", {{"precision"}, rounded}},
        {"float", {{"default"}, [](Arguments a) -> Json { return as_number(a[0], as_number(a[1])); }}},
        {"int", {{}, [](Arguments a) { return whole_number(a[0]); }}},
        {"items", {{}, [](Arguments a) { return items(a[0]); }}},
        {"get",
            {{},
                [](Arguments a) {
                    return is_missing(a[0], as_text(a[1])) ? a[2] : get(a[0], as_text(a[1]));
                }}},
    };
}

}
