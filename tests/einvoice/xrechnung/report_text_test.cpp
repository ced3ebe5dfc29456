/*
 * Turns validator reports, as HTML or XML, into short readable text and into lists of issues. Each
 * test writes its report to a scratch file through file() and passes the path on, since the
 * functions under test read from disk. REPORT is the common XML sample for both the issue list and
 * the summary.
 */
#include "einvoice/xrechnung/report_text.h"
#include "einvoice/xrechnung/svrl_reader.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::einvoice;

namespace {

class ReportText : public ::testing::Test {
protected:
    std::filesystem::path file(const char* name, const std::string& content)
    {
        const auto path = data_.scratch() / name;
        test::write_text(path, content);
        return path;
    }

private:
    test::TemporaryAppData data_;
};

// The two asserts differ on purpose: the first has no id, so the rule must be found in its text,
// which also holds a line break and spare spaces. The second has an id, stands one level deeper
// and is flagged fatal.
constexpr const char* REPORT = R"(<r xmlns:svrl="http://purl.oclc.org/dsdl/svrl">
<assessment>Bewertung: annehmen</assessment>
<svrl:failed-assert flag="warning" location="/a" test="x"><svrl:text> BR-01 : Die Nummer
   fehlt </svrl:text></svrl:failed-assert>
<x><svrl:failed-assert id="BR-02" flag="fatal"><svrl:text>Kein Datum</svrl:text></svrl:failed-assert></x></r>)";

}

TEST_F(ReportText, HtmlReportsBecomeLines)
{
    // A row of two cells becomes a label padded to 39 characters, here 6 letters and 33 spaces,
    // followed by the value; three cells are joined with bars. Codes 128 to 159 are read as
    // Windows-1252, so 150 is a dash. A script is dropped whole, even with a "<" in it.
    const std::pair<const char*, std::string> cases[] = {
        {"<style>x</style><h1>Pr&uuml;fung</h1><TABLE><tr><td>Status</td><td>ACCEPTABLE</td></tr></TABLE>",
            "Prüfung\n\nStatus" + std::string(33, ' ') + "ACCEPTABLE"},
        {"<tr><td>a</td><td>b</td><td>c&#x26;d</td></tr>", "a | b | c&d"},
        {"&#128; 5 &#150; 7&#x99;", "€ 5 – 7™"},
        {"<p>x<script>if (a < b) { }</script>y</p>", "x y"},
    };
    for (const auto& [html, text] : cases)
        EXPECT_EQ(extract_text_from_html(file("report.html", html)), text) << html;
    // The text is cut at the given length of 100, and the mark at the end tells the reader so.
    EXPECT_TRUE(extract_text_from_html(file("report.html", "<p>" + std::string(500, 'x')), 100)
                    .ends_with("... (gekürzt) ..."));
}

TEST_F(ReportText, ReportsInXmlNameTheirProblems)
{
    const auto path = file("report.xml", REPORT);
    const auto issues = read_svrl_issues(path);
    ASSERT_EQ(issues.size(), 2);
    // The space before the colon stays in the id, while the one in front of the text is trimmed.
    EXPECT_EQ(issues[0].rule_id, "BR-01 ");
    EXPECT_EQ(issues[0].severity, "warning");
    EXPECT_EQ(issues[1].rule_id, "BR-02");
    // "fatal" becomes "error", whereas "warning" above is kept.
    EXPECT_EQ(issues[1].severity, "error");
    const std::string summary = extract_human_report_summary(path);
    EXPECT_NE(summary.find("Bewertung: annehmen"), summary.npos);
    EXPECT_NE(summary.find("Asserts: 2"), summary.npos);
    // In the summary the line break and the run of spaces shrink to one space.
    EXPECT_NE(summary.find("- BR-01 : Die Nummer fehlt"), summary.npos);
    // Broken XML throws, but a file with nothing but spaces is simply a report without issues.
    EXPECT_THROW(read_svrl_issues(file("broken.xml", "<a>")), std::runtime_error);
    EXPECT_TRUE(read_svrl_issues(file("empty.xml", "  ")).empty());
}

TEST_F(ReportText, AnOfficialReportNamesTheBrokenRules)
{
    const auto report = test::standards_data("validator-reports/01.01a-ubl-wrong-payable-amount-report.xml");
    if (report.empty())
        GTEST_SKIP() << "official reports not found";
    const auto summary = extract_human_report_summary(report);
    EXPECT_NE(summary.find("Konformitätsprüfung: Das geprüfte Dokument enthält 1 Fehler"), summary.npos);
    EXPECT_NE(summary.find("Asserts: 1"), summary.npos);
    EXPECT_NE(summary.find("- BR-CO-16: Der Zahlbetrag (BT-115)"), summary.npos) << summary;
}

TEST_F(ReportText, ForeignXmlOpensNoFile)
{
    const auto secret = file("secret.txt", "secret");
    // The entity points to a file that really exists. If the parser resolved it, its content would
    // stand in the assert and so in the summary.
    const auto path = file("report.xml",
        "<!DOCTYPE r [<!ENTITY x SYSTEM \"file://" + secret.string()
            + "\">]><r><failed-assert>&x;!</failed-assert></r>");
    EXPECT_EQ(extract_human_report_summary(path).find("secret"), std::string::npos);
}
