/*
 * Reads the installed XRechnung specification files and answers lookups for fields, mappings and
 * preflight rules. SpecLoader reads each of these three lists on first use and keeps it until
 * clear_cache; the dictionary and the schema are read anew on every call. The lookups return
 * pointers and references into the kept lists, so these must not be used after clearing. Apart
 * from the files, field_catalog builds a catalog from the program's own terms, and
 * check_installed_rules tests an invoice against the loaded rules that have a test here.
 */
#include "einvoice/model/installed_specification.h"

#include "einvoice/model/terms.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/matching.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

constexpr const char* FIELDS = "ui_field_definitions_xrechnung_3_0_2.json";
constexpr const char* MAPPINGS = "generator_mapping_xrechnung_3_0_2.json";
constexpr const char* RULES = "preflight_rules_xrechnung_3_0_2_required_codelists_cius.json";
constexpr const char* DICTIONARY = "cdm_dictionary_xrechnung_3_0_2.json";
constexpr const char* SCHEMA = "cdm_schema_xrechnung_3_0_2.json";

// Every invoice names them.
constexpr std::string_view MANDATORY[]
    = {"BT-1", "BT-2", "BT-3", "BT-5", "BT-10", "BT-24", "BT-27", "BT-34", "BT-37", "BT-38", "BT-40", "BT-41",
        "BT-42", "BT-43", "BT-44", "BT-49", "BT-52", "BT-53", "BT-55", "BT-81", "BT-106", "BT-109", "BT-112",
        "BT-115", "BT-126", "BT-129", "BT-130", "BT-131", "BT-146", "BT-151", "BT-153"};

const char* type_name(Kind kind)
{
    // Every kind other than text and date is given as "decimal".
    return kind == Kind::text ? "string" : kind == Kind::date ? "date" : "decimal";
}

// Conditions tell elements apart when they are written; a list of places needs only the path.
Json target(const std::string& path)
{
    return path.empty() ? Json::array() : Json::array({without_enclosed(path, "[", "]")});
}

PreflightRule read_rule(const Json& entry)
{
    PreflightRule rule{.id = text_at(entry, "id"), .severity = text_at(entry, "severity", "error")};
    // Rules come in two shapes. One with a description or a check is taken over as it stands; any
    // other gets its text put together from its parts below.
    if (entry.contains("description") || entry.contains("check")) {
        rule.description = text_at(entry, "description");
        rule.check = text_at(entry, "check");
        for (const auto& term : list_at(entry, "bt_refs"))
            rule.bt_refs.push_back(as_text(term));
        return rule;
    }
    const auto term = text_at(entry, "bt");
    std::vector<std::string> parts;
    for (const auto& part : {term, text_at(entry, "cdm_path"), text_at(entry, "type")})
        if (!part.empty())
            parts.push_back(part);
    // An entry with bt "BT-5", type "codelist" and codelist_ref "X" but no path gives "BT-5 |
    // codelist | CodeList X".
    for (const auto& [label, key] : {std::pair("CodeList ", "codelist_ref"), {"Pattern ", "pattern"}})
        if (const auto value = text_at(entry, key); !value.empty())
            parts.push_back(label + value);
    // The entry's own message comes first, then the joined parts, and the id when there is nothing
    // else.
    rule.description = text_or(text_at(entry, "message"), text_or(join(parts, " | "), rule.id));
    rule.check = text_at(entry, "type", "preflight");
    if (!term.empty())
        rule.bt_refs = {term};
    return rule;
}

// A later entry replaces an earlier one of the same name.
template <class Entry>
const Entry* last_with(const std::vector<Entry>& entries, std::string Entry::*member, std::string_view wanted)
{
    // The search runs from the end so that the last match wins. The result points into `entries`
    // and is valid only while that vector is unchanged.
    const auto found = std::find_if(
        entries.rbegin(), entries.rend(), [&](const Entry& entry) { return entry.*member == wanted; });
    return found == entries.rend() ? nullptr : &*found;
}

std::string tooltip_of(const FieldDefinition* field)
{
    // A field that was not found gives an empty text, so callers can pass on a lookup's result
    // unchecked. The label stands in when there is no help.
    return field ? field->id + ": " + text_or(field->help, field->label) : std::string();
}

bool is_broken(const EInvoice& invoice, std::string_view rule)
{
    // The id alone selects the test; the rule's `check` text is not evaluated. An id without a
    // branch here counts as not broken.
    const auto& seller = invoice.seller;
    if (rule == "BR-DE-1")
        return invoice.buyer_reference.empty();
    // This concerns German sellers only, and either a VAT id starting with "DE" or a tax
    // registration is enough. A seller in "DE" with neither breaks the rule.
    if (rule == "BR-DE-16")
        return seller.country_code == "DE" && !seller.vat_id.starts_with("DE")
            && seller.tax_registration.empty();
    return rule == "BR-DE-17" && seller.email.empty();
}

}

Json field_catalog()
{
    auto fields = Json::array();
    std::set<std::string> groups;
    for (const auto& term : all_terms()) {
        groups.insert(term.group);
        const bool is_mandatory = std::ranges::count(MANDATORY, term.number) > 0;
        // A "[]" in the key marks a term inside a list. Together with the mandatory numbers this
        // gives "1..1" for a mandatory single term and "0..n" for an optional one in a list.
        const bool repeats = term.key.find("[]") != std::string::npos;
        fields.push_back({{"key", term.key}, {"group_id", text_or(term.group, "BG-0")},
            {"type", type_name(term.kind)},
            {"cardinality", fmt::format("{}..{}", is_mandatory ? 1 : 0, repeats ? "n" : "1")},
            {"required_in", is_mandatory ? Json::array({"B2G_XRECHNUNG", "B2B_XRECHNUNG"}) : Json::array()},
            {"forbidden_in", Json::array()}, {"spec_ref", {{"bt", term.number}}}, {"codelist_ref", nullptr},
            {"aliases", Json::array()}, {"title_de", term.name},
            {"targets", {{"ubl", target(term.ubl)}, {"cii", target(term.cii)}}}});
    }
    // Terms without a group have put an empty name into the set. Their fields show "BG-0" instead,
    // and that name is not listed among the groups.
    groups.erase("");
    return {
        {"meta",
            {{"id", "orvedo-terms"}, {"version", "1.0"}, {"spec", "XRechnung"}, {"spec_version", "3.0.2"}}},
        {"profiles", {"B2G_XRECHNUNG", "B2B_XRECHNUNG"}}, {"groups", groups}, {"fields", std::move(fields)}};
}

SpecLoader::SpecLoader(std::filesystem::path folder)
    : folder_(folder.empty() ? get_resource_path("project") : std::move(folder))
{
}

Json SpecLoader::read(const char* name) const
{
    auto file = read_json_file(folder_ / name);
    if (!file.ok())
        throw std::runtime_error("Specification file missing or damaged: " + from_path(folder_ / name));
    return std::move(file.value);
}

Json SpecLoader::read_list(const char* name, const char* key) const
{
    auto file = read(name);
    // A file that is valid JSON but lacks the list is an error, so it is not mistaken for a
    // specification without entries.
    if (!get(file, key).is_array())
        throw std::runtime_error(fmt::format("Specification file without {}: {}", key, name));
    return std::move(file[key]);
}

const std::vector<FieldDefinition>& SpecLoader::get_all_fields()
{
    // An empty list means "not read yet", which is also how clear_cache makes the next call read
    // the file again.
    if (!fields_.empty())
        return fields_;
    // The fields are collected in a local list and stored only at the end. If an entry is refused
    // halfway, the cache stays empty and no partial list is ever returned.
    std::vector<FieldDefinition> fields;
    for (const auto& entry : read_list(FIELDS, "fields")) {
        // The two members not named here, codelist_ref and help, are optional.
        for (const auto* key :
            {"id", "key", "label", "section", "path", "required", "widget", "datatype", "cardinality"})
            if (is_missing(entry, key))
                throw std::runtime_error(fmt::format("A field without {}: {}", key, entry.dump()));
        // The values are matched to the members of FieldDefinition by position, so their order
        // must follow its declaration.
        fields.push_back({text_at(entry, "id"), text_at(entry, "key"), text_at(entry, "label"),
            text_at(entry, "section"), text_at(entry, "path"), flag_at(entry, "required"),
            text_at(entry, "widget"), get(entry, "datatype"), text_at(entry, "cardinality"),
            text_at(entry, "codelist_ref"), text_at(entry, "help")});
    }
    return fields_ = std::move(fields);
}

std::vector<FieldDefinition> SpecLoader::get_fields_for_section(std::string_view section)
{
    // This is a copy, so erasing from it leaves the cached list whole.
    auto fields = get_all_fields();
    std::erase_if(fields, [&](const auto& field) { return field.section != section; });
    return fields;
}

std::vector<FieldDefinition> SpecLoader::get_required_fields(std::string_view section)
{
    // An empty section stands for all sections. Either way the result is a copy that can be
    // filtered.
    auto fields = section.empty() ? get_all_fields() : get_fields_for_section(section);
    std::erase_if(fields, [](const auto& field) { return !field.required; });
    return fields;
}

std::set<std::string> SpecLoader::get_all_sections()
{
    std::set<std::string> sections;
    for (const auto& field : get_all_fields())
        sections.insert(field.section);
    return sections;
}

const FieldDefinition* SpecLoader::get_field(std::string_view id_or_key)
{
    const auto& fields = get_all_fields();
    // An id goes before a key: the key is only tried if no field has this id.
    const auto* field = last_with(fields, &FieldDefinition::id, id_or_key);
    return field ? field : last_with(fields, &FieldDefinition::key, id_or_key);
}

const FieldDefinition* SpecLoader::get_field_by_label(std::string_view label)
{
    const auto& fields = get_all_fields();
    // Unlike get_field, this takes the first match when a label occurs more than once.
    const auto field = std::ranges::find(fields, label, &FieldDefinition::label);
    return field == fields.end() ? nullptr : &*field;
}

std::string SpecLoader::get_field_tooltip(std::string_view label)
{
    return tooltip_of(get_field_by_label(label));
}

std::string SpecLoader::get_field_tooltip_by_id(std::string_view id_or_key)
{
    return tooltip_of(get_field(id_or_key));
}

std::map<std::string, std::string> SpecLoader::get_all_tooltips()
{
    std::map<std::string, std::string> tooltips;
    // Labels are the keys of the map, so of several fields with the same label the last one's
    // tooltip remains.
    for (const auto& field : get_all_fields())
        tooltips[field.label] = tooltip_of(&field);
    return tooltips;
}

const GeneratorMapping* SpecLoader::get_mapping(std::string_view bt_id)
{
    if (mappings_.empty())
        for (const auto& entry : read_list(MAPPINGS, "mappings"))
            mappings_.push_back({text_at(entry, "id"), text_at(entry, "cdm.key"), text_at(entry, "cdm.path"),
                text_at(entry, "targets.UBL.path"), text_at(entry, "targets.CII.path"),
                text_at(entry, "transform.type")});
    // Null means that the file has no mapping for this id; get_ubl_path turns that into an empty
    // text.
    return last_with(mappings_, &GeneratorMapping::id, bt_id);
}

std::string SpecLoader::get_ubl_path(std::string_view bt_id)
{
    const auto* mapping = get_mapping(bt_id);
    return mapping ? mapping->ubl_path : std::string();
}

const std::vector<PreflightRule>& SpecLoader::get_all_preflight_rules()
{
    if (!rules_.empty())
        return rules_;
    const auto file = read(RULES);
    for (const auto& entry : list_at(file, "rules"))
        rules_.push_back(read_rule(entry));
    return rules_;
}

const PreflightRule* SpecLoader::get_preflight_rule(std::string_view rule_id)
{
    return last_with(get_all_preflight_rules(), &PreflightRule::id, rule_id);
}

void SpecLoader::clear_cache()
{
    // Pointers and references handed out earlier by the lookups become invalid here.
    fields_.clear();
    mappings_.clear();
    rules_.clear();
}

Json SpecLoader::get_cdm_dictionary() const
{
    return read(DICTIONARY);
}

Json SpecLoader::get_cdm_schema() const
{
    return read(SCHEMA);
}

Findings check_installed_rules(const EInvoice& invoice, const std::vector<PreflightRule>& rules)
{
    Findings findings;
    for (const auto& rule : rules) {
        // Only rules of severity "error" are tested. read_rule sets that value when an entry names
        // none, so such entries are included.
        if (rule.severity != "error" || !is_broken(invoice, rule.id))
            continue;
        // A rule may refer to several terms, but the finding names the first. Without a term, the
        // field name stays empty too.
        const auto term = rule.bt_refs.empty() ? std::string() : rule.bt_refs.front();
        findings.push_back({.rule = rule.id,
            .term = term,
            .field = term.empty() ? "" : term_name(term),
            .message = rule.description});
    }
    return findings;
}

}
