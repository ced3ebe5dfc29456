/*
 * Writes papers and payments into small sets of books and checks what read_invoice_worths makes of
 * them: what is still open and what counts as revenue. Each question reads all rows and payments
 * anew, so a test can go on writing after an expectation and ask again. Most cases are worked out
 * by hand; a random business then does the same with its own ledger beside the books and compares
 * the sums. The last test is about finding an invoice by a number that was typed differently.
 */
#include "sales/worth/invoice_worth.h"

#include "foundation/text.h"
#include "sales/worth/invoice_finder.h"
#include "sales/worth/preceding.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <numeric>
#include <random>

namespace orvedo::sales {
namespace {

// Issued one after the other, in whole euros.
class Invoices {
public:
    // The number serves as id too, and the claim equals the gross sum until something is deducted.
    // The reference that comes back leads into rows, so it holds only until the next paper is
    // added.
    ArchiveRow& add(const std::string& number, double total, const std::string& variant = "STANDARD",
        const std::string& names = {}, const std::string& effect = {})
    {
        ArchiveRow row;
        row.id = row.number = number;
        row.date = "2026-03-01";
        // Papers share one date by default, so this tells their order. It stays three digits wide
        // for the first 900 rows and therefore sorts as text too.
        row.created_at = std::to_string(100 + rows.size());
        row.gross = row.claim = total;
        row.variant = variant;
        row.preceding_number = names;
        row.preceding_effect = effect;
        row.status = "FINAL";
        return rows.emplace_back(row);
    }
    // Lowers the claim but not the gross sum: 8000 with 4760 deducted keeps a gross of 8000 and
    // claims 3240.
    void add_final(const std::string& number, double total, std::vector<DeductedPayment> deducted,
        const std::string& variant = "FINAL_INVOICE", const std::string& names = {},
        const std::string& effect = {})
    {
        auto& row = add(number, total, variant, names, effect);
        for (const auto& payment : deducted)
            row.claim -= payment.gross;
        row.deducted = std::move(deducted);
    }

    // Adds to what came before under the same number; a negative sum is money that went back.
    // Cents are rounded, as cutting off could lose one where the product lies just below the whole
    // number.
    void pay(const std::string& number, double euros, const std::string& day = {})
    {
        received[number].push_back({day, std::llround(euros * 100)});
    }

    struct Sums {
        double open;
        double revenue;

        // Exact comparison is enough here: whole cents divided by 100.0 give the same double as
        // the amount written in a test.
        bool operator==(const Sums&) const = default;
        friend void PrintTo(const Sums& sums, std::ostream* out)
        {
            *out << "open " << sums.open << ", revenue " << sums.revenue;
        }
    };
    // What one of them is worth, or all together.
    Sums worth(const std::string& number = {}) const
    {
        const auto worths = read_invoice_worths(rows, received).invoices;
        long long open = 0;
        long long revenue = 0;
        // The worths lie in the order of the rows, so one index serves both. Without a number
        // every row is added up; a number that no row has gives zero.
        for (size_t place = 0; place < rows.size(); ++place)
            if (number.empty() || rows[place].number == number) {
                open += worths[place].open();
                revenue += worths[place].revenue;
            }
        return {open / 100.0, revenue / 100.0};
    }

    std::vector<ArchiveRow> rows;
    MoneyReceived received;
};

using Sums = Invoices::Sums;

TEST(InvoiceWorth, ACreditNoteIsSetOffAndOnlyItsRestIsPaidBack)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("GS-1", 30, "CREDIT_NOTE", "RE-1");
    // Neither the minus sign nor the other spelling matters: 100 - 30 - 50 leaves 20.
    books.add("GS-2", -50, "CREDIT_NOTE", "re 1");
    EXPECT_EQ(books.worth("RE-1"), Sums(20, 100));
    // Now only 40 is left to set off against. GS-1 uses 30 of it and GS-2 the other 10, so 40 of
    // GS-2 is to be paid back.
    books.pay("RE-1", 60);
    EXPECT_EQ(books.worth("GS-1"), Sums(0, -30));
    EXPECT_EQ(books.worth("GS-2"), Sums(-40, -50)) << "the older one is set off first";
    books.pay("GS-2", -40);
    EXPECT_EQ(books.worth("GS-1").open, 0);
    EXPECT_EQ(books.worth("GS-2").open, 0);
    // GS-1 had been used up against the invoice. Paid out as well, it no longer lowers RE-1, which
    // stays at 100 - 60 - 10 = 30.
    books.pay("GS-1", -30);
    EXPECT_EQ(books.worth("RE-1").open, 30) << "given back once too often";
}

// The cancellation has the opposite effect of the paper it names, whichever sign its own total is
// written with. RESTORES marks the cases where the named paper was itself in the customer's
// favour. RE-0 stands beside them to show that nothing spills over, even when the cancelled credit
// note was written for it.
TEST(InvoiceWorth, ACancellationTurnsRoundWhatItNames)
{
    struct {
        const char* what;
        double total;
        const char* variant;
        const char* names;
        double cancellation;
        const char* effect;
        double paid; // on it, before it was cancelled
        double open; // on the cancellation afterwards
    } const cases[] = {{"an invoice", 100, "STANDARD", "", 100, "", 10, -10},
        {"written below zero", 100, "STANDARD", "", -100, "", 10, -10},
        {"an invoice below zero", -47.6, "STANDARD", "", -47.6, "RESTORES", -10, 10},
        {"a credit note", 30, "CREDIT_NOTE", "", 30, "RESTORES", -10, 10},
        {"a credit note of another invoice", 30, "CREDIT_NOTE", "RE-0", 30, "RESTORES", 0, 0}};
    for (const auto& each : cases) {
        Invoices books;
        books.add("RE-0", 500);
        books.add("RE-1", each.total, each.variant, each.names);
        books.add("ST-1", each.cancellation, "CANCELLATION_INVOICE", "RE-1", each.effect);
        EXPECT_EQ(books.worth(), Sums(500, 500)) << each.what;
        EXPECT_EQ(books.worth("RE-0"), Sums(500, 500)) << each.what;
        books.pay("RE-1", each.paid);
        // What was paid on the cancelled paper turns up on the cancellation: 10 received becomes
        // -10, and 10 paid out on a credit note becomes 10 to be returned.
        EXPECT_EQ(books.worth("ST-1").open, each.open) << each.what;
        EXPECT_EQ(books.worth().open, 500 - each.paid) << each.what;
    }
}

// The draft would take off 100 and the credit in dollars 30; both are left out, so the full 100
// stays open.
TEST(InvoiceWorth, OnlyIssuedDocumentsActAndNeverAcrossCurrencies)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("ST-1", 100, "CANCELLATION_INVOICE", "RE-1").status = "DRAFT";
    books.add("GS-1", 30, "CREDIT_NOTE", "RE-1").currency = "USD";
    EXPECT_EQ(books.worth("RE-1").open, 100);
}

TEST(InvoiceWorth, ACorrectionStandsInTheOriginalsPlace)
{
    Invoices books;
    books.add("RE-1", 100);
    books.pay("RE-1", 100);
    books.add("KR-1", -10, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::CHANGES);
    // CHANGES adds the difference beside the original: 100 - 10 is 90 in revenue, and as 100 was
    // paid, 10 goes back.
    EXPECT_EQ(books.worth(), Sums(-10, 90));
    books.add("KR-2", 120, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    // KR-2 brings only what is missing to its total: the papers before it hold 90, so 30 makes
    // 120. The payment on RE-1 counts for it, which leaves 20.
    EXPECT_EQ(books.worth("KR-2"), Sums(20, 30)) << "the difference went with the original";
    EXPECT_EQ(books.worth(), Sums(20, 120));
    // Names RE-1 again and not KR-2, yet it takes the place of KR-2 as well; otherwise both
    // corrections would count.
    books.add("KR-3", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-3").open, 10);
    EXPECT_EQ(books.worth(), Sums(10, 110));
    books.add("ST-3", 110, "CANCELLATION_INVOICE", "KR-3");
    EXPECT_EQ(books.worth(), Sums(-100, 0));
    EXPECT_EQ(books.worth("ST-3").open, -100);
    // The place of KR-2, which was the first to replace RE-1. KR-1 at place 1 only changed it, and
    // KR-3 does not overwrite the entry.
    EXPECT_EQ(read_invoice_worths(books.rows, {}).invoices[0].replaced_by, 2U);

    // Without an effect the correction counts in full beside the original, 100 + 120.
    Invoices former; // issued before corrections were marked
    former.add("RE-1", 100);
    former.add("KR-1", 120, "CORRECTION_INVOICE", "RE-1");
    EXPECT_EQ(former.worth(), Sums(220, 220));
}

// The cancellation has already taken off the 100. Would the correction replace the invoice once
// more, the books would show 90 - 100 = -10 instead of 90.
TEST(InvoiceWorth, ACorrectionOfACancelledInvoiceTakesNothingBackAgain)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("ST-1", 100, "CANCELLATION_INVOICE", "RE-1");
    books.add("KR-1", 90, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-1"), Sums(90, 90));
    EXPECT_EQ(books.worth(), Sums(90, 90));
}

// A correction takes the place of the invoice and of the parts cancelled before, but not of a
// credit note: 90 - 30 = 60. Once the invoice counts as cancelled, the correction is simply added
// to what is left, which is 0 + 90 in two cases and -19 + 90 = 71 where 119 was cancelled of 100.
TEST(InvoiceWorth, TheCancellationOfAPartIsADifference)
{
    struct {
        const char* what;
        double credited; // of 100
        std::vector<double> cancelled; // one after the other
        double open; // then
        bool is_cancelled;
        double corrected; // what is open once a correction over 90 stands in its place
    } const cases[] = {
        {"a part", 0, {20}, 80, false, 90},
        {"all in two parts", 0, {20, 80}, 0, true, 90},
        {"what a credit note had left", 30, {70}, 0, true, 90},
        {"a part beside a credit note", 30, {20}, 50, false, 60},
        {"more than all", 0, {119}, -19, true, 71},
    };
    for (const auto& [what, credited, cancelled, open, is_cancelled, corrected] : cases) {
        Invoices books;
        books.add("RE-1", 100);
        if (credited > 0)
            books.add("GS-1", credited, "CREDIT_NOTE", "RE-1");
        // The sum becomes part of the number, so the parts of one case need different sums to be
        // told apart.
        for (const double part : cancelled)
            books.add(fmt::format("ST-{}", part), part, "CANCELLATION_INVOICE", "RE-1");
        EXPECT_EQ(books.worth(), Sums(open, open)) << what;
        EXPECT_EQ(read_invoice_worths(books.rows, {}).invoices[0].is_cancelled, is_cancelled) << what;
        books.add("KR-1", 90, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
        EXPECT_EQ(books.worth(), Sums(corrected, corrected)) << what;
    }
}

// The credit of 12 and its cancellation make nothing together. The correction over 1 then stands
// against the 119 received, which gives -118, and no part of the 12 may show up there or on GS-1.
TEST(InvoiceWorth, ACancelledCreditGivesNothingBackBesideTheCorrection)
{
    for (const auto& [variant, effect] :
        {std::pair("CREDIT_NOTE", ""), {"CORRECTION_INVOICE", PrecedingEffect::CHANGES}}) {
        Invoices books;
        books.add("RE-1", 119);
        books.pay("RE-1", 119);
        books.add("GS-1", -12, variant, "RE-1", effect);
        books.add("ST-1", 12, "CANCELLATION_INVOICE", "GS-1", PrecedingEffect::RESTORES);
        books.add("KR-1", 1, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
        EXPECT_EQ(books.worth("KR-1").open, -118) << variant;
        EXPECT_EQ(books.worth("GS-1").open, 0) << variant;
    }
}

// KR-2 replaces the 40 of KR-1 and nothing further down the chain. RE-1 and the refund already
// make zero, so 30 is all that remains.
TEST(InvoiceWorth, ACorrectionThatNamesARefundIsCorrectedWithoutIt)
{
    for (const auto* refund : {"CANCELLATION_INVOICE", "CREDIT_NOTE"}) {
        Invoices books;
        books.add("RE-1", 100);
        books.add("ST-1", 100, refund, "RE-1");
        books.add("KR-1", 40, "CORRECTION_INVOICE", "ST-1", PrecedingEffect::CHANGES);
        books.add("KR-2", 30, "CORRECTION_INVOICE", "KR-1", PrecedingEffect::REPLACES);
        EXPECT_EQ(books.worth(), Sums(30, 30)) << refund;
    }
}

// Invoice and corrections are cancelled and written anew in turn, and both corrections name RE-1
// and not each other. Each time the sum has to be the total of the newest correction alone: 110,
// then 120.
TEST(InvoiceWorth, TheLastCorrectionIsClaimedHoweverOftenItWasCancelled)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("GS-1", 20, "CREDIT_NOTE", "RE-1");
    books.add("ST-1", 20, "CANCELLATION_INVOICE", "GS-1", PrecedingEffect::RESTORES);
    EXPECT_EQ(books.worth("RE-1").open, 100);
    books.add("ST-2", 100, "CANCELLATION_INVOICE", "RE-1");
    books.add("KR-1", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-1"), Sums(110, 110));
    books.add("ST-3", 110, "CANCELLATION_INVOICE", "KR-1");
    books.add("KR-2", 120, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-2"), Sums(120, 120));
    EXPECT_EQ(books.worth(), Sums(120, 120));
}

TEST(InvoiceWorth, WhatWasCancelledTwiceIsStillCancelledOnceThatIsUndone)
{
    Invoices books;
    books.add("RE-1", 100);
    for (const char* number : {"ST-1", "ST-2"})
        books.add(number, 100, "CANCELLATION_INVOICE", "RE-1");
    EXPECT_EQ(books.worth(), Sums(-100, -100));
    // Takes back one of the two cancellations, so the books stand at zero and RE-1 is still
    // cancelled by ST-1. If it were taken as valid again, KR-1 would replace it and the sum would
    // be 110 - 100 = 10.
    books.add("ST-3", 100, "CANCELLATION_INVOICE", "ST-2", PrecedingEffect::RESTORES);
    books.add("KR-1", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth(), Sums(110, 110));
}

// The correction deducts the 100 that was paid on RE-1. Whether that payment is also known from
// the bank or only from the paper, it lowers the claim once: 120 - 100 = 20. After the
// cancellation only money that really is in the books has to go back.
TEST(InvoiceWorth, ACorrectionMaySayWhatWasPaidBefore)
{
    for (const bool is_linked : {false, true}) {
        Invoices books;
        books.add("RE-1", 100);
        if (is_linked)
            books.pay("RE-1", 100);
        books.add_final(
            "KR-1", 120, {{"RE-1", "", 19, 100}}, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
        EXPECT_EQ(books.worth(), Sums(20, 120)) << is_linked;
        books.add_final("ST-1", 120, {{"RE-1", "", 19, 100}}, "CANCELLATION_INVOICE", "KR-1");
        EXPECT_EQ(books.worth(), Sums(is_linked ? -100 : 0, 0)) << is_linked;
    }
}

// A down payment of 11,900 is deducted in two final invoices.
TEST(InvoiceWorth, DownPaymentsAndFinalInvoicesAreTheWholeOnce)
{
    // The four sums are nothing, just the first deduction, something between and the whole down
    // payment.
    for (const double paid : {0, 4760, 8000, 11900}) {
        Invoices books;
        books.add("AZ-1", 11900, "DOWN_PAYMENT");
        books.pay("AZ-1", paid);
        books.add_final("SR-1", 8000, {{"AZ-1", "", 19, 4760}});
        // What was paid beyond the first deduction waits for the next final invoice.
        const double waiting = std::max(0.0, paid - 4760);
        // With 8000 paid, 3240 goes beyond the 4760 deducted. It counts as revenue until the next
        // final invoice comes, so revenue is 11240 and 3240 is open.
        EXPECT_EQ(books.worth(), Sums(8000 + waiting - paid, 8000 + waiting)) << paid;
        // Here the number of the down payment stands in the second field, while the first matches
        // no paper. With 4760 + 7140 the 11900 is used up, so both final invoices count in full:
        // 8000 + 9000.
        books.add_final("SR-2", 9000, {{"1", "AZ-1", 19, 7140}});
        const Sums before(17000 - paid, 17000);
        EXPECT_EQ(books.worth(), before) << paid;

        // Cancelling the second final invoice frees its 7140 again, which is why the books return
        // to the state after SR-1 and SR-3 can deduct the same sum.
        books.add_final("ST-2", 9000, {{"1", "AZ-1", 19, 7140}}, "CANCELLATION_INVOICE", "SR-2");
        EXPECT_EQ(books.worth(), Sums(8000 + waiting - paid, 8000 + waiting)) << paid;
        books.add_final("SR-3", 9000, {{"AZ-1", "", 19, 7140}});
        EXPECT_EQ(books.worth(), before) << paid;
        books.add_final("KR-3", 9500, {{"AZ-1", "", 19, 7140}}, "CORRECTION_INVOICE", "SR-3", "REPLACES");
        EXPECT_EQ(books.worth(), Sums(before.open + 500, before.revenue + 500)) << paid;
    }
}

// SR-1 deducts only the 200 that had come by then and claims 800. The 300 still missing on the
// down payment belongs to the same work, so when it arrives later it must lower the final invoice
// and not look like too much paid.
TEST(InvoiceWorth, TheRestOfADownPaymentIsPaidForTheFinalInvoice)
{
    Invoices books;
    books.add("AZ-1", 500, "DOWN_PAYMENT");
    books.pay("AZ-1", 200, "2026-02-20");
    books.add_final("SR-1", 1000, {{"AZ-1", "", 19, 200}});
    EXPECT_EQ(books.worth("SR-1").open, 800);
    books.pay("AZ-1", 300, "2026-03-02");
    EXPECT_EQ(books.worth("AZ-1"), Sums(0, 500));
    EXPECT_EQ(books.worth("SR-1"), Sums(500, 500));
    books.add_final("KR-1", 1100, {{"AZ-1", "", 19, 200}}, "CORRECTION_INVOICE", "SR-1", "REPLACES");
    // add() dates each paper to the 1st, which is before the payment of 300. Dated after it, the
    // correction still deducts only 200, and the 300 has to count all the same: 1100 - 200 - 300 =
    // 600.
    books.rows.back().date = "2026-03-09";
    EXPECT_EQ(books.worth("KR-1").open, 600);
}

// What stays open is the total less the money that was kept. Of 1000 received, 400 back leaves
// 600, which pays the final invoice over 600; with all 1000 back the whole total is owed again,
// however much of it the invoice had deducted.
TEST(InvoiceWorth, WhatGoesBackOfADownPaymentIsNotOwedBesideTheFinalInvoice)
{
    struct {
        double total;
        double deducted;
        double back;
        double open;
    } cases[]
        = {{600, 600, 400, 0}, {600, 600, 1000, 600}, {3000, 500, 1000, 3000}, {3000, 1000, 1000, 3000}};
    for (const auto& [total, deducted, back, open] : cases) {
        Invoices books;
        books.add("AZ-1", 1000, "DOWN_PAYMENT");
        books.pay("AZ-1", 1000, "2026-02-20");
        books.add_final("SR-1", total, {{"AZ-1", "", 19, deducted}});
        books.pay("AZ-1", -back, "2026-03-09");
        EXPECT_EQ(books.worth(), Sums(open, total)) << total << " less " << deducted << ", back " << back;
    }
}

// The invoice over 620 keeps its own claim, paid or not, and the yearly bill asks only for the
// rest after the advance: 410 - 120 = 290 or 410 - 350 = 60. The advance must not be taken off the
// rent as well.
TEST(InvoiceWorth, RentStaysOwedWhenTheCostsOfTheYearDeductItsAdvance)
{
    for (const double advance : {120, 350})
        for (const double paid : {0, 500, 620}) {
            Invoices books;
            books.add("RE-1", 620);
            books.pay("RE-1", paid);
            books.add_final("SR-1", 410, {{"RE-1", "", 0, advance}});
            EXPECT_EQ(books.worth("RE-1"), Sums(620 - paid, 620)) << paid;
            EXPECT_EQ(books.worth("SR-1"), Sums(410 - advance, 410 - advance)) << paid;
        }
}

// Whatever the part bill was called, and whether its payment is known or not.
TEST(InvoiceWorth, WhatWasKeptBackOfAPartBillIsAskedForOnce)
{
    // Of 1000 the customer pays 950 and keeps 50 back. The final invoice over 3000 deducts 950, so
    // its claim of 2050 already contains the 50, and RE-1 must not ask for it again. The days lie
    // before and after the date of the final invoice; the empty one stands for no payment.
    for (const auto* variant : {"STANDARD", "DOWN_PAYMENT"})
        for (const auto* paid_on : {"2026-02-20", "2026-03-09", ""})
            for (const bool in_two_parts : {false, true}) {
                Invoices books;
                books.add("RE-1", 1000, variant);
                if (*paid_on)
                    books.pay("RE-1", 950, paid_on);
                // Split over two final invoices, each deducts 475. Together they come to 5000, of
                // which 4050 is open once 950 was paid.
                const double deducted = in_two_parts ? 475 : 950;
                books.add_final("SR-1", 3000, {{"RE-1", "", 19, deducted}});
                if (in_two_parts)
                    books.add_final("SR-2", 2000, {{"RE-1", "", 19, deducted}});
                const double whole = in_two_parts ? 5000 : 3000;
                EXPECT_EQ(books.worth(), Sums(*paid_on ? whole - 950 : whole, whole)) << variant << paid_on;
            }
}

TEST(InvoiceWorth, TheDiscountOnAPartBillCountsBesideWhatWasKeptBack)
{
    for (const auto* variant : {"STANDARD", "DOWN_PAYMENT"})
        for (const double released : {0, 50}) {
            Invoices books;
            books.add("RE-1", 1000, variant).cash_discounts = {{14, 2}};
            // The 931 is 950 less 2 percent, paid within the 14 days. With 50 kept back and 19 of
            // discount nothing is open on RE-1, and a later release of the 50 lowers the final
            // invoice from 2050 to 2000.
            books.pay("RE-1", 931, "2026-03-08");
            books.add_final("SR-1", 3000, {{"RE-1", "", 19, 950}});
            books.rows.back().date = "2026-03-20";
            books.pay("RE-1", released, "2026-04-20"); // since a bank answers for it
            EXPECT_EQ(books.worth("RE-1").open, 0) << variant << released;
            EXPECT_EQ(books.worth(), Sums(2050 - released, 3000)) << variant << released;
        }
}

// Each down payment asks for all the work done so far, less what was asked for before.
TEST(InvoiceWorth, GrowingDownPaymentsCountOnce)
{
    // AZ-2 over 600 contains AZ-1 and claims the other 300. Though the totals add up to 1900, the
    // books hold only the 1000 of the final invoice, with 400 open once 300 was paid twice.
    for (const bool is_paid : {false, true}) {
        Invoices books;
        books.add("AZ-1", 300, "DOWN_PAYMENT");
        books.add_final("AZ-2", 600, {{"AZ-1", "", 19, 300}}, "DOWN_PAYMENT");
        if (is_paid)
            for (const char* number : {"AZ-1", "AZ-2"})
                books.pay(number, 300);
        books.add_final("SR-1", 1000, {{"AZ-1", "", 19, 300}, {"AZ-2", "", 19, 300}});
        EXPECT_EQ(books.worth(), Sums(is_paid ? 400 : 1000, 1000));
    }
}

// The final invoice may name each of them, or the last one with all that was paid.
TEST(InvoiceWorth, WhatWasKeptBackOfGrowingPartBillsIsAskedForOnce)
{
    // A tenth is kept back each time: 810 of 900, then 1080 of 1200, of which 810 was asked for
    // before, so 270 is new. Both ways to deduct come to 1080 and must leave 2000 - 1080 = 920.
    const std::vector<DeductedPayment> each{{"AZ-1", "", 19, 810}, {"AZ-2", "", 19, 270}},
        last{{"AZ-2", "", 19, 1080}};
    for (const auto* variant : {"STANDARD", "DOWN_PAYMENT"})
        for (const auto& deducted : {each, last})
            for (const bool is_paid : {false, true}) {
                Invoices books;
                books.add("AZ-1", 900, variant);
                books.add_final("AZ-2", 1200, {{"AZ-1", "", 19, 810}}, variant);
                if (is_paid)
                    for (const auto& [number, sum] : {std::pair("AZ-1", 810), {"AZ-2", 270}})
                        books.pay(number, sum);
                books.add_final("SR-1", 2000, deducted);
                EXPECT_EQ(books.worth(), Sums(is_paid ? 920 : 2000, 2000)) << variant << deducted.size();
            }
}

// The 110 came as 60 on the original and 50 on the correction, but goes back on the correction
// alone. The payments of the whole chain have to be matched, or the return would exceed the 50
// known there. Once cancelled, nothing is owed, not even the 3.50 on top.
TEST(InvoiceWorth, WhatGoesBackIsKnownOnWhicheverPaperOfTheChainItCame)
{
    Invoices books;
    books.add("RE-1", 100);
    books.pay("RE-1", 60, "2026-03-02");
    books.add("KR-1", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    books.pay("KR-1", 50, "2026-03-03");
    books.pay("KR-1", -113.5, "2026-03-09");
    EXPECT_EQ(books.worth("KR-1").open, 113.5) << "with the bank's fee";
    books.add("ST-1", 110, "CANCELLATION_INVOICE", "KR-1");
    EXPECT_EQ(books.worth().open, 0);
}

// The money that goes back first was never seen to arrive. While one half has come, the plain sum
// holds, 100 + 50 + fee - 50. With the second half 100 has been received, and that settles the
// invoice, although the plain sum would still leave 50 and the fee.
TEST(InvoiceWorth, OfTwoHalvesNothingIsLeftWhenOneWentBackAndOneWasFreed)
{
    for (const double fee : {0.0, 3.5}) {
        Invoices books;
        books.add("RE-1", 100);
        books.pay("RE-1", -50 - fee, "2026-03-09");
        books.pay("RE-1", 50, "2026-03-20");
        EXPECT_EQ(books.worth("RE-1").open, 100 + fee);
        books.pay("RE-1", 50, "2026-03-25");
        EXPECT_EQ(books.worth("RE-1").open, 0) << "paid in full since";
    }
}

// Of the three movements 3.50 is left over, the fee of the return. It is not asked for on RE-1 but
// taken off the credit note: 30 - 3.50 = 26.50.
TEST(InvoiceWorth, TheBanksFeeIsSetOffAgainstACredit)
{
    Invoices books;
    books.add("RE-1", 100);
    books.pay("RE-1", 100, "2026-03-02");
    books.pay("RE-1", -103.5, "2026-03-03");
    books.pay("RE-1", 100, "2026-03-04");
    books.add("GS-1", 30, "CREDIT_NOTE", "RE-1");
    EXPECT_EQ(books.worth("RE-1").open, 0);
    EXPECT_EQ(books.worth("GS-1").open, -26.5);
}

TEST(InvoiceWorth, APaymentInAnotherCurrencyGoesBackOnTheCorrection)
{
    Invoices books;
    books.add("RE-1", 100);
    // The entries are written directly because pay() fills only the day and the cents, and the
    // third field has to be true. The return stands under KR-1 and must still find the payment
    // under RE-1, so the full 110 is open.
    books.received["RE-1"] = {{"2026-03-02", 93'00, true}};
    books.add("KR-1", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    books.received["KR-1"] = {{"2026-03-09", -93'00, true}};
    EXPECT_EQ(books.worth("KR-1").open, 110);
}

// Either way 60 is left to claim. The 40 paid out first raises that to 100, which the later
// payment settles, so the early refund must not be dropped as money that never came.
TEST(InvoiceWorth, ACreditMayBePaidOutBeforeTheInvoiceIsPaid)
{
    for (const bool is_corrected : {false, true}) {
        Invoices books;
        books.add("RE-1", 100);
        if (is_corrected)
            books.add("KR-1", 60, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
        else
            books.add("GS-1", 40, "CREDIT_NOTE", "RE-1");
        const auto* asks = is_corrected ? "KR-1" : "RE-1";
        books.pay(asks, -40, "2026-03-05");
        books.pay(asks, 100, "2026-03-09");
        EXPECT_EQ(books.worth().open, 0) << asks;
    }
}

// Added up plainly, the return of 100 without a receipt would leave 100 open after the
// cancellation. As the money never came in, nobody owes it.
TEST(InvoiceWorth, NobodyOwesWhatWentBackButNeverCameOfACancelledInvoice)
{
    Invoices books;
    books.add("RE-1", 100);
    books.pay("RE-1", -100);
    books.add("ST-1", 100, "CANCELLATION_INVOICE", "RE-1");
    EXPECT_EQ(books.worth().open, 0);
}

// A business that does one thing after the other at random, beside a ledger that only adds up what each paper
// changes.
class RandomBusiness {
public:
    // The same seed gives the same run, so a failure can be repeated from the seed in its message.
    explicit RandomBusiness(unsigned seed) : random_(seed) { }

    void do_something()
    {
        // One of fifteen entries is drawn; cancel and use_credit stand in the list twice and come
        // up twice as often. A deed that finds no fitting paper does nothing, so a run may have
        // fewer papers than deeds.
        void (RandomBusiness::*const deeds[])()
            = {&RandomBusiness::invoice, &RandomBusiness::ask_for_a_part, &RandomBusiness::finish,
                &RandomBusiness::credit, &RandomBusiness::correct, &RandomBusiness::cancel,
                &RandomBusiness::cancel, &RandomBusiness::cancel_a_part, &RandomBusiness::write_anew,
                &RandomBusiness::receive_money, &RandomBusiness::give_back, &RandomBusiness::hand_over_one,
                &RandomBusiness::use_credit, &RandomBusiness::use_credit, &RandomBusiness::bill_a_part};
        (this->*deeds[below(std::size(deeds))])();
    }
    // To the tax adviser, once; what the books hold then.
    double hand_over_all()
    {
        // Rows and papers share their places, so shuffled places hand over everything in any
        // order. Papers handed over earlier are skipped, and the sum has to be the same whatever
        // the order was.
        std::vector<size_t> places(books.rows.size());
        std::iota(places.begin(), places.end(), 0);
        std::ranges::shuffle(places, random_);
        for (const auto place : places)
            hand_over(place);
        return in_the_books_;
    }

    Invoices books;
    double whole = 0; // what the standing papers ask for
    double paid = 0;
    // Tells what happened in words, for the message of a failed test.
    std::string story;

private:
    // The ledger alone knows PART and PART_BILL. The row is issued under an ordinary variant first
    // and the paper renamed afterwards, which also keeps it out of the choices made for that
    // variant.
    static constexpr const char* PART = "PART"; // cancels some of an invoice
    static constexpr const char* PART_BILL = "PART_BILL"; // written as a plain invoice
    static constexpr const char* CREDIT = "credit"; // with which an invoice is paid
    struct Paper {
        std::string number;
        double total = 0; // below zero for money that is given back
        std::vector<DeductedPayment> deducted;
        std::string variant;
        // Means something only for a cancellation; on other papers the 0 is just the default and
        // not the first paper.
        size_t cancels = 0; // place of another paper, for a cancellation
        bool stands = true;
        // Stays the same through a chain of corrections, so that the parts cancelled on any paper
        // of it can be found.
        std::string original = {}; // of a correction, or of what cancels a part
        double kept_back = 0; // of the part bills that it deducts

        // What the paper adds to the whole. A final invoice over 2000 that deducts 950 and 50 kept
        // back adds 1000, since the part bill has brought the other 1000. Its cancellation over
        // -2000 adds -1000, so the two make zero. A credit is a means of payment and lowers
        // nothing here.
        double asks() const
        {
            double deducts = kept_back;
            for (const auto& payment : deducted)
                deducts += payment.reference == CREDIT ? 0 : payment.gross;
            return total - (total < 0 ? -deducts : deducts);
        }
    };

    // The count must not be zero; callers check first or add one.
    size_t below(size_t count) { return random_() % count; }
    // One of those that stand and may be handled so, if there is any.
    Paper* any(std::initializer_list<std::string_view> variants)
    {
        // The pointer leads into papers_, and issue() appends there and may move them, so it must
        // not be used after that call.
        std::vector<Paper*> fit;
        for (auto& paper : papers_)
            if (paper.stands && std::ranges::count(variants, paper.variant) > 0)
                fit.push_back(&paper);
        return fit.empty() ? nullptr : fit[below(fit.size())];
    }
    // The only place that adds to the rows and to papers_, which keeps both in the same order;
    // other methods rely on that when they use one index for both. The row gets the total without
    // its sign, as the variant says in which direction it acts.
    void issue(const char* kind, Paper paper, const std::string& names = {}, const char* effect = "")
    {
        paper.number = fmt::format("{}-{}", kind, papers_.size());
        paper.original = text_or(paper.original, paper.number);
        books.add_final(paper.number, std::abs(paper.total), paper.deducted, paper.variant, names, effect);
        // Papers are written two days apart: the first on the 5th, the third on the 9th. The date
        // may lie up to four days earlier, but not where part bills are deducted. The day of
        // writing stays in created_at.
        const auto written = 5 + 2 * papers_.size();
        const auto day = written - (paper.kept_back > 0 ? 0 : below(5)); // some are dated back
        books.rows.back().date = fmt::format("2026-03-{:02}", day);
        books.rows.back().created_at = fmt::format("2026-03-{:02}", written);
        whole += paper.asks();
        story += fmt::format("\n{} of the {}th: {} {}", paper.number, day, paper.total, names);
        for (const auto& payment : paper.deducted)
            story += fmt::format(", less {} for {}", payment.gross, payment.invoice);
        papers_.push_back(std::move(paper));
    }

    void invoice() { issue("RE", {{}, 100.0 + double(below(900)), {}, "STANDARD"}); }
    void ask_for_a_part() { issue("AZ", {{}, 100.0 + double(below(400)), {}, "DOWN_PAYMENT"}); }
    // The customer keeps 5 % back. Some link no payments.
    void bill_a_part()
    {
        issue("TR", {{}, 100.0 * double(1 + below(9)), {}, "STANDARD"});
        // Renamed only now, so that the row says STANDARD while finish() can find the part bill.
        papers_.back().variant = PART_BILL;
        if (below(3) > 0)
            receive(papers_.back(), papers_.back().total * 0.95, 5 + 2 * papers_.size() + below(6));
    }
    void finish()
    {
        Paper paper{{}, 2000.0 + double(below(900)), {}, "FINAL_INVOICE"};
        // Down payments go in by chance and keep standing, so they can still be cancelled. Part
        // bills go in without exception and only once.
        for (const auto& each : papers_)
            if (each.stands && each.variant == "DOWN_PAYMENT" && below(2) == 0)
                paper.deducted.push_back({each.number, "", 19, each.total});
        for (auto& each : papers_)
            if (each.stands && each.variant == PART_BILL) {
                each.stands = false; // for others to deduct
                // A part bill over 400 is deducted with 380, and the 20 kept back is noted apart.
                // Together they take the whole 400 off, as the final invoice asks for the 20
                // itself.
                paper.deducted.push_back({each.number, "", 19, each.total * 0.95});
                paper.kept_back += each.total * 0.05;
            }
        issue("SR", paper);
    }
    void credit()
    {
        if (const auto* wrong = any({"STANDARD", "FINAL_INVOICE", "CORRECTION_INVOICE"}))
            issue("GS", {{}, -1.0 - double(below(50)), {}, "CREDIT_NOTE"}, std::string(wrong->number));
    }
    void correct()
    {
        auto* wrong = any({"STANDARD", "FINAL_INVOICE", "CORRECTION_INVOICE"});
        if (!wrong)
            return;
        // The wrong paper leaves the whole before the correction adds its own sum; otherwise both
        // would be counted.
        wrong->stands = false;
        whole -= wrong->asks();
        issue_correction(*wrong);
    }
    // Who writes it anew writes it with all that was changed.
    void issue_correction(const Paper& wrong)
    {
        // The correction states the full sum again, so parts cancelled anywhere in the chain lose
        // their effect. An invoice over 500 with 20 cancelled stands at 480, and its correction
        // over 510 makes 510 and not 490.
        for (auto& paper : papers_)
            if (paper.stands && paper.variant == PART && paper.original == wrong.original) {
                paper.stands = false;
                whole -= paper.asks();
            }
        Paper paper{{}, wrong.total + 10, wrong.deducted, "CORRECTION_INVOICE"};
        paper.original = wrong.original;
        paper.kept_back = wrong.kept_back;
        issue("KR", paper, std::string(wrong.number), PrecedingEffect::REPLACES);
    }
    // The invoice keeps standing with its full total; only the new paper carries the difference.
    // It takes over the original, so a later correction of the chain can find it and drop it.
    void cancel_a_part()
    {
        const auto* wrong = any({"STANDARD", "FINAL_INVOICE", "CORRECTION_INVOICE"});
        if (!wrong)
            return;
        Paper paper{{}, -1.0 - double(below(20)), {}, "CANCELLATION_INVOICE"};
        paper.original = wrong->original;
        issue("TS", paper, std::string(wrong->number));
        papers_.back().variant = PART;
    }
    void cancel()
    {
        auto* wrong = any({"STANDARD", "DOWN_PAYMENT", "FINAL_INVOICE", "CORRECTION_INVOICE", "CREDIT_NOTE",
            "CANCELLATION_INVOICE", PART});
        if (!wrong)
            return;
        wrong->stands = false;
        const bool is_undone = wrong->variant == "CANCELLATION_INVOICE";
        // Cancelling a cancellation brings the paper below it back, which may then be cancelled or
        // corrected again.
        if (is_undone)
            papers_[wrong->cancels].stands = true;
        // The negated total with the same deductions asks for exactly the opposite, so the whole
        // needs no other change. A paper that undoes a cancellation does not stand itself and
        // can't be cancelled in turn.
        issue("ST",
            {{}, -wrong->total, wrong->deducted, "CANCELLATION_INVOICE", size_t(wrong - papers_.data()),
                !is_undone, {}, wrong->kept_back}, // once is enough
            std::string(wrong->number), wrong->total < 0 ? PrecedingEffect::RESTORES : "");
    }
    // As the correction of an invoice that was cancelled.
    void write_anew()
    {
        // The cancelled paper is copied, as issuing moves papers_. Without a cancellation the
        // empty Paper has a total of 0 and ends the deed, just like a credit. Unlike in correct()
        // nothing is taken off the whole, because the cancellation has done so.
        auto* cancellation = any({"CANCELLATION_INVOICE"});
        const auto wrong = cancellation ? papers_[cancellation->cancels] : Paper();
        if (wrong.total <= 0 || wrong.variant == "DOWN_PAYMENT")
            return;
        cancellation->stands = false; // nobody undoes it any more
        issue_correction(wrong);
    }
    void receive_money()
    {
        if (const auto* invoice = any({"STANDARD", "DOWN_PAYMENT", "FINAL_INVOICE", "CORRECTION_INVOICE"})) {
            const auto sum = double(1 + below(500));
            receive(*invoice, sum, 1 + below(2 * papers_.size()));
        }
    }
    void receive(const Paper& invoice, double sum, size_t day)
    {
        books.pay(invoice.number, sum, fmt::format("2026-03-{:02}", day));
        paid += sum;
        story += fmt::format("\n{} received for {}", sum, invoice.number);
    }
    // On a paper that shows money of the customer, or asks for some on his behalf.
    void give_back()
    {
        const auto worths = read_invoice_worths(books.rows, books.received).invoices;
        // Starts at a random place and takes the first paper from there that holds money; starting
        // behind the last one means nothing is given back. Part bills are known by their number
        // and left out.
        for (size_t place = below(papers_.size() + 1); place < papers_.size(); ++place)
            if (const auto held = std::max(worths[place].paid, -worths[place].open()) / 100;
                held > 0 && !papers_[place].number.starts_with("TR")) {
                const auto sum = double(1 + below(held));
                // The day after the newest paper was written: with three papers that one is from
                // the 9th, and this is the 10th.
                books.pay(papers_[place].number, -sum, fmt::format("2026-03-{:02}", 4 + 2 * papers_.size()));
                paid -= sum;
                story += fmt::format("\n{} given back for {}", sum, papers_[place].number);
                return;
            }
    }
    // The customer has paid too much, or has a credit note.
    void use_credit()
    {
        const auto worths = read_invoice_worths(books.rows, books.received).invoices;
        const bool is_final = below(2) == 0;
        Paper paper{{}, 600.0 + double(below(900)), {}, is_final ? "FINAL_INVOICE" : "STANDARD"};
        // Takes up each credit below 300. A final invoice uses it whole, a plain one uses it whole
        // or only in part. More than three credits, or none, and no invoice is written.
        for (size_t place = 0; place < papers_.size(); ++place)
            if (const auto credit = double(-worths[place].open()) / 100;
                credit > 0 && credit < 300 && papers_[place].variant != "DOWN_PAYMENT")
                paper.deducted.push_back({papers_[place].number, CREDIT, 19,
                    is_final || below(2) == 0 ? credit : double(1 + below(credit))});
        if (paper.deducted.empty() || paper.deducted.size() > 3)
            return;
        issue("RE", paper);
        // The date takes over the day of writing, and created_at moves to the 1st, before the 5th
        // on which issue() starts. So the paper that uses a credit can be older than the paper
        // that gives it.
        if (auto& row = books.rows.back(); below(3) == 0) // begun long before
            row.date = std::exchange(row.created_at, "2026-03-01");
    }
    void hand_over_one()
    {
        if (!papers_.empty())
            hand_over(below(papers_.size()));
    }
    void hand_over(size_t place)
    {
        // Read with what is booked so far and before this paper has its own entry. The revenue
        // goes into the books once, and what the paper took from others is noted with it, so that
        // later readings know what has already been handed over and can put later changes on other
        // papers.
        const auto worths = read_invoice_worths(books.rows, books.received, booked_);
        // The entry is made even if nothing was taken, since it also marks the paper as handed
        // over.
        const auto [noted, is_new] = booked_.try_emplace(books.rows[place].id, std::in_place);
        if (!is_new)
            return;
        story += fmt::format("\n{} handed over", papers_[place].number);
        in_the_books_ += double(worths.invoices[place].revenue) / 100;
        for (const auto& taken : worths.taken)
            if (taken.by == place)
                noted->second->push_back(
                    {books.rows[taken.from].id, taken.gross, taken.tax_rate, taken.whole});
    }

    std::mt19937 random_;
    std::vector<Paper> papers_; // beside the rows of the books
    BookedTakings booked_;
    double in_the_books_ = 0;
};

// Two independent sums have to agree: the whole and the money as the ledger adds them up, and the
// same from the rows. After that all is handed over, partly during the run and the rest shuffled,
// and the booked revenue must be the whole too.
TEST(InvoiceWorth, IsWhatTheStandingPapersSayWhateverHappensInBetween)
{
    for (unsigned seed = 0; seed < 2000; ++seed) {
        RandomBusiness business(seed);
        for (int deed = 0; deed < 12; ++deed)
            business.do_something();
        ASSERT_EQ(business.books.worth(), Sums(business.whole - business.paid, business.whole))
            << seed << business.story;
        ASSERT_EQ(business.hand_over_all(), business.whole) << seed << business.story;
    }
}

// A gives a credit, or B does after naming A, and C over 300 deducts it. Used for C, a credit no
// longer lowers A: with 100 unpaid and a credit note over 30, 70 is open before and 100 + 270
// after.
TEST(InvoiceWorth, ACreditPaysTheNextInvoiceOnce)
{
    struct {
        const char* what;
        const char* variant; // of an invoice over 100
        double paid;
        const char* then; // another one names it
        double total;
        const char* credit;
        double deducted; // from the next invoice
        double advance; // in it, that this one contains once more
        double open; // of both
    } const cases[] = {
        {"a credit note of an unpaid invoice", "STANDARD", 0, "CREDIT_NOTE", 30, "B", 30, 0, 100},
        {"a credit note, by its invoice", "STANDARD", 0, "CREDIT_NOTE", 30, "A", 30, 0, 100},
        {"a part of one", "STANDARD", 100, "CREDIT_NOTE", 30, "B", 10, 0, -20},
        {"paid twice", "STANDARD", 200, "", 0, "A", 100, 0, 0},
        {"a part of that", "STANDARD", 200, "", 0, "A", 40, 0, -60},
        {"an advance, though more was paid", "STANDARD", 400, "", 0, "A", 100, 100, -300},
        {"all paid with the down payment", "DOWN_PAYMENT", 300, "", 0, "A", 300, 100, 0},
        {"corrected", "STANDARD", 100, "CORRECTION_INVOICE", 80, "B", 20, 0, 0},
        {"corrected, paid without a link", "STANDARD", 0, "CORRECTION_INVOICE", 80, "B", 20, 0, 100},
        {"cancelled", "STANDARD", 100, "CANCELLATION_INVOICE", 100, "A", 100, 0, 0},
        {"cancelled, paid without a link", "STANDARD", 0, "CANCELLATION_INVOICE", 100, "B", 100, 0, 0},
        {"a down payment, cancelled and paid without a link", "DOWN_PAYMENT", 0, "CANCELLATION_INVOICE", 100,
            "A", 100, 0, 0},
        {"final, below the down payment", "DOWN_PAYMENT", 100, "FINAL_INVOICE", 60, "B", 40, 0, 0},
    };
    for (const auto& [what, variant, paid, then, total, credit, deducted, advance, open] : cases) {
        Invoices books;
        books.add("A", 100, variant);
        books.pay("A", paid);
        if (then == std::string_view("FINAL_INVOICE"))
            books.add_final("B", total, {{"A", "", 19, 100}});
        else if (total > 0)
            books.add("B", total, then, "A",
                then == std::string_view("CORRECTION_INVOICE") ? PrecedingEffect::REPLACES : "");
        const auto before = books.worth();
        const std::vector<DeductedPayment> rows{{credit, "", 19, deducted}};
        // An advance is contained in C again and leaves the revenue once; a mere credit leaves it
        // untouched. With 400 paid on A and an advance of 100 the books hold 300 in revenue and
        // -100 open.
        const Sums together(open + 300 - deducted, before.revenue + 300 - advance);
        books.add_final("C", 300, rows, "STANDARD");
        EXPECT_EQ(books.worth(), together) << what;
        // The correction deducts the same credit as C. It has to take it over from C and not look
        // for another 20 or 30 that is no longer there.
        books.add_final("D", 300, rows, "CORRECTION_INVOICE", "C", PrecedingEffect::REPLACES);
        EXPECT_EQ(books.worth(), together) << what << ", and corrected";
        // With the last invoice cancelled the credit is free again, and the books are back where
        // they were before C.
        books.add_final("E", 300, rows, "CANCELLATION_INVOICE", "D");
        EXPECT_EQ(books.worth(), before) << what << ", and cancelled";
    }
}

// The final invoice uses 20 of credit, named by the invoice or by the paper that brought it. It
// claims 280 but adds 300 in revenue. Where no payment is linked, nothing has been received, so
// 100 + 280 is open, the same as the revenue of 80 + 300.
TEST(InvoiceWorth, AFinalInvoiceTakesACreditByWhicheverNumber)
{
    struct {
        const char* what;
        double paid; // for an invoice over 100
        const char* then; // another one names it
        double total;
        const char* credit;
        double open; // of both, once the final invoice has taken 20 of it
    } const cases[] = {
        {"corrected", 100, "CORRECTION_INVOICE", 80, "RE-1", 0},
        {"corrected, by the correction", 100, "CORRECTION_INVOICE", 80, "B", 0},
        {"corrected, paid without a link", 0, "CORRECTION_INVOICE", 80, "RE-1", 100},
        {"a credit note", 100, "CREDIT_NOTE", 20, "RE-1", 0},
        {"a credit note, by its own number", 100, "CREDIT_NOTE", 20, "B", 0},
        {"paid too much", 120, "", 0, "RE-1", 0},
    };
    for (const auto& [what, paid, then, total, credit, open] : cases) {
        Invoices books;
        books.add("RE-1", 100);
        books.pay("RE-1", paid);
        if (*then)
            books.add("B", total, then, "RE-1",
                then == std::string_view("CORRECTION_INVOICE") ? PrecedingEffect::REPLACES : "");
        const auto before = books.worth().revenue;
        books.add_final("SR-1", 300, {{credit, "", 19, 20}});
        EXPECT_EQ(books.worth(), Sums(open + 280, before + 300)) << what;
    }
}

// Both invoices name RE-1, whose first credit of 30 is used up when the second comes. That one has
// to find the new 20: 1000 - 30 + 300 - 20 + 300 = 1550.
TEST(InvoiceWorth, EachNewCreditPaysTheNextInvoiceByTheNumberOfTheFirst)
{
    for (const double paid : {0, 1000})
        for (const auto* variant : {"STANDARD", "FINAL_INVOICE"}) {
            Invoices books;
            books.add("RE-1", 1000);
            books.pay("RE-1", paid);
            for (const double credit : {30, 20}) {
                books.add(fmt::format("GS-{}", credit), credit, "CREDIT_NOTE", "RE-1");
                books.add_final(fmt::format("RE-{}", credit), 300, {{"RE-1", "", 19, credit}}, variant);
            }
            EXPECT_EQ(books.worth(), Sums(1550 - paid, 1550)) << paid << variant;
        }
}

TEST(InvoiceWorth, ACreditIsUsedWholeThoughEachRateHasItsRow)
{
    for (const auto* credit : {"RE-1", "GS-1"})
        for (const auto* variant : {"STANDARD", "FINAL_INVOICE"}) {
            Invoices books;
            books.add("RE-1", 100);
            books.pay("RE-1", 100);
            books.add("GS-1", 30, "CREDIT_NOTE", "RE-1");
            // One credit of 30 split by tax rate. Both rows have to reach it, though the first has
            // already used 10; the invoice over 300 then claims 270, its correction 280, and after
            // the cancellation the 30 is to be paid back again.
            const std::vector<DeductedPayment> rows{{credit, "", 7, 10}, {credit, "", 19, 20}};
            books.add_final("RE-2", 300, rows, variant);
            EXPECT_EQ(books.worth(), Sums(270, 370)) << credit << variant;
            books.add_final("KR-2", 310, rows, "CORRECTION_INVOICE", "RE-2", PrecedingEffect::REPLACES);
            EXPECT_EQ(books.worth(), Sums(280, 380)) << credit << variant;
            books.add_final("ST-2", 310, rows, "CANCELLATION_INVOICE", "KR-2");
            EXPECT_EQ(books.worth(), Sums(-30, 70)) << credit << variant;
        }
}

// Each 97 is the 100 less 3 percent within 7 days. The first settles RE-1, so the second is free
// as a whole and pays for RE-2: 300 - 97 = 203. Revenue stays at 400.
TEST(InvoiceWorth, WhoeverPaysTwiceMayTakeTheDiscountTwice)
{
    Invoices books;
    books.add("RE-1", 100).cash_discounts = {{7, 3}};
    for (const auto* day : {"2026-03-02", "2026-03-03"})
        books.pay("RE-1", 97, day);
    books.add_final("RE-2", 300, {{"RE-1", "", 19, 97}}, "STANDARD");
    books.rows.back().date = "2026-03-09";
    EXPECT_EQ(books.worth("RE-1").open, 0);
    EXPECT_EQ(books.worth(), Sums(203, 400));
}

// The row names no invoice at all, so there is no other paper to hold the revenue. It lowers the
// claim to zero while the full 1190 counts here.
TEST(InvoiceWorth, APaymentWithoutAnInvoiceIsRevenueOfTheFinalOne)
{
    Invoices books;
    books.add_final("SR-1", 1190, {{"", "bar", 19, 1190}});
    EXPECT_EQ(books.worth(), Sums(0, 1190));
}

TEST(InvoiceFinder, KnowsANumberHoweverItIsTyped)
{
    InvoiceFinder finder;
    size_t place = 0;
    for (const char* number : {"RE-1-11", "RE-2026-0001", "re-7", "RE 7", "RE-5"})
        finder.add(number, place++);
    // Case and separators may differ or be missing, but separators that contradict the stored ones
    // find nothing, as with RE-11-1. RE 7 is found exactly as written, whereas RE7 fits two
    // numbers and stays without an answer. RE-50 must not be taken for RE-5.
    const std::pair<const char*, std::optional<size_t>> cases[]
        = {{"RE-1-11", 0}, {"re 1/11", 0}, {"RE111", 0}, {"RE-11-1", {}}, {"RE 2026 0001", 1},
            {"re20260001", 1}, {"RE 7", 3}, {"RE7", {}}, {"RE-50", {}}, {"", {}}, {" - ", {}}};
    for (const auto& [typed, found] : cases)
        EXPECT_EQ(finder.find(typed), found) << typed;
}

}
}
