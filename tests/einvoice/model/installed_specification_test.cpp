/*
 * Compares the stored field catalogue with the table of terms in the code and checks how
 * SpecLoader reads installed definitions from a folder. One loader is used throughout the second
 * test while the files appear, change and vanish below it, so the order of the steps matters: it
 * shows when files are read and how long the result is kept.
 */
#include "einvoice/model/installed_specification.h"

#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

TEST(Specification, TheFieldCatalogueIsTheTableOfTerms)
{
    const auto path = get_resource_path("xml_generator/xsd_driven/autogen/catalog/field_catalog.json");
    EXPECT_EQ(read_json_file(path).value, field_catalog()) << "write the table of terms anew to " << path;
}

TEST(Specification, InstalledFilesAreReadWhenTheyAreThere)
{
    const test::TemporaryAppData data;
    const auto folder = data.scratch();
    // An empty folder is no error yet; the first question to the loader is.
    SpecLoader specification(folder);
    EXPECT_THROW(specification.get_all_fields(), std::runtime_error);

    const auto fields = folder / "ui_field_definitions_xrechnung_3_0_2.json";
    // Neither a missing list nor a field with only some of its keys is accepted. The failure must
    // not be remembered, since the same loader reads the corrected file next.
    for (const auto* incomplete : {"{}", R"({"fields": [{"id": "BT-1", "key": "Invoicenumber"}]})"}) {
        test::write_text(fields, incomplete);
        EXPECT_THROW(specification.get_all_fields(), std::runtime_error) << incomplete;
    }
    // Only the second field has a help text; the tooltip of the first falls back to its label.
    test::write_text(fields, R"({"fields": [
        {"id": "BT-1", "key": "Invoicenumber", "label": "Nummer", "section": "Kopf", "path": "invoice",
            "required": true, "widget": "entry", "datatype": "string", "cardinality": "1..1"},
        {"id": "BT-22", "key": "Invoicenote", "label": "Notiz", "section": "Fuß", "path": "invoice",
            "required": false, "widget": "text", "datatype": "string", "cardinality": "0..1", "help": "Frei"}]})");
    const auto mappings = folder / "generator_mapping_xrechnung_3_0_2.json";
    test::write_text(mappings, "{}");
    EXPECT_THROW(specification.get_mapping("BT-1"), std::runtime_error);
    test::write_text(
        mappings, R"({"mappings": [{"id": "BT-1", "cdm": {"key": "Invoicenumber", "path": "invoice"},
        "targets": {"UBL": {"path": "cbc:ID"}}}]})");
    // The rules name their terms in two ways, bt_refs and bt. The second has no description, so
    // one is put together from its term, type and code list.
    test::write_text(folder / "preflight_rules_xrechnung_3_0_2_required_codelists_cius.json",
        R"({"rules": [{"id": "BR-DE-1", "description": "Leitweg-ID fehlt", "bt_refs": ["BT-10"]},
            {"id": "R1", "bt": "BT-5", "type": "codelist", "codelist_ref": "ISO4217"}]})");
    // A field is found by its number as well as by its key.
    EXPECT_EQ(specification.get_field("BT-1"), specification.get_field("Invoicenumber"));
    EXPECT_EQ(specification.get_field_tooltip("Nummer"), "BT-1: Nummer");
    EXPECT_EQ(specification.get_field_tooltip_by_id("Invoicenote"), "BT-22: Frei");
    EXPECT_EQ(specification.get_all_tooltips().at("Notiz"), "BT-22: Frei");
    // Sorted by name, not in the order of the file.
    EXPECT_THAT(specification.get_all_sections(), testing::ElementsAre("Fuß", "Kopf"));
    EXPECT_EQ(specification.get_fields_for_section("Fuß").at(0).id, "BT-22");
    EXPECT_EQ(specification.get_required_fields().size(), 1u);
    EXPECT_TRUE(specification.get_required_fields("Fuß").empty());
    EXPECT_EQ(specification.get_mapping("BT-1")->cdm_path, "invoice");
    EXPECT_EQ(specification.get_ubl_path("BT-1"), "cbc:ID");
    EXPECT_EQ(specification.get_preflight_rule("R1")->check, "codelist");
    const auto& rules = specification.get_all_preflight_rules();
    EXPECT_EQ(rules.at(1).description, "BT-5 | codelist | CodeList ISO4217");
    // For an empty invoice only the missing reference is reported. Its label cannot come from the
    // installed fields, which do not include BT-10.
    const auto findings = check_installed_rules({}, rules);
    ASSERT_EQ(findings.size(), 1u);
    EXPECT_EQ(findings[0].field, "Käuferreferenz / Leitweg-ID");

    std::filesystem::remove(fields);
    // Still answered from memory after the file is gone; only clear_cache() makes the loader go
    // back to the folder, and fail.
    EXPECT_EQ(specification.get_field_count(), 2u);
    specification.clear_cache();
    EXPECT_THROW(specification.get_field_count(), std::runtime_error);
}

}
