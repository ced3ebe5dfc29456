/*
 * Checks the text behind a payment QR code and the picture made from it. Most tests start from one
 * complete transfer, change a field and look at the payload line by line, since a bank reads each
 * element by its line number. Input that cannot be paid must end in an EPCErr with the right
 * message instead of a code.
 */
#include "pdf/letter/epc_qr.h"

#include "foundation/text.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::StartsWith;

namespace {

EPCTransfer transfer()
{
    // Written as people type it: lower case, with blanks and non-breaking spaces. The payload must
    // hold it in capitals and without gaps.
    return {.bank = {"de02 1203\u00a00000\u00a00000 2020 51", "elmadehhxxx", "Hollerbusch & Wiek OHG"},
        .amount_eur = 12.5};
}

std::vector<std::string> payload_lines(const EPCTransfer& transfer)
{
    return split(build_epc_payload(transfer), "\n");
}

}

TEST(EpcQr, WritesTheElementsInOrder)
{
    auto all = transfer();
    all.remittance_unstructured = "RE-1";
    EXPECT_EQ(build_epc_payload(all),
        "BCD\n002\n1\nSCT\nELMADEHHXXX\nHollerbusch & Wiek OHG\nDE02120300000000202051\nEUR12.50\n\n\nRE-1");

    // A structured reference displaces the free text: if RE-1 were still written, it would be the
    // last line.
    all.remittance_structured = "RF18539007547034";
    EXPECT_EQ(payload_lines(all).back(), "RF18539007547034");
    EXPECT_EQ(payload_lines({.bank = {"DE1"}}).size(), 7u) << "trailing empty elements are dropped";
}

TEST(EpcQr, DropsABicOfOddLengthAndCutsLongTexts)
{
    auto odd = transfer();
    odd.bank.bic = "ELMADEHHX";
    // 71 letters of two bytes each. The limit counts characters, so 70 remain and no letter is cut
    // in half.
    odd.bank.beneficiary_name = replace_all(std::string(71, 'x'), "x", "ü");
    const auto lines = payload_lines(odd);
    EXPECT_EQ(lines[4], "");
    EXPECT_EQ(to_code_points(lines[5]).size(), 70u);
}

// A name with a line break would otherwise put its second line where the bank reads the account.
TEST(EpcQr, KeepsEveryElementOnItsLine)
{
    auto forged = transfer();
    forged.bank.beneficiary_name = "Verein\nDE99000000000000000000";
    forged.remittance_unstructured = "RE-1\r\nmehr";
    const auto lines = payload_lines(forged);
    // A break that got through, in the name or in the reference, would give more than 11 lines.
    ASSERT_EQ(lines.size(), 11u);
    EXPECT_EQ(lines[6], "DE02120300000000202051");
}

TEST(EpcQr, RefusesWhatNoBankReads)
{
    struct {
        const char* message;
        EPCTransfer transfer;
    } cases[] = {
        {"IBAN fehlt.", {.bank = {"  "}}},
        {"IBAN zu lang.", {.bank = {std::string(35, '1')}}},
        {"Betrag außerhalb der EPC-Grenzen.", {.bank = {"DE1"}, .amount_eur = 0.0}},
        {"Betrag außerhalb der EPC-Grenzen.", {.bank = {"DE1"}, .amount_eur = 1e9}},
        {"EPC Payload überschreitet 331 bytes (UTF-8).",
            {.bank = {"DE1", "", replace_all(std::string(70, 'x'), "x", "ü")},
                .remittance_unstructured = replace_all(std::string(140, 'x'), "x", "ü")}},
    };
    for (const auto& [message, refused] : cases) {
        try {
            build_epc_payload(refused);
            ADD_FAILURE() << message;
        } catch (const EPCErr& error) {
            EXPECT_STREQ(error.what(), message);
        }
    }
}

TEST(EpcQr, MakesAPicture)
{
    // iVBOR is how the signature of a PNG file begins in Base64.
    EXPECT_THAT(make_qr_data_uri(build_epc_payload(transfer())), StartsWith("data:image/png;base64,iVBOR"));
    EXPECT_THROW(make_qr_data_uri(std::string(400, 'x')), EPCErr);
}

}
