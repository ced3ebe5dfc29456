#include "sales/worth/deducted_revenue.h"

#include "sales/worth/preceding.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

using Place = size_t;

// A chain of which others deduct something, in cents.
struct DownPayment {
    // By the chains that deduct it, the oldest first.
    std::map<std::pair<std::string_view, Place>, long long> deducted;
    LapsedClaim lapsed;
};

class DeductedRevenue {
public:
    DeductedRevenue(InvoiceWorths& worths, const ChainSource& source, const BookedTakings& booked)
        : worths_(worths), source_(source), booked_(booked)
    {
    }

    LapsedClaims run()
    {
        const auto& effects = source_.chains.effects;
        turns_.resize(source_.rows.size());
        for (size_t turn = 0; turn < effects.size(); ++turn)
            turns_[effects[turn].by] = turn + 1;
        if (!booked_.empty())
            know_the_books();
        for (const auto& effect : effects)
            play(effect);
        make_up();
        return lapsed_claims();
    }

private:
    using Share = std::pair<Place, double>; // of a chain's revenue, at a tax rate

    Place chain_of(Place place) const { return source_.chains.chain_of(place); }

    LapsedClaims lapsed_claims() const
    {
        LapsedClaims lapsed;
        for (const auto& [chain, payment] : down_payments_)
            if (payment.lapsed.cents > 0)
                lapsed.emplace(chain, payment.lapsed);
        return lapsed;
    }

    void play(const InvoiceEffect& effect)
    {
        std::vector<RevenueTaken> taken;
        std::map<Share, long long> shares;
        for (const auto former : effect.replaces) {
            const auto& row = source_.rows[former];
            taken.push_back({.by = effect.by,
                .from = former,
                .chain = chain_of(former),
                .gross = signed_cents(row, row.gross),
                .whole = true});
            if (const auto turn = turns_[former]; turn > 0)
                deduct(effect.by, source_.chains.effects[turn - 1], -1, shares);
        }
        deduct(effect.by, effect, 1, shares);
        claim_anew(shares);
        for (const auto& [share, gross] : shares)
            taken.push_back(part_of(share, gross, effect.by));
        take_all(effect.by, std::move(taken));
    }

    void deduct(Place by, const InvoiceEffect& effect, int sign, std::map<Share, long long>& shares)
    {
        const auto own = chain_of(by);
        for (const auto& [from, gross, tax_rate] : effect.deducts)
            if (const auto chain = chain_of(from); chain != own) {
                down_payments_[chain].deducted[{source_.chains.invoices[own].day, own}] += sign * gross;
                shares[{chain, tax_rate}] += sign * gross;
            }
    }

    void claim_anew(std::map<Share, long long>& shares)
    {
        std::optional<Place> done;
        for (auto& [share, gross] : shares)
            if (const auto chain = share.first; std::exchange(done, chain) != chain) {
                auto& payment = down_payments_[chain];
                const auto before = std::exchange(payment.lapsed, lapsed_claim(chain, payment)).cents;
                gross += payment.lapsed.cents - before;
            }
    }

    // What is paid later counts for the first that deducts a part.
    LapsedClaim lapsed_claim(Place chain, const DownPayment& payment) const
    {
        const auto first
            = std::ranges::find_if(payment.deducted, [](const auto& each) { return each.second > 0; });
        if (first == payment.deducted.end())
            return {};
        const ChainAccount account(source_, chain);
        const auto& [day, claimed_by] = first->first;
        const auto asked = account.asked_on(day), whole = asked + deducted_in(chain);
        auto rest = asked;
        for (const auto& [by, gross] : payment.deducted)
            rest -= gross - std::min(contained_in(by, payment), std::max(0LL, gross));
        if (rest < 0) // the last of growing down payments, with what was paid on the earlier ones
            rest += whole - asked;
        // Rent may hold an advance on the year's costs: whoever deducts that doesn't claim the rent anew.
        // Where less than a quarter is left, it was kept back of a part bill, though no payment tells.
        const bool may_be_rent = 4 * rest >= whole;
        if (source_.rows[chain].variant != "DOWN_PAYMENT" && may_be_rent
            && account.unpaid_on(source_.written_on(claimed_by)) != rest)
            return {};
        return {std::clamp(account.unpaid_on(day), 0LL, std::max(0LL, rest)), claimed_by};
    }

    // A growing down payment contains the earlier ones: whoever deducts them all takes off once more what it
    // did.
    long long contained_in(const std::pair<std::string_view, Place>& by, const DownPayment& payment) const
    {
        long long contained = 0;
        for (const auto& [other, gross] : payment.deducted)
            if (const auto growing = down_payments_.find(other.second);
                growing != down_payments_.end() && growing->second.deducted.contains(by))
                contained = std::max(contained, gross);
        return contained;
    }

    long long deducted_in(Place chain) const
    {
        long long deducted = 0;
        for (const auto place : source_.chains.members(chain))
            if (!source_.chains.invoices[place].replaced_by)
                deducted
                    += signed_cents(source_.rows[place], source_.rows[place].gross) - source_.claims[place];
        return deducted;
    }

    RevenueTaken part_of(const Share& share, long long gross, Place by) const
    {
        return {.by = by,
            .from = standing_before(by, share.first),
            .chain = share.first,
            .gross = gross,
            .tax_rate = share.second};
    }

    // The version of the chain's first invoice that `by` could know.
    Place standing_before(Place by, Place chain) const
    {
        auto version = chain;
        for (auto next = version_after(version); next && turns_[*next] < turns_[by];
             next = version_after(version))
            version = *next;
        return version;
    }

    std::optional<Place> version_after(Place place) const
    {
        return source_.chains.invoices[place].replaced_by;
    }

    // --- what is in the books stays there

    void know_the_books()
    {
        for (Place place = 0; place < source_.rows.size(); ++place)
            places_.emplace(source_.rows[place].id, place);
        for (Place place = 0; place < source_.rows.size(); ++place)
            if (turns_[place] == 0)
                take_all(place, {});
    }

    void take_all(Place by, std::vector<RevenueTaken> taken)
    {
        for (const auto& entry : taken)
            missing_[{entry.chain, entry.tax_rate}] += entry.gross;
        if (const auto booked = booked_.find(source_.rows[by].id); booked == booked_.end())
            not_booked_[chain_of(by)] = by;
        else if (booked->second)
            taken = as_booked(by, *booked->second, std::move(taken));
        for (const auto& entry : taken) {
            missing_[{entry.chain, entry.tax_rate}] -= entry.gross;
            take(entry);
        }
    }

    // Older versions noted no replacements.
    std::vector<RevenueTaken> as_booked(
        Place by, const std::vector<BookedTaking>& booked, std::vector<RevenueTaken> taken) const
    {
        const bool has_replaced = std::ranges::any_of(booked, &BookedTaking::whole);
        std::erase_if(taken, [&](const RevenueTaken& entry) { return has_replaced || !entry.whole; });
        for (const auto& [id, gross, tax_rate, whole] : booked)
            if (const auto from = places_.find(id); from != places_.end())
                taken.push_back({by, from->second, chain_of(from->second), gross, tax_rate, whole});
        return taken;
    }

    void take(const RevenueTaken& entry)
    {
        if (entry.gross == 0)
            return;
        worths_.invoices[entry.by].revenue -= entry.gross;
        worths_.taken.push_back(entry);
    }

    // The last that is not in the books makes up for what those that are know nothing of.
    void make_up()
    {
        for (const auto& [share, gross] : missing_)
            if (const auto by = gross == 0 ? std::nullopt : not_booked(share.first))
                take(part_of(share, gross, *by));
    }

    // Of the chain itself and of those that deduct it.
    std::optional<Place> not_booked(Place chain) const
    {
        std::optional<Place> last;
        const auto consider = [&](Place other) {
            if (const auto found = not_booked_.find(other);
                found != not_booked_.end() && (!last || turns_[*last] < turns_[found->second]))
                last = found->second;
        };
        consider(chain);
        if (const auto payment = down_payments_.find(chain); payment != down_payments_.end())
            for (const auto& [by, gross] : payment->second.deducted)
                consider(by.second);
        return last;
    }

    InvoiceWorths& worths_;
    const ChainSource& source_;
    const BookedTakings& booked_;
    std::unordered_map<std::string_view, Place> places_; // by id, where something is booked
    std::vector<size_t> turns_; // in which invoices take effect, from 1; 0 for those that do nothing
    std::map<Place, DownPayment> down_payments_; // by chain
    std::map<Share, long long> missing_; // in the books
    std::unordered_map<Place, Place> not_booked_; // the last of each chain that can still take some
};

}

LapsedClaims take_back_revenue(InvoiceWorths& worths, const ChainSource& source, const BookedTakings& booked)
{
    return source.chains.effects.empty() && booked.empty() ? LapsedClaims()
                                                           : DeductedRevenue(worths, source, booked).run();
}

}
