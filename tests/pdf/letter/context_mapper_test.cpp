/*
 * Checks how a document snapshot becomes the flat context from which a letter is printed. The
 * mapper tests start from one sample invoice, change a single block and look at the resulting
 * keys; one of them reads the diagnostic copy that mapping leaves on disk. The helpers for logos,
 * line amounts and unit names are called directly.
 */
#include "pdf/letter/context_mapper.h"

#include "foundation/file_uri.h"
#include "foundation/json_access.h"
#include "pdf/letter/context_lines.h"
#include "pdf/letter/logo.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;
using testing::Not;

class ContextMapper : public testing::Test {
protected:
    test::TemporaryAppData data_;
    PDFContextMapper mapper_;
};

TEST_F(ContextMapper, FlattensAnInvoice)
{
    const auto context = mapper_.snapshot_to_invoice_pdf_context(test::sample_invoice());
    const std::pair<const char*, Json> expected[] = {
        {"doc_type", "INVOICE"},
        {"invoice_number", "RE-2026-0148"},
        {"invoice_display_title", "Rechnung"},
        {"buyer_city", "Süderklint"},
        {"total_gross", 4782.14},
        {"payment_due_amount", 4782.14},
        {"payment_due_date", "2026-03-26"},
        {"payment_text", "Zahlung bis 2026-03-26."},
        {"qr_epc_enabled", true},
        {"has_delivery_address", false},
        {"has_prepayments", false},
    };
    // The amount due equals the gross total because the sample has no prepayments.
    for (const auto& [key, value] : expected)
        EXPECT_EQ(context[key], value) << key;
    EXPECT_EQ(context["snapshot"]["lines"], context["lines"]);
}

TEST_F(ContextMapper, PrepaymentsOfAnOfferAreAPlan)
{
    auto offer = test::sample_invoice();
    offer["meta"]["doc_type"] = "OFFER";
    // On an offer the 100 is a planned payment, not money received: it goes into the schedule, and
    // the amount due stays at 4782.14 instead of falling to 4682.14.
    offer["prepayments"] = {{{"amount_gross", 100}}};
    const auto context = mapper_.snapshot_to_sales_pdf_context(offer);
    EXPECT_EQ(context["has_prepayments"], false);
    EXPECT_EQ(context["offer_payment_schedule"].size(), 1u);
    EXPECT_EQ(context["payment_due_amount"], 4782.14);
    EXPECT_FALSE(context.contains("oc_number"));
}

TEST_F(ContextMapper, BrokenBlocksGiveTheFallbackContext)
{
    for (const auto* block : {"doc", "invoice", "lines", "delivery"}) {
        auto broken = test::sample_invoice();
        // Puts a text where an object or a list belongs. Mapping must not throw but return a
        // context that is marked as an error.
        broken[block] = "text";
        EXPECT_EQ(mapper_.snapshot_to_invoice_pdf_context(broken)["doc_number"], "ERROR") << block;
    }
}

TEST_F(ContextMapper, DiagnosticCopyHoldsNoPaymentData)
{
    auto invoice = test::sample_invoice();
    invoice["payment"]["card_pan"] = "4111111111111111";
    // Called for its side effect, the diagnostic copy; the context it returns is not needed.
    mapper_.snapshot_to_invoice_pdf_context(invoice);
    const auto copy = data_.root() / "data/logs/debug/context_debug.json";
    const auto text = test::read_text(copy);
    // Of the IBAN the country code and the last four digits remain. The card number and embedded
    // pictures must be gone altogether.
    EXPECT_THAT(text, HasSubstr("DE***2051"));
    EXPECT_THAT(text, Not(HasSubstr("4111111111111111")));
    EXPECT_THAT(text, Not(HasSubstr("base64,")));
    EXPECT_EQ(std::filesystem::status(copy).permissions() & std::filesystem::perms::group_read,
        std::filesystem::perms::none);
}

TEST_F(ContextMapper, PrintsOnlyLogosOfTheLogoFolder)
{
    const auto logo = data_.root() / "data/assets/logos/Söhne & Co.png";
    const auto elsewhere = data_.scratch() / "secret.png";
    test::write_text(logo, "png");
    test::write_text(elsewhere, "png");
    // canonical() needs an existing file, so it comes after the writing. It also resolves links in
    // the temporary path, as the resolver's answer has to match it exactly.
    const auto uri = to_file_uri(std::filesystem::canonical(logo));
    EXPECT_THAT(uri, HasSubstr("S%C3%B6hne%20%26%20Co.png"));

    EXPECT_EQ(resolve_logo_uri({{"paths", {{"logo", elsewhere.string()}}}}), "");
    // The same logo as a relative path, an absolute path and a URI. The refused logo under "paths"
    // must not keep the seller's logo from being found.
    for (const auto& candidate : {std::string("assets/logos/Söhne & Co.png"), logo.string(), uri})
        EXPECT_EQ(
            resolve_logo_uri({{"paths", {{"logo", elsewhere.string()}}}, {"seller", {{"logo", candidate}}}}),
            uri);
}

TEST(ContextLines, FillsMissingAmounts)
{
    // 2 x 100 gives 200 net, 19 % of that is 38, and together they make 238. Positions count from
    // 1.
    const auto line = map_lines({{{"quantity", 2}, {"unit_price", 100}, {"tax_rate", "19%"}}})[0];
    EXPECT_EQ(line["net_amount"], 200.0);
    EXPECT_EQ(line["vat_amount"], 38.0);
    EXPECT_EQ(line["gross_amount"], 238.0);
    EXPECT_EQ(line["position"], 1);
}

TEST(ContextLines, NamesUnits)
{
    // A readable unit goes before the code, while a unit that is itself a known code is
    // translated. A unit that is too long gives way to its code, and without a unit an unknown
    // code ends as "Stk.".
    struct {
        const char* unit;
        const char* code;
        const char* label;
    } cases[] = {{"HUR", "", "Std."}, {"Stunden", "HUR", "Stunden"}, {"", "KGM", "kg"}, {"", "H87", "Stk."},
        {"", "XYZ", "Stk."}, {"XYZ", "XYZ", "XYZ"}, {"ein sehr langes Gebinde", "KGM", "kg"}};
    for (const auto& [unit, code, label] : cases)
        EXPECT_EQ(unit_label(unit, code), label) << unit << "/" << code;
}

}
