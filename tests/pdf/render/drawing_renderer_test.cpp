/*
 * Renders small records to a PDF and reads the result back as plain text, so the checks see what a
 * reader of the sheet would see. Each test builds its record in JSON, calls a generator of
 * SalesPDF on a path in a scratch folder and searches the output of pdftotext. The fixture holds
 * the folder and the path. The last test looks at the file itself, since a refused record must
 * leave it untouched.
 */
#include "pdf/render/drawing_renderer.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/settings/doc_texts.h"
#include "pdf/render/drawing_document.h"
#include "platform/process.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;

class DrawingRenderer : public testing::Test {
protected:
    // Each call converts the file anew, so text kept from before a second rendering is stale.
    std::string text() const
    {
        return platform::run_child({.arguments = {"pdftotext", "-layout", output_.string(), "-"}}).output;
    }

    // Declared before output_, whose initialiser takes the scratch folder from it.
    test::TemporaryAppData data_;
    std::filesystem::path output_ = data_.scratch() / "offer.pdf";
};

TEST_F(DrawingRenderer, GroupsPositionsByTaxRate)
{
    // Gross is 20 + 1.40 at 7%, 100 + 19 for the position without a rate, which counts as 19%, and
    // 5 at 0%: 145.40.
    const Json offer = {{"doc_number", "AN-1"}, {"buyer_name", "Łucja Öhler"},
        {"items",
            {{{"description", "Buch"}, {"quantity", 2}, {"unit_price", 10}, {"tax_rate", 7}},
                {{"description", "Druck"}, {"quantity", 1}, {"unit_price", 100}},
                {{"description", "Porto"}, {"quantity", 1}, {"unit_price", 5}, {"tax_rate", 0}}}}};
    ASSERT_TRUE(SalesPDF().generate_offer_pdf(offer, output_));
    const auto printed = text();
    EXPECT_LT(printed.find("Netto (19%)"), printed.find("Netto (7%)"));
    EXPECT_THAT(printed, HasSubstr("Netto (0%)"));
    EXPECT_THAT(printed, HasSubstr("145.40 EUR"));
    EXPECT_THAT(printed, HasSubstr("Łucja Öhler"));
    EXPECT_THAT(printed, HasSubstr("ohne Unterschrift gültig"));
}

TEST_F(DrawingRenderer, PrintsTheDocumentsOwnTotals)
{
    // The position alone would give 119.00 gross. The printed 107.10 shows that given amounts win
    // over recalculated ones.
    const Json offer
        = {{"lines", {{{"name", "Druck"}, {"quantity", 1}, {"unit_price", 100}, {"tax_rate", 19}}}},
            {"currency", "CHF"},
            {"amounts", {{"tax_exclusive", 90}, {"tax_total", 17.1}, {"total_gross", 107.1}}}};
    ASSERT_TRUE(SalesPDF().generate_oc_pdf(offer, output_, {"en", "Custom", "no colour"}));
    EXPECT_THAT(text(), HasSubstr("107.10 CHF"));
    EXPECT_THAT(text(), HasSubstr("Order confirmation"));
}

TEST_F(DrawingRenderer, SaysOfAnInvoiceWhatItsLetterSays)
{
    auto invoice = test::sample_invoice();
    invoice["lines"][0]["line_allowances"] = {{{"amount", 10.0}, {"reason", "Treuerabatt"}}};
    invoice["invoice"]["service_date"] = "2026-01-05";
    ASSERT_TRUE(SalesPDF().generate_pdf_from_snapshot(invoice, output_));
    const auto printed = text();
    EXPECT_THAT(printed, HasSubstr("Rechnung"));
    EXPECT_THAT(printed, HasSubstr("Treuerabatt: -10.00 EUR"));
    EXPECT_THAT(printed, HasSubstr("05.01.2026"));
    // With this payment block the letter has to announce a collection.
    invoice["payment"] = {{"means_code", "59"}, {"debit_iban", "DE89370400440532013000"}};
    ASSERT_TRUE(SalesPDF().generate_pdf_from_snapshot(invoice, output_));
    EXPECT_THAT(text(), HasSubstr("ziehen wir von Ihrem Konto ein")) << "no transfer is asked for";
}

TEST_F(DrawingRenderer, ACancellationTakesItsAmountsBack)
{
    auto invoice = test::sample_invoice();
    invoice["invoice"]["invoice_variant"] = "CANCELLATION_INVOICE";
    // The record brings the ordinary invoice intro, yet the letter must speak of a cancellation.
    invoice["texts"]["intro_text"] = DocTexts("de").get_default_intro(DOC_TYPE_INVOICE);
    invoice["prepayments"] = {{{"invoice_reference", "AR-1"}, {"amount_net", 100}, {"tax_rate", 19}}};
    ASSERT_TRUE(SalesPDF().generate_pdf_from_snapshot(invoice, output_));
    // The record keeps its positive total; the minus sign comes from the rendering.
    const auto total = fixed_text(number_at(invoice, "amounts.total_gross"), 2);
    EXPECT_THAT(text(), HasSubstr(" -" + total));
    EXPECT_THAT(text(), HasSubstr("stornieren"));
    EXPECT_THAT(text(), HasSubstr("AR-1: netto 100,00, USt 19,00"));
}

TEST_F(DrawingRenderer, ALongDescriptionGoesOnOverleaf)
{
    std::string lines;
    for (int i = 0; i < 120; ++i)
        lines += "Zeile\n";
    ASSERT_TRUE(SalesPDF().generate_offer_pdf(
        {{"items", {{{"description", lines}, {"quantity", 1}, {"unit_price", 100}}}}}, output_));
    const auto printed = text();
    // pdftotext ends each page with a form feed, so four of them mean four pages.
    EXPECT_EQ(std::ranges::count(printed, '\f'), 4);
}

TEST_F(DrawingRenderer, RefusesWhatIsNoNumber)
{
    test::write_text(output_, "the good one");
    EXPECT_FALSE(SalesPDF().generate_offer_pdf({{"items", {{{"quantity", "viel"}}}}}, output_));
    EXPECT_EQ(test::read_text(output_), "the good one");
}

}
