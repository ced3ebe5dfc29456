#include "pdf/letter/context_lines.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/stored_number.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_context_mapper");

constexpr size_t LONGEST_UNIT_WORD = 16;

constexpr std::pair<std::string_view, std::string_view> UNIT_LABELS[] = {
    {"C62", "Stk."},
    {"H87", "Stk."},
    {"HOR", "Std."},
    {"HUR", "Std."},
    {"DAY", "Tag"},
    {"MON", "Monat"},
    {"ANN", "Jahr"},
    {"KGM", "kg"},
    {"GRM", "g"},
    {"LTR", "l"},
    {"MTK", "m²"},
    {"MTR", "m"},
    {"NAR", "Pauschal"},
};

std::string_view label_of_code(const std::string& code)
{
    for (const auto& [unit, label] : UNIT_LABELS)
        if (unit == code)
            return label;
    return {};
}

double number(const Json& line, std::initializer_list<std::string_view> keys)
{
    for (const auto key : keys) {
        const auto& value = get(line, key);
        if (is_unset(value))
            continue;
        const auto number = sales::stored_number(value);
        if (!number)
            throw sales::MalformedSnapshot(fmt::format("{} ist keine Zahl", key));
        return number->to_double();
    }
    return 0.0;
}

Json first_set(const Json& line, std::initializer_list<std::string_view> keys, Json otherwise)
{
    for (const auto key : keys)
        if (const auto& value = get(line, key); !is_unset(value))
            return value;
    return otherwise;
}

// Only a line that lacks the key counts as taxed at the standard rate.
Json category(const Json& line, std::string_view key, std::string_view older_key)
{
    if (const auto& value = get(line, key); !is_unset(value))
        return value;
    return is_missing(line, older_key) ? Json("S") : get(line, older_key);
}

Json map_line(const Json& line, size_t position)
{
    if (!line.is_object())
        throw sales::MalformedSnapshot("eine Position ist kein Datensatz");
    const auto line_no = first_set(line, {"line_no"}, position);
    const double rate = number(line, {"tax_rate"});
    const double quantity = number(line, {"quantity"});
    const double unit_price = number(line, {"unit_price"});
    double net = number(line, {"net_amount", "amount_net"});
    // A position given away has a net amount of 0, and a discount that says so.
    if (net == 0.0 && number(line, {"discount_amount"}) == 0.0) {
        net = quantity * unit_price;
        if (net > 0)
            LOG.warning("Line {}: net_amount fehlt, berechnet aus qty*unit_price = {}", as_text(line_no),
                fixed_text(net, 2));
    }
    double vat = number(line, {"vat_amount"});
    if (vat == 0.0 && net > 0 && rate > 0)
        vat = net * rate / 100;
    const double gross = number(line, {"gross_amount"});
    const auto unit = unit_label(trimmed_at(line, "unit"), trimmed_at(line, "unit_code"));

    Json result = {
        {"line_no", line_no},
        {"position", first_set(line, {"position", "line_no"}, position)},
        {"name", text_at(line, "name")},
        {"description", first_text(line, {"description", "name"})},
        {"quantity", quantity},
        {"invoiced_quantity", number(line, {"invoiced_quantity", "quantity"})},
        {"unit", unit},
        {"unit_code", unit},
        {"unit_price", unit_price},
        {"price", number(line, {"price", "unit_price"})},
        {"line_extension_amount_per_unit", number(line, {"line_extension_amount_per_unit", "unit_price"})},
        {"line_total", first_set(line, {"line_total"}, net)},
        {"net_amount", net},
        {"amount_net", net},
        {"line_extension_amount", first_set(line, {"line_extension_amount"}, net)},
        {"vat_amount", vat},
        {"gross_amount", gross == 0.0 ? net + vat : gross},
        {"tax_rate", rate},
        {"vat_rate", rate},
        {"tax_percent", rate},
        {"tax_category_code", category(line, "tax_category_code", "vat_category_code")},
        {"vat_category_code", category(line, "vat_category_code", "tax_category_code")},
        {"discount_percent", number(line, {"discount_percent"})},
        {"discount_amount", number(line, {"discount_amount"})},
    };
    for (const auto* key :
        {"item_id", "product_code", "notes", "vat_exempt_reason_text", "vat_exempt_reason_code",
            "exempt_reason", "exempt_code", "project_ref", "period_start", "period_end"})
        result[key] = first_set(line, {key}, "");
    result["line_allowances"] = list_at(line, "line_allowances");
    result["line_charges"] = list_at(line, "line_charges");
    return result;
}

}

Json map_lines(const Json& lines)
{
    if (!lines.is_array() && !lines.is_null())
        throw sales::MalformedSnapshot("lines ist keine Liste");
    auto result = Json::array();
    for (const auto& line : lines)
        result.push_back(map_line(line, result.size() + 1));
    return result;
}

std::string unit_label(const std::string& unit, const std::string& unit_code)
{
    const auto upper = to_upper(unit);
    if (const auto label = label_of_code(upper); !label.empty())
        return std::string(label);
    const auto code = to_upper(unit_code);
    if (!unit.empty() && upper != code && to_code_points(unit).size() <= LONGEST_UNIT_WORD)
        return unit;
    if (const auto label = label_of_code(code.empty() ? upper : code); !label.empty())
        return std::string(label);
    return unit.empty() ? "Stk." : unit;
}

}
