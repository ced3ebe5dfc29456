#include "ui/einvoice/output_texts.h"

#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::ui {

TEST(OutputTexts, ARejectionListsTheFirstFindingsOfEachKind)
{
    einvoice::OutputResult result{.error_code = "xrechnung_rejected", .status = "REJECTED"};
    for (int i = 0; i < 15; ++i)
        result.findings.push_back({.rule = "BR-CO-16", .message = "Der Betrag stimmt nicht."});
    result.findings.push_back({.severity = einvoice::Severity::warning});
    const auto report = build_failure_report(result);
    EXPECT_EQ(report.verdict, "Status: REJECTED");
    ASSERT_EQ(report.groups.size(), 2u);
    EXPECT_EQ(report.groups[0].lines.size(), 12u);
    EXPECT_EQ(report.groups[0].left_out, 3u);
    EXPECT_EQ(report.groups[0].lines[0], "[BR-CO-16] Der Betrag stimmt nicht.");
    EXPECT_EQ(report.groups[1].lines[0], "Keine Beschreibung");
}

TEST(OutputTexts, AFailureSaysWhatToDoNext)
{
    const auto text_for = [](einvoice::OutputResult result) { return failure_message(result).text; };
    EXPECT_THAT(text_for({.error_code = "java_missing", .profile = "EN16931"}),
        testing::HasSubstr("Nächste Aktion: Java installieren"));
    EXPECT_THAT(text_for({.error_code = "verapdf_timeout", .profile = "EN16931"}),
        testing::HasSubstr("veraPDF lokal installieren"));
    EXPECT_EQ(text_for({.error_code = "verapdf_timeout", .profile = "EN16931", .pdfa_ok = false}),
        "veraPDF wurde gefunden, hat aber nicht rechtzeitig geantwortet.");
    EXPECT_THAT(text_for({.error_code = "merge_attachment_non_pdf", .attachment = "Plan.xlsx"}),
        testing::HasSubstr("nicht geeignet:\nPlan.xlsx\n"));
    EXPECT_THAT(text_for({.error_code = "export_failed", .message = "Die Platte ist voll."}),
        testing::EndsWith("abgeschlossen werden:\n\nDie Platte ist voll."));
}

TEST(OutputTexts, WhatWasNotCheckedIsNeverShownAsPassed)
{
    const test::TemporaryAppData data;
    const einvoice::OutputResult result{
        .notes = {"Ein Hinweis."}, .file = "/tmp/a.xml", .profile = "XRECHNUNG"};
    EXPECT_THAT(zugferd_success(result, "XRECHNUNG"),
        testing::AllOf(testing::HasSubstr("XSD: nicht geprüft"), testing::HasSubstr("Ein Hinweis.")));
    EXPECT_THAT(diagnosis_text(result), testing::EndsWith("source_version=-"));
}

}
