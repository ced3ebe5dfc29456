/*
 * Checks the catalogues derived from an official standards bundle, and two of their readers on
 * small inputs of its own. The large test installs the bundle, reads the generated artefacts,
 * compares the folder with a copy of itself and then empties one term's target to see it filled
 * from a former plan. Its steps build on each other: the comparison must come before the overlay
 * is changed.
 */
#include "einvoice/bundles/catalogues.h"

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/plans.h"
#include "einvoice/bundles/rule_catalogues.h"
#include "einvoice/bundles/store.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "support/official_bundle.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

// Returns a copy of the first entry that fits, or a null value if none does, on which the
// expectations then fail.
Json find(const Json& list, std::string_view key, std::string_view value)
{
    for (const auto& entry : list)
        if (text_at(entry, key) == value)
            return entry;
    return {};
}

}

TEST(BundleCatalogues, DescribeTheOfficialBundle)
{
    const test::TemporaryAppData data;
    // Without the standards data there is nothing to derive from, so the test is skipped and does
    // not fail.
    if (!test::install_official_bundle())
        GTEST_SKIP() << "The standards data is absent";
    const auto folder = get_artefacts_dir(get_active_bundle_dir());
    // Reads the file anew at each call, so later expectations see what has been written in
    // between.
    const auto artefact = [&](const char* name) { return read_json_file(folder / name).value; };

    // Each term goes where the program writes it, whatever the rules suggest.
    const auto currency
        = find(list_at(artefact("plan_compiled_UBL.json"), "items"), "key", "invoice.Invoicecurrencycode");
    EXPECT_EQ(currency["targets"], Json::array({"cbc:DocumentCurrencyCode"}));
    EXPECT_EQ(text_at(artefact("plan_compiled_UBL.json"), "meta.source_overlay"),
        from_path(folder / "mapping_overlay.json"));
    EXPECT_THAT(test::read_text(folder / "contract_check_CII.md"), testing::HasSubstr("✅ OK"));
    EXPECT_EQ(artefact("xsl_mappings_UBL.json")["BT-1"], "cbc:ID");
    EXPECT_GT(number_at(artefact("visualization_params.json"), "param_count"), 0);
    EXPECT_TRUE(artefact("schematron_targets_CII.json").contains("BT-10"));
    EXPECT_FALSE(object_at(artefact("codelist_cache.json"), "codelists").empty());
    EXPECT_EQ(text_at(artefact("xsd_index_UBL.json"), "xsd_root.name"), "UBL-Invoice-2.1.xsd");
    EXPECT_TRUE(
        flag_at(find(list_at(artefact("ui_form_schema.json"), "fields"), "key", "invoice.Invoicenumber"),
            "required"));
    EXPECT_THAT(test::read_text(folder / "cdm_model_generated.h"),
        testing::HasSubstr("std::string invoice_Invoicenumber; // BT-1"));

    // A copy of the same bundle differs in nothing.
    fs::copy(folder, folder.parent_path() / "former", fs::copy_options::recursive);
    const auto report = write_delta_report(folder.parent_path(), "former", folder.filename().string());
    EXPECT_THAT(test::read_text(report),
        testing::AllOf(testing::HasSubstr("Added paths (n=0)"), testing::HasSubstr("JSON identisch")));
    // A folder that does not exist is an error and not an empty side of the comparison.
    EXPECT_THROW(write_delta_report(folder.parent_path(), "unknown", "former"), std::runtime_error);

    // A term without a place gets the former one.
    auto overlay = artefact("mapping_overlay.json");
    // Only a term with an empty target list is to be filled, so the one under test is emptied
    // first.
    overlay["mapping"]["invoice.Invoicenumber"]["targets"]["ubl"] = Json::array();
    write_json_file(folder / "mapping_overlay.json", overlay);
    const auto legacy = data.scratch() / "plan.json";
    write_json_file(legacy, {{"elements", {{{"qname", "cbc:ID"}, {"bt_reference", "1"}}}}});
    // The former plan gives the bare number "1", which becomes BT-1, and its element cbc:ID
    // becomes the target. One term is filled, hence 1.
    EXPECT_EQ(take_over_legacy_paths(folder, legacy, Syntax::UBL), 1u);
    EXPECT_EQ(artefact("legacy_bt_xpath_UBL.json"), (Json{{"BT-1", {"cbc:ID"}}}));
    EXPECT_EQ(artefact("mapping_overlay.json")["mapping"]["invoice.Invoicenumber"]["targets"]["ubl"],
        Json::array({"cbc:ID"}));
    // The takeover also records itself as the last step, together with the folder it worked on.
    const auto last = read_json_file(folder.parent_path() / "_last_built.json").value;
    EXPECT_EQ(text_at(last, "last_step"), "08_bt_xpath_resolver_UBL");
    EXPECT_EQ(text_at(last, "bundle_id"), folder.filename().string());
}

TEST(BundleCatalogues, ACodeListNamesTheRulesThatAskForIt)
{
    const test::TemporaryAppData data;
    // Both rules mention the same list; the first has an xml:id and an id, the second only an id.
    test::write_text(data.scratch() / "rules.sch",
        R"(<schema xmlns="http://purl.oclc.org/dsdl/schematron">)"
        R"(<rule xml:id="BR-CL-16" id="r1"><assert test="x">UNCL4461</assert></rule>)"
        R"(<rule id="r2"><assert test="x">UNCL4461</assert></rule></schema>)");
    const auto lists = collect_code_lists(BundleFiles(data.scratch()));
    const auto& rules = list_at(lists, "UNCL4461.rule_refs");
    ASSERT_EQ(rules.size(), 2u);
    // xml:id goes before id, so r1 does not appear; r2 is used for want of anything better.
    EXPECT_EQ(text_at(rules[0], "rule_id"), "BR-CL-16");
    EXPECT_EQ(text_at(rules[1], "rule_id"), "r2");
}

TEST(BundleCatalogues, PathsOfTheFirstPlansFollowTheirElements)
{
    // The levels are nested under "elements" and then under "children", and both must be followed.
    // The qnames on the way are joined with slashes, and "27" becomes BT-27.
    const Json plan = {{"elements",
        {{{"qname", "cac:Party"},
            {"elements",
                {{{"qname", "cac:PartyName"},
                    {"children", {{{"qname", "cbc:Name"}, {"bt_reference", "27"}}}}}}}}}}};
    EXPECT_EQ(read_legacy_paths(plan), (Json{{"BT-27", {"cac:Party/cac:PartyName/cbc:Name"}}}));
}

}
