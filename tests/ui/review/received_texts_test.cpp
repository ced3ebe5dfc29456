/*
 * Checks the wording and the permitted actions that are worked out from a received document,
 * without window or store. document() builds a sample for a given status; the tests change single
 * fields and ask verdict_of, actions_for, invoice_sums or check_lines again. Within a test the
 * changes add up, so the order of the lines matters.
 */
#include "ui/review/received_texts.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;
using einvoice::Severity;

namespace {

// An empty status means that no check was made: check stays unset. Any other status brings exactly
// one warning, even GREEN and RED, and this is the 1 in the expected texts.
ReceivedDocument document(const std::string& status)
{
    ReceivedDocument received{.id = "3f2a",
        .record = {{"id", "3f2a"}, {"source_type", "EINV_XML"}},
        .file = "a.xml",
        .xml = "a.xml"};
    received.invoice = std::make_shared<einvoice::ReceivedInvoice>();
    received.invoice->invoice.totals.due = Decimal(119);
    received.vendor.name = "Farbmühle";
    if (!status.empty())
        received.check = einvoice::FileCheck{.status = status, .findings = {{.severity = Severity::warning}}};
    received.gate.validation = status;
    return received;
}

// Compares the whole caption, colon included. The word "missing" keeps an absent line apart from
// one with an empty value.
std::string value(const std::vector<InfoLine>& lines, const std::string& caption)
{
    const auto found = std::ranges::find(lines, caption, &InfoLine::caption);
    return found == lines.end() ? "missing" : found->value;
}

}

TEST(ReceivedTexts, OnlyAGreenInvoiceCanBeReleased)
{
    const struct {
        const char* status;
        const char* headline;
        bool accept;
    } cases[] = {{"", "KoSIT: —", false}, {"GREEN", "KoSIT: OK", true}, {"YELLOW", "KoSIT: Hinweise", false},
        {"RED", "KoSIT: Fehler", false}};
    for (const auto& [status, headline, accept] : cases) {
        EXPECT_EQ(verdict_of(document(status)).headline, headline);
        EXPECT_EQ(actions_for(document(status)).accept, accept) << status;
        EXPECT_TRUE(actions_for(document(status)).reject) << status;
    }
    // A document without any content offers nothing to reject, whereas the samples above can be
    // rejected whatever their status, even unchecked.
    EXPECT_FALSE(actions_for({}).reject);
}

// Two flags choose the caption while the amount stays 119.00. A purchase is paid and its credit
// refunded; for an own sale the direction turns round, so a credit is what we pay and a plain
// invoice what we receive.
TEST(ReceivedTexts, WhatComesBackIsNamedSo)
{
    auto received = document("GREEN");
    EXPECT_EQ(value(invoice_sums(received), "Zahlbetrag:"), "119.00");
    received.invoice->gives_back = true;
    EXPECT_EQ(value(invoice_sums(received), "Erstattungsbetrag:"), "119.00");
    received.invoice->is_own_sale = true;
    EXPECT_EQ(value(invoice_sums(received), "Zahlbetrag:"), "119.00") << "a customer takes some back";
    received.invoice->gives_back = false;
    EXPECT_EQ(value(invoice_sums(received), "Sie erhalten:"), "119.00");
    EXPECT_FALSE(actions_for(received).take_over_vendor) << "he is a customer";
}

TEST(ReceivedTexts, AnUncheckedPdfSaysWhatIsInIt)
{
    auto received = document("");
    received.record["source_type"] = "ZUGFERD_PDF";
    // Without a check the profile has to come from the invoice's own identifier, whose last parts
    // name Factur-X and basic.
    received.invoice->invoice.specification = "urn:cen.eu:en16931:2017#compliant#urn:factur-x.eu:1p0:basic";
    received.file_bytes = 2048;
    EXPECT_EQ(value(check_lines(received), "Profil-Autodetect:"), "Factur-X BASIC");
    EXPECT_EQ(value(check_lines(received), "Dateigrößen:"), "PDF=2048 B, XML=0 B");
}

TEST(ReceivedTexts, ValuesStandBesideTheirCaptions)
{
    // A line ending in a colon takes the next text as its value unless that is a caption too:
    // "Ort:" is followed by "PLZ:" and so stays empty, while "PLZ:" gets 12345. Blank lines
    // disappear.
    EXPECT_EQ(with_values_beside_captions("Käufer\n\nName:\n\nFarbmühle\n\nOrt:\n\nPLZ:\n\n12345"),
        "Käufer\nName: Farbmühle\nOrt:\nPLZ: 12345");
}

// With one warning on record, an empty statement or one that denies warnings is replaced by the
// count. Any other statement is kept, with the count in brackets behind it.
TEST(ReceivedTexts, WarningsAreNotDenied)
{
    auto received = document("YELLOW");
    const std::pair<const char*, const char*> cases[] = {{"", "Hinweise erkannt (1)."},
        {"Das Dokument enthält weder Fehler noch Warnungen.", "Hinweise erkannt (1)."},
        {"Konform.", "Konform. (Hinweise erkannt (1).)"}};
    for (const auto& [said, shown] : cases) {
        received.check->conformance = said;
        EXPECT_EQ(verdict_of(received).conformance, shown);
    }
}

TEST(ReceivedTexts, APdfSaysWhatWasDecided)
{
    auto received = document("GREEN");
    received.record["source_type"] = "ZUGFERD_PDF";
    EXPECT_EQ(verdict_of(received).headline, "Formal akzeptabel");
    // The decision now outranks the result of the check in the headline.
    received.gate.acceptance = einvoice::ACCEPTED_FOR_FINANCE;
    EXPECT_EQ(verdict_of(received).headline, "Für Finanzen freigegeben");
    received.check.reset();
    received.gate = {};
    // With check, gate and invoice all gone, the headline reports the failed extraction instead of
    // an unchecked file.
    received.invoice.reset();
    EXPECT_EQ(verdict_of(received).headline, "Extraktion fehlgeschlagen");
}

TEST(ReceivedTexts, MissingToolsAreNoVerdict)
{
    auto received = document("");
    // A check without a status but with an error code never reached a result, so its message is
    // shown in place of a conformance statement.
    received.check = einvoice::FileCheck{.error_code = "java_missing", .message = "Java fehlt."};
    EXPECT_EQ(verdict_of(received).headline, "Prüfung nicht möglich");
    EXPECT_EQ(verdict_of(received).conformance, "Java fehlt.");
}

TEST(ReceivedTexts, AKnownVendorIsOpenedInsteadOfTakenOverTwice)
{
    auto received = document("GREEN");
    EXPECT_TRUE(actions_for(received).take_over_vendor);
    EXPECT_FALSE(actions_for(received).open_vendor);
    // The vendor's number swaps the two actions, so the same vendor can't be created a second time
    // from this invoice.
    received.known_vendor = "L-1";
    EXPECT_FALSE(actions_for(received).take_over_vendor);
    EXPECT_TRUE(actions_for(received).open_vendor);
}
