#include "sales/worth/chain_account.h"

#include "foundation/time.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orvedo::sales {

namespace {

constexpr std::string_view ALWAYS = "9999-12-31";

}

std::string_view ChainSource::written_on(size_t place) const
{
    return std::max(chains.invoices[place].day, std::string_view(rows[place].created_at).substr(0, 10));
}

long long received_until(const ChainSource& source, size_t chain, std::string_view day)
{
    long long sum = 0;
    for (const auto place : source.chains.members(chain))
        if (const auto found = source.received.find(source.rows[place].id); found != source.received.end())
            for (const auto& payment : found->second)
                if (payment.day <= day)
                    sum += payment.settles ? source.claims[place] : payment.cents;
    return sum;
}

namespace {

// A correction may say what was paid on its original, and its cancellation too: where that payment is known,
// it must not count twice.
void count_payments_once(ChainSource& source)
{
    for (const auto& effect : source.chains.effects) {
        const auto chain = source.chains.chain_of(effect.by);
        long long named = 0;
        for (const auto& deduction : effect.deducts)
            if (source.chains.chain_of(deduction.from) == chain)
                named += deduction.gross;
        if (named == 0)
            continue;
        const auto paid = received_until(source, chain, ALWAYS);
        source.claims[effect.by] += std::clamp(named, std::min(0LL, -paid), std::max(0LL, paid));
    }
}

}

ChainSource read_chain_source(std::span<const ArchiveRow> invoices, const MoneyReceived& received)
{
    ChainSource source{invoices, read_invoice_chains(invoices), received, {}};
    source.claims.reserve(invoices.size());
    for (const auto& row : invoices)
        source.claims.push_back(signed_cents(row, row.claim));
    count_payments_once(source);
    return source;
}

ChainAccount::ChainAccount(const ChainSource& source, size_t chain)
    : source_(source), members_(source.chains.members(chain))
{
    std::vector<ChainPayment> payments;
    for (const auto place : members_)
        if (const auto found = source.received.find(source.rows[place].id); found != source.received.end())
            for (const auto& payment : found->second)
                payments.push_back({place, payment.day, payment.cents, payment.settles});
    // What came and went back on one day came first.
    std::ranges::stable_sort(
        payments, {}, [](const ChainPayment& payment) { return std::pair(payment.day, payment.cents < 0); });
    for (const auto& payment : payments)
        receive(payment);
    for (const auto& part : unknown_parts_)
        take_equal(part);
    for (const auto place : members_)
        if (const auto credit = source.credits.find(place); credit != source.credits.end())
            give_back_credit(place, credit->second);
}

// Money that goes back takes the last payment before it along, on whichever invoice of the chain it came.
// What the bank takes beyond that is its fee.
void ChainAccount::receive(ChainPayment payment)
{
    if (payment.settles)
        payment.cents = worth_of(payment);
    const auto whole = payment.cents;
    take_last_along(payment);
    const auto claim = source_.claims[payment.invoice];
    const bool goes_back = payment.cents < 0 && !is_refund(source_.rows[payment.invoice]);
    if (goes_back && payment.cents != whole)
        bank_fees_ -= payment.cents;
    else if (goes_back && claim > 0 && !is_credit(payment.cents)) {
        // It never came: its own payment is linked to nothing, or to something else. Nobody owes more of it
        // than the bank's fee.
        if (-payment.cents < claim)
            unknown_parts_.push_back(payment);
        bank_fees_ += std::max(0LL, -payment.cents - claim);
    } else if (payment.cents != 0)
        payments_.push_back(payment);
}

void ChainAccount::take_last_along(ChainPayment& payment)
{
    for (auto last = payments_.rbegin(); last != payments_.rend() && payment.cents != 0; ++last)
        if ((last->cents < 0) != (payment.cents < 0) && may_be_of(payment, last->invoice)) {
            const auto sum = last->cents + payment.cents;
            const bool is_taken_whole = std::abs(payment.cents) >= std::abs(last->cents);
            last->cents = is_taken_whole ? 0 : sum;
            payment.cents = is_taken_whole ? sum : 0;
        }
}

// Another invoice was paid with it.
void ChainAccount::give_back_credit(size_t invoice, long long cents)
{
    ChainPayment payment{invoice, {}, -cents, false};
    take_last_along(payment);
    if (payment.cents != 0)
        payments_.push_back(payment);
}

// Of two equal payments one went back and one was freed: whichever that was, nothing is left of them, as long
// as something is open.
void ChainAccount::take_equal(const ChainPayment& part)
{
    constexpr long long MOST_FEE = 15'00; // that a bank takes for it
    const auto fee = [&](const ChainPayment& payment) { return -part.cents - payment.cents; };
    const auto asked = asked_on(ALWAYS);
    const auto found = std::ranges::find_if(payments_, [&](const ChainPayment& payment) {
        return payment.cents > 0 && may_be_of(part, payment.invoice) && fee(payment) >= 0
            && fee(payment) <= MOST_FEE;
    });
    if (found == payments_.end() || asked - cash_discount(asked) <= paid_until(ALWAYS))
        return;
    bank_fees_ += fee(*found);
    found->cents = 0;
}

// A correction shows all that was paid on its original, too.
bool ChainAccount::may_be_of(const ChainPayment& payment, size_t invoice) const
{
    const auto asks_for_money
        = [&](size_t place) { return source_.claims[place] > 0 && !is_refund(source_.rows[place]); };
    return invoice == payment.invoice
        || (payment.cents < 0 && asks_for_money(payment.invoice) && asks_for_money(invoice));
}

// A part of an invoice may be given back before the invoice is paid.
bool ChainAccount::is_credit(long long cents) const
{
    const auto asked = asked_on(ALWAYS);
    long long whole = 0;
    for (const auto place : members_)
        whole = std::max(whole, source_.claims[place]);
    return asked != 0 && -cents <= whole - asked;
}

// One in another currency is worth what was open when it came. When it goes back, it takes that along.
long long ChainAccount::worth_of(const ChainPayment& payment) const
{
    const auto open = asked_on(std::max(payment.day, day_of(payment.invoice))) - paid_until(ALWAYS);
    if ((open < 0) == (payment.cents < 0))
        return open;
    const auto last = std::find_if(payments_.rbegin(), payments_.rend(),
        [&](const ChainPayment& before) { return before.cents > 0 && may_be_of(payment, before.invoice); });
    return payment.cents > 0 || last == payments_.rend() ? 0 : -last->cents;
}

long long ChainAccount::asked_on(std::string_view day) const
{
    const auto is_known = [&](size_t place) { return day_of(place) <= day; };
    long long asked = 0;
    for (const auto place : members_)
        if (const auto& replaced_by = source_.chains.invoices[place].replaced_by;
            is_known(place) && !(replaced_by && is_known(*replaced_by)))
            asked += source_.claims[place];
    return asked;
}

long long ChainAccount::paid_until(std::string_view day) const
{
    long long paid = 0;
    for (const auto& payment : payments_)
        paid += payment.day <= day ? payment.cents : 0;
    return paid;
}

long long ChainAccount::unpaid_on(std::string_view day) const
{
    return asked_on(day) - paid_until(day);
}

// A cancellation asks for money only when nothing else does.
size_t ChainAccount::asking() const
{
    return *std::ranges::min_element(members_, {}, [&](size_t place) {
        const auto& row = source_.rows[place];
        const auto& invoice = source_.chains.invoices[place];
        if (invoice.replaced_by || is_refund(row))
            return 4;
        if (row.preceding_effect == PrecedingEffect::CHANGES)
            return 3; // unless it corrects a credit note
        return invoice.is_cancelled ? 2 : row.variant == "CANCELLATION_INVOICE" ? 1 : 0;
    });
}

long long ChainAccount::settle(std::vector<InvoiceWorth>& worths, long long lapsed) const
{
    InvoiceWorth sum;
    for (const auto place : members_)
        sum.due += worths[place].replaced_by ? 0 : worths[place].due;
    for (const auto& payment : payments_) {
        worths[payment.invoice].paid += payment.cents;
        sum.paid += payment.cents;
    }
    sum.due -= lapsed;
    sum.due -= cash_discount(sum.due, lapsed);
    const auto paid_of_lapsed = std::clamp(-sum.open(), 0LL, lapsed);
    sum.paid -= paid_of_lapsed;
    // Whoever let a payment go back that he never owed owes no fee for it either.
    const auto place = asking();
    const bool is_cancelled = source_.chains.invoices[place].is_cancelled
        || source_.rows[place].variant == "CANCELLATION_INVOICE";
    auto& asks = worths[place];
    asks.bank_fees = is_cancelled ? 0 : bank_fees_;
    sum.due += asks.bank_fees;
    give_back(worths, sum);
    asks.due = sum.due;
    asks.paid = sum.paid;
    return paid_of_lapsed;
}

// Each cent is shown once: what was or has to be given back at the youngest that stand and give it, all else
// at the one that asks.
void ChainAccount::give_back(std::vector<InvoiceWorth>& worths, InvoiceWorth& sum) const
{
    const auto asks = asking();
    auto to_give_back = std::max(0LL, -sum.open());
    for (auto place = members_.rbegin(); place != members_.rend(); ++place) {
        auto& worth = worths[*place];
        if (*place == asks)
            continue;
        const auto credit = source_.chains.stands(*place) ? std::max(0LL, -worth.due) : 0;
        const auto given_back = std::clamp(-worth.paid, 0LL, credit);
        const auto still = std::min(to_give_back, credit - given_back);
        to_give_back -= still;
        worth.due = -(given_back + still);
        worth.paid = -given_back;
        sum.due -= worth.due;
        sum.paid -= worth.paid;
    }
}

// What nobody owes any more, since it was paid in time less what the invoice offers for that.
long long ChainAccount::cash_discount(long long due, long long lapsed) const
{
    constexpr int DAYS_OF_THE_BANK = 3; // from one to the other
    const auto& row = source_.rows[asking()];
    const auto issued
        = row.cash_discounts.empty() || payments_.empty() ? std::nullopt : parse_date(day_of(asking()));
    long long taken = 0;
    if (issued)
        for (const auto& discount : row.cash_discounts)
            taken = std::max(taken,
                missing_of(
                    discount, to_iso(add_days(*issued, discount.days + DAYS_OF_THE_BANK)), due, lapsed));
    return std::clamp(taken, 0LL, std::max(0LL, due));
}

long long ChainAccount::missing_of(
    const CashDiscount& discount, std::string_view last_day, long long due, long long lapsed) const
{
    constexpr long long TOLERANCE = 1; // cents
    std::string_view last_payment;
    long long in_time = 0;
    long long late = 0;
    for (const auto& payment : payments_) {
        if (is_refund(source_.rows[payment.invoice]) || payment.cents <= 0)
            continue;
        (payment.day <= last_day ? in_time : late) += payment.cents;
        if (payment.day <= last_day)
            last_payment = payment.day;
    }
    if (in_time <= 0)
        return 0;
    const auto asked = asked_on(std::max(last_payment, day_of(asking())));
    const auto offered = discount.cents_of(asked) + TOLERANCE;
    // A credit note that is written later may have been deducted before.
    for (const auto claim : {asked - lapsed, due})
        if (const auto missing = claim - in_time; missing + bank_fees_ > 0 && missing <= offered) {
            // What was paid beyond the reduced sum is for the bank's fees first.
            const auto left = missing - std::max(0LL, late - lapsed);
            return std::max(left, std::min(offered - TOLERANCE, left + bank_fees_));
        }
    return 0;
}

}
