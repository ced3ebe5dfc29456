/*
 * Checks how the output of a Schematron style sheet becomes findings, and which options and inputs
 * count as failed. One small sheet with fixed results stands for the rules, so the input document
 * itself is almost empty.
 */
#include "einvoice/xrechnung/schematron.h"

#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

TEST(Schematron, RulesAreNamedByTheirMessages)
{
    const test::TemporaryAppData data;
    const auto xml = data.scratch() / "a.xml";
    const auto sheet = data.scratch() / "rules.xsl";
    test::write_text(xml, "<a/>");
    // The sheet ignores the input and gives three results: a rule in brackets, a text without a
    // rule and a successful report.
    test::write_text(sheet, R"(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
        xmlns:svrl="http://purl.oclc.org/dsdl/svrl"><xsl:template match="/"><svrl:schematron-output>
        <svrl:failed-assert location="/a" test="b"><svrl:text>[BR-DE-15] fehlt</svrl:text></svrl:failed-assert>
        <svrl:failed-assert><svrl:text>Hinweis: ohne Regel</svrl:text></svrl:failed-assert>
        <svrl:successful-report><svrl:text>BR-DE-21: seltsam</svrl:text></svrl:successful-report>
        </svrl:schematron-output></xsl:template></xsl:stylesheet>)");
    const auto result
        = check_schematron(xml, {.strategy = SchematronStrategy::in_process, .style_sheet = sheet});
    EXPECT_FALSE(result.ok);
    ASSERT_EQ(result.findings.size(), 3u);
    // Compared as text with a finding of default severity. The rule and its brackets are cut from
    // the message.
    EXPECT_EQ(
        to_text(result.findings[0]), to_text(Finding{.rule = "BR-DE-15", .place = "/a", .message = "fehlt"}));
    // "Hinweis" stands before a colon but is no rule name, so the general name is used.
    EXPECT_EQ(result.findings[1].rule, "SCHEMATRON-ERROR");
    EXPECT_TRUE(result.findings[2].severity == Severity::warning);

    // Without a strategy there is no check and therefore no fault. The external strategy without
    // its settings, however, must fail and not pass silently.
    EXPECT_TRUE(check_schematron(xml, {}).ok) << "nothing is read";
    EXPECT_FALSE(check_schematron(xml, {.strategy = SchematronStrategy::external_saxon}).ok);
    // The XML is well formed, yet a document type is enough to fail the check.
    test::write_text(xml, "<!DOCTYPE a><a/>");
    EXPECT_FALSE(
        check_schematron(xml, {.strategy = SchematronStrategy::in_process, .style_sheet = sheet}).ok);
}

}
