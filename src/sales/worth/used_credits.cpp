#include "sales/worth/used_credits.h"

#include "sales/worth/preceding.h"

#include <algorithm>
#include <map>
#include <utility>

namespace orvedo::sales {

namespace {

using Place = size_t;

// What a chain asks for when another invoice names it, in cents.
struct Standing {
    long long total = 0; // before prepayments
    long long claim = 0;
    long long most = 0; // of all its claims
};

// The day on which an invoice was written, and the turn in which it takes effect.
using Moment = std::pair<std::string_view, size_t>;

class UsedCredits {
public:
    explicit UsedCredits(ChainSource& source) : source_(source), turns_(source.rows.size()) { }

    void run()
    {
        auto& effects = source_.chains.effects;
        for (size_t turn = 0; turn < effects.size(); ++turn)
            turns_[effects[turn].by] = turn + 1;
        std::vector<InvoiceEffect*> oldest_first;
        for (auto& effect : effects)
            oldest_first.push_back(&effect);
        std::ranges::sort(oldest_first, {}, [&](const auto* effect) { return written(effect->by); });
        for (auto* effect : oldest_first)
            play(*effect);
    }

private:
    using Pair = std::pair<Place, Place>; // the chain that was paid, and who owed the money
    using Known = std::map<Pair, long long>;

    // What an invoice deducts of one chain.
    struct Deducted {
        long long sum = 0;
        Moment known; // what stands in the chain
        long long beside = 0; // credits of it that are deducted by their own numbers
    };

    Place chain_of(Place place) const { return source_.chains.chain_of(place); }

    Moment written(Place place) const { return {source_.written_on(place), turns_[place]}; }

    void play(InvoiceEffect& effect)
    {
        for (const auto former : effect.replaces)
            if (const auto turn = turns_[former]; turn > 0)
                for (const auto& credit : source_.chains.effects[turn - 1].credits)
                    source_.credits[credit.from] -= credit.gross;
        find_credits(effect);
        std::map<Place, long long> credits; // each tax rate has a row of its own
        for (const auto& each : std::exchange(effect.credits, {}))
            credits[each.from] += each.gross;
        for (const auto& [from, cents] : credits) {
            const auto used = as_before({chain_of(effect.by), from}, cents, given_back_, [&, from = from] {
                return most_given_back(chain_of(from), std::max(written(effect.by), written(from)));
            });
            effect.credits.push_back({from, used});
            source_.credits[from] += used;
        }
    }

    // Whoever corrects or cancels an invoice changes nothing of what it was paid with.
    static long long as_before(Pair pair, long long cents, Known& all, const auto& read)
    {
        const auto [known, is_new] = all.try_emplace(pair);
        if (is_new && cents > 0)
            known->second = std::min(cents, read());
        return std::clamp(cents, -known->second, known->second);
    }

    void find_credits(InvoiceEffect& effect)
    {
        std::map<Place, Deducted> chains;
        for (const auto& each : effect.deducts) {
            auto& deducted = chains.try_emplace(chain_of(each.from), Deducted{.known = written(effect.by)})
                                 .first->second;
            deducted.sum += each.gross;
            deducted.known = std::max(deducted.known, written(each.from));
        }
        for (const auto& each : effect.credits)
            if (const auto deducted = chains.find(chain_of(each.from)); deducted != chains.end())
                deducted->second.beside += each.gross;
        const auto own = chain_of(effect.by);
        chains.erase(own);
        for (const auto& [chain, deducted] : chains) {
            auto credit = as_before({own, chain}, deducted.sum, credits_,
                [&, chain = chain, &deducted = deducted] { return credit_in(deducted, chain, own); });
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

    // A down payment was asked for. What came beyond that is a credit, and so is all that a plain invoice was
    // paid too much: it may have been paid twice.
    long long credit_in(const Deducted& deducted, Place chain, Place by) const
    {
        const auto sum = deducted.sum;
        const auto [total, claim, most] = standing(chain, deducted.known);
        if (total <= 0)
            return sum;
        const auto too_much = std::max(0LL, paid_until(deducted.known.first, chain) - claim);
        const auto credit = sum + deducted.beside;
        const auto lowered = most - claim; // all of it, or what came since the last time
        const bool is_whole
            = sum != total && (credit == too_much || credit == lowered || credit == lowered - used_of(chain));
        const auto& variant = source_.rows[chain].variant;
        // A final invoice may deduct the advance in a rent, but hardly by chance just what is a credit.
        const bool may_be_advance
            = source_.rows[by].variant == "FINAL_INVOICE" && variant != "FINAL_INVOICE" && !is_whole;
        const bool is_advance = variant == "DOWN_PAYMENT" || may_be_advance;
        if (is_advance && sum <= total)
            return 0;
        const bool is_all = too_much > 0 && sum >= too_much && sum - too_much <= discount_of(chain);
        const bool is_part = sum != total && sum < too_much;
        return !is_advance && (is_whole || is_all || is_part) ? sum : std::clamp(sum - total, 0LL, too_much);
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
    long long most_given_back(Place chain, const Moment& known) const
    {
        const auto [total, claim, most] = standing(chain, known);
        const auto unpaid = claim - paid_until(known.first, chain);
        return std::max(0LL, (claim > 0 ? most : 0) - unpaid);
    }

    long long paid_until(std::string_view day, Place chain) const
    {
        return received_until(source_, chain, day) - used_of(chain);
    }

    // What other invoices were paid with.
    long long used_of(Place chain) const
    {
        long long used = 0;
        for (const auto place : source_.chains.members(chain))
            if (const auto credit = source_.credits.find(place); credit != source_.credits.end())
                used += credit->second;
        return used;
    }

    Standing standing(Place chain, const Moment& known) const
    {
        Standing standing;
        for (const auto place : source_.chains.members(chain)) {
            if (written(place) > known)
                continue;
            standing.most = std::max(standing.most, source_.claims[place]);
            if (const auto next = source_.chains.invoices[place].replaced_by; next && written(*next) <= known)
                continue;
            standing.total += signed_cents(source_.rows[place], source_.rows[place].gross);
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
