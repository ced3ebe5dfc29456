/*
 * Checks what a letter says about paying, and that its QR code asks for the same. Payment means
 * and payment texts are compared as plain strings, and prepayments run through settle(), which
 * feeds the settlement of the sales code into the form that the letter uses. The code comes as a
 * data URI; scan() decodes it, writes it to a file and lets zbarimg read it back, so that amount
 * and reference are compared as scanned.
 */
#include "pdf/letter/payment_context.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "platform/process.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <openssl/evp.h>

namespace orvedo::pdf {

namespace {

std::string from_base64(const std::string& text)
{
    std::string bytes(text.size(), '\0');
    // EVP_DecodeBlock writes 3 bytes for 4 characters, so a buffer as long as the text is enough.
    // Padding counts as zero bytes, of which up to two stay at the end. Bad input gives -1, which
    // becomes an empty result below.
    const int length = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
        reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    bytes.resize(std::max(length, 0));
    return bytes;
}

// What a banking app reads from the picture.
std::vector<std::string> scan(const EpcQrContext& code)
{
    const test::TemporaryAppData data;
    const auto picture = data.scratch() / "code.png";
    // The base64 part follows the first comma. Without a comma, npos + 1 wraps to 0 and the whole
    // text is taken.
    test::write_text(picture, from_base64(code.data_uri.substr(code.data_uri.find(',') + 1)));
    const auto result = platform::run_child({.arguments = {"zbarimg", "--quiet", "--raw", picture.string()}});
    // Trimming first keeps the final line break from adding an empty line to the count.
    return split(trimmed(result.output), "\n");
}

Json settle(const Json& row, double total = 1190.0)
{
    return settlement_context(sales::settle({{"prepayments", {row}}, {"amounts", {{"total_gross", total}}}}));
}

}

TEST(PaymentContext, NamesThePaymentMeans)
{
    // Given both, the text is printed; the code steps in where there is no text, and 31 stays as
    // it is. The last text is an Ü whose UTF-8 bytes C3 9C were read as two Windows-1252
    // characters, which has to be undone.
    struct {
        const char* code;
        const char* text;
        const char* expected;
    } cases[] = {
        {"58", "", "SEPA Credit Transfer"},
        {"30", "Überweisung", "Überweisung"},
        {"", "bank_transfer", "SEPA Credit Transfer"},
        {"", "payment.by.voucher", "Payment By Voucher"},
        {"31", "", "31"},
        {"", "\u00C3\u0153berweisung", "Überweisung"},
    };
    for (const auto& [code, text, expected] : cases)
        EXPECT_EQ(normalize_payment_for_template({{"means_code", code}, {"means_text", text}})["means_text"],
            expected);
}

TEST(PaymentContext, PutsTheDueDateIntoTheSentence)
{
    EXPECT_EQ(fill_payment_text("Zahlung bis {due}.", "31.05.2024"), "Zahlung bis 31.05.2024.");
    // A gap before the full stop or at the end takes the date just as the placeholder does.
    EXPECT_EQ(fill_payment_text("Danke. Zahlung bis  .", "31.05.2024"), "Danke. Zahlung bis 31.05.2024.");
    EXPECT_EQ(fill_payment_text("Zahlung bis ", "31.05.2024"), "Zahlung bis 31.05.2024.");
    EXPECT_EQ(fill_payment_text("Zahlung bis Monatsende.", "31.05.2024"), "Zahlung bis Monatsende.");
    EXPECT_EQ(fill_payment_text("Zahlung bis {due}.", ""), "Zahlung bis .");
}

TEST(PaymentContext, CompletesPrepayments)
{
    // Net and rate win over a gross that does not fit: 100 at 19 % is 119, not 120. The sign is
    // dropped, so -119 gives 100 + 19. A bare amount counts as gross only.
    struct {
        Json row;
        double net, tax, gross;
    } cases[] = {
        {{{"amount_net", 500}, {"tax_rate", 19}}, 500, 95, 595},
        {{{"amount_gross", -119}, {"tax_rate", 19}}, 100, 19, 119},
        {{{"amount_net", 100}, {"tax_rate", 19}, {"amount_gross", 120}}, 100, 19, 119},
        {{{"amount_net", "100,50"}, {"amount_tax", "10"}}, 100.5, 10, 110.5},
        {{{"amount", 80}}, 0, 0, 80},
    };
    for (const auto& [row, net, tax, gross] : cases) {
        const auto settlement = settle(row);
        const auto& paid = settlement["prepayments"][0];
        EXPECT_NEAR(paid["amount_net"].get<double>(), net, 1e-9) << row;
        EXPECT_NEAR(paid["amount_tax"].get<double>(), tax, 1e-9) << row;
        // The gross is seen through what remains due: the first row leaves 1190 - 595 = 595.
        EXPECT_NEAR(settlement["settlement_due_amount"].get<double>(), 1190 - gross, 1e-9) << row;
    }
}

TEST(PaymentContext, CodeAsksForWhatTheLetterAsksFor)
{
    if (!platform::find_program("zbarimg"))
        GTEST_SKIP() << "zbarimg is not installed";
    auto with_prepayment = test::sample_invoice();
    // 1000 net is 1190 gross, so the code has to ask for 4782.14 - 1190 = 3592.14.
    with_prepayment["prepayments"] = {{{"amount_net", 1000}, {"tax_rate", 19}}};
    struct {
        Json document;
        const char* amount;
        const char* reference;
    } cases[] = {
        {test::sample_invoice(), "EUR4782.14", "RE-2026-0148"},
        {with_prepayment, "EUR3592.14", "RE-2026-0148"},
        {test::sample_dunning_context(), "EUR4820.78", "M2-RE-2026-0148"},
    };
    for (const auto& [document, amount, reference] : cases) {
        const auto lines = scan(build_epc_qr_context(document, "INVOICE"));
        // Has to stop the test, as the indexes below would run past a shorter list.
        ASSERT_EQ(lines.size(), 11u);
        EXPECT_EQ(lines[5], "Hollerbusch & Wiek OHG");
        EXPECT_EQ(lines[6], "DE02120300000000202051");
        EXPECT_EQ(lines[7], amount);
        EXPECT_EQ(lines[10], reference);
    }
}

TEST(PaymentContext, NoCodeWhereNothingIsToBeTransferred)
{
    const std::pair<const char*, Json> changes[] = {
        {"payment.bank.iban", ""},
        {"doc.currency", "CHF"},
        {"settings.pdf_payment_qr_enabled", false},
        {"invoice.invoice_type_code", "381"},
        {"invoice.invoice_variant", "Gutschrift"},
        {"invoice", {{"invoice_variant", "CANCELLATION_INVOICE"}, {"storno_mode", "CORRECTION"}}},
        {"amounts.amount_due", -50},
        {"prepayments", {{{"amount_gross", 5000}}}},
    };
    for (const auto& [path, value] : changes) {
        // A fresh document each time, so that one change alone has to switch the code off. The
        // prepayment of 5000, for example, exceeds the 4782.14 of the sample.
        auto document = test::sample_invoice();
        set_path(document, path, value);
        EXPECT_FALSE(build_epc_qr_context(document, "INVOICE").enabled) << path;
    }
    EXPECT_FALSE(build_epc_qr_context(test::sample_invoice(), "OFFER").enabled);
    EXPECT_TRUE(build_epc_qr_context(test::sample_invoice(), "invoice").enabled);
}

}
