#include "sales/document/invoice_worth.h"

#include "sales/document/invoice_finder.h"
#include "sales/document/lifecycle.h"
#include "sales/document/preceding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

namespace orvedo::sales {

namespace {

using Place = size_t;

// What an account asks for, and what final invoices deduct of it, in cents.
struct AccountSums {
    long long total = 0; // gross
    long long unpaid = 0;
    long long deducted = 0; // by all invoices that stand
    std::map<double, long long> deducted_at; // by the tax rate that their rows name
    long long booked = 0; // of its revenue, after what was taken back

    // Whoever deducts a part claims the rest of what nobody has paid anew.
    long long claimed_anew() const
    {
        return deducted > 0 ? std::clamp(unpaid, 0LL, std::max(0LL, total - deducted)) : 0;
    }
    long long revenue() const // as it should be
    {
        return deducted > 0 ? std::max(0LL, total - deducted) - claimed_anew() : total;
    }
};

// Of an account, by one invoice; below zero when a cancellation gives it back.
struct Deduction {
    Place account;
    long long cents;
    double tax_rate; // that its row names
};

long long cents(double amount)
{
    return std::llround(amount * 100);
}

class Accounts {
public:
    Accounts(std::span<const ArchiveRow> invoices, const MoneyReceived& received, const BookedTakings& booked)
        : rows_(invoices), booked_(booked)
    {
        worths_.reserve(rows_.size());
        for (Place place = 0; place < rows_.size(); ++place) {
            const auto& row = rows_[place];
            const auto money = received.find(row.id.empty() ? row.number : row.id);
            worths_.push_back(
                {cents(signed_amount(row, row.amount_due)), money == received.end() ? 0 : money->second,
                    cents(signed_amount(row, row.amount)), {}, false, false});
            if (is_issued(row.status) && (!row.deducted.empty() || names_another(row)))
                acting_.push_back(place);
        }
    }

    InvoiceWorths run()
    {
        if (!acting_.empty()) {
            prepare();
            for (const auto place : acting_)
                join(place);
            for (const auto place : cancelled_)
                worths_[place].is_cancelled = true;
            open_accounts();
            // What is in the books comes first: an invoice that is written later with an earlier date must
            // not take it.
            for (const bool booked : {true, false})
                for (const auto place : acting_)
                    if (is_booked(place) == booked)
                        move_revenue(place);
            for (const auto& [account, members] : members_)
                settle(members);
            for (const auto& [account, sums] : sums_)
                worths_[holder(account)].due -= sums.claimed_anew();
        }
        return {std::move(worths_), std::move(taken_)};
    }

private:
    // An invoice made from an order confirmation carries that one's number: it does nothing to it.
    static bool names_another(const ArchiveRow& row)
    {
        return !row.preceding_number.empty() && (is_refund(row) || !row.preceding_effect.empty());
    }

    void prepare()
    {
        std::ranges::stable_sort(acting_, {}, [&](Place place) {
            const auto& row = rows_[place];
            return std::tie(row.date, row.created_at, row.number);
        });
        for (Place place = 0; place < rows_.size(); ++place) {
            named_.push_back(place);
            totals_.push_back(worths_[place].revenue);
            if (!is_issued(rows_[place].status))
                continue;
            numbers_.add(rows_[place].number);
            issued_.push_back(place);
        }
    }

    std::optional<Place> find(const std::string& number, Place by) const
    {
        const auto found = number.empty() ? std::nullopt : numbers_.find(number);
        if (!found || issued_[*found] == by || rows_[issued_[*found]].currency != rows_[by].currency)
            return std::nullopt;
        return issued_[*found];
    }

    std::optional<Place> find(const DeductedPayment& payment, Place by) const
    {
        const auto named = find(payment.invoice, by);
        return named ? named : find(payment.reference, by);
    }

    Place account_of(Place place) const
    {
        while (named_[place] != place)
            place = named_[place];
        return place;
    }

    Place standing(Place place) const
    {
        while (worths_[place].replaced_by)
            place = *worths_[place].replaced_by;
        return place;
    }

    // --- who acts on whom

    void join(Place place)
    {
        const auto& row = rows_[place];
        const auto named = names_another(row) ? find(row.preceding_number, place) : std::nullopt;
        if (!named || account_of(*named) == place)
            return;
        if (row.variant == "CANCELLATION_INVOICE") {
            cancelled_.erase(named_[*named]); // where a cancellation is cancelled
            cancelled_.insert(*named);
        } else if (row.preceding_effect == PrecedingEffect::REPLACES)
            replace(*named, place);
        named_[place] = *named;
    }

    // With the differences by which the original was corrected before.
    void replace(Place named, Place correction)
    {
        const auto original = standing(named);
        if (cancelled_.contains(original))
            return;
        auto& replaced = replaced_[correction];
        replaced.push_back(original);
        for (const auto other : acting_)
            if (other != correction && rows_[other].preceding_effect == PrecedingEffect::CHANGES
                && (named_[other] == named || named_[other] == original) && !worths_[other].replaced_by
                && !cancelled_.contains(other))
                replaced.push_back(other);
        for (const auto place : replaced)
            worths_[place].replaced_by = correction;
    }

    void open_accounts()
    {
        for (const auto place : acting_)
            if (const auto account = account_of(place); account != place) {
                auto& members = members_[account];
                if (members.empty())
                    members.push_back(account);
                members.push_back(place);
            }
    }

    // --- revenue

    bool is_booked(Place place) const { return booked_.contains(rows_[place].id); }

    void move_revenue(Place place)
    {
        const auto found = replaced_.find(place);
        const auto replaced = found == replaced_.end() ? std::span<const Place>() : found->second;
        change_total(place, replaced);
        for (const auto former : replaced)
            release(former, place);
        const auto& row = rows_[place];
        if (row.variant != "CANCELLATION_INVOICE" && !is_refund(row))
            deduct_all(place);
        // Cancellations of older versions lack the down payments, and were booked without them.
        else if (!row.deducted.empty() && named_[place] != place)
            release(standing(named_[place]), place);
        if (is_booked(place))
            take_as_booked(place);
        count_payments_once(place);
    }

    // Of the account to which the invoice belongs.
    void change_total(Place place, std::span<const Place> replaced)
    {
        const auto account = account_of(place);
        auto change = account == place ? 0 : totals_[place];
        for (const auto former : replaced) {
            take({.by = place, .from = former, .account = account, .gross = totals_[former], .whole = true});
            change -= totals_[former];
        }
        // What changes after it was deducted changes the whole.
        if (auto& sums = sums_of(account); sums.deducted <= 0) {
            sums.total += change;
            sums.booked += change;
        }
    }

    AccountSums& sums_of(Place account)
    {
        const auto [found, is_new] = sums_.try_emplace(account);
        auto& sums = found->second;
        if (is_new) {
            sums.total = sums.booked = totals_[account];
            const auto members = members_.find(account);
            for (const auto place : members == members_.end() ? std::vector{account} : members->second)
                sums.unpaid += worths_[place].replaced_by ? -worths_[place].paid : worths_[place].open();
        }
        return sums;
    }

    // Worked out once: what happens to the accounts later must not move them.
    std::vector<Deduction>& deductions_of(Place place)
    {
        const auto [found, is_new] = deductions_.try_emplace(place);
        if (!is_new)
            return found->second;
        for (const auto& payment : rows_[place].deducted)
            if (const auto named = find(payment, place); named && !is_refund(rows_[*named]))
                add_deductions(found->second, account_of(place),
                    {account_of(*named), cents(payment.gross), payment.tax_rate});
            else
                worths_[place].deducts_other_money = true;
        return found->second;
    }

    // A correction may say what was paid on its original: the account knows of that money.
    void count_payments_once(Place place)
    {
        const auto members = members_.find(account_of(place));
        if (rows_[place].deducted.empty() || members == members_.end())
            return;
        long long named_here = 0;
        for (const auto& payment : rows_[place].deducted)
            if (const auto named = find(payment, place); named && account_of(*named) == members->first)
                named_here += cents(payment.gross);
        long long paid = 0;
        for (const auto member : members->second)
            paid += worths_[member].paid;
        const auto counted_twice = std::clamp(paid, 0LL, named_here);
        worths_[place].due += is_refund(rows_[place]) ? -counted_twice : counted_twice;
    }

    // A later down payment may ask for all the work done so far, and contain the earlier ones.
    void add_deductions(std::vector<Deduction>& deductions, Place own, Deduction rest)
    {
        for (std::set<Place> seen;
             rest.cents > 0 && rest.account != own && seen.insert(rest.account).second;) {
            const auto container = contained_in_.find(rest.account);
            const bool is_contained = container != contained_in_.end() && container->second != own;
            const auto& sums = sums_of(rest.account);
            const auto part
                = is_contained ? std::clamp(sums.total - sums.deducted, 0LL, rest.cents) : rest.cents;
            deductions.push_back({rest.account, part, rest.tax_rate});
            rest.cents -= part;
            if (is_contained)
                rest.account = container->second;
        }
    }

    void deduct_all(Place place)
    {
        for (const auto& deduction : deductions_of(place)) {
            deduct(deduction, place);
            if (rows_[place].variant == "DOWN_PAYMENT")
                contained_in_.try_emplace(deduction.account, account_of(place));
        }
    }

    void deduct(const Deduction& deduction, Place by)
    {
        auto& sums = sums_of(deduction.account);
        sums.deducted_at[deduction.tax_rate] += deduction.cents;
        sums.deducted += deduction.cents;
        if (!is_booked(by))
            take_rest(deduction.account, by, deduction.tax_rate);
    }

    // What `former` deducted is asked for again, unless others deduct it too.
    void release(Place former, Place by)
    {
        auto deductions = std::exchange(deductions_of(former), {});
        std::set<Place> accounts;
        for (auto& [account, cents, tax_rate] : deductions) {
            cents = -cents;
            sums_of(account).deducted += cents;
            sums_of(account).deducted_at[tax_rate] += cents;
            accounts.insert(account);
        }
        if (rows_[by].variant == "CANCELLATION_INVOICE") // which may be cancelled itself
            deductions_[by] = std::move(deductions);
        if (!is_booked(by))
            for (const auto account : accounts)
                deduct_anew(account, by);
    }

    // From nothing: what others had to take at another tax rate comes right again.
    void deduct_anew(Place account, Place by)
    {
        auto& sums = sums_of(account);
        sums.deducted = 0;
        take_rest(account, by, 0.0);
        for (const auto& [tax_rate, cents] : sums.deducted_at) {
            sums.deducted += cents;
            take_rest(account, by, tax_rate);
        }
    }

    void take_rest(Place account, Place by, double tax_rate)
    {
        const auto& sums = sums_of(account);
        if (const auto gross = sums.booked - sums.revenue(); gross != 0)
            take({.by = by,
                .from = standing_before(account, by),
                .account = account,
                .gross = gross,
                .tax_rate = tax_rate});
    }

    void take_as_booked(Place place)
    {
        if (places_.empty())
            for (Place each = 0; each < rows_.size(); ++each)
                places_.emplace(rows_[each].id, each);
        for (const auto& taking : booked_.at(rows_[place].id))
            if (const auto from = places_.find(taking.from); from != places_.end())
                take({.by = place,
                    .from = from->second,
                    .account = account_of(from->second),
                    .gross = taking.gross,
                    .tax_rate = taking.tax_rate});
    }

    void take(const RevenueTaken& entry)
    {
        worths_[entry.by].revenue -= entry.gross;
        if (!entry.whole)
            sums_of(entry.account).booked -= entry.gross;
        taken_.push_back(entry);
    }

    // The version of an invoice that an older one could know.
    Place standing_before(Place place, Place by) const
    {
        const auto turn = [&](Place each) { return std::ranges::find(acting_, each); };
        while (worths_[place].replaced_by && turn(*worths_[place].replaced_by) < turn(by))
            place = *worths_[place].replaced_by;
        return place;
    }

    // --- what is owed

    // The one that asks for what is left of the account.
    Place holder(Place account) const
    {
        const auto found = members_.find(account);
        return found == members_.end() ? account : holder(found->second);
    }

    Place holder(const std::vector<Place>& members) const
    {
        const auto claims = [&](Place place) {
            return !worths_[place].replaced_by && !is_refund(rows_[place])
                && rows_[place].preceding_effect != PrecedingEffect::CHANGES;
        };
        auto found = std::ranges::find_if(
            members, [&](Place place) { return claims(place) && !cancelled_.contains(place); });
        if (found == members.end())
            found = std::ranges::find_if(members, claims);
        return found == members.end() ? members.front() : *found;
    }

    void settle(const std::vector<Place>& members)
    {
        const auto asks = holder(members);
        InvoiceWorth sum;
        for (const auto place : members) {
            sum.paid += worths_[place].paid;
            if (!worths_[place].replaced_by)
                sum.due += worths_[place].due;
        }
        // Each cent is shown once. What was set off stands at the holder; what was or has to be given back,
        // at the youngest that give it.
        auto to_give_back = std::max(0LL, -sum.open());
        for (const auto place : std::vector(members.rbegin(), members.rend())) {
            auto& worth = worths_[place];
            if (place == asks)
                continue;
            const auto credit = worth.replaced_by ? 0 : std::max(0LL, -worth.due);
            const auto given_back = std::clamp(-worth.paid, 0LL, credit);
            const auto still = std::min(to_give_back, credit - given_back);
            to_give_back -= still;
            worth.due = -(given_back + still);
            worth.paid = -given_back;
            sum.due -= worth.due;
            sum.paid -= worth.paid;
        }
        worths_[asks].due = sum.due;
        worths_[asks].paid = sum.paid;
    }

    std::span<const ArchiveRow> rows_;
    const BookedTakings& booked_;
    std::unordered_map<std::string_view, Place> places_; // by id, where something is booked
    std::vector<InvoiceWorth> worths_;
    std::vector<RevenueTaken> taken_;

    std::vector<Place> acting_; // oldest first
    InvoiceFinder numbers_;
    std::vector<Place> issued_; // behind the numbers
    std::vector<Place> named_; // by each; itself when it names none
    std::vector<long long> totals_; // gross, in cents
    std::set<Place> cancelled_;
    std::map<Place, std::vector<Place>> replaced_; // by each correction
    // By the first invoice of an account.
    std::map<Place, std::vector<Place>> members_; // where there are several
    std::unordered_map<Place, AccountSums> sums_;
    std::map<Place, Place> contained_in_;
    std::unordered_map<Place, std::vector<Deduction>>
        deductions_; // by each final invoice and its cancellation
};

}

InvoiceWorths read_invoice_worths(std::span<const ArchiveRow> invoices, const MoneyReceived& received)
{
    static const BookedTakings NOTHING;
    return Accounts(invoices, received, NOTHING).run();
}

InvoiceWorths read_booked_revenue(
    std::span<const ArchiveRow> invoices, const MoneyReceived& received, const BookedTakings& booked)
{
    auto worths = Accounts(invoices, received, booked).run();
    for (auto& worth : worths.invoices)
        worth.due = worth.paid = 0;
    return worths;
}

}
