/*
 * Translates the field catalogue into the source text of a flat C++ struct and into a JSON
 * description of a form. Both walk through sorted_fields and look up types in one table, so member
 * types and widgets come from the same row. Nothing is written to disk here; the callers save what
 * is returned. The form also depends on a profile, which is settled first because it decides which
 * fields are required.
 */
#include "einvoice/bundles/generated_forms.h"

#include "einvoice/bundles/plans.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

constexpr const char* USUAL_PROFILE = "B2G_XRECHNUNG";

struct TypeOfTerm {
    std::string_view name;
    const char* member;
    const char* widget;
};

// The string row must stay first: type_of falls back to it for unknown types.
constexpr TypeOfTerm TYPES[]
    = {{"string", "std::string", "text"}, {"code", "std::string", "select"}, {"decimal", "Decimal", "number"},
        {"integer", "long long", "number"}, {"boolean", "bool", "checkbox"}, {"date", "Date", "date"},
        {"datetime", "std::chrono::system_clock::time_point", "datetime"}, {"object", "Json", "object"}};

const TypeOfTerm& type_of(const Json& field)
{
    const auto type = std::ranges::find(TYPES, text_at(field, "type", "string"), &TypeOfTerm::name);
    return type == std::end(TYPES) ? TYPES[0] : *type;
}

std::string member_name(const std::string& key)
{
    std::string name;
    // The brackets go first, then dots and hyphens become underscores: lines[].net-price gives
    // lines_net_price.
    for (const char letter : replace_all(key, "[]", ""))
        name += letter == '.' || letter == '-' ? '_' : letter;
    return name;
}

Json profiles_of(const Json& catalog)
{
    auto profiles = Json::array();
    for (const auto& profile : list_at(catalog, "profiles")) {
        // A profile may be an object or a bare id. Without a label the id serves as one; without
        // an id the entry is dropped.
        const auto id = profile.is_object() ? trimmed_at(profile, "id") : as_text(profile);
        const auto label = profile.is_object() ? first_text(profile, {"label", "label_de", "label_en"}) : id;
        if (!id.empty())
            profiles.push_back({{"id", id}, {"label", text_or(label, id)}});
    }
    return profiles;
}

bool has_profile(const Json& profiles, const std::string& id)
{
    return std::ranges::any_of(profiles, [&](const Json& profile) { return text_at(profile, "id") == id; });
}

Json form_field(const Json& field, const std::string& profile)
{
    const auto key = text_at(field, "key");
    const auto codes = first_text(field, {"codelist_ref", "codelist"});
    // Its end decides whether the field is repeatable: 0..n and 1..n are, 1..1 is not.
    const auto cardinality = text_at(field, "cardinality", "0..1");
    const auto& type = type_of(field);
    // A select needs a list to choose from, so a code without one is asked for as text.
    const bool is_free_code = type.name == "code" && codes.empty();
    return {{"key", key}, {"label_de", text_at(field, "title_de", key)},
        {"label_en", text_or(first_text(field, {"title_en", "title_de"}), key)},
        {"group_id", get(field, "group_id")}, {"type", text_at(field, "type", "string")},
        {"widget", is_free_code ? "text" : type.widget}, {"repeatable", cardinality.ends_with("..n")},
        {"required", std::ranges::count(list_at(field, "required_in"), Json(profile)) > 0},
        {"codelist_ref", text_or_null(codes)}, {"spec_ref", get(field, "spec_ref")},
        {"cardinality", cardinality}};
}

}

std::string generate_record(const Json& catalog, const std::string& class_name)
{
    auto text
        = fmt::format("// Flat CDM model generated from field_catalog.json.\nstruct {} {{\n", class_name);
    for (const auto& field : sorted_fields(catalog)) {
        const auto cardinality = trimmed_at(field, "cardinality");
        const auto* type = type_of(field).member;
        // An ending of ..n becomes a vector, exactly 1..1 a plain member, and all else, a missing
        // cardinality included, an optional: a decimal with 0..1 is an optional Decimal.
        text += fmt::format("    {} {}; // {} — {}\n",
            cardinality.ends_with("..n") ? fmt::format("std::vector<{}>", type)
                : cardinality == "1..1"  ? type
                                         : fmt::format("std::optional<{}>", type),
            member_name(text_at(field, "key")), text_at(field, "spec_ref.bt"),
            first_text(field, {"title_en", "title_de"}));
    }
    return text + "};\n";
}

Json build_ui_schema(const Json& catalog, const Json& code_lists, const std::string& profile)
{
    const auto profiles = profiles_of(catalog);
    auto chosen = trimmed(profile);
    // With no profiles listed the usual one is taken as it is; with a list that lacks it, the
    // first entry.
    if (chosen.empty())
        chosen = profiles.empty() || has_profile(profiles, USUAL_PROFILE) ? USUAL_PROFILE
                                                                          : text_at(profiles.front(), "id");
    // A catalogue without profiles accepts any name, as there is nothing to compare it with.
    if (!profiles.empty() && !has_profile(profiles, chosen))
        throw std::runtime_error(fmt::format("Unknown profile '{}'.", chosen));
    auto fields = Json::array();
    for (const auto& field : sorted_fields(catalog))
        if (!text_at(field, "key").empty())
            fields.push_back(form_field(field, chosen));
    // Anything but an array, such as a missing entry, becomes an empty array, so that readers can
    // loop over it.
    const auto& groups = get(catalog, "groups");
    return {{"meta",
                {{"source_catalog", get_path(catalog, "meta.id")},
                    {"catalog_version", get_path(catalog, "meta.version")}, {"profile_id", chosen}}},
        {"profiles", profiles}, {"groups", groups.is_array() ? groups : Json::array()},
        {"fields", std::move(fields)}, {"codelists", code_lists}};
}

}
