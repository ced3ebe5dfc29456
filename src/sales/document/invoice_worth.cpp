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

struct MovedClaim {
    Place by;
    Place account;
    long long cents;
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
                    cents(signed_amount(row, row.amount)), {}, false});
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
            open_accounts();
            set_booked_aside();
            for (const auto place : acting_)
                move_revenue(place);
            for (const auto& [account, members] : members_)
                settle(members);
            for (const auto& [account, claim] : claimed_elsewhere_)
                worths_[holder(account)].due -= claim;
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
                && (named_[other] == named || named_[other] == original) && !worths_[other].replaced_by)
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

    // An invoice that is written later with an earlier date must not take it first.
    void set_booked_aside()
    {
        if (booked_.empty())
            return;
        for (Place place = 0; place < rows_.size(); ++place)
            places_.emplace(rows_[place].id, place);
        for (const auto place : acting_)
            for (const auto& [from, taking] : booked_by(place))
                revenue_left(account_of(from)) -= taking.gross;
    }

    std::vector<std::pair<Place, BookedTaking>> booked_by(Place place) const
    {
        std::vector<std::pair<Place, BookedTaking>> takings;
        if (const auto booked = booked_.find(rows_[place].id); booked != booked_.end())
            for (const auto& taking : booked->second)
                if (const auto from = places_.find(taking.from); from != places_.end())
                    takings.emplace_back(from->second, taking);
        return takings;
    }

    void take_as_booked(Place place)
    {
        for (const auto& [from, taking] : booked_by(place)) {
            revenue_left(account_of(from)) += taking.gross;
            take({.by = place, .from = from, .gross = taking.gross, .tax_rate = taking.tax_rate});
        }
    }

    void move_revenue(Place place)
    {
        const auto account = account_of(place);
        if (account != place)
            revenue_left(account) += totals_[place];
        for (const auto replaced : replaced_[place]) {
            take({.by = place, .from = replaced, .gross = totals_[replaced], .whole = true});
            give_back(replaced, place);
        }
        const auto& row = rows_[place];
        if (row.variant != "CANCELLATION_INVOICE" && !is_refund(row))
            deduct(place);
        // Cancellations of older versions lack the down payments, and were booked without them.
        else if (!row.deducted.empty() && named_[place] != place)
            give_back(standing(named_[place]), place);
    }

    long long& revenue_left(Place account)
    {
        return revenue_left_.try_emplace(account, totals_[account]).first->second;
    }

    // What the customer still owes on an account, so that a final invoice claims it anew.
    long long& unpaid(Place account)
    {
        const auto [found, is_new] = unpaid_.try_emplace(account, 0);
        if (is_new) {
            const auto members = members_.find(account);
            if (members == members_.end())
                found->second = worths_[account].open();
            else
                for (const auto place : members->second)
                    found->second
                        += worths_[place].replaced_by ? -worths_[place].paid : worths_[place].open();
        }
        return found->second;
    }

    void take(const RevenueTaken& entry)
    {
        worths_[entry.by].revenue -= entry.gross;
        revenue_left(account_of(entry.from)) -= entry.gross;
        taken_.push_back(entry);
    }

    void deduct(Place place)
    {
        const bool is_booked = booked_.contains(rows_[place].id);
        if (is_booked)
            take_as_booked(place);
        std::map<Place, double> touched; // accounts, with the rate that their row names
        for (const auto& payment : rows_[place].deducted) {
            auto named = find(payment.invoice, place);
            if (!named)
                named = find(payment.reference, place);
            if (!named || is_refund(rows_[*named]))
                worths_[place].deducts_other_money = true;
            else if (!is_booked)
                deduct(place, account_of(*named), payment, touched);
        }
        for (const auto& [account, tax_rate] : touched) {
            // The invoice is lowered by no more than was deducted: what nobody has paid, it claims anew.
            move_claim(
                account, take_from(account, unpaid(account), {.by = place, .tax_rate = tax_rate}), place);
            if (rows_[place].variant == "DOWN_PAYMENT")
                contained_in_.try_emplace(account, account_of(place));
        }
    }

    // A later down payment may ask for all the work done so far, and contain the earlier ones.
    void deduct(Place place, Place account, const DeductedPayment& payment, std::map<Place, double>& touched)
    {
        const auto own = account_of(place);
        auto rest = cents(payment.gross);
        for (std::set<Place> asked; account != own && asked.insert(account).second;) {
            touched.emplace(account, payment.tax_rate);
            rest -= take_from(account, rest, {.by = place, .tax_rate = payment.tax_rate});
            // What an older invoice had claimed anew is a down payment again.
            const auto again = std::min(rest, claimed_elsewhere_[account]);
            move_claim(account, -again, place);
            rest -= again;
            if (const auto container = contained_in_.find(account);
                rest > 0 && container != contained_in_.end())
                account = container->second;
        }
    }

    // Returns how much there was.
    long long take_from(Place account, long long wanted, RevenueTaken entry)
    {
        entry.gross = std::min(wanted, revenue_left(account));
        if (entry.gross <= 0)
            return 0;
        entry.from = standing_before(account, entry.by);
        take(entry);
        return entry.gross;
    }

    // The version of an invoice that an older one could know.
    Place standing_before(Place place, Place by) const
    {
        const auto turn = [&](Place each) { return std::ranges::find(acting_, each); };
        while (worths_[place].replaced_by && turn(*worths_[place].replaced_by) < turn(by))
            place = *worths_[place].replaced_by;
        return place;
    }

    void give_back(Place former, Place by)
    {
        for (size_t place = 0, count = taken_.size(); place < count; ++place) {
            auto entry = taken_[place];
            if (entry.by != former || entry.whole)
                continue;
            entry.by = by;
            entry.gross = -entry.gross;
            entry.undoes = place;
            take(entry);
        }
        for (size_t place = 0, count = claims_.size(); place < count; ++place)
            if (const auto claim = claims_[place]; claim.by == former)
                move_claim(claim.account, -claim.cents, by);
    }

    // From the account of a down payment to a final invoice.
    void move_claim(Place account, long long cents, Place by)
    {
        if (cents == 0)
            return;
        claims_.push_back({by, account, cents});
        claimed_elsewhere_[account] += cents;
        unpaid(account) -= cents;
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
    std::vector<MovedClaim> claims_;

    std::vector<Place> acting_; // oldest first
    InvoiceFinder numbers_;
    std::vector<Place> issued_; // behind the numbers
    std::vector<Place> named_; // by each; itself when it names none
    std::vector<long long> totals_; // gross, in cents
    std::set<Place> cancelled_;
    std::map<Place, std::vector<Place>> replaced_; // by each correction
    // By the first invoice of an account.
    std::map<Place, std::vector<Place>> members_; // where there are several
    std::map<Place, long long> revenue_left_;
    std::map<Place, long long> unpaid_;
    std::map<Place, long long> claimed_elsewhere_;
    std::map<Place, Place> contained_in_;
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
