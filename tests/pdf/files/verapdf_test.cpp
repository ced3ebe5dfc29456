/*
 * Checks how a veraPDF report is turned into a verdict and how the service behaves around the
 * program that writes it. The report tests pass text straight to the parser, while the service
 * tests install a stub that gives a fixed answer and exit code and notes how it was started.
 * Settings and version are looked up by short-lived service objects, so what carries over between
 * them lives outside the object.
 */
#include "pdf/files/verapdf.h"

#include "pdf/files/verapdf_report.h"
#include "support/verapdf_stub.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;

namespace {

constexpr const char* FAILED_REPORT = R"(<?xml version="1.0"?>
<report><jobs><job><validationReport isCompliant="false">
  <details failedRules="2" failedChecks="5">
    <rule clause="6.6.2.3.1" testNumber="1" status="failed"><description>Metadata  shall
      be there</description>
      <check status="failed"><context>root/document[0]/metadata[0]</context><errorMessage>X</errorMessage></check>
    </rule>
  </details></validationReport></job></jobs></report>)";

}

TEST(VerapdfReport, ReadsTheVerdict)
{
    const auto failed = read_verapdf_report(FAILED_REPORT);
    ASSERT_TRUE(failed);
    EXPECT_FALSE(failed->compliant);
    // 2 failed rules and 5 failed checks are added up. The violation joins clause and test number,
    // the last step of the context path and the error message, which goes before the description.
    EXPECT_EQ(failed->errors_count, 7);
    EXPECT_EQ(failed->first_violation, "6.6.2.3.1.1 | metadata[0] | X");

    // The cut falls inside the description, after the verdict, so the text is no longer
    // well-formed XML.
    const std::string cut = std::string(FAILED_REPORT).substr(0, 200) + "...(truncated)";
    EXPECT_FALSE(read_verapdf_report(cut)->compliant) << "a report cut short still says no";
    EXPECT_TRUE(read_verapdf_report("<r compliant=\"Yes\"/>")->compliant);
    // A task error counts as a no even without a verdict. Reports that say nothing usable give an
    // empty result instead, so that they are not taken for a failed check.
    EXPECT_FALSE(read_verapdf_report("<r><taskError/></r>")->compliant);
    for (const auto* silent : {"veraPDF 1.26", "<r/>", "<r compliant=\"maybe\"/>"})
        EXPECT_FALSE(read_verapdf_report(silent)) << silent;
}

class Verapdf : public testing::Test {
protected:
    test::TemporaryAppData data_;
    // Just a path; a test that needs the file writes it. The blank and the umlaut must survive the
    // way to the command line.
    std::filesystem::path pdf_ = data_.scratch() / "Rechnung Ö.pdf";
};

TEST_F(Verapdf, ReportsWhatItFound)
{
    test::write_text(pdf_, "%PDF-1.7");
    struct {
        const char* answer;
        int exit_code;
        const char* error_code;
    } cases[] = {
        {"<r isCompliant=\"true\"/>", 1, ""},
        {FAILED_REPORT, 0, "pdfa_failed"},
        {"plain text", 0, "verapdf_report_parse_failed"},
        {"<r/>", 0, "verapdf_report_parse_failed"},
        {"", 0, "verapdf_execution_failed"},
    };
    for (const auto& [answer, exit_code, error_code] : cases) {
        test::install_verapdf_stub(data_.scratch(), answer, exit_code);
        const auto result = PdfaValidationService().validate_pdf(pdf_);
        EXPECT_EQ(result.error_code, error_code) << answer;
        EXPECT_EQ(result.passed(), std::string_view(error_code).empty()) << answer;
        EXPECT_EQ(result.verapdf_version_hint, "veraPDF 1.26");
        EXPECT_EQ(test::read_text(result.report_path), answer);
    }
}

TEST_F(Verapdf, AsksForTheVersionOnce)
{
    test::write_text(pdf_, "%PDF-1.7");
    test::install_verapdf_stub(data_.scratch(), "<r isCompliant=\"true\"/>");
    EXPECT_TRUE(PdfaValidationService().probe_verapdf().found);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(PdfaValidationService().validate_pdf(pdf_).verapdf_version_hint, "veraPDF 1.26");
    // Three service objects asked for the version, yet the program was started for it once; the
    // other two starts are the validations.
    EXPECT_EQ(test::read_text(data_.scratch() / "starts"), "--version\n--format\n--format\n");
}

TEST_F(Verapdf, TellsAMissingFileFromAMissingProgram)
{
    test::use_verapdf("/nowhere/verapdf");
    // File and program are both missing here, and the file is reported first.
    EXPECT_EQ(PdfaValidationService().validate_pdf(pdf_).error_code, "pdf_not_found");
    test::write_text(pdf_, "%PDF-1.7");
    const auto result = PdfaValidationService().validate_pdf(pdf_);
    EXPECT_EQ(result.error_code, "verapdf_missing");
    EXPECT_EQ(result.resolver_mode, "settings");
    EXPECT_THAT(result.message, HasSubstr("nicht verfügbar"));
}

TEST_F(Verapdf, StartsAJarWithJava)
{
    test::use_verapdf("C:\\tools\\verapdf\\greenfield-apps.jar --debug");
    // The jar path is kept with its backslashes, and the option behind it is not part of the
    // command.
    EXPECT_THAT(PdfaValidationService().probe_verapdf().command,
        testing::ElementsAre("java", "-jar", "C:\\tools\\verapdf\\greenfield-apps.jar"));
}

}
