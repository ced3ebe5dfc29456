/*
 * Checks what issued documents are worth once credit notes, cancellations, corrections and down
 * payments act on each other. The Invoices helper collects archive rows in order of issue and the
 * money received per number, and its worth() hands both to read_invoice_worths and adds up open
 * amount and revenue. Tests change the rows or the money between two expectations, and the next
 * call works everything out afresh. Rows and expectations are in euros, received money in cents.
 * The last test covers how InvoiceFinder matches typed numbers.
 */
#include "sales/document/invoice_worth.h"

#include "sales/document/invoice_finder.h"
#include "sales/document/preceding.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace orvedo::sales {
namespace {

// Issued one after the other, in whole euros.
class Invoices {
public:
    // The reference points into rows, so it holds only until the next add; change the row at once,
    // as the draft and the USD credit note below do.
    ArchiveRow& add(const std::string& number, double total, const std::string& variant = "STANDARD",
        const std::string& names = {}, const std::string& effect = {})
    {
        ArchiveRow row;
        row.id = row.number = number;
        row.date = "2026-03-01";
        // All rows share one date, so this is what tells their order. Counting from 100 keeps the
        // texts equally long, so that they sort like numbers for the first 900 rows.
        row.created_at = std::to_string(100 + rows.size());
        row.amount = row.amount_due = total;
        row.variant = variant;
        row.preceding_number = names;
        row.preceding_effect = effect;
        row.status = "FINAL";
        return rows.emplace_back(row);
    }
    void add_final(const std::string& number, double total, std::vector<DeductedPayment> deducted,
        const std::string& variant = "FINAL_INVOICE", const std::string& names = {},
        const std::string& effect = {})
    {
        // The full total stays in amount, and just amount_due shrinks: 8000 with 4760 deducted
        // leaves 3240 due.
        auto& row = add(number, total, variant, names, effect);
        for (const auto& payment : deducted)
            row.amount_due -= payment.gross;
        row.deducted = std::move(deducted);
    }

    struct Sums {
        double open;
        double revenue;

        // Comparing doubles exactly works because the sums are kept in whole cents and divided by
        // 100 once at the end.
        bool operator==(const Sums&) const = default;
        friend void PrintTo(const Sums& sums, std::ostream* out)
        {
            *out << "open " << sums.open << ", revenue " << sums.revenue;
        }
    };
    // What one of them is worth, or all together.
    Sums worth(const std::string& number = {}) const
    {
        // The results are matched to the rows by place, so both lists must keep the same order.
        const auto worths = read_invoice_worths(rows, received).invoices;
        long long open = 0;
        long long revenue = 0;
        for (size_t place = 0; place < rows.size(); ++place)
            if (number.empty() || rows[place].number == number) {
                open += worths[place].open();
                revenue += worths[place].revenue;
            }
        return {open / 100.0, revenue / 100.0};
    }

    std::vector<ArchiveRow> rows;
    MoneyReceived received; // in cents
};

using Sums = Invoices::Sums;

TEST(InvoiceWorth, ACreditNoteIsSetOffAndOnlyItsRestIsPaidBack)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("GS-1", 30, "CREDIT_NOTE", "RE-1");
    // A credit note may be written with either sign and name its invoice loosely: -50 for "re 1"
    // counts like 50 for RE-1. That leaves 100 - 30 - 50 = 20 open, while the revenue of RE-1
    // itself stays 100.
    books.add("GS-2", -50, "CREDIT_NOTE", "re 1");
    EXPECT_EQ(books.worth("RE-1"), Sums(20, 100));
    // Now 40 is left to set off. GS-1 uses 30 of it and GS-2 the last 10, so 40 of GS-2 has to be
    // paid back.
    books.received["RE-1"] = 60'00;
    EXPECT_EQ(books.worth("GS-1"), Sums(0, -30));
    EXPECT_EQ(books.worth("GS-2"), Sums(-40, -50)) << "the older one is set off first";
    books.received["GS-2"] = -40'00;
    EXPECT_EQ(books.worth("GS-1").open, 0);
    EXPECT_EQ(books.worth("GS-2").open, 0);
    // GS-1 is now paid out in cash and no longer set off. RE-1 has 100 - 60 = 40 left, less the 10
    // from GS-2, so 30 is open again.
    books.received["GS-1"] = -30'00;
    EXPECT_EQ(books.worth("RE-1").open, 30) << "given back once too often";
}

// Cancelling must bring the books back to RE-0 alone, whatever sign the cancellation is written
// with. Money already paid on the cancelled document moves to the cancellation with its sign
// turned: 10 received becomes -10 open there. In the last case the cancelled credit note had
// reduced RE-0, which must be back at 500.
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
        books.received["RE-1"] = std::llround(each.paid * 100);
        EXPECT_EQ(books.worth("ST-1").open, each.open) << each.what;
        EXPECT_EQ(books.worth().open, 500 - each.paid) << each.what;
    }
}

TEST(InvoiceWorth, OnlyIssuedDocumentsActAndNeverAcrossCurrencies)
{
    Invoices books;
    books.add("RE-1", 100);
    // The status and the currency are set after adding, through the returned reference. Either one
    // alone keeps the row from touching RE-1, which stays open at 100.
    books.add("ST-1", 100, "CANCELLATION_INVOICE", "RE-1").status = "DRAFT";
    books.add("GS-1", 30, "CREDIT_NOTE", "RE-1").currency = "USD";
    EXPECT_EQ(books.worth("RE-1").open, 100);
}

TEST(InvoiceWorth, ACorrectionStandsInTheOriginalsPlace)
{
    Invoices books;
    books.add("RE-1", 100);
    books.received["RE-1"] = 100'00;
    // CHANGES adds a difference beside the original: revenue 100 - 10 = 90, and as 100 was paid,
    // 10 is owed back.
    books.add("KR-1", -10, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::CHANGES);
    EXPECT_EQ(books.worth(), Sums(-10, 90));
    // REPLACES takes the original and its earlier difference out of the books. The revenue of KR-2
    // is therefore 120 - 90 = 30, and 120 less the 100 received leaves 20 open.
    books.add("KR-2", 120, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-2"), Sums(20, 30)) << "the difference went with the original";
    EXPECT_EQ(books.worth(), Sums(20, 120));
    // This names RE-1 again, not KR-2, and still takes the place of KR-2: 110 - 100 = 10 open,
    // with 110 as the whole revenue.
    books.add("KR-3", 110, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-3").open, 10);
    EXPECT_EQ(books.worth(), Sums(10, 110));
    books.add("ST-3", 110, "CANCELLATION_INVOICE", "KR-3");
    EXPECT_EQ(books.worth(), Sums(-100, 0));
    EXPECT_EQ(books.worth("ST-3").open, -100);
    // replaced_by is a place in rows, not a number. Place 2 is KR-2, the first replacement, even
    // though KR-3 came later.
    EXPECT_EQ(read_invoice_worths(books.rows, {}).invoices[0].replaced_by, 2U);

    Invoices former; // issued before corrections were marked
    former.add("RE-1", 100);
    // Without an effect the correction counts as a further invoice, so 100 and 120 add up to 220.
    former.add("KR-1", 120, "CORRECTION_INVOICE", "RE-1");
    EXPECT_EQ(former.worth(), Sums(220, 220));
}

TEST(InvoiceWorth, ACorrectionOfACancelledInvoiceTakesNothingBackAgain)
{
    Invoices books;
    books.add("RE-1", 100);
    books.add("ST-1", 100, "CANCELLATION_INVOICE", "RE-1");
    // The cancellation already took the 100 back. Taking it back once more would leave a revenue
    // of -10 instead of 90.
    books.add("KR-1", 90, "CORRECTION_INVOICE", "RE-1", PrecedingEffect::REPLACES);
    EXPECT_EQ(books.worth("KR-1"), Sums(90, 90));
    EXPECT_EQ(books.worth(), Sums(90, 90));
}

TEST(InvoiceWorth, ACorrectionMaySayWhatWasPaidBefore)
{
    for (const bool is_linked : {false, true}) {
        Invoices books;
        books.add("RE-1", 100);
        if (is_linked)
            books.received["RE-1"] = 100'00;
        // The 100 stated as paid counts the same whether or not money is recorded on RE-1: 120 -
        // 100 = 20 open. The difference shows after the cancellation, when just recorded money has
        // to be given back.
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
    // The amounts stand for nothing paid, exactly the first deduction, a part of the second one,
    // and everything.
    for (const double paid : {0, 4760, 8000, 11900}) {
        Invoices books;
        books.add("AZ-1", 11900, "DOWN_PAYMENT");
        books.received["AZ-1"] = std::llround(paid * 100);
        books.add_final("SR-1", 8000, {{"AZ-1", "", 19, 4760}});
        // What was paid beyond the first deduction waits for the next final invoice.
        const double waiting = std::max(0.0, paid - 4760);
        EXPECT_EQ(books.worth(), Sums(8000 + waiting - paid, 8000 + waiting)) << paid;
        // Here AZ-1 stands in the second field and the first one holds "1", yet the deduction must
        // still be matched. 4760 + 7140 uses up the 11900, so the revenue is 8000 + 9000 = 17000.
        books.add_final("SR-2", 9000, {{"1", "AZ-1", 19, 7140}});
        const Sums before(17000 - paid, 17000);
        EXPECT_EQ(books.worth(), before) << paid;

        books.add_final("ST-2", 9000, {{"1", "AZ-1", 19, 7140}}, "CANCELLATION_INVOICE", "SR-2");
        EXPECT_EQ(books.worth(), Sums(8000 + waiting - paid, 8000 + waiting)) << paid;
        // The cancellation released the 7140, so a new final invoice may deduct it again with the
        // same result as SR-2.
        books.add_final("SR-3", 9000, {{"AZ-1", "", 19, 7140}});
        EXPECT_EQ(books.worth(), before) << paid;
        books.add_final("KR-3", 9500, {{"AZ-1", "", 19, 7140}}, "CORRECTION_INVOICE", "SR-3", "REPLACES");
        EXPECT_EQ(books.worth(), Sums(before.open + 500, before.revenue + 500)) << paid;
    }
}

// Each down payment asks for all the work done so far, less what was asked for before.
TEST(InvoiceWorth, GrowingDownPaymentsCountOnce)
{
    for (const bool is_paid : {false, true}) {
        Invoices books;
        books.add("AZ-1", 300, "DOWN_PAYMENT");
        books.add_final("AZ-2", 600, {{"AZ-1", "", 19, 300}}, "DOWN_PAYMENT");
        if (is_paid)
            books.received = {{"AZ-1", 300'00}, {"AZ-2", 300'00}};
        // Of the 1000, 300 + 300 was asked for before. Unpaid, the whole 1000 is open; once both
        // down payments are paid, 400 is left.
        books.add_final("SR-1", 1000, {{"AZ-1", "", 19, 300}, {"AZ-2", "", 19, 300}});
        EXPECT_EQ(books.worth(), Sums(is_paid ? 400 : 1000, 1000));
    }
}

// Down payments that have been paid, final invoices that deduct parts of them, and what becomes of these.
TEST(InvoiceWorth, IsTheSameInAnyOrder)
{
    // The fixed seed repeats the same histories on every run, so a failure can be found again.
    std::mt19937 random(1);
    const auto below = [&](size_t count) { return random() % count; };
    struct Final {
        std::string number;
        double total;
        std::vector<DeductedPayment> deducted;
    };
    for (int history = 0; history < 2000; ++history) {
        Invoices books;
        // Logs the documents of this history, to be printed when the comparison fails.
        std::string done;
        std::map<std::string, double> left{{"AZ-1", 500}, {"AZ-2", 300}}; // still to be deducted
        std::vector<Final> standing;
        double whole = 800;
        for (const auto& [number, total] : left) {
            books.add(number, total, "DOWN_PAYMENT");
            books.received[number] = std::llround(total * 100);
        }
        const auto issue = [&](const char* kind, Final made, const std::string& names, const char* effect) {
            // The count of rows makes the number unique, so it has to be taken before the row is
            // added.
            made.number = kind + std::to_string(books.rows.size());
            books.add_final(made.number, made.total, made.deducted,
                names.empty() ? "FINAL_INVOICE" : "CORRECTION_INVOICE", names, effect);
            done += "\n" + made.number + " " + names;
            standing.push_back(std::move(made));
        };
        const auto cancel = [&](const Final& wrong) {
            const auto number = "ST" + std::to_string(books.rows.size());
            books.add_final(number, wrong.total, wrong.deducted, "CANCELLATION_INVOICE", wrong.number);
            done += "\n" + number + " " + wrong.number;
        };
        for (size_t step = 2 + below(6); step > 0; --step) {
            auto chosen = standing.empty() ? standing.end() : standing.begin() + long(below(standing.size()));
            // Without a standing invoice there is nothing to correct or cancel, so a new one is
            // issued.
            const auto deed = chosen == standing.end() ? 0 : below(4);
            if (deed == 0) {
                Final made{{}, 1000.0 + 100 * double(below(9)), {}};
                // A part is capped at what is left, so final invoices that stand can't deduct more
                // than the down payment together.
                for (auto& [number, rest] : left)
                    if (const double part = std::min(rest, 100.0 * double(below(6))); part > 0) {
                        made.deducted.push_back({number, "", 19, part});
                        whole -= part;
                        rest -= part;
                    }
                whole += made.total;
                issue("SR", made, "", "");
                continue;
            }
            // Copied before erasing, because the erase ends the element and issue may move the
            // whole list.
            const auto wrong = *chosen;
            standing.erase(chosen);
            if (deed == 1) {
                // The correction takes over the deductions of the wrong invoice, so left stays as
                // it is and the revenue grows by just 10.
                issue("KR", {{}, wrong.total + 10, wrong.deducted}, wrong.number, PrecedingEffect::REPLACES);
                whole += 10;
            } else if (deed == 2) { // written anew before the wrong one is cancelled
                // For a moment both invoices deduct the same parts. After the cancellation the
                // parts must count once, as if the order had been the other way round.
                issue("SR", {{}, wrong.total + 10, wrong.deducted}, "", "");
                cancel(wrong);
                whole += 10;
            } else {
                cancel(wrong);
                whole -= wrong.total;
                // The deducted parts are free again: they return to left for later invoices and,
                // being paid, count as revenue themselves.
                for (const auto& payment : wrong.deducted) {
                    left[payment.invoice] += payment.gross;
                    whole += payment.gross;
                }
            }
        }
        ASSERT_EQ(books.worth(), Sums(whole - 800, whole)) << done;
    }
}

TEST(InvoiceWorth, APaymentWithoutAnInvoiceIsRevenueOfTheFinalOne)
{
    Invoices books;
    // No invoice carries the revenue of this cash payment, so the final invoice keeps the full
    // 1190 although nothing is due.
    books.add_final("SR-1", 1190, {{"", "bar", 19, 1190}});
    EXPECT_EQ(books.worth(), Sums(0, 1190));
}

TEST(InvoiceFinder, KnowsANumberHoweverItIsTyped)
{
    InvoiceFinder finder;
    for (const char* number : {"RE-1-11", "RE-2026-0001", "re-7", "RE 7", "RE-5"})
        finder.add(number);
    // An exact match wins, so "RE 7" finds place 3 although re-7 is similar. "RE7" fits both of
    // them and finds none. Separators may be left out, as in "RE111", but not moved: "RE-11-1" is
    // not RE-1-11.
    const std::pair<const char*, std::optional<size_t>> cases[]
        = {{"RE-1-11", 0}, {"re 1/11", 0}, {"RE111", 0}, {"RE-11-1", {}}, {"RE 2026 0001", 1},
            {"re20260001", 1}, {"RE 7", 3}, {"RE7", {}}, {"RE-50", {}}, {"", {}}, {" - ", {}}};
    for (const auto& [typed, place] : cases)
        EXPECT_EQ(finder.find(typed), place) << typed;
}

}
}
