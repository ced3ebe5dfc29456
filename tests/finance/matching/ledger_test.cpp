/*
 * Plays random runs of invoices, payments, returned money and credit notes, and checks the program
 * against a much simpler bookkeeping of its own. Invoices and credit notes are saved at once, but
 * payments first exist only in bookings_ and reach the store as the text of a bank statement.
 * After each import the questions, links, open items and reminders are compared with what
 * accounts_ says. Both sides must then agree to the cent, whatever order the deeds came in.
 */
#include "finance/bank/statement_import.h"
#include "finance/dunning/dunning_events.h"
#include "finance/dunning/dunning_list.h"
#include "finance/matching/reconciliation_queue.h"
#include "foundation/letters.h"
#include "support/finance_fixture.h"

#include <fmt/format.h>
#include <random>

namespace orvedo::finance {
namespace {

constexpr Date FIRST_DAY{std::chrono::year(2026), std::chrono::month(3), std::chrono::day(1)};
constexpr int DAYS_TO_PAY = 14;
constexpr int DAYS_OF_DISCOUNT = 7;
constexpr int DAYS_OF_THE_BANK = 3; // a payment in time may arrive so much later
constexpr long long REMINDER_FEE = 5'00;
constexpr long long BANK_FEE = 3'50;
constexpr long long CREDIT = 10'00;

// Drops the sign, so -350 gives 3,50; the statement writes the direction in the way of its format.
std::string money(long long cents, char point)
{
    return fmt::format("{}{}{:02}", std::abs(cents) / 100, point, std::abs(cents) % 100);
}

// What the test knows of an invoice, in cents and days.
struct Account {
    std::string number;
    std::string customer;
    int day = 0;
    long long gross = 0;
    bool has_discount = false;
    // Day and cents, in order of arrival; take_back() removes the last one.
    std::vector<std::pair<int, long long>> held; // money that came and has not gone back
    long long bank_fees = 0;
    long long reminded = 0; // the sum that its last reminder asked for
    bool is_archived = false;

    // Worked example: 100.00 with discount and 98.00 paid by day 10 after issue (7 + 3) leaves 0,
    // but paid on day 11 it leaves 2.00. Paying too much also gives 0, never a negative sum.
    // Reminder fees are not part of it.
    long long open() const
    {
        long long paid = 0;
        long long in_time = 0;
        for (const auto& [paid_on, cents] : held) {
            paid += cents;
            in_time += paid_on <= day + DAYS_OF_DISCOUNT + DAYS_OF_THE_BANK ? cents : 0;
        }
        // The gross is a whole number of euros, so both percentages are exact in cents.
        const auto discount = has_discount && in_time >= gross * 98 / 100 ? gross * 2 / 100 : 0;
        return std::max(0LL, gross - discount + bank_fees - paid);
    }
};

struct Booking {
    int day = 0;
    std::string customer;
    std::string purpose;
    std::vector<std::pair<size_t, long long>> shares; // place of the invoice and cents, all of one sign
    // Set by link_payments() and not by the import: until then the money counts as waiting.
    bool is_stored = false;

    long long cents() const
    {
        long long sum = 0;
        for (const auto& share : shares)
            sum += share.second;
        return sum;
    }
};

class Ledger : public FinanceTest, public testing::WithParamInterface<unsigned> {
protected:
    // Protected because the body of TEST_P runs in a class derived from this one.
    void play();

private:
    // Gives 0 to limit - 1. The limit must not be 0, since limit - 1 would wrap round to the
    // largest size_t.
    size_t below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random_); }
    Date date(int day) const { return add_days(FIRST_DAY, day); }

    void issue();
    void credit(size_t place);
    std::string purpose_of(const Account& account);
    void pay(size_t place);
    void take_back(size_t place);
    // Hides the book() that other tests use. This one leaves the store alone; the next statement
    // brings the booking there.
    void book(std::string purpose, std::vector<std::pair<size_t, long long>> shares);
    std::string statement(StatementFormat format, int first_day) const;
    void import_statement();
    void expect_questions() const;
    void link_payments();
    void compare() const;
    void remind();
    void file_away();

    // The seed is the test parameter, so a failing run can be repeated. The distribution in
    // below() depends on the standard library, so another one may play a different run from the
    // same seed.
    std::mt19937 random_{GetParam()};
    int today_ = 0;
    int statements_ = 0;
    std::vector<Account> accounts_;
    std::vector<Booking> bookings_;
    std::set<std::string> credited_; // customers who have not got their credit, and deduct it
};

void Ledger::issue()
{
    // Two invoices in a row share a customer, so a payment by name alone is ambiguous. The count
    // in the gross keeps the amounts apart: the third invoice with a draw of 1 comes to 202.00.
    Account account{.number = fmt::format("RE-2026-{}", 1001 + accounts_.size()),
        .customer = fmt::format("Kunde {:03}", accounts_.size() / 2),
        .day = today_,
        .gross
        = 100'00 * static_cast<long long>(1 + below(5)) + 1'00 * static_cast<long long>(accounts_.size()),
        .has_discount = below(3) == 0};
    auto document = invoice(account.number, double(account.gross) / 100, to_iso(date(today_ + DAYS_TO_PAY)));
    document["doc"]["document_date"] = to_iso(date(today_));
    document["buyer"] = {{"name", account.customer}};
    if (account.has_discount)
        document["payment"]["terms_text"] = fmt::format("#SKONTO#TAGE={}#PROZENT=2.00#", DAYS_OF_DISCOUNT);
    save(document);
    accounts_.push_back(std::move(account));
}

void Ledger::credit(size_t place)
{
    const auto& customer = accounts_[place].customer;
    // One credit note for a customer at most. The insert comes first, so the size used below is
    // already the next free number.
    if (!credited_.insert(customer).second)
        return;
    auto document = invoice(fmt::format("GS-{}", credited_.size()), double(CREDIT) / 100);
    document["invoice"]["invoice_variant"] = "CREDIT_NOTE";
    document["buyer"] = {{"name", customer}};
    save(document);
}

// Not everybody names the number.
std::string Ledger::purpose_of(const Account& account)
{
    return below(3) == 0
        ? fmt::format("Rechnung vom {}", to_german(date(account.day)))
        : fmt::format("Rechnung {} {}", account.number.substr(0, 7), account.number.substr(8));
}

void Ledger::book(std::string purpose, std::vector<std::pair<size_t, long long>> shares)
{
    // Negative shares are not kept here, because take_back() has already removed the payment that
    // they return.
    for (const auto& [place, cents] : shares)
        if (cents > 0)
            accounts_[place].held.emplace_back(today_, cents);
    // The payer is the customer of the first share, even if a second invoice belongs to somebody
    // else. The shares must not be empty.
    const auto& customer = accounts_[shares.front().first].customer;
    bookings_.push_back({today_, customer, std::move(purpose), std::move(shares)});
}

void Ledger::pay(size_t place)
{
    const auto& account = accounts_[place];
    const auto open = account.open();
    const auto purpose = purpose_of(account);
    if (open == 0) {
        // Just one payment may be held, so the mistake is not repeated over and over.
        if (below(4) == 0 && account.held.size() == 1) // once more, by mistake
            book(purpose, {{place, account.held.front().second}});
    } else if (account.reminded > 0 && account.reminded == open + REMINDER_FEE)
        book("M1-" + account.number, {{place, account.reminded}});
    else if (account.has_discount && account.held.empty())
        book(purpose, {{place, account.gross * 98 / 100}});
    else if (credited_.contains(account.customer) && open > CREDIT)
        book(purpose, {{place, open - CREDIT}});
    else if (const auto other = below(accounts_.size()); other != place && accounts_[other].open() > 0)
        book(account.number + ", " + accounts_[other].number,
            {{place, open}, {other, accounts_[other].open()}});
    else
        book(purpose, {{place, below(3) == 0 ? (open + 1) / 2 : open}});
}

// A direct debit is returned with the bank's fee; what was paid by mistake is given back.
void Ledger::take_back(size_t place)
{
    auto& account = accounts_[place];
    if (account.held.empty())
        return;
    // A day for the return alone, between what came before and what follows.
    ++today_; // days do not tell what came first
    const auto cents = account.held.back().second;
    // With a single payment held it is a returned debit with a fee, otherwise a surplus is given
    // back without one.
    const auto fee = account.held.size() == 1 ? BANK_FEE : 0;
    account.held.pop_back();
    account.bank_fees += fee;
    // For 100.00 that came back with the fee the bank books -103.50, and the account owes both
    // parts again.
    book("Zurück " + account.number, {{place, -cents - fee}});
    ++today_;
}

std::string Ledger::statement(StatementFormat format, int first_day) const
{
    std::string text = format == StatementFormat::csv ? "Buchungstag;Name;Verwendungszweck;Betrag\n"
        : format == StatementFormat::mt940            ? fmt::format(":20:{}\n:25:1\n:28C:1\n", statements_)
                                           : fmt::format("<Document><Stmt><Id>{}</Id>", statements_);
    for (const auto& booking : bookings_) {
        if (booking.day < first_day)
            continue;
        // The ISO text is cut up for MT940 below: 2026-03-05 becomes 260305.
        const auto day = to_iso(date(booking.day));
        const auto cents = booking.cents();
        if (format == StatementFormat::csv)
            text += fmt::format("{};{};{};{}{}\n", to_german(date(booking.day)), booking.customer,
                booking.purpose, cents < 0 ? "-" : "", money(cents, ','));
        else if (format == StatementFormat::mt940)
            text += fmt::format(":61:{}{}{}{}{},NTRF\n:86:166?20SVWZ+?21{}?22{}?32{}\n", day.substr(2, 2),
                day.substr(5, 2), day.substr(8), cents < 0 ? 'D' : 'C', money(cents, ','),
                booking.purpose.substr(0, 27),
                booking.purpose.substr(std::min<size_t>(27, booking.purpose.size())), booking.customer);
        else
            text
                += fmt::format("<Ntry><Amt Ccy='EUR'>{0}</Amt><CdtDbtInd>{1}</CdtDbtInd><BookgDt><Dt>{2}</Dt>"
                               "</BookgDt><NtryDtls><TxDtls><RltdPties><{4}><Nm>{5}</Nm></{4}></RltdPties>"
                               "<RmtInf><Ustrd>{3}</Ustrd></RmtInf></TxDtls></NtryDtls></Ntry>",
                    money(cents, '.'), cents < 0 ? "DBIT" : "CRDT", day, booking.purpose,
                    cents < 0 ? "Cdtr" : "Dbtr", booking.customer);
    }
    return format == StatementFormat::camt053 ? text + "</Stmt></Document>" : text;
}

void Ledger::import_statement()
{
    const auto format
        = std::array{StatementFormat::csv, StatementFormat::mt940, StatementFormat::camt053}[below(3)];
    // From a day that is known in part or long since.
    const auto missing = std::ranges::find(bookings_, false, &Booking::is_stored);
    // Up to 19 days of overlap bring in bookings that the store already has, often in another
    // format than before. With nothing new the whole history is sent again.
    const int first_day = missing == bookings_.end() ? 0 : missing->day - int(below(20));
    const auto path = data_.scratch() / fmt::format("{}.txt", ++statements_);
    test::write_text(path, statement(format, first_day));
    const auto result
        = BankImportService(store_).import_file(path, profile_, format, LikelyDuplicates::leave_out);
    EXPECT_EQ(result.errors, 0) << result.message;
    // Neither a lost booking nor a doubled one passes. ASSERT leaves only this method; play()
    // stops before its next step.
    ASSERT_EQ(list_transactions(store_).size(), bookings_.size());
}

// Nobody is reminded unasked who has paid or gets money; nobody else is asked about.
void Ledger::expect_questions() const
{
    const OpenItems items(store_, repository_);
    for (const auto& item :
        items.list({.status = {PaymentStatus::open, PaymentStatus::partial, PaymentStatus::overdue}})) {
        // Imported but not linked yet, which is why this check must run before link_payments().
        const auto is_waiting
            = [&](const Booking& booking) { return !booking.is_stored && booking.cents() > 0; };
        const bool has_paid = std::ranges::any_of(bookings_, [&](const Booking& booking) {
            return is_waiting(booking) && std::ranges::any_of(booking.shares, [&](const auto& share) {
                return accounts_[share.first].number == item.number;
            });
        });
        // Weaker than has_paid: the customer sent money, perhaps for another invoice. In that case
        // asking and not asking are both accepted.
        const bool has_sent_money = std::ranges::any_of(bookings_,
            [&](const Booking& booking) { return is_waiting(booking) && booking.customer == item.customer; });
        const bool is_asked = find_waiting_payment(store_, repository_, item).has_value();
        EXPECT_TRUE(is_asked || !has_paid) << item.number;
        EXPECT_TRUE(!is_asked || has_paid || has_sent_money) << item.number;
        EXPECT_TRUE(!credited_.contains(item.customer) || !items.credits_beside(item).empty()) << item.number;
    }
}

// The safe ones by themselves, the others as the customers meant them.
void Ledger::link_payments()
{
    const auto proposals = BankMatchingService(store_, repository_).get_all_proposals(profile_);
    link_safe_proposals(store_, repository_, collect_safe_proposals(list_transactions(store_), proposals));
    const BankLinks links(store_);
    for (const auto& transaction : list_transactions(store_)) {
        if (transaction.open_cents() == 0)
            continue;
        // Compared without blanks and signs, as each format breaks the text in its own way. MT940
        // puts SVWZ+ in front, which may still be there.
        auto purpose = letters_and_digits(transaction.purpose);
        if (purpose.starts_with("svwz"))
            purpose.erase(0, 4);
        const auto booking = std::ranges::find_if(bookings_, [&](const Booking& each) {
            return !each.is_stored && to_iso(date(each.day)) == transaction.booking_date
                && each.customer == transaction.counterparty_name
                && each.cents() == std::llround(transaction.amount * 100)
                && purpose == letters_and_digits(each.purpose);
        });
        ASSERT_NE(booking, bookings_.end()) << transaction.purpose;
        // Marked at once, so that a second transaction with the same day, name, amount and text
        // finds the other booking.
        booking->is_stored = true;
        const auto linked = links.get_links_for_bank_tx(transaction.id);
        const auto target_of = [](const Json& link) { return text_at(link, "target_id"); };
        // A safe proposal may already have linked some of the shares; only the missing ones are
        // added.
        for (const auto& [place, cents] : booking->shares)
            if (!std::ranges::count(linked, accounts_[place].number, target_of))
                links.create_bank_tx_link(
                    transaction.id, accounts_[place].number, double(std::abs(cents)) / 100);
    }
    // Also marks the bookings that safe proposals had covered in full, which the loop above passed
    // by.
    for (auto& booking : bookings_)
        booking.is_stored = true;
    for (const auto& transaction : list_transactions(store_))
        EXPECT_EQ(transaction.open_cents(), 0) << transaction.purpose;
}

void Ledger::compare() const
{
    std::vector<std::string> owing;
    for (const auto& account : accounts_) {
        const auto item = OpenItems(store_, repository_).find(account.number, date(today_));
        // An archived invoice may be missing from the open items, but must come back when a
        // returned payment leaves it owing.
        ASSERT_EQ(item.has_value(), !account.is_archived || account.open() > 0) << account.number;
        EXPECT_EQ(item ? item->payment.open().to_cents() : 0, account.open()) << account.number;
        if (account.open() > 0)
            owing.push_back(account.number);
    }
    // In mode all the list must name exactly the invoices that owe something, whether due or not.
    std::vector<std::string> listed;
    for (const auto& item :
        list_dunning_items(store_, repository_, {}, {.mode = DunningMode::all}, date(today_)))
        listed.push_back(item.item.number);
    EXPECT_THAT(listed, testing::UnorderedElementsAreArray(owing));
}

void Ledger::remind()
{
    // The default filter, unlike the mode above, must hold back invoices that are not yet past
    // their 14 days.
    for (const auto& item : list_dunning_items(store_, repository_, {}, {}, date(today_))) {
        auto& account = *std::ranges::find(accounts_, item.item.number, &Account::number);
        EXPECT_GT(account.open(), 0);
        EXPECT_GT(today_, account.day + DAYS_TO_PAY);
        // Kept for pay(), where the customer may answer with just this sum.
        account.reminded = account.open() + REMINDER_FEE;
        DunningEvents(store_).log_letter(
            {item.item.id, item.suggestion.stage, Decimal::from_cents(REMINDER_FEE), {},
                Decimal::from_cents(account.reminded), date(today_ + 7), {}},
            {}, date(today_));
    }
}

void Ledger::file_away()
{
    for (auto& account : accounts_)
        if (account.open() == 0 && !account.is_archived && below(2) == 0) {
            auto document = *repository_.load_document("INVOICE", account.number);
            document["meta"].update({{"status", "ARCHIVED"}, {"status_updated_at", local_now_iso()}});
            save(document);
            account.is_archived = true;
        }
}

// Within the last branch the order matters: questions need unlinked money, the comparison needs
// finished links, and reminders and archiving build on a ledger that has been compared. The loop
// ends at the first step that fails.
void Ledger::play()
{
    for (int step = 0; step < 40 && !HasFailure(); ++step) {
        // May add 0, so several deeds can fall on one day.
        today_ += int(below(4));
        // Without an account the deed is 0, an invoice; this also keeps below(accounts_.size())
        // from being called with 0.
        const auto deed = accounts_.empty() ? 0 : below(9);
        if (deed < 2)
            issue();
        else if (deed < 5)
            pay(below(accounts_.size()));
        else if (deed < 6)
            take_back(below(accounts_.size()));
        else if (deed < 7)
            credit(below(accounts_.size()));
        else {
            import_statement();
            expect_questions();
            link_payments();
            compare();
            remind();
            file_away();
        }
    }
}

TEST_P(Ledger, AgreesWithWhatCustomersPaid)
{
    play();
}
// Seeds 0 to 5; the end of the range is not included.
INSTANTIATE_TEST_SUITE_P(Random, Ledger, testing::Range(0u, 6u));

}
}
