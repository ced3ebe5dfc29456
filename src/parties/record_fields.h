#pragma once

#include "foundation/json_access.h"

#include <algorithm>
#include <span>
#include <stdexcept>
#include <string>

// What customers, companies and vendors have in common: records of texts, under one name as JSON and as
// columns. A text that is absent is empty; as JSON and in the database it is null.
namespace orvedo::parties {

struct ValidationError : std::invalid_argument {
    using std::invalid_argument::invalid_argument;
};

template <class Record>
struct TextField {
    const char* name;
    std::string Record::*member;
};

// A record without the member `name` is refused with a ValidationError.
template <class Record>
Record record_from_json(const Json& json, std::span<const TextField<Record>> fields)
{
    if (get(json, "name").is_null())
        throw ValidationError("name is required");
    Record record;
    for (const auto& [key, value] : json.items()) {
        const auto field = std::ranges::find_if(fields, [&](const auto& f) { return key == f.name; });
        if (field == fields.end())
            record.extra[key] = value;
        else
            record.*field->member = as_text(value);
    }
    return record;
}

// What was typed since `loaded` was read, on the record as it is stored now.
template <class Record>
Record changes_on(const Record& stored, const Record& loaded, const Record& typed,
    std::span<const TextField<Record>> fields)
{
    auto record = typed;
    for (const auto& field : fields)
        if (typed.*field.member == loaded.*field.member)
            record.*field.member = stored.*field.member;
    return record;
}

template <class Record>
Json columns_of(const Record& record, std::span<const TextField<Record>> fields)
{
    auto row = Json::object();
    for (const auto& field : fields)
        row[field.name] = text_or_null(record.*field.member);
    return row;
}

template <class Record>
Json record_to_json(const Record& record, std::span<const TextField<Record>> fields)
{
    auto json = columns_of(record, fields);
    for (const auto& [key, value] : record.extra.items())
        set_if_missing(json, key, value);
    return json;
}

}
