/*
 * Maps sample documents to invoices, generates XML from them and holds the result against the
 * rules of the official bundle. The bundle is installed once for the suite and shared, so a test
 * that changes one of its files has to put it back. Without the standards data the tests skip
 * instead of failing. Besides the rules, they cover storing and rebuilding a document, logging a
 * fault of the schema check and comparing two releases.
 */
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/xrechnung/facade.h"
#include "einvoice/xrechnung/generator.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"
#include "support/official_rules.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

// The official bundle, installed and prepared once for all tests.
class KindsOfInvoice : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        data_ = std::make_unique<test::TemporaryAppData>();
        // An empty data_ is the sign by which SetUp knows that the installation failed.
        if (!test::install_official_bundle())
            data_.reset();
    }
    // Released here because a static member would otherwise live until the program ends.
    static void TearDownTestSuite() { data_.reset(); }

    void SetUp() override
    {
        if (!data_)
            GTEST_SKIP() << "The standards data is absent";
    }

    static fs::path below_bundle(const char* name)
    {
        // Compares the end of the whole path and takes the first match, in whatever order the
        // folder is read. If nothing matches, the failure is recorded and the caller goes on with
        // an empty path.
        for (const auto& entry : fs::recursive_directory_iterator(XRechnungGenerator().bundle_root()))
            if (entry.path().string().ends_with(name))
                return entry.path();
        ADD_FAILURE() << name << " is missing";
        return {};
    }

    static inline std::unique_ptr<test::TemporaryAppData> data_;
};

std::string text_of(const Findings& findings)
{
    std::string text;
    for (const auto& finding : findings)
        text += to_text(finding) + "\n";
    return text;
}

}

TEST_F(KindsOfInvoice, AreAcceptedByTheOfficialRules)
{
    if (!test::OfficialRules::can_run())
        GTEST_SKIP() << "Java or Saxon is absent";
    const XRechnungGenerator generator;
    // The mapping asks its callback for a file. This one path is the answer to whatever it asks
    // for.
    const auto plan = data_->scratch() / "plan.pdf";
    test::write_text(plan, "%PDF-1.7");
    for (const auto syntax : SYNTAXES) {
        // Files are collected first, so that the rules are loaded once per syntax and run over all
        // of them together.
        std::vector<fs::path> files;
        for (const auto& kind : test::invoice_kinds()) {
            SCOPED_TRACE(kind.name);
            const auto result = generator.generate(
                map_document(test::snapshot_of(kind), [&](const Json&) { return plan; }), syntax);
            // A credit note cannot be written as UBL here: the XML stays empty and the findings
            // hold an error. In CII it goes through the same checks as the other kinds.
            if (kind.is_credit_note && syntax == Syntax::UBL) {
                EXPECT_EQ(result.xml, "");
                EXPECT_TRUE(has_errors(result.findings));
                continue;
            }
            EXPECT_FALSE(has_errors(result.findings)) << text_of(result.findings);
            files.push_back(data_->scratch() / (std::string(to_text(syntax)) + " " + kind.name + ".xml"));
            test::write_text(files.back(), result.xml);
        }
        const std::string name = to_text(syntax);
        const test::OfficialRules rules({below_bundle(("EN16931-" + name + "-validation.xsl").c_str()),
                                            below_bundle(("XRechnung-" + name + "-validation.xsl").c_str())},
            below_bundle("scenarios.xml"));
        // An entry in this result means broken rules, so each one is a failure with its file name.
        for (const auto& [file, errors] : rules.errors(files))
            ADD_FAILURE() << file.filename() << "\n" << testing::PrintToString(errors);
    }
}

TEST_F(KindsOfInvoice, OneCallWritesAStoredDocument)
{
    const auto snapshot = test::snapshot_of(test::invoice_kinds().front());
    // The file in the folder is named after the invoice number, and its content must equal the
    // returned XML.
    const auto written = generate_xrechnung_xml(snapshot, data_->scratch());
    EXPECT_TRUE(written.success) << testing::PrintToString(written.errors);
    EXPECT_EQ(written.to_dict()["xml_size"], written.xml.size());
    EXPECT_EQ(written.cdm_data, to_json(map_document(snapshot)));
    EXPECT_EQ(test::read_text(data_->scratch() / "RE-2026-0001.xml"), written.xml);
    // A document without content comes back as errors in the result, not as an exception. The same
    // holds for the absent record below.
    EXPECT_FALSE(generate_xrechnung_xml(Json::object(), data_->scratch()).errors.empty());

    const auto record = data_->scratch() / "record.json";
    // The mapped data alone must be enough to rebuild the same XML, without the snapshot it came
    // from.
    write_json_file(record, written.cdm_data);
    EXPECT_EQ(generate_xrechnung_xml_from_record(record).xml, written.xml);
    EXPECT_FALSE(generate_xrechnung_xml_from_record(data_->scratch() / "absent.json").errors.empty());
}

TEST_F(KindsOfInvoice, AFaultOfTheSchemaCheckIsLoggedForSupport)
{
    const auto invoice = map_document(test::snapshot_of(test::invoice_kinds().front()));
    const auto schema = below_bundle("UBL-Invoice-2.1.xsd");
    const auto kept = test::read_text(schema);
    // This damages the bundle that the other tests share. The content is put back straight after
    // the run, before any expectation can end the test.
    test::write_text(schema, "<broken");
    const auto result = XRechnungGenerator().generate(invoice, Syntax::UBL);
    test::write_text(schema, kept);
    // The log is read below, so its file is closed first.
    close_log_files();
    // A schema check that cannot run adds a finding but does not throw the invoice away.
    EXPECT_NE(result.xml, "") << "the invoice was written";
    EXPECT_THAT(text_of(result.findings), testing::HasSubstr("XSD Validation Error: "));
    EXPECT_THAT(test::read_text(get_logs_root() / "xrechnung_generator.log"),
        testing::ContainsRegex("^\\[[0-9: ,-]+\\] \\[ERROR\\] xrechnung_generator: ❌ XSD Validation Error"));
}

TEST_F(KindsOfInvoice, EveryReleaseGivesTheSameInvoice)
{
    const auto invoice = map_document(test::snapshot_of(test::invoice_kinds().front()));
    // Written before the second app data exists, so it still comes from the first bundle. From
    // then on the generator works with the release installed below.
    const auto xml = XRechnungGenerator().generate(invoice, Syntax::CII).xml;
    const test::TemporaryAppData other;
    if (!test::install_official_bundle(test::Validator::none, "2025-07-10"))
        GTEST_SKIP() << "The former release is absent";
    EXPECT_EQ(XRechnungGenerator().generate(invoice, Syntax::CII).xml, xml);
}

}
