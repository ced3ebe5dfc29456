#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::pdf {

// German: names the file and the line.
struct TemplateError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// What a template hands to a function or filter; what it leaves out is null.
class TemplateArguments {
public:
    explicit TemplateArguments(std::vector<const Json*> values) : values_(std::move(values)) { }

    const Json& operator[](size_t index) const;

private:
    std::vector<const Json*> values_;
};

struct TemplateFunction {
    std::vector<std::string> parameters; // for calls by name
    std::function<Json(const TemplateArguments&)> body;
};
using TemplateFunctions = std::map<std::string, TemplateFunction, std::less<>>;

// Fills text templates with the values of a record: {{ expressions | filters }}, {% if %}, {% for %},
// {% set %}, {% include %} and {# comments #}. Values are escaped for HTML unless they pass the filter
// `safe`. Block tags leave neither indentation nor line ends behind. A name that the record lacks is empty.
class TemplateEngine {
public:
    // Templates come from this folder only.
    explicit TemplateEngine(std::filesystem::path folder = {});

    void add_function(const std::string& name, TemplateFunction function)
    {
        functions_[name] = std::move(function);
    }
    // The value before the bar is the first argument.
    void add_filter(const std::string& name, TemplateFunction filter) { filters_[name] = std::move(filter); }

    // Templates may also reach the whole record by a name, unless it has a member of that name.
    std::string render(
        const std::string& file_name, const Json& record, const std::string& record_name = {}) const;
    std::string render_text(
        const std::string& source, const Json& record, const std::string& record_name = {}) const;

private:
    std::filesystem::path folder_;
    TemplateFunctions functions_;
    TemplateFunctions filters_;
};

// `upper`, `default`, `join` and the other filters that every template may use.
TemplateFunctions common_filters();

}
