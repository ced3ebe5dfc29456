/*
 * Checks how findings become a report that a user can read. build_check_report takes the findings
 * and, if given, those of a final check, derives one title from the gravest of them and puts their
 * messages into groups. The tests follow the title, the number of groups and the text of single
 * lines.
 */
#include "ui/einvoice/check_report.h"

#include <gtest/gtest.h>

using namespace orvedo::ui;
using orvedo::einvoice::Finding;
using orvedo::einvoice::Findings;
using orvedo::einvoice::Severity;

namespace {

Finding finding(Severity severity, const char* rule, const char* message)
{
    // Each finding carries the term BT-10, which the tests below look for at the end of a line.
    return {
        .severity = severity, .rule = rule, .term = "BT-10", .field = "Käuferreferenz", .message = message};
}

}

TEST(CheckReport, NamesTheVerdictAndSortsFindingsBySource)
{
    // The last case has four findings and four groups: BR-DE-15, BR-02, an error without a rule
    // and a warning. An error in the final check alone is enough for the failed title, while an
    // info leaves the title as it is without findings.
    const struct {
        Findings findings;
        Findings final_check;
        const char* title;
        size_t groups;
    } cases[] = {
        {{}, {}, "Vorprüfung erfolgreich", 0},
        {{finding(Severity::info, "X-1", "a")}, {}, "Vorprüfung erfolgreich", 1},
        {{finding(Severity::warning, "BR-DE-27", "a")}, {}, "Vorprüfung erfolgreich (mit Warnungen)", 1},
        {{}, {finding(Severity::error, "BR-CO-15", "a")}, "Vorprüfung fehlgeschlagen", 1},
        {{finding(Severity::error, "BR-DE-15", "a"), finding(Severity::error, "BR-02", "b"),
             finding(Severity::error, "", "c"), finding(Severity::warning, "BR-DE-27", "d")},
            {}, "Vorprüfung fehlgeschlagen", 4},
    };
    for (const auto& [findings, final_check, title, groups] : cases) {
        const auto report = build_check_report(findings, final_check);
        EXPECT_EQ(report.title, title);
        EXPECT_EQ(report.groups.size(), groups) << title;
    }
}

TEST(CheckReport, NamesTheTermOnceAndLast)
{
    // Both rules fall into one group. The second message already names BT-10, so the term is not
    // added again.
    const auto report = build_check_report(
        {finding(Severity::error, "BR-02", "fehlt"), finding(Severity::error, "BR-03", "BT-10 fehlt")});
    ASSERT_EQ(report.groups.size(), 1);
    EXPECT_EQ(report.groups[0].lines[0], "fehlt (BT-10)");
    EXPECT_EQ(report.groups[0].lines[1], "BT-10 fehlt");
}

TEST(CheckReport, CutsLongListsButCountsAll)
{
    // Twelve equal findings are not merged: ten lines are shown and two are counted in left_out.
    const auto report = build_check_report(Findings(12, finding(Severity::error, "BR-DE-15", "fehlt")));
    ASSERT_EQ(report.groups.size(), 1);
    EXPECT_EQ(report.groups[0].lines.size(), 10);
    EXPECT_EQ(report.groups[0].left_out, 2);
    EXPECT_EQ(report.groups[0].lines[0], "fehlt (BT-10)");
}
