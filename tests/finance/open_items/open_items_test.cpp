/*
 * Checks how open items derive status and remaining sum from saved documents, linked bank
 * transactions, credit notes and discount terms. Most cases save an invoice, link payments to it
 * and then look it up, some with a fixed day in place of the current one. Closed invoices drop out
 * of the lookup, so their payments are read through the archive list instead. The later cases
 * cover credits that belong to the same customer and the filters of the list, both of which depend
 * on how a customer's numbers changed over time.
 */
#include "finance/open_items/open_items.h"

#include "parties/customers.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

// Fixed, so that whether a debt is overdue does not depend on the day the tests run.
constexpr Date TODAY{std::chrono::year(2026), std::chrono::month(3), std::chrono::day(15)};

class OpenItemsTest : public FinanceTest {
protected:
    // Built before a test saves anything and used throughout, so the lookups must read the store
    // anew on each call.
    OpenItems items_{store_, repository_};

    // An empty text stands for an invoice that is not among the open items, for example an
    // archived one.
    std::string status(const std::string& id, Date today = TODAY) const
    {
        const auto item = items_.find(id, today);
        return item ? payment_code(item->payment.status) : "";
    }
};

TEST_F(OpenItemsTest, AnInvoiceIsPaidToTheCent)
{
    struct {
        double amount, paid;
        // One cent is tolerated at both ends: 99.99 of 100 is paid and 0.01 is still open, while
        // two cents either way make it partial. An invoice over zero is paid without any payment.
        const char* status;
    } const cases[] = {{100, 99.99, "PAID"}, {100, 99.98, "PARTIAL"}, {100, 0.02, "PARTIAL"},
        {100, 0.01, "OPEN"}, {0, 0, "PAID"}, {119.7, 39.9, "PARTIAL"}};
    int number = 0;
    for (const auto& [amount, paid, expected] : cases) {
        const auto id = "RE-" + std::to_string(++number);
        save(invoice(id, amount));
        // A case without money gets no transaction at all, rather than one of zero.
        if (paid > 0)
            pay(id, paid);
        EXPECT_EQ(status(id), expected) << paid << " of " << amount;
        // Status and remaining sum must agree, so the tolerated cent may not be left over in
        // open().
        EXPECT_EQ(items_.find(id)->payment.open().is_zero(), status(id) == "PAID")
            << paid << " of " << amount;
    }
}

TEST_F(OpenItemsTest, ADebtIsOverdueOnTheDayAfterItWasDue)
{
    save(invoice("RE-1", 100, "2026-03-14"));
    // The same day in German notation, which must be understood and is returned in ISO form below.
    save(invoice("RE-2", 100, "14.03.2026"));
    save(invoice("RE-3", 100, "2026-03-15"));
    save(invoice("RE-4", 100, "2026-03-01"));
    pay("RE-1", 50);
    pay("RE-4", 100);
    // Half of it is paid, but being overdue outranks being partly paid.
    EXPECT_EQ(status("RE-1"), "OVERDUE");
    EXPECT_EQ(status("RE-2"), "OVERDUE");
    EXPECT_EQ(items_.find("RE-2")->due_date, "2026-03-14");
    // Due on the very day counts as still in time.
    EXPECT_EQ(status("RE-3"), "OPEN");
    EXPECT_EQ(status("RE-4"), "PAID");
}

TEST_F(OpenItemsTest, AReturnedDirectDebitMakesTheInvoiceOpenAgain)
{
    save(invoice("RE-1", 119));
    pay("RE-1", 119);
    EXPECT_EQ(status("RE-1"), "PAID");
    pay("RE-1", -119);
    EXPECT_EQ(status("RE-1"), "OPEN");
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal(119));
    // The return is linked beside the payment and does not replace it, so both transactions remain
    // visible.
    EXPECT_EQ(items_.linked_transactions("RE-1").size(), 2u);
}

TEST_F(OpenItemsTest, TheBanksFeeForAReturnedDirectDebitIsOwedToo)
{
    save(invoice("RE-1", 119));
    const auto book_on = [&](const char* day, double amount) {
        // The link holds a positive amount even for a return. That money went out is known from
        // the sign of the booked transaction.
        BankLinks(store_).create_bank_tx_link(
            book(amount, {{"booking_date", day}}), "RE-1", std::abs(amount));
    };
    book_on("2026-03-05", 119);
    book_on("2026-03-09", -122.5);
    // 122.50 went back for 119 received, so the invoice is open again with 3.50 on top.
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal::from_cents(122'50));
    book_on("2026-03-20", 119);
    const auto payment = items_.find("RE-1")->payment;
    // 119 − 119 + 119: the fee is kept apart in bank_fees and does not reduce what counts as paid.
    EXPECT_EQ(payment.paid, Decimal(119));
    EXPECT_EQ(payment.open(), Decimal::from_cents(3'50));
    EXPECT_EQ(payment.bank_fees, Decimal::from_cents(3'50));
}

TEST_F(OpenItemsTest, NobodyOwesTheBanksFeeOfACancelledInvoice)
{
    save(invoice("RE-1", 119));
    pay("RE-1", 119);
    pay("RE-1", -122.5);
    auto cancellation = invoice("ST-1", 119);
    cancellation["invoice"].update(
        {{"invoice_variant", "CANCELLATION_INVOICE"}, {"preceding_number", "RE-1"}});
    save(cancellation);
    // The cancellation removes the 119, and the 3.50 that the bank kept must not remain as a debt
    // of its own.
    EXPECT_EQ(status("RE-1"), "PAID");
}

TEST_F(OpenItemsTest, WhatWentBackIsOwedOnceWhenItsOwnPaymentIsFreed)
{
    // After the payment is unlinked only the return is left, and it must not be added to the
    // invoice in full. 122.50 is 3.50 more than the 119 invoiced, so that much is owed as a fee.
    // 53.50 is below 119, so no fee shows and just the invoice is open.
    for (const auto& [number, came, open] : {std::tuple("RE-1", 119.0, 122.5), {"RE-2", 50.0, 119.0}}) {
        save(invoice(number, 119));
        const auto payment = pay(number, came);
        pay(number, -came - 3.5);
        BankLinks(store_).delete_links_of_bank_tx(payment);
        EXPECT_EQ(items_.find(number)->payment.open(), Decimal::from_double(open)) << number;
        const auto again = book(open, {{"booking_date", "2026-04-02"}});
        BankLinks(store_).create_bank_tx_link(again, number, open);
        EXPECT_EQ(status(number), "PAID") << number;
    }
}

TEST_F(OpenItemsTest, ArchivingClosesAnInvoiceButKeepsItsPayment)
{
    auto archived = invoice("RE-1", 119);
    archived["meta"]["status"] = "ARCHIVED";
    save(archived);
    save(invoice("RE-2", 50));
    pay("RE-1", 20);
    // Not listed as open, although 99 are missing.
    EXPECT_EQ(status("RE-1"), "");
    // The archive list includes closed invoices. On this late day RE-2 has become overdue, while
    // the archived RE-1 stays partial, since nobody is waiting for its money any more.
    const auto payments
        = read_invoice_payments(store_, repository_.list_invoices_for_archive(), add_days(TODAY, 99));
    EXPECT_EQ(payments.at("RE-1").status, PaymentStatus::partial);
    EXPECT_EQ(payments.at("RE-2").status, PaymentStatus::overdue);
}

TEST_F(OpenItemsTest, AnInvoiceArchivedAsPaidIsOwedAgainWhenTheMoneyGoesBack)
{
    // In POSIX notation CET-1 lies one hour ahead of UTC, and tzset() makes the new value take
    // effect. Archiving is stamped in local time and links in UTC, so 12:00 is to be compared as
    // 11:00: a return at 11:30 came afterwards, one at 10:30 before. Compared as plain text, both
    // would seem earlier.
    setenv("TZ", "CET-1", 1);
    tzset();
    struct {
        const char* number;
        double paid;
        const char* archived; // an hour before UTC
        const char* went_back; // in UTC
        const char* status;
    } const cases[] = {{"afterwards", 119, "2026-03-25T12:00:00.123", "2026-03-25 11:30:00", "OVERDUE"},
        {"before", 119, "2026-03-25T12:00:00.123", "2026-03-25 10:30:00", ""},
        {"never paid in full", 100, "2026-03-25T12:00:00.123", "2026-04-25 11:30:00", ""},
        {"archived some day", 119, "", "2026-03-25 11:30:00", "OVERDUE"}};
    for (const auto& [number, paid, archived, went_back, expected] : cases) {
        auto document = invoice(number, 119);
        document["meta"].update({{"status", "ARCHIVED"}, {"status_updated_at", archived}});
        save(document);
        pay(number, paid);
        EXPECT_EQ(status(number, add_days(TODAY, 99)), "") << number;
        const auto returned = pay(number, -paid - 3.5);
        // The time at which the return was linked decides, so it is set by hand in place of the
        // moment the test runs.
        run("UPDATE bank_tx_links SET created_at = ? WHERE bank_transaction_id = ?", {went_back, returned});
        EXPECT_EQ(status(number, add_days(TODAY, 99)), expected) << number;
        // 119 and the fee of 3.50 settle the reopened invoice, and it disappears from the open
        // items again.
        pay(number, 122.5);
        EXPECT_EQ(status(number, add_days(TODAY, 99)), "") << number;
    }
}

TEST_F(OpenItemsTest, MoneyPaidBeforeIsNotAskedForAgain)
{
    auto final_invoice = invoice("RE-1", 1190);
    final_invoice["prepayments"] = {{{"amount_gross", 595.0}, {"tax_rate", 19}}};
    save(final_invoice);
    // 1190 − 595 paid in advance.
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal(595));
    pay("RE-1", 595);
    EXPECT_EQ(status("RE-1"), "PAID");
}

TEST_F(OpenItemsTest, ACreditNoteLowersTheInvoiceThatItNames)
{
    const auto refund = [&](const char* number, const char* variant, double amount, const char* of) {
        auto document = invoice(number, amount);
        document["invoice"].update({{"invoice_variant", variant}, {"preceding_number", of}});
        save(document);
    };
    save(invoice("RE-1", 100));
    save(invoice("RE-2", 100));
    refund("GS-1", "CREDIT_NOTE", 30, "RE-1");
    refund("ST-2", "CANCELLATION_INVOICE", 100, "RE-2");
    // Names an invoice that does not exist, so there is nothing to set it off against and its 5
    // stay to be refunded.
    refund("GS-3", "CREDIT_NOTE", 5, "RE-99");
    // Credit notes are not open items themselves: only the two invoices are listed.
    EXPECT_EQ(items_.list().size(), 2u);
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal(70));
    EXPECT_EQ(status("RE-2"), "PAID");

    const auto payments = read_invoice_payments(store_, repository_.list_invoices_for_archive());
    EXPECT_EQ(payments.at("GS-1").status, PaymentStatus::paid) << "set off";
    EXPECT_EQ(payments.at("GS-3").open(), Decimal(5)) << "to be refunded";
}

TEST_F(OpenItemsTest, ACorrectionOfACreditNoteMayAskForMoney)
{
    auto credit_note = invoice("GS-1", 100);
    credit_note["invoice"]["invoice_variant"] = "CREDIT_NOTE";
    save(credit_note);
    const auto correct = [&](const char* number, double difference) {
        auto correction = invoice(number, difference);
        // Marks the correction as a change to the paper it names, not as a replacement for it.
        correction["meta"]["preceding_effect"] = "CHANGES";
        correction["invoice"].update(
            {{"invoice_variant", "CORRECTION_INVOICE"}, {"preceding_number", "GS-1"}});
        save(correction);
    };
    correct("KR-1", 40);
    // The 40 are set off against the credit of 100, which leaves 60 to refund and nothing to ask
    // for.
    EXPECT_EQ(items_.find("KR-1")->payment.open(), Decimal(0));
    EXPECT_EQ(read_invoice_payments(store_, repository_.list_invoices_for_archive()).at("GS-1").open(),
        Decimal(60));
    correct("KR-2", 90);
    // 40 + 90 exceed the credit of 100 by 30. That rest falls on KR-1.
    EXPECT_EQ(items_.find("KR-1")->payment.open(), Decimal(30)) << "the customer owes it";
}

TEST_F(OpenItemsTest, KnowsWhatTheCustomerMayHaveDeducted)
{
    const auto issue = [&](const char* number, double amount, const char* variant, const char* customer,
                           const char* status = "FINAL") {
        auto document = invoice(number, amount);
        document["meta"]["status"] = status;
        document["invoice"]["invoice_variant"] = variant;
        document["buyer"]["customer_number"] = customer;
        save(document);
    };
    issue("RE-1", 100, "", "K-7");
    issue("GS-1", 23.8, "CREDIT_NOTE", "K-7");
    // Not to be counted: this one belongs to another customer, GS-3 is still a draft and GS-4 has
    // been paid out.
    issue("GS-2", 10, "CREDIT_NOTE", "K-8");
    issue("GS-3", 10, "CREDIT_NOTE", "K-7", "DRAFT");
    issue("GS-4", 10, "CREDIT_NOTE", "K-7");
    pay("GS-4", -10);
    issue("RE-2", 50, "", "K-7");
    // Paid twice by mistake, so 50 count as the customer's credit.
    pay("RE-2", 50);
    pay("RE-2", 50);
    issue("RE-3", 50, "", "K-7");
    // The reminder raised the claim to 55, so the 5 paid above the invoice are its fee and no
    // credit.
    run("INSERT INTO dunning_events (invoice_id, stage, action, note) VALUES ('RE-3', 1, 'GENERATED',"
        " '{\"fee_amount\": 5.0, \"interest_amount\": 0.0, \"total_due\": 55.0}')");
    pay("RE-3", 55);
    issue("RE-4", 49.6, "", "K-7");
    // 40 cents too much, which is not reported as a credit.
    pay("RE-4", 50);
    const auto credits = [&] {
        std::vector<std::string> credits;
        for (const auto& [number, currency, sum] : items_.credits_beside(*items_.find("RE-1")))
            credits.push_back(number + " " + sum.to_fixed(2));
        return credits;
    };
    EXPECT_THAT(credits(), testing::UnorderedElementsAre("GS-1 23.80", "RE-2 50.00"));

    parties::Customers customers(store_);
    parties::Customer renumbered{.name = "Müller & Söhne"};
    // The id from the first round is used again, so this is one customer who had no number, then
    // K-7 and then K-9. Credits under K-9 or without a number must be found for an invoice that
    // carries K-7.
    for (const auto* number : {"", "K-7", "K-9"}) {
        renumbered.customer_number = number;
        renumbered.id = customers.upsert_customer(renumbered);
    }
    issue("GS-5", 30, "CREDIT_NOTE", "K-9");
    issue("GS-6", 40, "CREDIT_NOTE", "");
    EXPECT_THAT(
        credits(), testing::UnorderedElementsAre("GS-1 23.80", "RE-2 50.00", "GS-5 30.00", "GS-6 40.00"));

    for (const auto* id : {"RE-5", "GS-7"}) { // he has moved since, which older versions have not kept
        auto document = invoice(id, 20);
        document["invoice"]["invoice_variant"] = id[0] == 'G' ? "CREDIT_NOTE" : "";
        document["buyer"] = {{"name", "Eva Lang"}, {"city", "Bonn"}, {"email", id[0] == 'G' ? "eva@x" : ""}};
        save(document);
    }
    customers.upsert_customer({.name = "Eva Lang", .city = "Ulm", .email = "eva@y"});
    // No numbers, and the customer record has another city and e-mail by now. GS-7 must still be
    // found by what the two old documents share.
    EXPECT_EQ(items_.credits_beside(*items_.find("RE-5")).size(), 1u);
}

TEST_F(OpenItemsTest, WhoTookTheDiscountInTimeHasPaid)
{
    struct {
        const char* number;
        double paid;
        const char* day;
        // 2 % off 100 makes 98. Seven days from March 1 end on March 8, yet a booking on the 11th
        // still counts and one on the 12th does not. 97.98 is two cents short of the reduced sum,
        // and with 99 the last euro is waived as well.
        const char* status;
    } const cases[] = {{"A", 98, "2026-03-11", "PAID"}, {"B", 98, "2026-03-12", "PARTIAL"},
        {"C", 97.98, "2026-03-02", "PARTIAL"}, {"D", 99, "2026-03-02", "PAID"}};
    for (const auto& [number, paid, day, status] : cases) {
        auto document = invoice(number, 100); // issued on March 1
        document["payment"]["terms_text"] = "2 % Skonto in 7 Tagen\n#SKONTO#TAGE=7#PROZENT=2.00#\n";
        save(document);
        const auto payment = book(paid, {{"booking_date", day}});
        BankLinks(store_).create_bank_tx_link(payment, number, paid);
        const auto item = items_.find(number, TODAY).value();
        EXPECT_STREQ(payment_code(item.payment.status), status) << number;
        EXPECT_EQ(item.payment.open().is_zero(), std::string(status) == "PAID") << number;
    }
}

// Money that goes back takes the last payment before it along.
TEST_F(OpenItemsTest, ADiscountGoesWithThePaymentThatTookIt)
{
    struct {
        const char* number;
        std::vector<std::pair<const char*, double>> payments;
        // A return cancels the payment before it together with its discount. In the first case the
        // new 98 come too late, so 2 stay open. Of two payments the return takes the second,
        // whether in time or late, and the first keeps its discount. A fee of 3.50 is owed beside
        // the discounted sum until it is paid.
        double open;
    } const cases[]
        = {{"returned, paid late", {{"2026-03-05", 98}, {"2026-03-09", -98}, {"2026-04-20", 98}}, 2},
            {"paid twice", {{"2026-03-05", 98}, {"2026-03-06", 98}, {"2026-03-20", -98}}, 0},
            {"paid twice, late", {{"2026-03-05", 98}, {"2026-04-06", 98}, {"2026-04-20", -98}}, 0},
            {"rest paid", {{"2026-03-05", 98}, {"2026-04-06", 2}}, 0},
            {"bank's fee open", {{"2026-03-05", 98}, {"2026-03-06", -101.5}, {"2026-03-08", 98}}, 3.5},
            {"bank's fee paid",
                {{"2026-03-05", 98}, {"2026-03-06", -101.5}, {"2026-03-08", 98}, {"2026-03-09", 3.5}}, 0}};
    for (const auto& [number, payments, open] : cases) {
        auto document = invoice(number, 100); // issued on March 1
        document["payment"]["terms_text"] = "#SKONTO#TAGE=7#PROZENT=2.00#";
        save(document);
        for (const auto& [day, amount] : payments)
            BankLinks(store_).create_bank_tx_link(
                book(amount, {{"booking_date", day}}), number, std::abs(amount));
        EXPECT_EQ(items_.find(number, TODAY)->payment.open(), Decimal::from_double(open)) << number;
    }
}

TEST_F(OpenItemsTest, ADiscountMayBeForAPartOfTheInvoice)
{
    auto document = invoice("RE-1", 100);
    // 2 % of 50 is 1, so 99 have to come. With 98 the discount is not earned and the full
    // difference of 2 is open; one more euro in time closes the invoice.
    document["payment"]["terms_text"] = "#SKONTO#TAGE=7#PROZENT=2.00#BASISBETRAG=50.00#";
    save(document);
    BankLinks(store_).create_bank_tx_link(book(98, {{"booking_date", "2026-03-05"}}), "RE-1", 98);
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal(2));
    BankLinks(store_).create_bank_tx_link(book(1, {{"booking_date", "2026-03-06"}}), "RE-1", 1);
    EXPECT_EQ(items_.find("RE-1")->payment.open(), Decimal());
}

TEST_F(OpenItemsTest, WhatWasSettledStaysSoWhenSomethingIsCredited)
{
    const auto issue
        = [&](const std::string& number, double amount, const char* currency, const char* day = "2026-03-01",
              const char* variant = "", const std::string& of = {}) {
              auto document = invoice(number, amount);
              document["payment"]["terms_text"] = "#SKONTO#TAGE=7#PROZENT=2.00#";
              document["doc"].update({{"currency", currency}, {"document_date", day}});
              document["invoice"].update({{"invoice_variant", variant}, {"preceding_number", of}});
              save(document);
          };
    for (const std::string currency : {"EUR", "USD"}) {
        issue(currency, 1190, currency.c_str());
        // 1166.20 is 1190 less 2 %. The dollar invoice is settled by 1000 because a payment in
        // another currency closes it as a whole.
        const double paid = currency == "EUR" ? 1166.2 : 1000;
        BankLinks(store_).create_bank_tx_link(book(paid, {{"booking_date", "2026-03-05"}}), currency, paid);
        issue("GS-" + currency, 119, currency.c_str(), "2026-03-20", "CREDIT_NOTE", currency);
        const auto payments = read_invoice_payments(store_, repository_.list_invoices_for_archive());
        // The invoice was settled before the credit came, so all of the 119 go back and none is
        // used up by the discount or the difference in currency.
        EXPECT_EQ(payments.at("GS-" + currency).open(), Decimal(119)) << currency;
        EXPECT_EQ(payments.at(currency).status, PaymentStatus::paid) << currency;
    }
}

TEST_F(OpenItemsTest, APaymentInAnotherCurrencySettlesWholeOrNotAtAll)
{
    for (const char* number : {"A", "B"}) {
        auto document = invoice(number, 688.2);
        document["doc"]["currency"] = "USD";
        save(document);
    }
    pay("A", 593.28);
    const auto payment = book(593.28);
    // Only 300 of the 593.28 are linked here. A part cannot be converted into dollars, so the
    // invoice stays open in full.
    BankLinks(store_).create_bank_tx_link(payment, "B", 300);
    EXPECT_EQ(items_.find("A")->payment.open(), Decimal());
    EXPECT_EQ(items_.find("B")->payment.open(), Decimal::from_cents(688'20));
    pay("A", -593.28);
    EXPECT_EQ(items_.find("A")->payment.open(), Decimal::from_cents(688'20)) << "it came back";
}

TEST_F(OpenItemsTest, FiltersNarrowTheList)
{
    save(invoice("RE-1", 119, "2026-01-01"));
    auto other = invoice("RE-2", 50);
    other["buyer"] = {{"name", "Übersee AG"}, {"customer_number", "K-8"}};
    save(other);
    const auto found = [&](const OpenItemFilter& filter) {
        const auto items = items_.list(filter, TODAY);
        // Gives a number only for exactly one match, so a filter that lets too much through fails
        // as well as one that finds nothing.
        return items.size() == 1 ? items[0].id : "";
    };
    // RE-1 has been due since January and counts as overdue, which leaves RE-2.
    EXPECT_EQ(found({.status = {PaymentStatus::open}}), "RE-2");
    // Upper and lower case are ignored for umlauts too, and blanks around a customer number in the
    // next check.
    EXPECT_EQ(found({.search = "übersee"}), "RE-2");
    EXPECT_EQ(found({.customer_number = " K-7 "}), "RE-1");
    parties::Customers customers(store_);
    customers.upsert_customer({.customer_number = "K-7", .name = "Müller & Söhne", .city = "Dresden"});
    auto renumbered = customers.find_customer("K-7").value();
    renumbered.customer_number = "K-9";
    customers.upsert_customer(renumbered);
    // RE-1 still carries K-7 and is found through the customer who had that number before.
    EXPECT_EQ(found({.customer_number = "K-9"}), "RE-1");
    auto older = invoice("RE-0", 10);
    older["buyer"] = {{"name", "Müller & Söhne"}, {"city", "Dresden"}};
    save(older);
    // A namesake in another city. RE-0 has no number and must go by name and city to the one in
    // Dresden.
    customers.upsert_customer({.name = "Müller & Söhne", .city = "Ulm"});
    for (const char* number : {"K-9", "K-7"})
        EXPECT_EQ(items_.list({.customer_number = number}).size(), 2u) << "he had no number then";
    // K-7 now belongs to somebody else, so it no longer leads to the invoices of its former
    // holder. RE-2 carries K-8 and is not found by it either.
    customers.upsert_customer({.customer_number = "K-7", .name = "Übersee AG"});
    EXPECT_TRUE(items_.list({.customer_number = "K-7"}).empty()) << "it was his";
}

}
}
