#pragma once

#include "einvoice/model/einvoice.h"
#include "einvoice/model/finding.h"

#include <filesystem>

// Descriptions of the specification as files: one that the program writes of itself, and those that may be
// installed beside it.
namespace orvedo::einvoice {

// The table of terms as `field_catalog.json`, from which the catalogues of a bundle are made.
Json field_catalog();

struct FieldDefinition {
    std::string id; // "BT-1"
    std::string key;
    std::string label;
    std::string section;
    std::string help;
    bool required = false;
};

struct PreflightRule {
    std::string id;
    std::string description;
    std::string check;
    std::string severity = "error";
    std::vector<std::string> bt_refs;
};

// The installed files. Each is read when it is first asked for; a missing or damaged one throws
// std::runtime_error, and the program's own lists serve.
class SpecLoader {
public:
    // The program's folder `project` unless another is named.
    explicit SpecLoader(std::filesystem::path folder = {});

    const std::vector<FieldDefinition>& get_all_fields();
    const FieldDefinition* get_field(std::string_view id_or_key);
    std::string get_field_tooltip(std::string_view label);
    const std::vector<PreflightRule>& get_all_preflight_rules();
    // Where a term goes in UBL; empty when the file does not say.
    std::string get_ubl_path(std::string_view bt_id);
    Json get_cdm_dictionary() const;
    Json get_cdm_schema() const;

private:
    Json read(const char* name) const;

    std::filesystem::path folder_;
    std::vector<FieldDefinition> fields_;
    std::vector<PreflightRule> rules_;
};

// What the installed rules object to. Rules that the program does not know say nothing.
Findings check_installed_rules(const EInvoice& invoice, const std::vector<PreflightRule>& rules);

}
