/*
 * Plays whole jobs through a year of invoices and payments and checks that open items, account
 * bookings and period lists arrive at the same sums. issue() and pay() fill the store; balances()
 * reads what customers still owe, while hand_over_accounts() exports month by month and adds up
 * the accounts read back from the batches, which hand_over() sorts by customer. The store is
 * shared state: the monthly exports ask only for what is new, so each depends on those before it,
 * and the order of issuing, paying and handing over matters.
 */
#include "exports/datev/booking_batch_reader.h"
#include "exports/datev/run.h"
#include "exports/lists/period_lists.h"
#include "exports/lists/period_rows.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "finance/open_items/open_items.h"
#include "support/export_fixture.h"

#include <fmt/format.h>
#include <random>

namespace orvedo::exports {

// Each job has a customer of its own, several invoices over the year, and one sum that the customer pays for
// it in the end, however it was invoiced.
class JobsOfAYear : public ExportTest {
protected:
    // Filled by position in most tests, so the order of the fields must stay. The strings are only
    // pointed to; whoever builds them at run time has to keep them alive until the paper is
    // issued.
    struct Paper {
        int month;
        const char* number;
        std::vector<Rate> rates;
        const char* variant = "STANDARD";
        const char* names = "";
        // Gross, by the invoice that asked for it.
        std::vector<std::pair<const char*, double>> deducted = {};
        const char* currency = "EUR";
    };
    // Serves as a customer's key in the tests; issue() turns it into an empty customer number, so
    // the buyer has to be recognised by his other data.
    static constexpr const char* UNNUMBERED = "without a number";
    static std::string customer_of(const std::string& name)
    {
        return name.substr(std::string("Kunde ").size());
    }

    void issue(const std::string& customer, const Paper& paper)
    {
        auto document = with(invoice(paper.number, paper.rates, customer),
            {{"doc.document_date", fmt::format("2026-{:02}-15", paper.month)},
                {"doc.currency", paper.currency},
                {"buyer.customer_number", customer == UNNUMBERED ? "" : customer},
                {"invoice.invoice_variant", paper.variant}, {"invoice.preceding_number", paper.names}});
        // The rate is 19 on every row, even for the 535.00 that AZ-17 asked for at 7 %, so the
        // split by rate cannot be read off these rows.
        for (const auto& [number, gross] : paper.deducted)
            document["prepayments"].push_back(
                {{"invoice_reference", number}, {"amount_gross", gross}, {"tax_rate", 19}});
        documents_->save_document_snapshot(document, {.based_on = ""});
    }

    // Money received; below zero money given back.
    void pay(const std::string& invoice, double amount, const char* day = "2026-12-20")
    {
        // Counts on over all calls, so no fingerprint comes twice and each payment adds a row of
        // its own. The highest id read below is then the transaction just written.
        static int booked = 0;
        finance::BankTransactions(store_).upsert_bank_transaction(
            {{"bank_profile_id", profile_}, {"tx_fingerprint", std::to_string(++booked)},
                {"booking_date", day}, {"amount", amount}, {"direction", amount < 0 ? "DEBIT" : "CREDIT"}});
        finance::BankLinks(store_).create_bank_tx_link(
            select("SELECT max(id) AS id FROM bank_transactions").at(0)["id"], invoice, std::abs(amount));
    }

    // What each customer owes, less what he gets back.
    std::map<std::string, Decimal> balances() const
    {
        const auto invoices = documents_->list_invoices_for_archive_strict();
        const auto payments = finance::read_invoice_payments(store_, invoices);
        std::map<std::string, Decimal> balances;
        for (const auto& invoice : invoices) {
            const auto& payment = payments.at(invoice.id);
            // An open refund is owed to the customer and lowers his balance: 119.00 owed and 35.70
            // to give back leave 83.30.
            balances[customer_of(invoice.customer)] += payment.is_refund ? -payment.open() : payment.open();
        }
        return balances;
    }

    // Monthly hand-overs, each of what is new.
    std::map<std::string, Decimal> hand_over_accounts(const std::vector<unsigned>& months)
    {
        std::map<std::string, Decimal> accounts;
        for (const auto month : months) {
            const Date first = std::chrono::year(2026) / std::chrono::month(month) / 1;
            auto work = job(to_iso(first),
                to_iso(std::chrono::year(2026) / std::chrono::month(month) / std::chrono::last));
            work.target = data_.scratch() / fmt::format("{}.csv", month);
            // Agreeing lets the run go on without the invoices that cannot be booked; a refusal
            // would leave them as blockers.
            work.agrees = [](const std::string&) { return true; };
            const auto result = export_datev_extf700(work, {.only_new = true});
            EXPECT_THAT(codes(result.blockers), testing::IsEmpty()) << month;
            for (const auto& [account, balance] : BookingBatchReader(result.csv_path).balances())
                accounts[account] += *Decimal::parse(balance);
        }
        return accounts;
    }
    // By customer what the books ask of him.
    std::map<std::string, Decimal> hand_over(const std::vector<unsigned>& months)
    {
        // The export has to run first: it gives customers their account numbers and stores new
        // buyers, so a list read earlier would lack them.
        auto accounts = hand_over_accounts(months);
        std::map<std::string, Decimal> customers;
        // The subscript yields zero for a customer without bookings in these months, so he appears
        // in the result all the same.
        for (const auto& customer : parties::Customers(store_).list_customers())
            customers[customer_of(customer.name)] = accounts[customer.datev_debtor_number];
        return customers;
    }

    long long profile_
        = finance::BankImports(store_).upsert_bank_profile({{"profile_name", "Giro"}, {"is_default", true}});
};

TEST_F(JobsOfAYear, CountOnceInOpenItemsRevenueAndBooks)
{
    const struct {
        const char* customer;
        // Gross of the job in the end, before payments. A credit of 119.00 that is deducted again
        // under its invoice's number still counts once: 1190.00 - 119.00 + 2380.00 = 3451.00, not
        // 3332.00.
        double whole;
        // Issued in the order listed, which matters: SR-19 replaces SR-18 a month before ST-18
        // cancels that one, and the job must still come to 1190.00 + 1070.00 = 2260.00.
        std::vector<Paper> papers;
        std::vector<std::pair<const char*, double>> payments = {};
    } jobs[] = {
        {"plain", 119, {{1, "RE-1", {{19, 100}}}}, {{"RE-1", 100}}},
        {UNNUMBERED, 238, {{1, "RE-21", {{19, 100}}}, {9, "RE-22", {{19, 100}}}}},
        {"cancelled", 0,
            {{2, "RE-2", {{19, 100}}}, {3, "ST-2", {{19, 100}}, "CANCELLATION_INVOICE", "re 2"}}},
        {"cancelled once paid", 0,
            {{2, "RE-3", {{19, 100}}}, {3, "ST-3", {{19, 100}}, "CANCELLATION_INVOICE", "RE-3"}},
            {{"RE-3", 119}, {"ST-3", -119}}},
        {"below zero, cancelled", 0,
            {{4, "RE-4", {{19, -40}}}, {5, "ST-4", {{19, -40}}, "CANCELLATION_INVOICE", "RE-4"}}},
        {"credit note, cancelled", 119,
            {{1, "RE-5", {{19, 100}}}, {2, "GS-5", {{19, 30}}, "CREDIT_NOTE", "RE-5"},
                {6, "ST-5", {{19, 30}}, "CANCELLATION_INVOICE", "GS-5"}}},
        {"corrected", 142.8,
            {{1, "RE-6", {{19, 100}}}, {2, "KR-6", {{19, 110}}, "CORRECTION_INVOICE", "RE-6"},
                {7, "KR-7", {{19, 120}}, "CORRECTION_INVOICE", "RE-6"}},
            {{"RE-6", 119}}},
        {"corrected by the difference", 107.1,
            {{1, "RE-8", {{19, 100}}}, {2, "KR-8", {{19, -10}}, "CORRECTION_INVOICE", "RE-8"}}},
        {"down payments", 1190,
            {{1, "AZ-10", {{19, 300}}, "DOWN_PAYMENT"}, {2, "AZ-11", {{19, 200}}, "DOWN_PAYMENT"},
                {8, "SR-10", {{19, 1000}}, "FINAL_INVOICE", "", {{"AZ-10", 357}, {"AZ-11", 238}}}},
            {{"AZ-10", 357}}},
        {"final invoice cancelled and written anew", 1309,
            {{1, "AZ-12", {{19, 300}}, "DOWN_PAYMENT"},
                {8, "SR-12", {{19, 1000}}, "FINAL_INVOICE", "", {{"AZ-12", 357}}},
                {9, "ST-12", {{19, 1000}}, "CANCELLATION_INVOICE", "SR-12", {{"AZ-12", 357}}},
                {10, "SR-13", {{19, 1100}}, "FINAL_INVOICE", "", {{"AZ-12", 357}}}},
            {{"AZ-12", 357}}},
        {"final invoice corrected", 1309,
            {{1, "AZ-14", {{19, 300}}, "DOWN_PAYMENT"},
                {8, "SR-14", {{19, 1000}}, "FINAL_INVOICE", "", {{"AZ-14", 357}}},
                {9, "KR-14", {{19, 1100}}, "CORRECTION_INVOICE", "SR-14", {{"AZ-14", 357}}}},
            {{"AZ-14", 357}, {"SR-14", 833}}},
        {"one down payment in two final invoices", 20230,
            {{1, "AZ-15", {{19, 10000}}, "DOWN_PAYMENT"},
                {8, "SR-15", {{19, 8000}}, "FINAL_INVOICE", "", {{"AZ-15", 4760}}},
                {11, "SR-16", {{19, 9000}}, "FINAL_INVOICE", "", {{"AZ-15", 7140}}}},
            {{"AZ-15", 11900}}},
        {"two rates", 2260,
            {{3, "AZ-17", {{19, 500}, {7, 500}}, "DOWN_PAYMENT"},
                {12, "SR-17", {{19, 1000}, {7, 1000}}, "FINAL_INVOICE", "",
                    {{"AZ-17", 595}, {"AZ-17", 535}}}}},
        {"written anew before it was cancelled", 2260,
            {{3, "AZ-18", {{19, 1000}}, "DOWN_PAYMENT"},
                {8, "SR-18", {{19, 1000}, {7, 1000}}, "FINAL_INVOICE", "", {{"AZ-18", 1190}}},
                {9, "SR-19", {{19, 1000}, {7, 1000}}, "FINAL_INVOICE", "", {{"AZ-18", 1190}}},
                {10, "ST-18", {{19, 1000}, {7, 1000}}, "CANCELLATION_INVOICE", "SR-18", {{"AZ-18", 1190}}}},
            {{"AZ-18", 1190}}},
        {"part bill, 5 % kept back", 2380,
            {{1, "RE-23", {{19, 1000}}},
                {8, "SR-23", {{19, 2000}}, "FINAL_INVOICE", "", {{"RE-23", 1130.5}}}},
            {{"RE-23", 1130.5}}},
        {"growing part bills, 5 % kept back", 3570,
            {{1, "RE-25", {{19, 1000}}}, {3, "RE-26", {{19, 2000}}, "STANDARD", "", {{"RE-25", 1130.5}}},
                {8, "SR-26", {{19, 3000}}, "FINAL_INVOICE", "", {{"RE-25", 1130.5}, {"RE-26", 1130.5}}}},
            {{"RE-25", 1130.5}, {"RE-26", 1130.5}}},
        {"credit, deducted by its invoice's number", 3451,
            {{1, "RE-24", {{19, 1000}}}, {2, "GS-24", {{19, 100}}, "CREDIT_NOTE", "RE-24"},
                {8, "SR-24", {{19, 2000}}, "FINAL_INVOICE", "", {{"RE-24", 119}}}},
            {{"RE-24", 1190}}},
    };
    Decimal revenue;
    std::map<std::string, Decimal> wholes;
    std::map<std::string, Decimal> open;
    for (const auto& each : jobs) {
        for (const auto& paper : each.papers)
            issue(each.customer, paper);
        // Payments lower only what is open. The batches are held against the wholes further down,
        // as payments do not enter them: the plain job has 119.00 in the books and 19.00 open.
        wholes[each.customer] = open[each.customer] = Decimal::from_double(each.whole);
        revenue += wholes[each.customer];
        for (const auto& [invoice, amount] : each.payments) {
            pay(invoice, amount);
            open[each.customer] -= Decimal::from_double(amount);
        }
    }
    EXPECT_EQ(balances(), open);
    // Issued only after the open items were compared, because balances() adds amounts without
    // looking at their currency. The customer must not even be stored by the hand-over, since
    // wholes has no entry for him.
    issue("dollars", {.month = 5, .number = "RE-20", .rates = {{19, 100}}, .currency = "USD"}); // left out
    EXPECT_EQ(hand_over({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}), wholes);
    auto year = job("2026-01-01", "2026-12-31");
    year.target = data_.scratch();
    const auto overview = export_period_overview(year, false);
    EXPECT_THAT(test::read_text(overview.path / "periodenuebersicht.csv"),
        testing::HasSubstr(fmt::format(";{};", revenue.to_double())));
    Decimal listed;
    // The tenth column must hold the currency and the last one a number; std::get throws if either
    // cell has another type.
    for (const auto& row : invoice_table(year).rows)
        if (std::get<std::string>(row[9]) == "EUR")
            listed += Decimal::from_double(std::get<double>(row.back()));
    EXPECT_EQ(listed, revenue);
}

// Down payments with a discount at a rate of its own, deducted as a whole or in parts. In the end the books
// hold what the final invoices say, at each rate.
TEST_F(JobsOfAYear, EndWithTheVatOfTheFinalInvoices)
{
    std::mt19937 random(20260131);
    const auto number
        = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
    std::map<std::string, Decimal> expected;
    for (int i = 0; i < 15; ++i) {
        const auto name = fmt::format("{:02}", i);
        std::vector<std::string> numbers; // papers name each other by them
        // Paper keeps bare pointers to these strings, and growing past the reserve would move them
        // and leave the pointers dangling. At most two final invoices and three down payments need
        // a number.
        numbers.reserve(9);
        const auto paper = [&](const char* kind, int month, std::vector<Rate> rates, const char* variant) {
            return Paper{month, numbers.emplace_back(kind + name + std::to_string(numbers.size())).c_str(),
                std::move(rates), variant};
        };
        const int finals = number(1, 2);
        std::vector<Paper> last;
        for (int j = 0; j < finals; ++j) {
            const double net = 100 * number(100, 200);
            const double other = 100 * number(-20, 80);
            last.push_back(paper("SR-", 10 + j, {{19, net}, {7, other}}, "FINAL_INVOICE"));
            // Revenue is a credit and so negative in the batch: net 10000 at 19 % must leave
            // -11900.00. Down payments add nothing to the expectation.
            expected["84000000"] -= Decimal::from_double(net * 1.19).rounded();
            expected["83000000"] -= Decimal::from_double(other * 1.07).rounded();
        }
        for (int j = number(1, 3); j > 0; --j) {
            const double net = 100 * number(10, 30);
            // This part may be below zero, as a discount. The gross still stays at 1000 * 1.19 -
            // 900 * 1.07 = 227 or more, which keeps the range drawn below valid.
            const double other = 100 * number(-9, 9);
            const auto down = paper("AZ-", j, {{19, net}, {7, other}}, "DOWN_PAYMENT");
            issue(name, down);
            const double gross = net * 1.19 + other * 1.07;
            if (number(0, 1) == 1)
                pay(down.number, gross);
            const double first = finals == 1 ? gross : number(1, int(gross));
            last.front().deducted.emplace_back(down.number, first);
            // With a single final invoice front() and back() are the same paper, which would get a
            // second row of zero without this check.
            if (finals > 1)
                last.back().deducted.emplace_back(down.number, gross - first);
        }
        for (const auto& each : last)
            issue(name, each);
    }
    auto booked = hand_over_accounts({1, 2, 3, 10, 11});
    for (const auto& [account, revenue] : expected)
        EXPECT_EQ(booked[account].to_fixed(2), revenue.to_fixed(2)) << account;
}

// What a customer had to get is no down payment: the invoice that deducts it keeps its VAT.
TEST_F(JobsOfAYear, MayBePaidWithMoneyOfAnother)
{
    issue("credited", {1, "RE-1", {{19, 100}}});
    issue("credited", {2, "GS-1", {{19, 30}}, "CREDIT_NOTE", "RE-1"});
    issue("credited", {3, "RE-2", {{7, 200}}, "STANDARD", "", {{"GS-1", 35.7}}});
    issue("paid twice", {1, "RE-3", {{19, 100}}});
    // Twice the 119.00 due. RE-4 uses up the surplus, and 214.00 - 119.00 = 95.00 stay open.
    pay("RE-3", 238, "2026-02-10");
    issue("paid twice", {3, "RE-4", {{7, 200}}, "STANDARD", "", {{"RE-3", 119}}});
    EXPECT_THAT(balances(),
        testing::ElementsAre(
            testing::Pair("credited", *Decimal::parse("297.3")), testing::Pair("paid twice", Decimal(95))));
    auto booked = hand_over_accounts({1, 2, 3});
    // At 19 % stand 119.00 - 35.70 + 119.00 = 202.30. The deductions leave RE-2 and RE-4 whole at
    // 7 %: twice 214.00 is 428.00.
    EXPECT_EQ(booked["84000000"], *Decimal::parse("-202.3"));
    EXPECT_EQ(booked["83000000"], Decimal(-428));
}

// A down payment is paid, or its payment taken back, when the first final invoice is in the books already.
TEST_F(JobsOfAYear, KeepMonthsThatWereHandedOverWhenPaymentsChange)
{
    for (const bool paid_before : {false, true}) {
        const std::string customer = paid_before ? "paid before" : "paid after";
        const auto* number = paid_before ? "AZ-1" : "AZ-2";
        issue(customer, {1, number, {{19, 10000}}, "DOWN_PAYMENT"});
        issue(customer,
            {8, paid_before ? "SR-1" : "SR-2", {{19, 8000}}, "FINAL_INVOICE", "", {{number, 4760}}});
        issue(customer,
            {11, paid_before ? "SR-3" : "SR-4", {{19, 9000}}, "FINAL_INVOICE", "", {{number, 7140}}});
    }
    pay("AZ-1", 11900);
    auto booked = hand_over({1, 8});
    // Takes back the payment of AZ-1 once January and August have gone out, so November meets both
    // changes at once.
    run("DELETE FROM bank_tx_links");
    pay("AZ-2", 11900);
    // Batches that have gone out stay as they are, so November alone has to bring each customer to
    // 9520.00 + 10710.00 = 20230.00.
    for (const auto& [customer, rest] : hand_over({11}))
        booked[customer] += rest;
    EXPECT_THAT(booked,
        testing::ElementsAre(
            testing::Pair("paid after", Decimal(20230)), testing::Pair("paid before", Decimal(20230))));
}

// January goes out in time and February after March; an invoice of January is written when that has gone.
TEST_F(JobsOfAYear, SayTheSameOfAMonthInWhicheverOrderTheyAreHandedOver)
{
    // Reminder fees are now booked too, and the account named here is filled up with zeros to
    // 84050000 in the batch.
    settings_["datev"]["extf700"].update({{"export_dunning", true}, {"dunning_fee_account", "8405"}});
    std::map<std::string, Decimal> booked;
    const auto hand_over_month = [&](unsigned month) {
        for (const auto& [customer, balance] : hand_over({month}))
            booked[customer] += balance;
    };
    issue("a", {1, "101", {{19, 100}, {7, 100}}});
    hand_over_month(1);
    issue("b", {2, "201", {{19, 200}}});
    pay("101", 226, "2026-02-10");
    run("INSERT INTO dunning_events (invoice_id, stage, action, note, created_at)"
        " VALUES (101, 1, 'GENERATED', '{\"fee_amount\": 5}', '2026-02-05 09:00:00')");
    issue("b", {3, "301", {{19, 200}}, "CANCELLATION_INVOICE", "201"});
    issue("c", {3, "302", {{7, 100}}});
    hand_over_month(3);
    issue("a", {1, "102", {{19, 50}}});
    hand_over_month(2);
    // This second pass through January carries only the 59.50 of 102. With 226.00 from 101 and the
    // fee of 5.00 customer a reaches 290.50.
    hand_over_month(1);
    EXPECT_THAT(booked,
        testing::ElementsAre(testing::Pair("a", *Decimal::parse("290.50")), testing::Pair("b", Decimal()),
            testing::Pair("c", Decimal(107))));

    // What each month must say once everything is handed over. At the end of February 238.00 of
    // 201 and 59.50 of 102 are open, 297.50, as 101 was paid that month; in March 201 is cancelled
    // and 302 adds 107.00, which leaves 166.50.
    const struct {
        const char* days[2];
        const char* overview; // gross, net, tax, open, overdue and reminders
        std::map<std::string, std::string> earned;
    } months[] = {
        {{"2026-01-01", "2026-01-31"}, ";285.5;250.0;35.5;285.5;0.0;0\r\n",
            {{"83000000", "-107.00"}, {"84000000", "-178.50"}}},
        {{"2026-02-01", "2026-02-28"}, ";238.0;200.0;38.0;297.5;0.0;1\r\n",
            {{"84000000", "-238.00"}, {"84050000", "-5.00"}}},
        {{"2026-03-01", "2026-03-31"}, ";-131.0;-100.0;-31.0;166.5;0.0;0\r\n",
            {{"83000000", "-107.00"}, {"84000000", "238.00"}}},
    };
    for (const auto& [days, overview, earned] : months) {
        auto month = job(days[0], days[1]);
        month.target = data_.scratch();
        const auto lists = export_period_overview(month, false);
        EXPECT_THAT(test::read_text(lists.path / "periodenuebersicht.csv"), testing::HasSubstr(overview));
        month.target /= "again.csv";
        // Runs without only_new, so the month is booked as a whole, however it was split among the
        // earlier batches.
        auto balances = BookingBatchReader(export_datev_extf700(month).csv_path).balances();
        std::erase_if(balances, [](const auto& account) { return !account.first.starts_with("8"); });
        EXPECT_EQ(balances, earned) << days[0];
    }
}

}
