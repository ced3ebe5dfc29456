/*
 * Compares the sums of an e-invoice with those printed on the letter made from the same snapshot.
 * One path prepares the snapshot for rendering and reads the totals of the letter; the other maps
 * it to an EInvoice and rebuilds the same rows from its totals, so both can be compared as text.
 * The sums are also checked against each other by the arithmetic rules of the standard. Fixed
 * kinds of invoices, random ones and cancelled credit notes are tried.
 */
#include "einvoice/mapping/document_mapping.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/worth/preceding.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <algorithm>
#include <gmock/gmock.h>

namespace orvedo::einvoice {

namespace {

// Built once on first use and shared, since the letter and stated() must format amounts in the
// same language.
const pdf::LetterLanguage& german()
{
    static const pdf::LetterLanguage GERMAN("de");
    return GERMAN;
}

Json letter_of(const Json& snapshot)
{
    return pdf::build_letter(
        pdf::prepare_for_rendering(snapshot, "INVOICE"), pdf::LetterKind::invoice, german());
}

// The sums below the positions of the printed letter, from top to bottom.
std::vector<std::string> printed(const Json& snapshot)
{
    const auto letter = letter_of(snapshot);
    std::vector<std::string> amounts;
    for (const auto& row : letter["totals"])
        amounts.push_back(text_at(row, "amount"));
    return amounts;
}

// The same sums as the e-invoice states them.
std::vector<std::string> stated(const EInvoice& invoice, bool small_business)
{
    const auto& totals = invoice.totals;
    std::vector<std::string> amounts;
    // Amounts go through the letter's own formatting, so a difference between the lists is one of
    // value, order or sign.
    const auto add = [&](const Decimal& amount) { amounts.push_back(german().amount(amount)); };
    // The sum of the lines gets a row of its own when allowances or charges follow it; without
    // them it would equal the net.
    if (!invoice.allowances.empty() || !invoice.charges.empty()) {
        add(*totals.lines);
        // A percentage has a part for each tax rate, and one line in the letter.
        const auto add_items = [&](const std::vector<AllowanceCharge>& items, int sign) {
            // Neighbours with the same reason ending in % are added up: parts of 3.00 and 2.00 of
            // one such allowance give a single row of −5.00. Equal reasons without % stay separate
            // rows. The increment comes before the test against end(), so each pass moves on by at
            // least one item and never reads past the last.
            for (auto item = items.begin(); item != items.end();) {
                const auto& reason = item->reason;
                Decimal sum;
                do
                    sum += *item->amount;
                while (++item != items.end() && reason.ends_with('%') && item->reason == reason);
                add(sum * Decimal(sign));
            }
        };
        add_items(invoice.allowances, -1);
        add_items(invoice.charges, 1);
    }
    // For a small business neither net nor VAT rows are expected, so the gross amount follows at
    // once.
    if (!small_business) {
        add(*totals.net);
        // A copy is sorted, because the invoice is const. The highest rate comes first, as in the
        // letter.
        auto rows = invoice.vat_rows;
        std::ranges::stable_sort(rows, std::greater(), [](const VatRow& row) { return *row.rate; });
        for (const auto& row : rows)
            add(*row.tax_amount);
    }
    add(*totals.gross);
    return amounts;
}

std::string without_sign(std::string amount)
{
    // This is the typographic minus U+2212 that the letter prints, not the ASCII hyphen.
    return replace_all(std::move(amount), "−", "");
}

// BR-CO-10 to BR-CO-16, as the official rules state them.
void expect_sums_fit(const EInvoice& invoice)
{
    const auto& totals = invoice.totals;
    // An amount that is not set counts as zero, here and in value(), so an invoice without
    // allowances still fits BR-CO-11.
    const auto sum = [](const auto& items, auto member) {
        Decimal result;
        for (const auto& item : items)
            result += (item.*member).value_or(Decimal());
        return result;
    };
    const auto value = [](const Number& number) { return number.value_or(Decimal()); };
    EXPECT_EQ(value(totals.lines), sum(invoice.lines, &Line::net_amount)) << "BR-CO-10";
    EXPECT_EQ(value(totals.allowances), sum(invoice.allowances, &AllowanceCharge::amount)) << "BR-CO-11";
    EXPECT_EQ(value(totals.charges), sum(invoice.charges, &AllowanceCharge::amount)) << "BR-CO-12";
    EXPECT_EQ(value(totals.net), value(totals.lines) - value(totals.allowances) + value(totals.charges))
        << "BR-CO-13";
    EXPECT_EQ(value(totals.vat), sum(invoice.vat_rows, &VatRow::tax_amount)) << "BR-CO-14";
    EXPECT_EQ(value(totals.gross), value(totals.net) + value(totals.vat)) << "BR-CO-15";
    EXPECT_EQ(value(totals.due), value(totals.gross) - value(totals.paid)) << "BR-CO-16";
}

}

TEST(AmountsOfEInvoices, AreThoseOfThePrintedLetter)
{
    const test::TemporaryAppData data;
    for (const auto& kind : test::invoice_kinds()) {
        SCOPED_TRACE(kind.name);
        const auto snapshot = test::snapshot_of(kind);
        const auto invoice = map_document(snapshot);
        expect_sums_fit(invoice);
        EXPECT_TRUE(compare_with_letter(invoice, snapshot).empty());
        auto letter = printed(snapshot);
        if (invoice.type_code == "381") // its type says that the amounts are given back
            std::ranges::transform(letter, letter.begin(), without_sign);
        const auto amounts = stated(invoice, flag_at(snapshot, "seller.small_business"));
        // After a payment, the letter goes on below the gross amount and ends with what is due.
        // That last row is compared by itself, and the extra rows are cut off so that both lists
        // end with the gross amount.
        if (invoice.totals.paid) {
            EXPECT_EQ(without_sign(letter.back()), without_sign(german().amount(*invoice.totals.due)));
            letter.resize(amounts.size());
        }
        EXPECT_THAT(letter, testing::ElementsAreArray(amounts));
    }
}

// The sentence on the letter is the one that the law asks for.
TEST(ExemptionsOfEInvoices, AreExplainedAsInTheLetter)
{
    const test::TemporaryAppData data;
    for (const auto& kind : test::invoice_kinds()) {
        SCOPED_TRACE(kind.name);
        const auto snapshot = test::snapshot_of(kind);
        const auto notes = letter_of(snapshot)["tax_notes"].get<std::vector<std::string>>();
        for (const auto& row : map_document(snapshot).vat_rows)
            if (!notes.empty() && !row.exemption_reason.empty()) {
                EXPECT_THAT(notes, testing::Contains(row.exemption_reason));
            }
    }
}

TEST(AmountsOfEInvoices, ThatDifferFromTheLetterAreRefused)
{
    const test::TemporaryAppData data;
    auto snapshot = test::snapshot_of(test::invoice_kinds().front());
    const auto invoice = map_document(snapshot);
    EXPECT_TRUE(compare_with_letter(invoice, snapshot).empty());
    // One cent is enough to be refused. The e-invoice was mapped before this change and keeps the
    // old sum.
    snapshot["amounts"]["total_gross"] = number_at(snapshot, "amounts.total_gross") + 0.01;
    EXPECT_TRUE(has_errors(compare_with_letter(invoice, snapshot)));
}

TEST(AmountsOfEInvoices, FitInAnyInvoice)
{
    const test::TemporaryAppData data;
    const auto parties = test::two_parties();
    test::RandomInvoices random;
    // Ends after the first failing invoice, whose lines, allowances and charges the trace prints.
    for (int i = 0; i < 2000 && !testing::Test::HasFailure(); ++i) {
        const auto form = random.next();
        const auto snapshot = test::snapshot_of(form, parties);
        SCOPED_TRACE(snapshot["lines"].dump() + snapshot["allowances"].dump() + snapshot["charges"].dump());
        const auto invoice = map_document(snapshot);
        expect_sums_fit(invoice);
        EXPECT_EQ(invoice.totals.due, Decimal::from_double(number_at(snapshot, "amounts.payable")));
        // Every twentieth invoice is printed, which makes 100 letters in 2000 rounds.
        if (i % 20 == 0) { // the letter takes longest
            EXPECT_THAT(printed(snapshot), testing::ElementsAreArray(stated(invoice, false)));
        }
    }
}

TEST(AmountsOfEInvoices, ClaimAgainWhatACancelledCreditNoteGave)
{
    const test::TemporaryAppData data;
    // As a correction, the e-invoice claims a positive 142,80. As a credit note it must state
    // −142,80, because that type by itself gives amounts back. The letter prints 142,80 in both
    // modes.
    for (const auto& [mode, sign] : {std::pair("CORRECTION", ""), {"CREDIT_NOTE", "−"}}) {
        auto form = test::simple_invoice();
        form.invoice_variant = "CANCELLATION_INVOICE";
        form.invoice_storno_mode = mode;
        form.invoice_preceding_number = "GS-1";
        auto snapshot = test::snapshot_of(form, test::two_parties());
        // Must be set before the mapping, since both the e-invoice and the letter are made from
        // this snapshot.
        set_path(snapshot, sales::PrecedingEffect::PATH, sales::PrecedingEffect::RESTORES);
        const auto invoice = map_document(snapshot);
        expect_sums_fit(invoice);
        EXPECT_EQ(printed(snapshot).back(), "142,80");
        EXPECT_EQ(stated(invoice, false).back(), sign + std::string("142,80")) << mode;
    }
}

}
