/*
 * Checks the arithmetic and mandatory fields of a priced invoice, and the transforms that lead
 * from offer to confirmation to invoice. For the first part SalesLogic prices the lines and
 * validate_snapshot looks for contradictions, so an untouched invoice shows that both calculate
 * alike; the tests then falsify single fields. For the second part each step must leave its source
 * unchanged, drop what no longer holds and derive due dates from today.
 */
#include "sales/rules/workflow_transforms.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/form/sales_logic.h"
#include "sales/rules/snapshot_check.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

// The amounts come from the program and are not typed in, so a contradiction found later is one
// that the test has put there.
Json priced_invoice(const Json& lines)
{
    return {{"doc_type", "INVOICE"}, {"seller", {{"name", "Tischlerei Lang"}}},
        {"buyer", {{"name", "Meier"}}}, {"lines", lines}, {"amounts", SalesLogic().calculate_totals(lines)}};
}

Json one_line(double net)
{
    return Json::array({{{"amount_net", net}, {"tax_rate", 19.0}}});
}

}

TEST(SnapshotCheck, FindsNothingInWhatTheProgramPriced)
{
    // 19 % of 2.50 is 0.475, half a cent, so pricing and check must round in the same way to
    // agree.
    EXPECT_THAT(validate_snapshot(priced_invoice(one_line(2.5))), IsEmpty());
}

TEST(SnapshotCheck, NamesMissingPositions)
{
    // The warning about a payable of 0.00 stands in the same list as the violations and differs
    // only by its first word.
    EXPECT_THAT(validate_snapshot(priced_invoice(Json::array())),
        ElementsAre("lines fehlt oder ist leer",
            "BR-CO-18 verletzt: Mindestens eine VAT breakdown (BG-23) erforderlich",
            "Warnung: payable ist 0.00. Prüfen Sie, ob das Dokument bereits ausgeglichen wurde oder ob es "
            "sich um eine 0-Rechnung handelt."));
}

TEST(SnapshotCheck, ShowsAmountsThatContradictEachOther)
{
    // The false 95.0 is carried through: 19 % of it is 18.05, and together they make 113.05, so
    // gross and payable raise no complaint. The net of 100 less 10 should give 90, and the
    // breakdown still taxes 100, which makes 19.0. The last sentence sums the recomputed tax, not
    // the 18.05 entered.
    auto snapshot = priced_invoice(one_line(100.0));
    snapshot["amounts"]["allowance_total"] = 10.0;
    snapshot["amounts"]["tax_exclusive"] = 95.0;
    snapshot["amounts"]["tax_total"] = 18.05;
    snapshot["amounts"]["total_gross"] = 113.05;
    snapshot["amounts"]["payable"] = 113.05;
    snapshot["amounts"]["tax_breakdown"][0]["tax_amount"] = 18.05;
    EXPECT_THAT(validate_snapshot(snapshot),
        ElementsAre("BR-CO-13 verletzt: tax_exclusive (95.0) != line_net (100.0) - allowance_total (10.0) + "
                    "charge_total (0.0) = 90.0",
            "BR-CO-17 verletzt in tax_breakdown[0]: tax_amount (18.05) != round(taxable_amount (100.0) * "
            "rate (19.0) / 100, 2) = 19.0",
            "Steuer-Breakdown-Summe (19.0) stimmt nicht mit amounts.tax_total (18.05) überein"));
    // Text in place of an amount is no finding to be listed but ends the check with an exception,
    // which callers have to expect.
    snapshot["amounts"]["payable"] = "viel";
    EXPECT_THROW(validate_snapshot(snapshot), std::invalid_argument);
}

TEST(SnapshotCheck, AsksForAddressesAndReferencesOfPublicBuyers)
{
    auto snapshot = priced_invoice(one_line(1.0));
    snapshot["buyer"]["endpoint_id"] = "04011000-12345-34";
    EXPECT_THAT(validate_snapshot(snapshot), ElementsAre("buyer.endpoint_scheme fehlt (EndpointID gesetzt)"));
    snapshot["buyer"]["endpoint_scheme"] = "0204";
    EXPECT_THAT(validate_snapshot(snapshot), IsEmpty());
    // The schemes are compared only if a list is passed. Without one, as in the line before, 0204
    // is accepted.
    EXPECT_THAT(validate_snapshot(snapshot, {"9930"}),
        ElementsAre("buyer.endpoint_scheme ungültig (nicht in EAS): 0204"));

    snapshot["meta"]["invoice_profile"] = "b2g";
    EXPECT_THAT(validate_snapshot(snapshot), ElementsAre("invoice.buyer_reference fehlt (B2G Pflichtfeld)"));
    // The buyer reference is demanded of invoices only: the same document passes as an offer.
    snapshot["doc_type"] = "OFFER";
    EXPECT_THAT(validate_snapshot(snapshot), IsEmpty());
}

TEST(WorkflowTransforms, OfferBecomesConfirmationBecomesInvoice)
{
    const Json offer
        = {{"meta", {{"doc_type", "OFFER"}, {"status", "FINAL"}}}, {"doc", {{"document_id", "AN-1"}}},
            {"dates", {{"issue", "2020-01-01"}, {"valid_until", "2020-02-01"}}},
            {"delivery", {{"date", to_iso(today())}}},
            {"lines", {{{"name", "Wartung"}, {"period_start", "2020-03-01"}}}}};
    const auto before = offer;
    const auto date = to_iso(today());

    const auto confirmation = transform_offer_to_oc(offer);
    EXPECT_EQ(offer, before);
    // The whole meta block is compared, so nothing of the offer's may remain in it. The same goes
    // for dates below, where valid_until has to disappear.
    EXPECT_EQ(confirmation["meta"], Json({{"doc_type", "OC"}, {"status", "DRAFT"}, {"created_at", date}}));
    EXPECT_EQ(confirmation["doc"]["document_id"], "");
    EXPECT_EQ(confirmation["dates"], Json({{"issue", date}}));
    EXPECT_EQ(confirmation["lines"], offer["lines"]);
    EXPECT_EQ(confirmation["delivery"], offer["delivery"]);
    auto accepted_late = offer;
    // A delivery date that has passed is not promised again, whereas today's was kept above. "KW
    // 12" cannot be compared as a date and stays as agreed.
    for (const auto& [agreed, promised] : {std::pair("2020-03-02", ""), {"KW 12", "KW 12"}}) {
        accepted_late["delivery"]["date"] = agreed;
        EXPECT_EQ(text_at(transform_offer_to_oc(accepted_late), "delivery.date"), promised);
    }

    auto paid = confirmation;
    paid["prepayments"] = {{{"amount_gross", 119}}};
    const auto invoice = transform_oc_to_invoice(paid, 14);
    EXPECT_EQ(invoice["prepayments"], paid["prepayments"]);
    EXPECT_EQ(invoice["lines"], offer["lines"]);
    EXPECT_EQ(text_at(invoice, "delivery.date"), "") << "it says when something was delivered";
    // The second argument is the term in days. It has to reach both due dates and the sentence
    // about payment, which would otherwise contradict each other.
    const auto due = to_iso(add_days(today(), 14));
    EXPECT_EQ(text_at(invoice, "dates.due"), due);
    EXPECT_EQ(text_at(invoice, "invoice.due_date"), due);
    EXPECT_EQ(text_at(invoice, "payment.terms_text"), "Zahlbar innerhalb von 14 Tagen ohne Abzug.");
}

TEST(WorkflowTransforms, AnAgreedTermIsNeverReplaced)
{
    const struct {
        // The term may be a number or a text. "30 Tage" is understood as 30 days; a text without a
        // number is taken over word for word and leaves the due date empty.
        Json agreed;
        const char* terms;
        int days; // 0: the invoice names no day
    } cases[] = {{"30 Tage", "Zahlbar innerhalb von 30 Tagen ohne Abzug.", 30},
        {21, "Zahlbar innerhalb von 21 Tagen ohne Abzug.", 21},
        {"sofort bei Erhalt", "sofort bei Erhalt", 0}};
    for (const auto& [agreed, terms, days] : cases) {
        // The 14 is only the fallback and would show in the result if the agreed term were passed
        // over.
        const auto invoice = transform_oc_to_invoice({{"terms", {{"payment", {{"days", agreed}}}}}}, 14);
        EXPECT_EQ(text_at(invoice, "payment.terms_text"), terms);
        EXPECT_EQ(text_at(invoice, "invoice.due_date"), days ? to_iso(add_days(today(), days)) : "");
    }
}

}
