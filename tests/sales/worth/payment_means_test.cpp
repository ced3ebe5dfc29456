/*
 * Turns free text into payment codes, codes into ways of payment, and cancelled invoices into the
 * reason why nothing is to be paid. The first test gives payment_way the expected code, not the
 * computed one, so a fault in one function does not show up in the other. The remaining tests
 * build small JSON documents and pass them on whole.
 */
#include "sales/worth/payment_means.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(PaymentMeans, AreKnownByCodeByNameAndByWhatPeopleType)
{
    // A code inside the text is kept: "31 - Abbuchung" gives 31 and is agreed, while "Bankeinzug"
    // gives 49, a direct debit. Text that matches nothing comes back unchanged and counts as a
    // transfer.
    const struct {
        const char* text;
        const char* code;
        PaymentWay way;
    } cases[] = {
        {"58 - SEPA-Überweisung", "58", PaymentWay::transfer},
        {"SEPA_CREDIT_TRANSFER", "58", PaymentWay::transfer},
        {"Überweisung", "30", PaymentWay::transfer},
        {"Vorkasse", "30", PaymentWay::transfer},
        {"Zahlung auf Bankkonto", "42", PaymentWay::transfer},
        {"zzz", "ZZZ", PaymentWay::transfer},
        {"Lastschrift", "49", PaymentWay::direct_debit},
        {"SEPA-Lastschrift", "59", PaymentWay::direct_debit},
        {"Bankeinzug", "49", PaymentWay::direct_debit},
        {"Karte (48)", "48", PaymentWay::card},
        {"EC-Karte", "55", PaymentWay::card},
        {"bar", "10", PaymentWay::agreed},
        {"PayPal", "68", PaymentWay::agreed},
        {"31 - Abbuchung", "31", PaymentWay::agreed},
        {"57", "57", PaymentWay::agreed},
        {"97", "97", PaymentWay::agreed},
        {"Naturalien", "Naturalien", PaymentWay::transfer},
        {"", "", PaymentWay::transfer},
    };
    for (const auto& [text, code, way] : cases) {
        EXPECT_EQ(payment_means_code(text), code);
        EXPECT_EQ(payment_way(code), way) << text;
    }
}

TEST(PaymentMeans, OfADocumentFollowItsCode)
{
    const auto code_of = [](const char* code, const char* text) {
        return document_payment_means({{"payment", {{"means_code", code}, {"means_text", text}}}});
    };
    EXPECT_EQ(code_of("59", "SEPA-Überweisung"), "59") << "a text left from before";
    EXPECT_EQ(code_of("", "Zahlung per Lastschrift"), "49");
    EXPECT_EQ(code_of("Naturalien", ""), "Naturalien");
}

// Who gets money reads so, whatever was cancelled on the way.
TEST(PaymentMeans, WhoeverLosesACreditPaysWhatItGaveLessWhatHeHasPaid)
{
    // of_credit holds while preceding_effect is RESTORES, of_claim without it. For a credit of
    // 119, a deduction of 119.01 still counts as settled, but 150 is 31 too much and becomes a
    // refund.
    const struct {
        double total;
        double deducted;
        const char* of_credit;
        const char* of_claim;
    } cases[] = {{119, 0, "", "PAYMENT_CANCELLED"}, {-119, 0, "", "PAYMENT_CANCELLED"},
        {119, 50, "", "PAYMENT_CANCELLED"}, {119, 119, "PAYMENT_SETTLED", "PAYMENT_CANCELLED"},
        {119, 119.01, "PAYMENT_SETTLED", "PAYMENT_CANCELLED"},
        {119, 150, "PAYMENT_REFUND", "PAYMENT_REFUND_CANCELLED"}};
    for (const auto& [total, deducted, of_credit, of_claim] : cases) {
        Json invoice = {{"invoice", {{"invoice_variant", "CANCELLATION_INVOICE"}}},
            {"amounts", {{"total_gross", total}}}, {"meta", {{"preceding_effect", "RESTORES"}}}};
        if (deducted > 0)
            invoice["prepayments"] = {{{"amount_gross", deducted}}};
        EXPECT_EQ(nothing_to_pay(invoice), of_credit) << total << " less " << deducted;
        // Takes the effect away from the same invoice, so it has to follow the credit check.
        invoice["meta"].clear();
        EXPECT_EQ(nothing_to_pay(invoice), of_claim) << total << " less " << deducted;
    }
}
}
