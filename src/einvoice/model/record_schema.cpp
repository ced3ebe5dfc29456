#include "einvoice/model/record_schema.h"

#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

constexpr int DEEPEST = 100; // a schema may refer to itself

bool has_type(const Json& value, const std::string& type)
{
    return type == "object" ? value.is_object()
        : type == "array"   ? value.is_array()
        : type == "string"  ? value.is_string()
        : type == "number"  ? value.is_number()
        : type == "integer" ? value.is_number_integer()
        : type == "boolean" ? value.is_boolean()
        : type == "null"    ? value.is_null()
                            : true;
}

class SchemaCheck {
public:
    explicit SchemaCheck(const Json& schema) : root_(schema) { }

    std::vector<std::string> run(const Json& record)
    {
        check(record, root_, {}, 0);
        std::ranges::stable_sort(
            errors_, {}, [](const std::string& line) { return line.substr(0, line.find(": ")); });
        return std::move(errors_);
    }

private:
    void add(const std::string& path, const std::string& message)
    {
        errors_.push_back(path + ": " + message);
    }

    void check(const Json& value, const Json& schema, const std::string& path, int depth)
    {
        if (depth > DEEPEST)
            return add(path, "Das Schema verweist auf sich selbst");
        if (schema == false)
            return add(path, "Diese Angabe ist nicht vorgesehen");
        if (const auto reference = text_at(schema, "$ref"); reference.starts_with("#/"))
            if (const Json::json_pointer place(reference.substr(1)); root_.contains(place))
                check(value, root_.at(place), path, depth + 1);
        if (const auto& type = get(schema, "type"); !type.is_null()) {
            const auto types = type.is_array() ? type : Json::array({type});
            if (std::ranges::none_of(types, [&](const Json& each) { return has_type(value, as_text(each)); }))
                return add(path, "Erwartet wird " + types.dump());
        }
        if (const auto& allowed = list_at(schema, "enum");
            !allowed.empty() && !std::ranges::count(allowed, value))
            add(path, "Erlaubt sind " + allowed.dump());
        if (value.is_string())
            check_text(value, schema, path);
        for (const auto& part : list_at(schema, "allOf"))
            check(value, part, path, depth + 1);
        if (value.is_object())
            check_members(value, schema, path, depth);
        if (const auto items = schema.is_object() ? schema.find("items") : schema.end();
            value.is_array() && items != schema.end())
            for (size_t i = 0; i < value.size(); ++i)
                check(value[i], *items, below(path, std::to_string(i)), depth + 1);
    }

    void check_text(const Json& value, const Json& schema, const std::string& path)
    {
        const auto text = value.get<std::string>();
        const auto pattern = text_at(schema, "pattern");
        std::smatch found;
        if (text.size() < size_t(std::max(0.0, number_at(schema, "minLength"))))
            add(path, "Der Text ist zu kurz");
        if (!pattern.empty() && !finds(text, found, std::regex(pattern)))
            add(path, "Der Text hat nicht die Form " + pattern);
    }

    void check_members(const Json& record, const Json& schema, const std::string& path, int depth)
    {
        for (const auto& key : list_at(schema, "required"))
            if (!record.contains(as_text(key)))
                add(path, "Es fehlt „" + as_text(key) + "“");
        const auto& properties = object_at(schema, "properties");
        const bool is_closed = get(schema, "additionalProperties") == false;
        for (const auto& [key, value] : record.items())
            if (const auto known = properties.find(key); known != properties.end())
                check(value, *known, below(path, key), depth + 1);
            else if (is_closed)
                add(below(path, key), "Diese Angabe ist nicht vorgesehen");
    }

    static std::string below(const std::string& path, const std::string& name)
    {
        return path.empty() ? name : path + "/" + name;
    }

    const Json& root_;
    std::vector<std::string> errors_;
};

}

std::pair<bool, std::vector<std::string>> validate_cdm_against_schema(
    const Json& cdm, const Json& schema, bool relax_known_type_issues)
{
    auto relaxed = schema;
    const Json::json_pointer unit("/properties/lines/items/properties/Invoicedquantityunitofmeasurecode");
    if (relax_known_type_issues && relaxed.contains(unit))
        relaxed[unit]["type"] = {"string", "null"};
    auto errors = SchemaCheck(relaxed).run(cdm);
    return {errors.empty(), std::move(errors)};
}

}
