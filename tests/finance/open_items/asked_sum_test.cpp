/*
 * Issues invoices, credit notes and corrections, links bank payments to them and compares the sum
 * asked for in the printed letter, the mapped e-invoice and the open items. Documents are saved as
 * drafts and then moved to FINAL, and a correction shows what had been settled by that moment.
 * Payments that come later move the open items, while the stored document stays as it was issued.
 * Further cases read the questions raised before that change of status, where an empty text means
 * that nothing is asked. The order of issuing and paying therefore decides the expected numbers.
 */
#include "einvoice/mapping/document_mapping.h"
#include "finance/open_items/open_items.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/steps/change_status.h"
#include "sales/steps/status_questions.h"
#include "sales/worth/settlement.h"
#include "support/finance_fixture.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <random>

// On the day of issue letter, e-invoice and open items ask for the same sum.
namespace orvedo::finance {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

// Without VAT the total handed in is also the gross sum, so the expected figures follow by plain
// addition and subtraction.
class AskedSum : public FinanceTest {
protected:
    // Of one position without VAT.
    Json draft(const std::string& number, double total, const std::string& variant = "STANDARD",
        const std::string& names = {})
    {
        auto form = test::simple_invoice();
        form.doc_number = number;
        // Due today, because the three sums are compared for the day of issue.
        form.due_date = to_iso(today());
        form.invoice_variant = variant;
        form.invoice_preceding_number = names;
        form.positions = {test::position("Leistung", 1, total, 0, "Z")};
        // Whatever a test has put into entered_ goes into this document too, corrections included.
        form.prepay_rows = entered_;
        // Saved and then read back, so that the tests see what the repository holds and not the
        // form. A number can be drafted again before it is issued, as KR-1 is in the first test.
        save(test::snapshot_of(form, test::two_parties()));
        return stored(number);
    }
    Json issue(const std::string& number, double total, const std::string& variant = "STANDARD",
        const std::string& names = {})
    {
        draft(number, total, variant, names);
        // The status is changed from DRAFT, so the draft has to be saved first. The document is
        // loaded again afterwards, since the copy that draft() returned is older than the change.
        sales::change_status(repository_, {"INVOICE", number, "DRAFT", "FINAL", {}});
        return stored(number);
    }
    Json correct(const std::string& number, double total, const std::string& names)
    {
        return issue(number, total, "CORRECTION_INVOICE", names);
    }
    // The number must have been saved before, as the result is dereferenced without a check.
    Json stored(const std::string& number) const { return *repository_.load_document("INVOICE", number); }

    static Json letter(const Json& document)
    {
        return pdf::build_letter(pdf::prepare_for_rendering(document, "INVOICE"), pdf::LetterKind::invoice,
            pdf::LetterLanguage("de"));
    }
    // "Bereits gezahlt −310,00, Noch zu zahlen 690,00"
    static std::string below_total(const Json& document)
    {
        // Kept as a copy of its own, because letter() returns a temporary.
        const auto totals = letter(document)["totals"];
        std::vector<std::string> rows;
        // Walks up from the last row and stops at the invoice total, so only the rows printed
        // beneath it are collected. Each is put in front, which restores the printed order. The
        // test row-- > 0 ends the loop at the top without the unsigned index wrapping round inside
        // the body. A letter that ends with its total gives an empty text.
        for (size_t row = totals.size();
             row-- > 0 && !text_at(totals[row], "label").starts_with("Rechnungsbetrag");)
            rows.insert(rows.begin(), text_at(totals[row], "label") + " " + text_at(totals[row], "amount"));
        return join(rows, ", ");
    }
    // What is said before "Final".
    std::string facts(const Json& draft) const
    {
        return join(sales::facts_before_status(repository_, draft, "FINAL"), "\n");
    }
    double open(const std::string& number) const
    {
        // Worked out from the parts and not with payment.open(), which reports zero when one last
        // cent is missing. The item must exist, since find() is dereferenced unchecked.
        const auto payment = OpenItems(store_, repository_).find(number)->payment;
        return (payment.due - payment.paid - payment.bank_fees).to_double();
    }

    // Stays filled until the test clears or replaces it.
    std::vector<sales::PrepaymentRow> entered_; // under "Abschläge" of the next ones
};

TEST_F(AskedSum, ACorrectionTakesOffWhatHadComeForTheInvoiceInWhosePlaceItStands)
{
    issue("RE-1", 1000);
    pay("RE-1", 310);
    // Only a draft so far, yet it already takes off the 310 linked to RE-1.
    EXPECT_EQ(below_total(draft("KR-1", 1000, "CORRECTION_INVOICE", "RE-1")),
        "Bereits gezahlt −310,00, Noch zu zahlen 690,00")
        << "printed before it is issued";
    pay("RE-1", 90);
    // 310 and 90 have come by now, so 1000 − 400 leaves 600 on the issued correction.
    const auto first = correct("KR-1", 1000, "RE-1");
    EXPECT_EQ(below_total(first), "Bereits gezahlt −400,00, Noch zu zahlen 600,00");
    EXPECT_EQ(einvoice::map_document(first).totals.paid, Decimal(400));
    EXPECT_EQ(einvoice::map_document(first).totals.due, Decimal(600));
    EXPECT_EQ(open("KR-1"), 600);

    pay("KR-1", 600);
    // The chain is followed through both papers: 400 linked to RE-1 and 600 linked to KR-1 cover
    // the whole 1000.
    const auto second = correct("KR-2", 1000, "KR-1");
    EXPECT_EQ(below_total(second), "Bereits gezahlt −1.000,00, Noch zu zahlen 0,00");
    EXPECT_EQ(letter(second)["payment"]["lead"][0], "Der Betrag ist vollständig bezahlt.");
    // With nothing left to pay, the letter must offer no payment details or QR code, and the
    // e-invoice no due date.
    EXPECT_THAT(letter(second)["payment"]["rows"], IsEmpty());
    EXPECT_THAT(text_at(letter(second), "payment.qr"), IsEmpty());
    EXPECT_THAT(einvoice::map_document(second).due_date, IsEmpty());
    EXPECT_EQ(open("KR-2"), 0);

    pay("KR-1", -600); // the bank takes it back
    // The return is linked to KR-1, but KR-2 stands in its place by now, so the 600 are open
    // there.
    EXPECT_EQ(open("KR-2"), 600);
    EXPECT_EQ(stored("KR-1"), first) << "what the customer has in hand";
    EXPECT_EQ(stored("KR-2"), second);
    // A template built from KR-2 asks for the full 1000 again: the sum taken off belongs to the
    // issued paper and is not carried into a new one.
    EXPECT_EQ(sales::settle(repository_.build_template_from_snapshot(second)).amount_due(), Decimal(1000));
}

TEST_F(AskedSum, OnlyMoneyThatWasPaidIsCalledPaid)
{
    issue("RE-1", 1000);
    issue("GS-1", 100, "CREDIT_NOTE", "RE-1");
    pay("RE-1", 899.99);
    // 1000 − 899.99 leaves 100.01 that did not come as money: the credit of 100 and one cent that
    // is no longer pursued. It is printed as set off, not as paid.
    EXPECT_EQ(below_total(correct("KR-1", 1000, "RE-1")),
        "Bereits gezahlt −899,99, Bereits verrechnet −100,01, Noch zu zahlen 0,00");
    // A correction by −50 only changes RE-1 and does not replace it, so nothing is taken off it.
    EXPECT_EQ(below_total(correct("KR-2", -50, "RE-1")), "") << "a difference";
}

TEST_F(AskedSum, ACorrectionPromisesWhatGoesBackByAnEarlierCreditNote)
{
    // Both rows end at 700 − 1000 = −300. With 400 paid, the credit of 600 closes the invoice and
    // counts as set off. With 1000 paid, those 600 are already promised by the credit note itself,
    // so counting them here as well would refund them twice.
    for (const auto& [paid, printed] :
        {std::pair(400, "Bereits gezahlt −400,00, Bereits verrechnet −600,00, Erstattung 300,00"),
            {1000, "Bereits gezahlt −1.000,00, Erstattung 300,00"}}) { // his credit note has promised 600
        const auto number = std::to_string(paid);
        issue("RE-" + number, 1000);
        issue("GS-" + number, 600, "CREDIT_NOTE", "RE-" + number);
        pay("RE-" + number, paid);
        const auto correction = correct("KR-" + number, 700, "RE-" + number);
        EXPECT_EQ(below_total(correction), printed);
        EXPECT_EQ(einvoice::map_document(correction).totals.due, Decimal(-300));
    }
}

TEST_F(AskedSum, ACorrectionAsksForARefundThatWasPaidOut)
{
    issue("AR-1", 1000, "DOWN_PAYMENT");
    pay("AR-1", 1000);
    auto form = test::simple_invoice();
    test::prepay(form, "1000", "AR-1");
    // The row gets the same rate as the position, which has no VAT.
    form.prepay_rows.back().tax_rate = "0";
    entered_ = form.prepay_rows;
    // 800 less the 1000 paid in advance leaves 200 in the customer's favour.
    issue("SR-1", 800, "FINAL_INVOICE");
    sales::change_status(repository_, {"INVOICE", "SR-1", "FINAL", "ARCHIVED", {}});
    const auto question = [&] { return facts(draft("KR-900", 900, "CORRECTION_INVOICE", "SR-1")); };
    // If the 200 have been paid out, a new total of 900 gives 900 − 1000 + 200 = 100 owed by him.
    // No such payment is linked yet, so the user is told to assign it to SR-1 first.
    EXPECT_THAT(question(), HasSubstr("schuldet er 100,00 EUR: Ordnen Sie dann bitte zuerst SR-1 die Zahl"));
    pay("SR-1", -200);
    EXPECT_EQ(question(), "") << "the way out";
    std::string standing = "SR-1";
    // Each correction replaces the one before it, and std::exchange hands over the old number
    // while storing the new one. The prepayment of 1000 stays entered and the refund of 200 stays
    // linked to SR-1, so the sum due is total − 1000 + 200, which is 100, 200 and 300.
    for (const double total : {900, 1000, 1100}) {
        const auto number = fmt::format("KR-{}", total);
        const auto due = total - 800;
        const auto correction = correct(number, total, std::exchange(standing, number));
        EXPECT_THAT(below_total(correction),
            EndsWith(fmt::format("Bereits erstattet 200,00, Noch zu zahlen {},00", due)));
        EXPECT_EQ(einvoice::map_document(correction).totals.due->to_double(), due);
        EXPECT_EQ(open(number), due);
    }
}

TEST_F(AskedSum, ACancelledMistakeAsksForWhatIsStillOpen)
{
    struct {
        const char* mistake;
        double sum;
        double paid;
        const char* printed;
        // The expected sum is what the first invoice still lacks once the mistake is undone. In
        // the third case 940 paid against 900 left 40 over, so the restored 100 is 60 short. In
        // the fourth, 900 paid matched the reduced invoice exactly, so the whole 100 is asked for
        // and no row is printed. Sums are given with either sign, because a cancellation may be
        // written both ways.
        double due;
    } cases[] = {
        {"CANCELLATION_INVOICE", 1000, 1000, "Bereits gezahlt −1.000,00, Noch zu zahlen 0,00", 0},
        {"CANCELLATION_INVOICE", -1000, 250, "Bereits gezahlt −250,00, Noch zu zahlen 750,00", 750},
        {"CREDIT_NOTE", 100, 940, "Bereits gezahlt −40,00, Noch zu zahlen 60,00", 60},
        {"CREDIT_NOTE", -100, 900, "", 100},
    };
    int issued = 0;
    for (const auto& [mistake, sum, paid, printed, due] : cases) {
        const auto number = std::to_string(++issued);
        issue("RE-" + number, 1000);
        pay("RE-" + number, paid);
        issue("GS-" + number, sum, mistake, "RE-" + number);
        const auto cancellation = issue("ST-" + number, sum, "CANCELLATION_INVOICE", "GS-" + number);
        EXPECT_EQ(below_total(cancellation), printed);
        // A payment code is printed only where there is something to pay.
        EXPECT_EQ(letter(cancellation)["payment"].contains("qr"), due > 0) << printed;
        const auto asked = einvoice::map_document(cancellation).totals.due->to_double();
        // The sign of the mapped sum depends on how the cancellation was written, so only its size
        // is compared.
        EXPECT_EQ(std::abs(asked), due) << "a credit note claims money below zero";
        EXPECT_EQ(open("RE-" + number), due);
    }
}

// Many name the last paper that they have sent.
TEST_F(AskedSum, ACorrectionThatNamesADifferenceCorrectsItsInvoice)
{
    issue("RE-1", 1000);
    correct("KR-1", -100, "RE-1");
    EXPECT_EQ(facts(draft("KR-2", -50, "CORRECTION_INVOICE", "KR-1")), "");
    correct("KR-2", -50, "KR-1");
    // KR-2 names KR-1 but lowers RE-1, the invoice behind it: 1000 − 100 − 50.
    EXPECT_EQ(open("RE-1"), 850);
    EXPECT_EQ(facts(draft("KR-3", 800, "CORRECTION_INVOICE", "KR-2")), "");
    // KR-2 has already followed KR-1, so a second successor to KR-1 raises a question, whereas
    // KR-3, which names the latest paper, does not.
    EXPECT_THAT(facts(draft("KR-4", 800, "CORRECTION_INVOICE", "KR-1")), HasSubstr("schon mit KR-2 korr"));
    EXPECT_EQ(below_total(correct("KR-3", 800, "KR-2")), "");
    EXPECT_EQ(open("KR-3"), 800);
    // KR-3 with its full 800 replaces RE-1, so the old invoice must not be asked for beside it.
    EXPECT_EQ(open("RE-1"), 0);
    correct("KR-4", -100, "KR-3");
    sales::change_status(repository_, {"INVOICE", "KR-3", "FINAL", "ARCHIVED", {}});
    // KR-5 names the difference KR-4, but the question is about KR-3, the whole invoice that KR-4
    // changes.
    EXPECT_THAT(facts(draft("KR-5", 700, "CORRECTION_INVOICE", "KR-4")), HasSubstr("KR-3 ist archiviert"));
}

TEST_F(AskedSum, ACancelledDownPaymentIsNotDeductedWithoutAWord)
{
    issue("AR-1", 400, "DOWN_PAYMENT");
    pay("AR-1", 400);
    issue("ST-1", 400, "CANCELLATION_INVOICE", "AR-1");
    sales::change_status(repository_, {"INVOICE", "ST-1", "FINAL", "ARCHIVED", {}}); // sent back, not linked
    auto form = test::simple_invoice();
    test::prepay(form, "400", "AR-1");
    entered_ = form.prepay_rows;
    // The 400 had been paid, but the cancellation took away the claim that they settled. Nothing
    // shows in the links that they were sent back, so the user is asked.
    EXPECT_THAT(facts(draft("SR-1", 1000, "FINAL_INVOICE")), HasSubstr("Die Rechnung AR-1 ist storniert"));
}

// By the credit's own number, or by that of its invoice.
TEST_F(AskedSum, ACreditThatWasPaidOutIsNotDeductedWithoutAWord)
{
    int issued = 0;
    // A credit note of 100 and a correction from 1000 down to 900 both leave a paying customer 100
    // in credit.
    for (const auto& [variant, total] : {std::pair("CREDIT_NOTE", 100), {"CORRECTION_INVOICE", 900}})
        for (const bool by_its_own : {true, false}) {
            const auto number = std::to_string(++issued), invoice = "RE-" + number, credit = "GS-" + number;
            issue(invoice, 1000);
            pay(invoice, 1000);
            issue(credit, total, variant, invoice);
            auto form = test::simple_invoice();
            test::prepay(form, "100", by_its_own ? credit.c_str() : invoice.c_str());
            form.prepay_rows.back().tax_rate = "0";
            entered_ = form.prepay_rows;
            const auto question
                = [&](const char* variant) { return facts(draft("SR-" + number, 5000, variant)); };
            for (const auto* next : {"STANDARD", "FINAL_INVOICE"})
                EXPECT_EQ(question(next), "") << credit;
            // The 100 are paid out, so deducting them from the next invoice would give them to the
            // customer twice.
            pay(credit, -100);
            for (const auto* next : {"STANDARD", "FINAL_INVOICE"})
                EXPECT_THAT(
                    question(next), HasSubstr("noch 0,00 EUR zu, abgezogen werden hier aber 100,00 EUR"))
                    << credit;
            pay(credit, 100);
            EXPECT_EQ(question("STANDARD"), "") << "it came back";
            // Otherwise the invoice of the next round would be drafted with this prepayment.
            entered_.clear();
        }
}

TEST_F(AskedSum, ACreditIsDeductedWithoutAWordThoughItsInvoiceWasPaidALittleShort)
{
    issue("AR-1", 1000, "DOWN_PAYMENT");
    pay("AR-1", 980);
    issue("GS-1", 100, "CREDIT_NOTE", "AR-1");
    auto form = test::simple_invoice();
    // After the credit 900 were owed and 980 came. The two rows deduct 1000 together, 20 more than
    // was received, and this must still pass without a question.
    test::prepay(form, "900", "AR-1");
    test::prepay(form, "100", "GS-1");
    for (auto& row : form.prepay_rows)
        row.tax_rate = "0";
    entered_ = form.prepay_rows;
    EXPECT_EQ(facts(draft("SR-1", 5000, "FINAL_INVOICE")), "");
}

TEST_F(AskedSum, ADifferenceIsNotGivenBackTwiceWithoutAWord)
{
    issue("RE-1", 1000);
    correct("KR-1", -100, "RE-1");
    // Giving the same 100 again looks like a reprint of KR-1, unlike the −50 after −100 in the
    // test of named differences. The draft is kept and asked about again below, after the
    // repository has changed.
    const auto repeated = draft("KR-2", -100, "CORRECTION_INVOICE", "KR-1"); // to his new address
    EXPECT_THAT(facts(repeated), HasSubstr("KR-1 gibt dem Kunden schon 100,00 EUR"));
    issue("ST-1", -100, "CANCELLATION_INVOICE", "KR-1"); // as advised
    EXPECT_EQ(facts(repeated), "");
    EXPECT_EQ(facts(draft("KR-3", 900, "CORRECTION_INVOICE", "KR-1")), "") << "or by the whole";
    correct("KR-2", -100, "KR-1");
    // KR-1 is cancelled by ST-1, so only the −100 of KR-2 counts against the 1000.
    EXPECT_EQ(open("RE-1"), 900);
}

TEST_F(AskedSum, TwoCorrectionsAskForTheirSumOnce)
{
    issue("RE-1", 1000);
    auto first = draft("KR-1", 1000, "CORRECTION_INVOICE", "RE-1");
    EXPECT_EQ(facts(first), "");
    EXPECT_EQ(einvoice::map_document(correct("KR-2", 1000, "RE-1")).totals.due, Decimal(1000));
    // The draft itself is unchanged. The answer differs because KR-2 was issued for the same
    // invoice in the meantime.
    EXPECT_THAT(facts(first), HasSubstr("gilt schon die Korrekturrechnung KR-2"));
    EXPECT_THAT(
        facts(draft("KR-3", 900, "CORRECTION_INVOICE", "RE-1")), HasSubstr("schon mit KR-2 korrigiert"));
    set_path(first, "invoice.preceding_number", "KR-2");
    EXPECT_EQ(facts(first), "") << "the way out";
    // Issued although it still names RE-1: KR-2 already asks for the 1000, so this one must ask
    // for nothing, and both together stay at 1000.
    EXPECT_EQ(einvoice::map_document(correct("KR-1", 1000, "RE-1")).totals.due, Decimal()) << "begun before";
    EXPECT_EQ(open("KR-1") + open("KR-2"), 1000);
}

TEST_F(AskedSum, MoneyThatIsEnteredAsWellIsAskedAbout)
{
    issue("RE-1", 1000);
    const auto question = [&](const std::string& number) {
        const auto document = draft(number, 1000, "CORRECTION_INVOICE", "RE-1");
        return facts(document);
    };
    auto form = test::simple_invoice();
    test::prepay(form, "310", "");
    entered_ = form.prepay_rows;
    // The 310 are entered by hand but no payment is linked, so there is nothing they could
    // duplicate.
    EXPECT_THAT(question("KR-1"), testing::Not(HasSubstr("zweimal")));
    pay("RE-1", 310);
    // The same 310 are now both entered and linked, and would be taken off twice.
    EXPECT_THAT(question("KR-2"), HasSubstr("schon 310,00 EUR eingegangen"));
    entered_.clear();
    EXPECT_THAT(question("KR-3"), testing::Not(HasSubstr("zweimal")));
}

// Many archive what was paid, and link no payment.
TEST_F(AskedSum, WhatWasArchivedAsPaidIsAskedForAgainOnlyKnowingly)
{
    issue("RE-1", 1000);
    sales::change_status(repository_, {"INVOICE", "RE-1", "FINAL", "ARCHIVED", {}});
    EXPECT_THAT(facts(draft("KR-1", 1200, "CORRECTION_INVOICE", "RE-1")),
        HasSubstr("RE-1 ist archiviert, obwohl ihr keine Zahlung"));
    auto form = test::simple_invoice();
    test::prepay(form, "1000", "");
    entered_ = form.prepay_rows;
    EXPECT_EQ(facts(draft("KR-2", 1200, "CORRECTION_INVOICE", "RE-1")), "") << "the way out";
    entered_.clear();
    pay("RE-1", 1000);
    auto unsaved = draft("KR-3", 1000, "CORRECTION_INVOICE", "RE-1");
    // Without the stored sum the check has to work out for itself that RE-1 brought in 1000. Only
    // then is nothing due, and the empty due date needs no question.
    set_path(unsaved, sales::SettledBefore::PATH, nullptr);
    set_path(unsaved, "invoice.due_date", "");
    EXPECT_EQ(facts(unsaved), "") << "and nothing is left to pay";
}

TEST_F(AskedSum, IsTheSameAfterAnyHistory)
{
    // A fixed seed repeats the same histories on every run with one standard library. The
    // distribution may draw other numbers with another one, so the checks compare sums with each
    // other and not with constants.
    std::mt19937 random(1);
    const auto number
        = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
    int issued = 0;
    for (int history = 0; history < 5; ++history) {
        auto standing = "RE-" + std::to_string(++issued);
        auto story = standing;
        issue(standing, 1000);
        // The last payment that has not gone back. It is kept when a correction takes over, so a
        // return may be linked to a later paper than the payment was.
        double paid = 0;
        for (int step = 0; step < 6; ++step) {
            const auto next = std::to_string(++issued);
            switch (number(0, 4)) {
            case 0:
                if (paid > 0) {
                    pay(standing, -paid);
                    story += fmt::format(", {} back", std::exchange(paid, 0));
                }
                break;
            case 1:
                issue("GS-" + next, 100, "CREDIT_NOTE", standing);
                story += ", credit";
                break;
            case 2:
            case 3:
                // From 50 to 1250, so invoices are paid short, exactly or beyond their total.
                pay(standing, paid = 50 * number(1, 25));
                story += fmt::format(", {} paid", paid);
                break;
            default:
                const auto correction = correct("KR-" + next, 100 * number(8, 12), standing);
                standing = "KR-" + next;
                story += ", " + standing;
                const auto due = einvoice::map_document(correction).totals.due->to_double();
                EXPECT_EQ(due, open(standing)) << story;
                // The last row prints the size of the sum and leaves the direction to its label,
                // hence the absolute value.
                EXPECT_EQ(text_at(Json(letter(correction)["totals"].back()), "amount"),
                    pdf::LetterLanguage("de").amount(Decimal::from_double(std::abs(due))))
                    << story;
            }
        }
    }
}

}
}
