/*
 * Checks the texts that tell a user how an e-invoice output went. A rejected result goes through
 * build_failure_report, which sorts its findings into groups and words each one. A result without
 * a failure goes through success_text and diagnosis_text, which must say openly what is unknown.
 */
#include "ui/einvoice/output_texts.h"

#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::ui {

TEST(OutputTexts, ARejectionListsTheFirstFindingsOfEachKind)
{
    einvoice::OutputResult result{.failure = einvoice::Failure::rejected, .status = "REJECTED"};
    // Fifteen findings overrun the twelve lines that a group shows, so left_out has to be 15 - 12
    // = 3.
    for (int i = 0; i < 15; ++i)
        result.findings.push_back({.rule = "BR-CO-16", .message = "Der Betrag stimmt nicht."});
    result.findings[1].place = "/Invoice[1]/InvoiceLine[2]/InvoicedQuantity[1]";
    result.findings[2].line = 12;
    result.findings[3].place = "lines[2].Itemname"; // of our own record
    result.findings.push_back({.severity = einvoice::Severity::warning});
    const auto report = build_failure_report(result);
    EXPECT_EQ(report.verdict, "Status: REJECTED");
    ASSERT_EQ(report.groups.size(), 2u);
    EXPECT_EQ(report.groups[0].lines.size(), 12u);
    EXPECT_EQ(report.groups[0].left_out, 3u);
    EXPECT_EQ(report.groups[0].lines[0], "Der Betrag stimmt nicht. (BR-CO-16)");
    // An XPath is cut to its last two steps, and the index of the last step goes too.
    EXPECT_EQ(
        report.groups[0].lines[1], "Der Betrag stimmt nicht. (BR-CO-16) (…/InvoiceLine[2]/InvoicedQuantity)");
    EXPECT_EQ(report.groups[0].lines[2], "Der Betrag stimmt nicht. (BR-CO-16) (Zeile 12)");
    // A place in our own record is not shown, so this line reads like one without a place.
    EXPECT_EQ(report.groups[0].lines[3], report.groups[0].lines[0]);
    EXPECT_EQ(report.groups[1].lines[0], "Keine Beschreibung");
}

TEST(OutputTexts, WhatWasNotCheckedIsNeverShownAsPassed)
{
    const test::TemporaryAppData data;
    const einvoice::OutputResult result{
        .notes = {"Ein Hinweis."}, .file = "/tmp/a.xml", .profile = "XRECHNUNG"};
    EXPECT_THAT(success_text(result, {.kind = einvoice::OutputKind::zugferd_xml, .profile = "XRECHNUNG"}),
        testing::AllOf(testing::HasSubstr("XSD: nicht geprüft"), testing::HasSubstr("Ein Hinweis.")));
    // Nothing here supplies a source version, and the text puts a dash for it.
    EXPECT_THAT(diagnosis_text(result), testing::EndsWith("source_version=-"));
}

}
