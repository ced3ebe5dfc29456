/*
 * Tests that the JSON field catalogue equals the table held in code, and that a loader reads field
 * and rule files from a given folder. The rules it returns are then run against an empty input.
 */
#include "einvoice/model/specification.h"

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
    SpecLoader specification(folder);
    // The same loader is used again below, so this failed read must not be remembered as an empty
    // result.
    EXPECT_THROW(specification.get_all_fields(), std::runtime_error);

    test::write_text(folder / "ui_field_definitions_xrechnung_3_0_2.json",
        R"({"fields": [{"id": "BT-1", "key": "Invoicenumber", "label": "Nummer", "required": true}]})");
    test::write_text(folder / "preflight_rules_xrechnung_3_0_2_required_codelists_cius.json",
        R"({"rules": [{"id": "BR-DE-1", "description": "Leitweg-ID fehlt", "bt_refs": ["BT-10"]},
            {"id": "R1", "bt": "BT-5", "type": "codelist", "codelist_ref": "ISO4217"}]})");
    EXPECT_EQ(specification.get_field("BT-1"), specification.get_field("Invoicenumber"));
    EXPECT_EQ(specification.get_field_tooltip("Nummer"), "BT-1: Nummer");
    const auto& rules = specification.get_all_preflight_rules();
    // This rule has no description, so one is put together from its bt, type and codelist_ref.
    EXPECT_EQ(rules.at(1).description, "BT-5 | codelist | CodeList ISO4217");
    const auto findings = check_installed_rules({}, rules);
    // The rule on BT-10 reports the missing value; the code list rule stays silent on the missing
    // BT-5.
    ASSERT_EQ(findings.size(), 1u);
    EXPECT_EQ(findings[0].field, "Käuferreferenz / Leitweg-ID");
}

}
