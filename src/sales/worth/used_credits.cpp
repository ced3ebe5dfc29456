#include "sales/worth/used_credits.h"

#include "sales/worth/preceding.h"

#include <algorithm>
#include <map>

namespace orvedo::sales {

namespace {

using Place = size_t;

// What a chain asks for when another invoice names it, in cents.
struct Standing {
    long long total = 0; // before prepayments
    long long claim = 0;
    long long most = 0; // of all its claims
};

class UsedCredits {
public:
    explicit UsedCredits(ChainSource& source) : source_(source), turns_(source.rows.size()) { }

    void run()
    {
        auto& effects = source_.chains.effects;
        for (size_t turn = 0; turn < effects.size(); ++turn)
            turns_[effects[turn].by] = turn + 1;
        for (auto& effect : effects) {
            for (const auto former : effect.replaces)
                if (const auto turn = turns_[former]; turn > 0)
                    for (const auto& credit : effects[turn - 1].credits)
                        source_.credits[credit.from] -= credit.gross;
            find_credits(effect);
            for (auto& credit : effect.credits) {
                credit.gross = as_before({chain_of(effect.by), credit.from}, credit.gross, given_back_,
                    [&] { return most_given_back(credit, effect); });
                source_.credits[credit.from] += credit.gross;
            }
        }
    }

private:
    using Pair = std::pair<Place, Place>; // the chain that was paid, and who owed the money
    using Known = std::map<Pair, long long>;

    Place chain_of(Place place) const { return source_.chains.invoices[place].chain; }

    // Whoever corrects or cancels an invoice changes nothing of what it was paid with.
    static long long as_before(Pair pair, long long cents, Known& all, const auto& read)
    {
        const auto [entry, is_new] = all.try_emplace(pair);
        auto& known = entry->second;
        if (cents < 0)
            return -std::min(-cents, known);
        if (is_new || known > 0)
            known = std::max(known, std::min(cents, read()));
        return std::min(cents, known);
    }

    void find_credits(InvoiceEffect& effect)
    {
        std::map<Place, long long> sums; // by chain
        for (const auto& each : effect.deducts)
            sums[chain_of(each.from)] += each.gross;
        sums.erase(chain_of(effect.by));
        for (const auto& [chain, sum] : sums) {
            auto credit = as_before({chain_of(effect.by), chain}, sum, credits_,
                [&, chain = chain, sum = sum] { return credit_in(sum, chain, effect); });
            for (auto& each : effect.deducts)
                if (credit != 0 && chain_of(each.from) == chain) {
                    const auto part
                        = credit < 0 ? std::max(credit, each.gross) : std::min(credit, each.gross);
                    credit -= part;
                    each.gross -= part;
                    effect.credits.push_back({each.from, part, each.tax_rate});
                }
        }
    }

    // What the chain never asked for is no down payment. A plain invoice may have been one, or was paid
    // twice.
    long long credit_in(long long deducted, Place chain, const InvoiceEffect& effect) const
    {
        const auto gives_back = [&](const InvoiceDeduction& each) {
            return chain_of(each.from) == chain && source_.rows[each.from].amount_due < 0;
        };
        if (std::ranges::any_of(effect.deducts, gives_back))
            return deducted;
        const auto [total, claim, most] = standing(chain, effect);
        const auto beyond = std::max(0LL, deducted - std::max(0LL, total));
        const auto& variant = source_.rows[chain].variant;
        const bool is_final = source_.rows[chain_of(effect.by)].variant == "FINAL_INVOICE";
        if (variant == "DOWN_PAYMENT" || (is_final && variant != "FINAL_INVOICE"))
            return beyond;
        const auto too_much = paid_before(chain, effect) - claim;
        const bool is_all = too_much > 0 && deducted >= too_much && deducted - too_much <= discount_of(chain);
        const bool is_part = deducted != total && (deducted < too_much || deducted == most - claim);
        return is_all || is_part ? deducted : beyond;
    }

    // Both times he may have paid less.
    long long discount_of(Place place) const
    {
        long long most = 0;
        for (const auto& discount : source_.rows[place].cash_discounts)
            most = std::max(most, discount.cents_of(source_.claims[place]));
        return most;
    }

    // Some link no payments: nobody owes more for a credit that he has used than he was asked for, or
    // anything of what was cancelled.
    long long most_given_back(const InvoiceDeduction& credit, const InvoiceEffect& effect) const
    {
        const auto chain = chain_of(credit.from);
        const auto [total, claim, most] = standing(chain, effect);
        const auto unpaid = claim - paid_before(chain, effect);
        return std::max(0LL, (claim > 0 ? most : 0) - unpaid);
    }

    // Less what other invoices were paid with.
    long long paid_before(Place chain, const InvoiceEffect& effect) const
    {
        const std::string_view written = source_.rows[effect.by].created_at; // it may be dated back
        auto paid = received_until(
            source_, chain, std::max(source_.chains.invoices[effect.by].day, written.substr(0, 10)));
        for (const auto place : source_.chains.members(chain))
            if (const auto credit = source_.credits.find(place); credit != source_.credits.end())
                paid -= credit->second;
        return paid;
    }

    Standing standing(Place chain, const InvoiceEffect& before) const
    {
        const auto is_written = [&](Place place) { return turns_[place] < turns_[before.by]; };
        Standing standing;
        for (const auto place : source_.chains.members(chain)) {
            if (!is_written(place))
                continue;
            standing.most = std::max(standing.most, source_.claims[place]);
            if (const auto next = source_.chains.invoices[place].replaced_by; next && is_written(*next))
                continue;
            standing.total += signed_cents(source_.rows[place], source_.rows[place].amount);
            standing.claim += source_.claims[place];
        }
        return standing;
    }

    ChainSource& source_;
    std::vector<size_t> turns_; // in which invoices take effect, from 1; 0 for those that do nothing
    Known credits_;
    Known given_back_;
};

}

void pay_with_credits(ChainSource& source)
{
    if (!source.chains.effects.empty())
        UsedCredits(source).run();
}

}
