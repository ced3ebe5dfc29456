/*
 * Reads and changes JSON records leniently: for the readers, an absent or unsuitable member gives
 * null, an empty container or a fallback. Functions ending in `_at` walk a dotted path with
 * `get_path` and convert what they find. `set_path` walks it with `ensure_object`, which replaces
 * whatever is in the way. Both cut the path with `for_each_key`, so a key that contains a dot can
 * be reached only through functions taking a single key.
 */
#include "foundation/json_access.h"

#include "foundation/numbers.h"
#include "foundation/text.h"

namespace orvedo {

namespace {

// These stand in for absent values where a reference is answered, so they must outlive the call;
// being shared, they are const.
const Json NOTHING;
const Json NO_ITEMS = Json::array();
const Json NO_MEMBERS = Json::object();

// Calls `step` with each key and whether it is the last; a false answer ends the walk. "a.b.c"
// gives a, b and c, and an empty path gives one empty key, which is also the last.
template <class Step>
void for_each_key(std::string_view path, Step step)
{
    while (true) {
        const auto end = path.find('.');
        const bool last = end == std::string_view::npos;
        if (!step(path.substr(0, end), last) || last)
            return;
        path.remove_prefix(end + 1);
    }
}

}

bool is_missing(const Json& record, std::string_view key)
{
    return !record.is_object() || !record.contains(key);
}

// Zero and false count as unset, like null and empty text or containers. A text of blanks or "0"
// counts as set.
bool is_unset(const Json& value)
{
    switch (value.type()) {
    case Json::value_t::null:
    case Json::value_t::discarded:
        return true;
    case Json::value_t::boolean:
        return !value.get<bool>();
    case Json::value_t::string:
        return value.get_ref<const std::string&>().empty();
    case Json::value_t::object:
    case Json::value_t::array:
        return value.empty();
    default:
        return value.get<double>() == 0.0;
    }
}

// Unlike `is_unset`, this takes 0 and false for content, but a text of nothing but blanks for
// empty.
bool is_empty(const Json& value)
{
    if (value.is_string())
        return trimmed(value.get_ref<const std::string&>()).empty();
    return value.is_null() || (value.is_structured() && value.empty());
}

// The answer refers into `record` or to NOTHING, so it must not be used after the record is gone
// or has been changed.
const Json& get(const Json& record, std::string_view key)
{
    if (!record.is_object())
        return NOTHING;
    const auto member = record.find(key);
    return member == record.end() ? NOTHING : *member;
}

const Json& get_path(const Json& record, std::string_view path)
{
    const Json* value = &record;
    // Stops at the first null, since nothing can lie below it; `value` is then that null or
    // NOTHING.
    for_each_key(path, [&](std::string_view key, bool) {
        value = &get(*value, key);
        return !value->is_null();
    });
    return *value;
}

// Numbers and booleans are written as in JSON, so true gives "true". Null, lists and objects give
// the fallback.
std::string as_text(const Json& value, std::string_view fallback)
{
    if (value.is_string())
        return value.get_ref<const std::string&>();
    if (value.is_number() || value.is_boolean())
        return value.dump();
    return std::string(fallback);
}

double as_number(const Json& value, double fallback)
{
    if (value.is_number())
        return value.get<double>();
    if (value.is_boolean())
        return value.get<bool>() ? 1.0 : 0.0;
    if (value.is_string())
        return parse_number(trimmed(value.get_ref<const std::string&>())).value_or(fallback);
    return fallback;
}

int as_int(const Json& value, int fallback)
{
    const double number = as_number(value, fallback);
    // Converting a double beyond the range of int is undefined, so such numbers give the fallback,
    // as does NaN, which fails both comparisons. Fractions are cut towards zero: 2.9 gives 2.
    return number > -2147483648.0 && number < 2147483648.0 ? static_cast<int>(number) : fallback;
}

Json text_or_null(const std::string& text)
{
    return text.empty() ? Json() : Json(text);
}

bool as_flag(const Json& value)
{
    return !is_unset(value);
}

std::string text_at(const Json& record, std::string_view path, std::string_view fallback)
{
    return as_text(get_path(record, path), fallback);
}

std::string trimmed_at(const Json& record, std::string_view path)
{
    return trimmed(text_at(record, path));
}

double number_at(const Json& record, std::string_view path, double fallback)
{
    return as_number(get_path(record, path), fallback);
}

bool flag_at(const Json& record, std::string_view path)
{
    return as_flag(get_path(record, path));
}

std::string first_text(const Json& record, std::initializer_list<std::string_view> paths)
{
    // Unset values are passed over, so a 0 does not end the search. The first set one decides,
    // even a list or object, for which `as_text` gives an empty text.
    for (const auto path : paths)
        if (const auto& value = get_path(record, path); !is_unset(value))
            return as_text(value);
    return {};
}

const Json& list_at(const Json& record, std::string_view path)
{
    const auto& value = get_path(record, path);
    return value.is_array() ? value : NO_ITEMS;
}

const Json& object_at(const Json& record, std::string_view path)
{
    const auto& value = get_path(record, path);
    return value.is_object() ? value : NO_MEMBERS;
}

// A record or member of another type is replaced and its content lost. The answer refers into the
// record; as ordered members lie in a vector, inserting another one beside it can make the
// reference invalid.
Json& ensure_object(Json& record, std::string_view key)
{
    if (!record.is_object())
        record = Json::object();
    auto& value = record[std::string(key)];
    if (!value.is_object())
        value = Json::object();
    return value;
}

Json& ensure_list(Json& record, std::string_view key)
{
    if (!record.is_object())
        record = Json::object();
    auto& value = record[std::string(key)];
    if (!value.is_array())
        value = Json::array();
    return value;
}

// Creates the objects that are missing on the way: "a.b" with 1 turns {"a": 5} into {"a": {"b":
// 1}}, and the 5 is gone.
void set_path(Json& record, std::string_view path, Json value)
{
    Json* place = &record;
    for_each_key(path, [&](std::string_view key, bool last) {
        if (!last) {
            place = &ensure_object(*place, key);
            return true;
        }
        // Matters for a path of one key, where `record` itself has not been through
        // `ensure_object`.
        if (!place->is_object())
            *place = Json::object();
        (*place)[std::string(key)] = std::move(value);
        return false;
    });
}

void set_path_if_empty(Json& record, std::string_view path, const Json& value)
{
    // Goes by `is_empty`: a stored 0 or false stays, while null, blanks and empty containers are
    // overwritten.
    if (is_empty(get_path(record, path)))
        set_path(record, path, value);
}

void set_if_missing(Json& record, std::string_view key, Json value)
{
    // Goes by presence alone, so a member that holds null stays as it is.
    if (is_missing(record, key))
        record[std::string(key)] = std::move(value);
}

}
