/*
 * Checks a JSON value against a JSON Schema by walking both together from the root. Each step puts
 * its complaints as "path: message" into one shared list, and nested values, references and
 * combined schemas lead back into the same step one level deeper. Alternatives are tried out on
 * that same list, and their complaints are cut off again. In the end the list is sorted by path,
 * and the record passes if the list is empty.
 */
#include "einvoice/model/record_schema.h"

#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>
#include <libxml/xmlregexp.h>
#include <memory>
#include <optional>
#include <set>
#include <span>

namespace orvedo::einvoice {

namespace {

constexpr int DEEPEST = 100; // a schema may refer to itself

bool has_type(const Json& value, const std::string& type)
{
    // 3.0 passes as an integer, 3.5 does not. A type name that is not listed here lets every value
    // through.
    return type == "object" ? value.is_object()
        : type == "array"   ? value.is_array()
        : type == "string"  ? value.is_string()
        : type == "number"  ? value.is_number()
        : type == "integer" ? value.is_number() && std::trunc(value.get<double>()) == value.get<double>()
        : type == "boolean" ? value.is_boolean()
        : type == "null"    ? value.is_null()
                            : true;
}

// One keyword of a schema and its test. What is measured is the number itself, or the length or
// count that the caller has taken.
struct Limit {
    const char* keyword;
    bool (*holds)(double measured, double limit);
    const char* complaint;
};

constexpr auto AT_LEAST = [](double measured, double limit) { return measured >= limit; };
constexpr auto AT_MOST = [](double measured, double limit) { return measured <= limit; };

constexpr Limit OF_NUMBERS[] = {
    {"minimum", AT_LEAST, "Die Zahl ist zu klein"},
    {"maximum", AT_MOST, "Die Zahl ist zu groß"},
    {"exclusiveMinimum", [](double number, double limit) { return number > limit; }, "Die Zahl ist zu klein"},
    {"exclusiveMaximum", [](double number, double limit) { return number < limit; }, "Die Zahl ist zu groß"},
    {"multipleOf",
        [](double number, double step) {
            // The quotient needs some tolerance: 0.3 / 0.1 gives 2.9999999999999996 and still
            // passes, while 0.35 / 0.1 is half a step off and fails. A step of zero or less
            // demands nothing.
            return step <= 0 || std::abs(number / step - std::round(number / step)) < 1e-9;
        },
        "Die Zahl ist kein Vielfaches"},
};
constexpr Limit OF_TEXTS[] = {
    {"minLength", AT_LEAST, "Der Text ist zu kurz"},
    {"maxLength", AT_MOST, "Der Text ist zu lang"},
};
constexpr Limit OF_LISTS[] = {
    {"minItems", AT_LEAST, "Die Liste ist zu kurz"},
    {"maxItems", AT_MOST, "Die Liste ist zu lang"},
};
constexpr Limit OF_RECORDS[] = {
    {"minProperties", AT_LEAST, "Es fehlen Angaben"},
    {"maxProperties", AT_MOST, "Es sind zu viele Angaben"},
};

// Only the regular expressions of XML know groups of letters such as "\p{L}". They always mean the whole
// text.
std::optional<bool> finds_letters(const std::string& text, std::string form)
{
    const bool from_start = form.starts_with('^');
    // An escaped dollar at the end means the character, not the end of the text.
    const bool to_end = form.ends_with('$') && !form.ends_with("\\$");
    // This syntax has no groups that open with "(?:", so they become plain ones.
    form = replace_all(form.substr(from_start, form.size() - from_start - to_end), "(?:", "(");
    // A side without an anchor is padded with anything, line breaks included: "^\p{L}" becomes
    // "(\p{L})[\s\S]*". The brackets hold a choice such as "a|b" together against the padding.
    const auto whole = (from_start ? "(" : "[\\s\\S]*(") + form + (to_end ? ")" : ")[\\s\\S]*");
    const auto bytes
        = [](const std::string& value) { return reinterpret_cast<const xmlChar*>(value.c_str()); };
    const std::unique_ptr<xmlRegexp, decltype(&xmlRegFreeRegexp)> compiled(
        xmlRegexpCompile(bytes(whole)), xmlRegFreeRegexp);
    const int found = compiled ? xmlRegexpExec(compiled.get(), bytes(text)) : -1;
    // 1 is a match and 0 is none; below zero, the form did not compile or the run failed.
    return found < 0 ? std::nullopt : std::optional(found == 1);
}

// Nothing for a form that can't be read.
std::optional<bool> has_form(const std::string& text, const std::string& form)
{
    // Lower case catches the negated "\P{" as well.
    if (to_lower(form).find("\\p{") != std::string::npos)
        return finds_letters(text, form);
    try {
        std::smatch found;
        return finds(text, found, std::regex(form));
    } catch (const std::regex_error&) {
        return std::nullopt;
    }
}

// One run of the check. It holds the schema by reference, so the schema must outlive it, and run
// hands the list of complaints away.
class SchemaCheck {
public:
    explicit SchemaCheck(const Json& schema) : root_(schema) { }

    std::vector<std::string> run(const Json& record)
    {
        check(record, root_, {}, 0);
        // The order is that of text, so "lines/10" comes before "lines/2". A stable sort keeps
        // complaints about one place in the order in which they were found.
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
        // Nested values use up depth as well as references do, so a very deeply nested record ends
        // here too.
        if (depth > DEEPEST)
            return add(path, "Das Schema verweist auf sich selbst");
        // A schema may be a bare true or false. False forbids the value; anything else that is not
        // an object demands nothing.
        if (schema == false)
            return add(path, "Diese Angabe ist nicht vorgesehen");
        if (!schema.is_object())
            return;
        // For "#" the pointer is empty and means the root. A place that the schema does not have
        // is passed over, and keywords beside the reference still count.
        if (const auto reference = text_at(schema, "$ref"); reference == "#" || reference.starts_with("#/"))
            if (const Json::json_pointer place(reference.substr(1)); root_.contains(place))
                check(value, root_.at(place), path, depth + 1);
        if (const auto& type = get(schema, "type"); !type.is_null()) {
            const auto types = type.is_array() ? type : Json::array({type});
            // A wrong type ends the check of this value, as the keywords below would only add
            // complaints that follow from it.
            if (std::ranges::none_of(types, [&](const Json& each) { return has_type(value, as_text(each)); }))
                return add(path, "Erwartet wird " + types.dump());
        }
        if (const auto& allowed = list_at(schema, "enum");
            !allowed.empty() && !std::ranges::count(allowed, value))
            add(path, "Erlaubt sind " + allowed.dump());
        if (const auto only = schema.find("const"); only != schema.end() && *only != value)
            add(path, "Erlaubt ist nur " + only->dump());
        check_choices(value, schema, path, depth);
        if (value.is_number())
            check_limits(value.get<double>(), OF_NUMBERS, schema, path);
        else if (value.is_string())
            check_text(value.get_ref<const std::string&>(), schema, path);
        else if (value.is_array())
            check_list(value, schema, path, depth);
        else if (value.is_object())
            check_members(value, schema, path, depth);
    }

    // Tries a schema out: complaints beyond the known number mean that it does not fit, and they
    // are removed again so that a failed choice leaves no trace.
    bool accepts(const Json& value, const Json& schema, int depth)
    {
        const auto known = errors_.size();
        check(value, schema, {}, depth + 1);
        const bool is_faultless = errors_.size() == known;
        errors_.resize(known);
        return is_faultless;
    }

    // The parts of allOf and the branch chosen by "if" report their own complaints, while anyOf,
    // oneOf and "not" give a single line on the outcome. With oneOf, a value that fits two choices
    // fails.
    void check_choices(const Json& value, const Json& schema, const std::string& path, int depth)
    {
        const auto fits = [&](const Json& choice) { return accepts(value, choice, depth); };
        for (const auto& part : list_at(schema, "allOf"))
            check(value, part, path, depth + 1);
        if (const auto& choices = list_at(schema, "anyOf");
            !choices.empty() && std::ranges::none_of(choices, fits))
            add(path, "Keine der erlaubten Formen passt");
        if (const auto& choices = list_at(schema, "oneOf");
            !choices.empty() && std::ranges::count_if(choices, fits) != 1)
            add(path, "Genau eine der erlaubten Formen muss passen");
        if (schema.contains("not") && fits(schema["not"]))
            add(path, "Diese Form ist nicht erlaubt");
        if (schema.contains("if"))
            if (const auto* rest = fits(schema["if"]) ? "then" : "else"; schema.contains(rest))
                check(value, schema[rest], path, depth + 1);
    }

    void check_limits(
        double measured, std::span<const Limit> limits, const Json& schema, const std::string& path)
    {
        // A limit that the schema does not give as a number is skipped. For -1 under a minimum of
        // 0 the line ends in "(minimum 0)".
        for (const auto& limit : limits)
            if (const auto& wanted = get(schema, limit.keyword);
                wanted.is_number() && !limit.holds(measured, wanted.get<double>()))
                add(path, std::string(limit.complaint) + " (" + limit.keyword + " " + wanted.dump() + ")");
    }

    void check_text(const std::string& text, const Json& schema, const std::string& path)
    {
        // Length is counted in code points, not bytes: "Maß" has three, though it takes four bytes
        // in UTF-8.
        check_limits(static_cast<double>(to_code_points(text).size()), OF_TEXTS, schema, path);
        const auto form = text_at(schema, "pattern");
        if (form.empty())
            return;
        const auto fits = has_form(text, form);
        // A form that can't be read is a complaint of its own, so the record does not pass with
        // its text unchecked.
        if (!fits)
            add(path, "Das Schema nennt eine Form, die nicht lesbar ist: " + form);
        else if (!*fits)
            add(path, "Der Text hat nicht die Form " + form);
    }

    void check_list(const Json& list, const Json& schema, const std::string& path, int depth)
    {
        check_limits(static_cast<double>(list.size()), OF_LISTS, schema, path);
        if (flag_at(schema, "uniqueItems") && std::set<Json>(list.begin(), list.end()).size() < list.size())
            add(path, "Die Liste nennt etwas mehrfach");
        // The first items have a schema each, and "items" holds for the rest: with two entries in
        // prefixItems, the item at index 2 is the first to meet "items".
        const auto& first = list_at(schema, "prefixItems");
        for (size_t i = 0; i < list.size(); ++i)
            if (i < first.size())
                check(list[i], first[i], below(path, std::to_string(i)), depth + 1);
            else if (schema.contains("items"))
                check(list[i], schema["items"], below(path, std::to_string(i)), depth + 1);
        if (schema.contains("contains")) {
            const auto found = std::ranges::count_if(
                list, [&](const Json& item) { return accepts(item, schema["contains"], depth); });
            // Unless the schema says otherwise, one fitting item is enough, and an empty list
            // fails.
            if (found < number_at(schema, "minContains", 1) || found > number_at(schema, "maxContains", 1e9))
                add(path, "Die Liste enthält nicht, was verlangt wird");
        }
    }

    void check_members(const Json& record, const Json& schema, const std::string& path, int depth)
    {
        check_limits(static_cast<double>(record.size()), OF_RECORDS, schema, path);
        require(record, list_at(schema, "required"), path);
        for (const auto& [key, needed] : object_at(schema, "dependentRequired").items())
            if (record.contains(key))
                require(record, needed, path);
        for (const auto& [key, rest] : object_at(schema, "dependentSchemas").items())
            if (record.contains(key))
                check(record, rest, path, depth + 1);
        const auto& properties = object_at(schema, "properties");
        for (const auto& [key, value] : record.items()) {
            const auto place = below(path, key);
            const auto known = properties.find(key);
            bool is_described = known != properties.end();
            if (is_described)
                check(value, *known, place, depth + 1);
            // Each pattern that matches applies, in addition to an entry under "properties". A
            // pattern that can't be read matches no key here.
            for (const auto& [form, rest] : object_at(schema, "patternProperties").items())
                if (has_form(key, form).value_or(false)) {
                    is_described = true;
                    check(value, rest, place, depth + 1);
                }
            // This is for keys that neither a name nor a pattern has claimed. If it is false, each
            // such key gets a complaint at its own place.
            if (!is_described && schema.contains("additionalProperties"))
                check(value, schema["additionalProperties"], place, depth + 1);
            if (schema.contains("propertyNames"))
                check(key, schema["propertyNames"], place, depth + 1);
        }
    }

    // The complaint stands at the record, since a missing key has no place of its own.
    void require(const Json& record, const Json& keys, const std::string& path)
    {
        for (const auto& key : keys)
            if (!record.contains(as_text(key)))
                add(path, "Es fehlt „" + as_text(key) + "“");
    }

    // At the root the name stands alone: first "lines", then "lines/0".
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
    // The change below is made to a copy, so the caller's schema keeps its own rule.
    auto relaxed = schema;
    // The last step is the key of BT-130 in the table of terms. If that key is renamed there, the
    // unit is no longer relaxed here.
    const Json::json_pointer unit("/properties/lines/items/properties/Invoicedquantityunitofmeasurecode");
    if (relax_known_type_issues && relaxed.contains(unit))
        relaxed[unit]["type"] = {"string", "null"};
    auto errors = SchemaCheck(relaxed).run(cdm);
    return {errors.empty(), std::move(errors)};
}

}
