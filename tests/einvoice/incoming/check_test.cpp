/*
 * Runs check_file and check_files against a shell script that poses as java, so the verdict hangs
 * on a report the test has written beforehand. A test lays down that report, checks a file and
 * looks at the status, the findings and the paths of the result; some then pass the result through
 * store_check and load_check to see what the database keeps. The fixture puts the script first in
 * PATH and sets up a bundle before the first check, and restores PATH at the end. Two tests need
 * official samples and skip what depends on them when these are absent.
 */
#include "einvoice/incoming/check.h"

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/validator_set.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/stored_checks.h"
#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/program/bundle_pointer.h"
#include "platform/identity.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "support/verapdf_stub.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;

// The script never reads the invoice, so the root element and this id are enough to lead the check
// to a verdict.
constexpr const char* XRECHNUNG
    = "<Invoice><CustomizationID>urn:cen.eu:en16931:2017#compliant#urn:xeinkauf.de:kosit:xrechnung_3.0"
      "</CustomizationID></Invoice>";

// A program `java` of our own plays the official validator: it hands out the report that a test has laid
// down.
class CheckTest : public testing::Test {
protected:
    // Stands first because members are built in order of declaration and the paths below are taken
    // from it.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_; // the artifacts belong to its database
    database::SQLiteStore store_{repository_.db_path()};
    // Members are initialized before the constructor body runs, so this still holds the PATH
    // without the script.
    std::string former_path_ = platform::environment("PATH");
    fs::path folder_ = data_.scratch() / "run";
    fs::path xml_ = data_.scratch() / "Rechnung 7.xml";
    // Does not exist until a test writes it; until then the script has nothing to copy.
    fs::path report_ = data_.scratch() / "report.xml";

    CheckTest()
    {
        // The folder name "b" is also the id written below as the current bundle.
        const auto bundle = get_xr_bundle_root() / "b";
        test::write_text(bundle / "validator/validator-1.6.0-standalone.jar", "a program");
        test::write_text(bundle / "configuration/scenarios.xml", "<scenarios/>");
        write_current_bundle_id(get_xr_bundle_root(), "b");
        fs::create_directories(get_artefacts_dir(bundle));
        materialize_validator(BundleFiles(bundle), get_artefacts_dir(bundle), [](const std::string&) {});
        const auto java = data_.scratch() / "bin/java";
        // The script shifts until $1 is -o, so $2 is the output folder, and takes the last
        // argument as the invoice: Rechnung_7.xml yields Rechnung_7-report.xml. It exits with 1
        // when the report holds a rejection. Without a report, cp fails but the script still ends
        // with 0, because the exclamation mark turns the error of grep into success. One call
        // gives a report for its last file only.
        test::write_text(java,
            "#!/bin/sh\nwhile [ \"$1\" != -o ]; do shift; done\nfor last; do :; done\n"
            "cp '"
                + report_.string()
                + "' \"$2/$(basename \"$last\" .xml)-report.xml\"\n"
                  "! grep -q '<rep:reject' '"
                + report_.string() + "'\n");
        // The shell finds a program through PATH only if it may be executed.
        fs::permissions(java, fs::perms::owner_all);
        ::setenv("PATH", (java.parent_path().string() + ":" + former_path_).c_str(), 1);
        fs::create_directories(folder_);
        test::write_text(xml_, XRECHNUNG);
        // A path with no program behind it, so veraPDF counts as missing until a test installs the
        // stub.
        test::use_verapdf("/nowhere/verapdf");
    }
    // PATH belongs to the whole process, so the tests that run afterwards would otherwise still
    // find the script.
    ~CheckTest() override
    {
        ::setenv("PATH", former_path_.c_str(), 1);
        remove_tree(data_.root());
    }

    // The verdict becomes an element name, such as rep:accept. An empty level leaves the message
    // out, so the report then holds nothing but the assessment.
    void validator_says(const std::string& verdict, const std::string& level = {})
    {
        const auto message = level.empty() ? std::string()
                                           : "<rep:validationStepResult><rep:message level=\"" + level
                + "\" code=\"BR-CO-15\">x</rep:message></rep:validationStepResult>";
        test::write_text(report_,
            R"(<rep:report xmlns:rep="http://www.xoev.de/de/validator/varl/1">)" + message
                + "<rep:assessment><rep:" + verdict + "/></rep:assessment></rep:report>");
    }
    FileCheck check(const fs::path& file) { return check_file(file, {.folder = folder_}); }
};

TEST_F(CheckTest, ErrorsAreRedWarningsYellowAndInformationChangesNothing)
{
    // The last case has no message at all, so it must turn red by the verdict alone; the third is
    // accepted and still turns yellow.
    const struct {
        const char* verdict;
        const char* level;
        const char* status;
    } cases[] = {{"accept", "", "GREEN"}, {"accept", "information", "GREEN"}, {"accept", "warning", "YELLOW"},
        {"reject", "error", "RED"}, {"reject", "", "RED"}};
    // The rounds share one report path, so a report left by the round before must not pass for the
    // new one.
    for (const auto& [verdict, level, status] : cases) {
        validator_says(verdict, level);
        const auto result = check(xml_);
        EXPECT_EQ(result.status, status) << verdict << level << result.message;
        // No name was given in the options, so it comes from the file, with the blank turned into
        // an underscore.
        EXPECT_EQ(result.report_xml, folder_ / "Rechnung_7-report.xml");
    }
}

TEST_F(CheckTest, MissingToolsSayNothingAboutTheDocument)
{
    // No test report has been laid down yet, so the run of the script yields none.
    EXPECT_EQ(check(xml_).status, "") << "the validator wrote no report";
    test::write_text(xml_,
        "<CrossIndustryInvoice><GuidelineSpecifiedDocumentContextParameter>"
        "<ID>urn:factur-x.eu:1p0:basicwl</ID></GuidelineSpecifiedDocumentContextParameter>"
        "</CrossIndustryInvoice>");
    // The fixture sets up a bundle for XRechnung but no pack for this profile, and that must not
    // count against the invoice.
    const auto result = check(xml_);
    EXPECT_EQ(result.status, "");
    EXPECT_EQ(result.error_code, "no_active_pack");
    EXPECT_NE(result.message.find("unter „System“ mit dem „ZUGFeRD Pack Manager“"), std::string::npos);
    EXPECT_EQ(check(data_.scratch() / "missing.xml").status, "");

    // Comes last, since the steps above need the bundle to fail for their own reasons.
    fs::remove_all(get_xr_bundle_root());
    test::write_text(xml_, XRECHNUNG);
    EXPECT_EQ(check(xml_).error_code, "no_active_bundle");
}

TEST_F(CheckTest, AFaultyFileIsRedWithoutAnyTool)
{
    const std::pair<const char*, int> cases[] = {{"<Invoice>\n<cut", 2},
        {"<!DOCTYPE a [<!ENTITY b 'c'>]><a>&b;</a>", 0}, {"<CrossIndustryDocument/>", 0}, {"", 0}};
    for (const auto& [text, line] : cases) {
        test::write_text(xml_, text);
        const auto result = check(xml_);
        EXPECT_EQ(result.status, "RED") << text << result.message;
        ASSERT_EQ(result.findings.size(), 1u) << text;
        EXPECT_EQ(result.findings[0].line, line) << text;
    }
}

TEST_F(CheckTest, ManyFilesAreCheckedInOneGo)
{
    validator_says("accept");
    std::vector<FileToCheck> files;
    // The damaged file stands in the middle, to show that it neither stops the run nor shifts the
    // results after it.
    for (const auto* name : {"a", "damaged", "b"}) {
        const auto folder = data_.scratch() / name;
        const auto file = folder / "invoice.xml";
        test::write_text(file, std::string(name) == "damaged" ? "<cut" : XRECHNUNG);
        // The given name replaces that of the file. Its dot must not be taken for the start of an
        // extension, or "02 Rechnung" would be lost.
        files.push_back({file, {.folder = folder, .name = "01.02 Rechnung"}});
    }
    const auto results = check_files(files);
    ASSERT_EQ(results.size(), 3u);
    // Joining the three also proves that the results keep the order of the files.
    EXPECT_EQ(results[0].status + results[1].status + results[2].status, "GREENREDGREEN");
    EXPECT_EQ(results[2].report_xml, data_.scratch() / "b" / "01.02_Rechnung-report.xml");
    // The invoice and its report make two entries; a third would be a leftover.
    EXPECT_EQ(std::distance(fs::directory_iterator(data_.scratch() / "a"), fs::directory_iterator()), 2)
        << "the copy for the validator stays";
}

TEST_F(CheckTest, AFileNameMayBeAsLongAsTheSystemAllows)
{
    validator_says("accept");
    // 250 letters and ".xml" make 254, just below the usual limit of 255. With "-report.xml"
    // instead it would be 261, so the derived name has to be shorter.
    const auto file = data_.scratch() / (std::string(250, 'r') + ".xml");
    fs::rename(xml_, file);
    EXPECT_EQ(check(file).status, "GREEN");
}

TEST_F(CheckTest, FilesOfTheUserInTheReportFolderStay)
{
    validator_says("accept");
    const auto invoice = folder_ / "Rechnung 7.xml";
    // This is the name that "Rechnung 7.xml" gets once its blank is replaced, so a working copy in
    // this folder could overwrite it.
    const auto neighbour = folder_ / "Rechnung_7.xml";
    test::write_text(invoice, XRECHNUNG);
    test::write_text(neighbour, "another invoice");
    EXPECT_EQ(check(invoice).status, "GREEN");
    EXPECT_EQ(test::read_text(neighbour), "another invoice");
    const auto hybrid = test::standards_data("zugferd/pdf/BASIC_Einfach_fx.pdf");
    if (hybrid.empty())
        GTEST_SKIP() << "official samples not found";
    // The XML taken out of the PDF would naturally get this name, which is already in use.
    test::write_text(folder_ / "BASIC_Einfach_fx.xml", "its own XML");
    EXPECT_TRUE(fs::exists(check(hybrid).xml));
    EXPECT_EQ(test::read_text(folder_ / "BASIC_Einfach_fx.xml"), "its own XML");
}

TEST_F(CheckTest, APdfIsJudgedByItsInvoiceAndItself)
{
    const auto plain = test::standards_data("zugferd/pdf/Aufmass.pdf");
    const auto hybrid = test::standards_data("zugferd/pdf/XRECHNUNG_Einfach_fx.pdf");
    if (plain.empty() || hybrid.empty())
        GTEST_SKIP() << "official samples not found";
    // Asked before any report exists: without an embedded invoice the status does not need the
    // validator.
    EXPECT_EQ(check(plain).status, "NO_XML_ATTACHMENT");
    validator_says("accept");
    const auto unchecked = check(hybrid);
    EXPECT_EQ(unchecked.status, "GREEN") << unchecked.message;
    // The missing tool leaves the status green and shows up in an error code of its own.
    EXPECT_FALSE(unchecked.pdfa_ok);
    EXPECT_EQ(unchecked.attachment, "xrechnung.xml");
    EXPECT_EQ(unchecked.pdfa_error_code, "verapdf_missing");
    EXPECT_NE(test::read_text(get_safe_log_path()).find("zugferd_incoming_pdf.completed"), std::string::npos);

    test::install_verapdf_stub(data_.scratch(),
        R"(<report><jobs><job><validationReport isCompliant="false"/></job></jobs></report>)", 1);
    const auto broken = check(hybrid);
    // The report still accepts the invoice, so red can only stem from the PDF itself.
    EXPECT_EQ(broken.status, "RED");
    EXPECT_EQ(broken.pdfa_ok, false);

    // The document has to exist first, as store_check refuses an unknown id.
    IncomingDocuments(store_).upsert_incoming_document({{"id", "d1"}});
    store_check(store_, "d1", broken);
    const auto stored = load_check(store_, "d1").value();
    EXPECT_EQ(stored.pdfa_ok, false);
    EXPECT_EQ(stored.pdfa_message, "PDF/A-Validierung nicht bestanden.") << "veraPDF is installed";
    EXPECT_TRUE(fs::exists(stored.report_pdfa));
    ASSERT_EQ(stored.findings.size(), 1u);
    EXPECT_EQ(stored.findings[0].rule, PDFA_RULE);
}

// The validator rejects what it has no rules for, and its report names no finding.
TEST_F(CheckTest, AReasonThatNoReportNamesIsKeptToo)
{
    test::write_text(report_,
        R"x(<rep:report xmlns:rep="http://www.xoev.de/de/validator/varl/1"><rep:noScenarioMatched/>)x"
        "<rep:assessment><rep:reject/></rep:assessment></rep:report>");
    IncomingDocuments(store_).upsert_incoming_document({{"id", "d1"}});
    const auto result = check(xml_);
    ASSERT_EQ(result.findings.size(), 1u);
    store_check(store_, "d1", result);
    const auto stored = load_check(store_, "d1").value();
    // The stored report names no finding, so reading it again could not bring this one back; its
    // text has to be stored as well.
    ASSERT_EQ(stored.findings.size(), 1u);
    EXPECT_EQ(stored.findings[0].message, result.findings[0].message);
}

TEST_F(CheckTest, TheVerdictStaysWithItsDatabaseWhenAnotherOneIsOpened)
{
    validator_says("reject", "error");
    // Only this second database knows "d1", so a write to the fixture's database would show in the
    // last check.
    const database::SQLiteStore former(data_.scratch() / "former.db");
    IncomingDocuments(former).upsert_incoming_document({{"id", "d1"}});
    EXPECT_TRUE(store_check(former, "d1", check(xml_)));
    EXPECT_EQ(load_check(former, "d1").value().findings.size(), 1u);
    EXPECT_FALSE(sales::artifact_exists("d1", sales::KIND_INCOMING_VALIDATION_REPORT_XML));
}

TEST_F(CheckTest, TheNewestVerdictIsKeptWithItsReport)
{
    IncomingDocuments documents(store_);
    documents.upsert_incoming_document({{"id", "d1"}});
    validator_says("reject", "error");
    EXPECT_TRUE(store_check(store_, "d1", check(xml_)));
    EXPECT_EQ(load_check(store_, "d1").value().findings.size(), 1u);
    validator_says("accept");
    EXPECT_TRUE(store_check(store_, "d1", check(xml_)));
    const auto stored = load_check(store_, "d1").value();
    EXPECT_EQ(stored.status, "GREEN");
    EXPECT_TRUE(stored.findings.empty());
    EXPECT_EQ(documents.get_latest_incoming_validation_status("d1"), "GREEN");

    // Without its source the script delivers no report, the status stays empty, and store_check
    // must leave the former verdict in place.
    fs::remove(report_);
    EXPECT_FALSE(store_check(store_, "d1", check(xml_))) << "no verdict";
    EXPECT_EQ(documents.get_latest_incoming_validation_status("d1"), "GREEN");
    // This result does carry a verdict, so the refusal can only be due to the id.
    EXPECT_FALSE(store_check(store_, "deleted", stored));
    EXPECT_FALSE(load_check(store_, "deleted"));
}

}
}
