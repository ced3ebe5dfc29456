/*
 * Pins down how much of a bank payment may be linked to a document, and in which direction the
 * money has to flow. The tests book payments through the fixture and then either ask
 * find_link_problem for the German refusal text, where an empty string means the link is accepted,
 * or call link_payment and look at what it throws or stores. Links made earlier in a test count
 * against later ones, so the order of the statements matters. The last two tests cover the audit
 * row that goes with a link and the rows that go with a deleted draft.
 */
#include "finance/bank/payment_link.h"

#include "finance/bank/allocations.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class PaymentLinks : public FinanceTest {
protected:
    SQLite::Database db_ = store_.conn();

    // The amount is the unsigned share of the payment; its direction comes from the sign of the
    // booking. The target is fixed to RE-1, so whatever a test has paid on RE-1 before is taken
    // into account once a due amount is passed.
    std::string problem(long long payment, double amount, const std::optional<AmountDue>& due = std::nullopt)
    {
        return find_link_problem(db_, {payment, TARGET_TYPE_OUTGOING_INVOICE, "RE-1", amount}, due);
    }
};

TEST_F(PaymentLinks, TakeNoMoreOfAPaymentThanItHas)
{
    const auto payment = book(100);
    link_payment(db_, {payment, TARGET_TYPE_INCOMING_DOC, "in", 60});
    // 100 less the 60 already linked leaves 40, so one cent more is refused while exactly 40 fits.
    EXPECT_THAT(problem(payment, 40.01), HasSubstr("nur noch 40,00 EUR"));
    EXPECT_THAT(problem(payment, 40), IsEmpty());
    EXPECT_THAT(problem(payment, 0), HasSubstr("größer als 0"));
    EXPECT_THAT(problem(payment + 1, 1), HasSubstr("nicht mehr vorhanden"));
    link_payment(db_, {payment, TARGET_TYPE_INCOMING_DOC, "rest", 40});
    // The payment is used up by now (60 + 40). A new target is refused for that reason, but a
    // target that is already linked is reported as a duplicate, and the short type name INCOMING
    // has to be recognised as the type the first link was stored with.
    EXPECT_THROW(link_payment(db_, {payment, "INVOICE", "RE-1", 1}), LinkRefused);
    EXPECT_THROW(link_payment(db_, {payment, "INCOMING", "in", 1}), DuplicateLink);
}

TEST_F(PaymentLinks, AreExplainedWhereTheMoneyFlowsTheOtherWay)
{
    // AmountDue counts in cents, and a negative one means that money is owed to the customer.
    EXPECT_THAT(problem(book(60), 60, AmountDue{-10000}), HasSubstr("„Archiviert“")) << "a credit note";
    EXPECT_THAT(problem(book(-60), 60, AmountDue{10000}), HasSubstr("in die andere Richtung"));
    EXPECT_THAT(problem(book(-60), 60, AmountDue{0}), HasSubstr("beglichen"));
}

TEST_F(PaymentLinks, BringADocumentNoMoreThanItLeavesOpen)
{
    pay("RE-1", 60);
    // 60 is already paid on RE-1, and due is the document's amount before payments. With 10000
    // cents due, 40 is left. With nothing due, the 60 may go back, and with -1000 due it is 10 +
    // 60 = 70.
    struct {
        double payment;
        long long due;
        bool fits;
        const char* why;
    } const cases[] = {
        {40, 10000, true, "the rest"},
        {41, 10000, false, "more than the rest"},
        {-60, 10000, true, "a payment that the bank took back"},
        {-61, 10000, false, "more back than ever came"},
        {-60, 0, true, "a cancelled invoice is refunded"},
        {1, 0, false, "nothing is due any more"},
        {-70, -1000, true, "a credit note over ten, and what was paid by mistake"},
    };
    for (const auto& [amount, due, fits, why] : cases)
        EXPECT_EQ(problem(book(amount), std::abs(amount), AmountDue{due}).empty(), fits) << why;
    // 3.50 more goes back than the 60 that came in, and the refusal has to mention a bank fee as
    // the likely cause.
    EXPECT_THAT(problem(book(-63.5), 63.5, AmountDue{10000}), HasSubstr("Gebühr der Bank"));
}

TEST_F(PaymentLinks, SettleADocumentInAnotherCurrencyOnlyWithTheirWholeAmount)
{
    // Reads the links afresh on each call, since the test changes them in between. The currency is
    // given in lower case on purpose, while the link was made with USD.
    const auto linked
        = [&] { return LinkedPayments::read(store_, TARGET_TYPE_OUTGOING_INVOICE).of("RE-1", "usd"); };
    const AmountDue due{688'20, "USD"};
    // Only 300 of the 900 is linked, so the euros cannot be taken as the value of the dollar
    // invoice and it stays open.
    link_payment(db_, {book(900), TARGET_TYPE_OUTGOING_INVOICE, "RE-1", 300}, due);
    EXPECT_FALSE(linked().settles);
    pay("RE-1", 593.28);
    EXPECT_TRUE(linked().settles);
    EXPECT_EQ(linked().cents, 0) << "euros are no dollars";
    EXPECT_THAT(problem(book(5), 5, due), HasSubstr("Der Beleg ist beglichen"));
    EXPECT_THAT(problem(book(-593.28), 593.28, due), IsEmpty());
    pay("RE-1", -593.28);
    EXPECT_FALSE(linked().settles) << "it came back";
}

TEST_F(PaymentLinks, AreStoredWithTheirAuditRowOrNotAtAll)
{
    const auto payment = book(100);
    // The trigger lets the audit insert fail after the link has been requested. If both were not
    // written in one transaction, the link would survive without its audit row.
    run("CREATE TRIGGER no_audit BEFORE INSERT ON audit_events BEGIN SELECT RAISE(ABORT, 'full'); END");
    EXPECT_THROW(BankLinks(store_).create_bank_tx_link(payment, "RE-1", 100), SQLite::Exception);
    EXPECT_THAT(BankLinks(store_).get_links_for_bank_tx(payment), IsEmpty());
}

TEST_F(PaymentLinks, AndRemindersGoWithADeletedDraft)
{
    // 0014 consists of digits only and would lose its zeros if it were compared as a number; RE-1
    // is the plain case.
    for (const char* number : {"0014", "RE-1"}) {
        auto draft = invoice(number, 100);
        draft["meta"]["status"] = "DRAFT";
        save(draft);
        const auto payment = pay(number, 100);
        run("INSERT INTO dunning_events (invoice_id, stage, action) VALUES (?, 1, 'GENERATED')", {number});
        run("INSERT INTO dunning_cases (invoice_id, stage) VALUES (?, 1)", {number});
        EXPECT_TRUE(repository_.delete_document("INVOICE", number));
        EXPECT_THAT(BankLinks(store_).get_links_for_bank_tx(payment), IsEmpty()) << number;
        EXPECT_THAT(
            database::query(db_, "SELECT 1 FROM dunning_events UNION SELECT 1 FROM dunning_cases"), IsEmpty())
            << number;
    }
    // The links are gone, but their removal stays on record, once for each of the two drafts.
    EXPECT_THAT(
        database::query(db_, "SELECT 1 FROM audit_events WHERE action = 'payment_link_removed'"), SizeIs(2));
}

}
}
