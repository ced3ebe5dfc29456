#pragma once

#include "einvoice/model/einvoice.h"
#include "einvoice/model/finding.h"

#include <filesystem>
#include <map>
#include <set>

// Descriptions of the specification as files: one that the program writes of itself, and those that may be
// installed beside it.
namespace orvedo::einvoice {

struct FieldDefinition {
    std::string id; // "BT-1"
    std::string key;
    std::string label;
    std::string section;
    std::string path;
    bool required = false;
    std::string widget;
    Json datatype;
    std::string cardinality;
    std::string codelist_ref; // may be empty, as may the help
    std::string help;
};

// Where a term stands in the record and where it goes.
struct GeneratorMapping {
    std::string id;
    std::string cdm_key;
    std::string cdm_path;
    std::string ubl_path; // empty when the file does not say, as are the last two
    std::string cii_path;
    std::string transform_type;
};

struct PreflightRule {
    std::string id;
    std::string description;
    std::string check;
    std::string severity = "error";
    std::vector<std::string> bt_refs;
};

// The installed files. Each is read when it is first asked for; a missing, damaged or incomplete one throws
// std::runtime_error, and the program's own lists serve. Pointers hold until `clear_cache`.
class SpecLoader {
public:
    // The program's folder `project` unless another is named.
    explicit SpecLoader(std::filesystem::path folder = {});

    const std::vector<PreflightRule>& get_all_preflight_rules();

    // Called by nothing yet.
    const std::vector<FieldDefinition>& get_all_fields();
    std::vector<FieldDefinition> get_fields_for_section(std::string_view section);
    std::vector<FieldDefinition> get_required_fields(std::string_view section = {}); // of all without one
    std::set<std::string> get_all_sections();
    size_t get_field_count() { return get_all_fields().size(); }
    const FieldDefinition* get_field(std::string_view id_or_key);
    const FieldDefinition* get_field_by_label(std::string_view label);

    // "BT-1: Fortlaufende Nummer der Rechnung"; empty for an unknown field.
    std::string get_field_tooltip(std::string_view label);
    std::string get_field_tooltip_by_id(std::string_view id_or_key);
    std::map<std::string, std::string> get_all_tooltips(); // by label

    const GeneratorMapping* get_mapping(std::string_view bt_id);
    std::string get_ubl_path(std::string_view bt_id);

    const PreflightRule* get_preflight_rule(std::string_view rule_id);
    Json get_cdm_dictionary() const;
    Json get_cdm_schema() const;

    void clear_cache();

private:
    Json read(const char* name) const;
    // Called by nothing yet: it serves what waits above.
    Json read_list(const char* name, const char* key) const;

    std::filesystem::path folder_;
    std::vector<FieldDefinition> fields_;
    std::vector<GeneratorMapping> mappings_;
    std::vector<PreflightRule> rules_;
};

// What the installed rules object to. Rules that the program does not know say nothing.
Findings check_installed_rules(const EInvoice& invoice, const std::vector<PreflightRule>& rules);

// Called by nothing yet.
// The table of terms as `field_catalog.json`, from which the catalogues of a bundle are made.
Json field_catalog();

}
