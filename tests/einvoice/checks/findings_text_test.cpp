/*
 * Turns a list of findings into the summary, the short list for the user interface and the counts
 * per part of the invoice.
 */
#include "einvoice/checks/findings_text.h"

#include "foundation/text.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

TEST(FindingsText, NamesTheVerdictTheCountsAndEveryFinding)
{
    EXPECT_EQ(split(get_validation_summary({}), "\n").size(), 9U);
    // The first finding sets no severity and counts as an error.
    const Findings findings = {
        {.rule = "BR-02", .field = "Rechnungsnummer", .place = "invoice.Invoicenumber", .message = "Fehlt"},
        {.severity = Severity::warning,
            .rule = "WARN-DISC",
            .field = "Menge",
            .place = "lines[0].Invoicedquantity",
            .message = "Hoch"},
    };
    const auto summary = get_validation_summary(findings);
    for (const auto* part : {"UNGÜLTIG", "Fehler:    1\nWarnungen: 1\nInfos:     0",
             "=== FEHLER ===\n❌ [BR-02] Fehlt\n   Feld: Rechnungsnummer\n\n=== WARNUNGEN ==="})
        EXPECT_THAT(summary, testing::HasSubstr(part));
    EXPECT_THAT(format_validation_errors_for_ui(findings), testing::EndsWith("\n• Menge: Hoch"));
    const auto counts = count_by_part(findings);
    EXPECT_EQ(counts.header_errors, 1U);
    // The place "lines[0]…" puts a finding under the lines. The one counted here is a warning.
    EXPECT_EQ(counts.line_errors, 1U);
}

}
