/*
 * Takes an e-invoice bundle from its ZIP to the files that invoices are made and checked with. A
 * bundle is installed and activated through the BundleService, run_pipeline then works on
 * whichever bundle is active, and the tests read the artefacts directory through the lookup
 * functions and loaders for schemas, style sheets and the validator. The steps are joined by the
 * temporary application data folder, as run_pipeline is given no path. Tests that need an official
 * release skip themselves when its archive is not found; the others build a small bundle by hand.
 */
#include "einvoice/bundles/pipeline.h"

#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/schema_tree.h"
#include "einvoice/bundles/store.h"
#include "einvoice/bundles/validator_set.h"
#include "einvoice/bundles/visualisation.h"
#include "foundation/files/archive.h"
#include "foundation/files/xml_schema.h"
#include "foundation/program/bundle_pointer.h"
#include "platform/file_lock.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;
using Outcome = PipelineResult::Outcome;

// Relative to the bundle's root. The tests put plain text there, not a Java archive.
constexpr const char* JAR = "validator/validationtool-1.5.0-standalone.jar";

// The parameter is a release date and exists in the TEST_P cases alone. A TEST_F body of this
// fixture must not call GetParam.
class PipelineTest : public testing::TestWithParam<const char*> {
protected:
    // Members are built in this order, so the temporary folder is in place before the
    // BundleService is constructed.
    test::TemporaryAppData app_data;
    BundleService store;

    ~PipelineTest() override { remove_tree(app_data.root()); }

    // The official release, active.
    fs::path install(const char* date)
    {
        // An empty path stands for an archive that was not found. It is handed on because
        // GTEST_SKIP is a bare return and cannot be used in a function that returns a path.
        const auto zip = test::standards_data(std::string("xrechnung-3.0.2-bundle-") + date + ".zip");
        if (zip.empty())
            return {};
        const auto result = store.install_bundle(zip);
        // EXPECT and not ASSERT, for the same reason: ASSERT returns without a value.
        EXPECT_TRUE(result.success) << result.message;
        EXPECT_TRUE(store.activate_bundle(result.bundle_id).success);
        return store.bundles_root() / result.bundle_id;
    }

    // Keeps the order of the children, which is what the tests look at with front and back.
    std::vector<std::string> names(std::span<const SchemaChild> children)
    {
        std::vector<std::string> names;
        for (const auto& child : children)
            names.push_back(child.name);
        return names;
    }
};

TEST_P(PipelineTest, AnOfficialBundleGetsAllThatInvoicesNeed)
{
    const auto bundle = install(GetParam());
    if (bundle.empty())
        GTEST_SKIP() << "official bundles not found";
    EXPECT_TRUE(get_kosit_scenarios_path());
    EXPECT_TRUE(get_xr_visualization_dir());
    // The archive alone brings no validator program, so this run ends with no_validator. Once the
    // jar is written below, the same call on the same bundle reaches done.
    EXPECT_EQ(run_pipeline().outcome, Outcome::no_validator);

    test::write_text(bundle / JAR, "a program");
    std::string lines;
    const auto result = run_pipeline([&](const std::string& line) { lines += line + "\n"; });
    // ASSERT, as everything below reads what this run wrote. The collected progress lines are
    // shown if it fails.
    ASSERT_EQ(result.outcome, Outcome::done) << lines;
    const auto artefacts = get_artefacts_dir(bundle);

    const auto ubl = SchemaOrder::load(artefacts, Syntax::UBL);
    // Children are looked up by the name of a type, not of an element, so the root's type is asked
    // for first.
    const auto top = names(ubl->children_of(ubl->root().type));
    EXPECT_EQ(ubl->root().name, "ubl:Invoice");
    EXPECT_EQ(top.front(), "ext:UBLExtensions");
    EXPECT_EQ(top.back(), "cac:InvoiceLine");
    EXPECT_EQ(names(ubl->children_of("TaxSubtotalType")).front(), "cbc:TaxableAmount");
    // Knowing the order within a type does not show that the schema loads as a whole, so that is
    // tried separately.
    EXPECT_NO_THROW(XmlSchema::load(ubl->schema()));
    const auto cii = SchemaOrder::load(artefacts, Syntax::CII);
    EXPECT_EQ(names(cii->children_of(cii->root().type)).front(), "rsm:ExchangedDocumentContext");
    EXPECT_EQ(names(cii->children_of("TradePartyType")).front(), "ram:ID");
    EXPECT_NO_THROW(XmlSchema::load(cii->schema()));

    for (const auto which :
        {StyleSheet::ubl_invoice, StyleSheet::cii_invoice, StyleSheet::html, StyleSheet::pdf})
        EXPECT_TRUE(find_style_sheet(artefacts, which));
    const auto validator = find_validator_set(artefacts);
    ASSERT_TRUE(validator);
    // The report style sheet is looked for from the folder of the scenarios file, so the two must
    // keep their places relative to each other.
    EXPECT_TRUE(fs::exists(validator->scenarios.parent_path() / "resources/xrechnung-report.xsl"));

    // A program that was exchanged afterwards is not run.
    test::write_text(validator->jar, "another program");
    // The text went to the very path that find_validator_set had returned, and the refusal is an
    // exception, not an empty result.
    EXPECT_THROW(find_validator_set(artefacts), ValidatorError);
}

// Test names may hold letters, digits and underscores but no dashes, so "2025-07-10" becomes
// "2025". Two releases of one year would get the same name, which GoogleTest does not accept.
INSTANTIATE_TEST_SUITE_P(Releases, PipelineTest, testing::Values("2025-07-10", "2026-01-31"),
    [](const auto& info) { return std::string(info.param).substr(0, 4); });

TEST_F(PipelineTest, ArtefactsOfAnotherBundleAreRefused)
{
    const auto bundle = install("2025-07-10");
    if (bundle.empty())
        GTEST_SKIP() << "official bundles not found";
    // No jar is put in place here. Invoices can be written without the validator.
    ASSERT_TRUE(run_pipeline().can_write_invoices());
    const auto artefacts = get_artefacts_dir(bundle);
    // Turns a refusal into its text; an empty string means that the contract holds. Exceptions of
    // other types are not caught and fail the test.
    const auto verify = [&](const fs::path& root) {
        try {
            verify_official_first_contract(resolve_official_first_context(root, artefacts));
            return std::string();
        } catch (const AutogenContractError& error) {
            return std::string(error.what());
        }
    };
    EXPECT_EQ(verify(bundle), "");
    // An empty folder with another name, checked against the artefacts of the first bundle.
    const auto copy = store.bundles_root() / "copy";
    fs::create_directory(copy);
    const auto other = verify(copy);
    EXPECT_NE(other.find("passt nicht zum aktiven Bundle"), std::string::npos);
    EXPECT_NE(other.find("Manifest.meta.bundle_id:"), std::string::npos);

    const auto manifest = load_bundle_manifest(artefacts / BUNDLE_MANIFEST);
    const auto anchor = manifest->raw["bundle"]["anchors_sha256"][0]["relpath"].get<std::string>();
    auto path = bundle.string() + "/" + anchor;
    // A backslash is an ordinary character in a POSIX file name, so "a\b" has to become "a/b"
    // before the file can be found.
    std::ranges::replace(path, '\\', '/');
    test::write_text(path, "changed");
    EXPECT_NE(verify(bundle).find("Anchor-SHA256 mismatch"), std::string::npos);
}

TEST_F(PipelineTest, ABundleStaysReadyWhenTheDataFolderMoves)
{
    if (install("2025-07-10").empty())
        GTEST_SKIP() << "official bundles not found";
    ASSERT_TRUE(run_pipeline().can_write_invoices());
    const auto moved = app_data.scratch() / "moved";
    fs::create_directory(moved);
    // The data folder is the "Orvedo" folder below LOCALAPPDATA, so the variable gets the parent
    // and the renamed folder keeps that last name.
    fs::rename(app_data.root(), moved / "Orvedo");
    ::setenv("LOCALAPPDATA", moved.c_str(), 1);

    const auto bundle = find_active_bundle();
    const auto artefacts = get_artefacts_dir(bundle);
    // An absolute path remembered from the run would still lead to the old place.
    EXPECT_TRUE(artefacts.string().starts_with(moved.string()));
    EXPECT_NO_THROW(verify_official_first_contract(resolve_official_first_context(bundle, artefacts)));
    EXPECT_NO_THROW(XmlSchema::load(SchemaOrder::load(artefacts, Syntax::UBL)->schema()));
    EXPECT_TRUE(find_style_sheet(artefacts, StyleSheet::html));
}

TEST_F(PipelineTest, AFullDiskLeavesTheFormerValidator)
{
    const auto bundle = app_data.scratch() / "bundle";
    // 2 << 20 is 2,097,152 bytes. A disk of size 3 takes one such jar but not a second beside it,
    // so the second copy fails while the first still exists.
    test::write_text(bundle / JAR, std::string(2 << 20, 'x'));
    test::write_text(bundle / "configuration/scenarios.xml", "<scenarios/>");
    const auto artefacts = app_data.scratch() / "artefacts";
    const auto copy = [&] { materialize_validator(BundleFiles(bundle), artefacts, [](const auto&) {}); };
    test::on_small_disk(artefacts, 3, [&] {
        copy();
        try {
            copy();
            ADD_FAILURE() << "there is no room for both";
        } catch (const ValidatorError& error) {
            EXPECT_NE(std::string(error.what()).find("ist kein Platz mehr."), std::string::npos);
        }
        EXPECT_TRUE(find_validator_set(artefacts));
        // One entry is the finished validator; a second would be what the failed copy left behind.
        EXPECT_EQ(std::distance(fs::directory_iterator(artefacts), {}), 1) << "the part stays";
    });
}

TEST_F(PipelineTest, ARunNeedsABundleForItselfAlone)
{
    EXPECT_NE(run_pipeline().message.find("Kein aktives Bundle definiert"), std::string::npos);
    // A bare folder is enough to be activated, and having no schemas it gives the last run below a
    // known point to stop at.
    fs::create_directories(store.bundles_root() / "empty");
    ASSERT_TRUE(store.activate_bundle("empty").success);
    const auto artefacts = get_artefacts_dir(store.bundles_root() / "empty");
    fs::create_directories(artefacts);
    {
        // Held until the block ends. The next run gets as far as looking for the schema, which
        // shows that the lock was released.
        const platform::FileLock other_program(artefacts / "run.lock");
        EXPECT_NE(run_pipeline().message.find("wird bereits verarbeitet"), std::string::npos);
    }
    EXPECT_EQ(run_pipeline().message,
        "Could not find Invoice XSD for UBL in " + (store.bundles_root() / "empty").string());
}

}
}
