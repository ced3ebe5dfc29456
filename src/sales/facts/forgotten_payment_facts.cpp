#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <ranges>
#include <set>

namespace orvedo::sales {

namespace {

// Then the sum tells for which invoice it came.
auto is_paid_by(const InvoiceAmongOthers& all, Place chain)
{
    return [&all, chain, asked = all.asked_by(chain), whole = all.sum_of(chain)](long long cents) {
        return cents == asked || cents == whole
            || is_discounted(all.rows[all.chains.standing(chain)], asked, cents);
    };
}

// What other invoices deduct for good: what they name, or sums without a number.
struct SettledElsewhere {
    struct Sum {
        std::string_view day; // later down payments are not meant
        long long cents;
        bool is_of_one = false; // of one down payment, not of several together
    };
    std::set<Place> chains;
    std::vector<Sum> sums;

    bool contains(const InvoiceAmongOthers& all, Place chain)
    {
        if (chains.contains(chain))
            return true;
        const auto is_paid = is_paid_by(all, chain);
        const auto day = all.chains.invoices[chain].day;
        for (auto& sum : sums)
            if (day <= sum.day && is_paid(sum.cents))
                return sum.is_of_one = true;
        return false;
    }
};

SettledElsewhere settled_elsewhere(const InvoiceAmongOthers& all)
{
    SettledElsewhere settled;
    // The newest first: a cumulative down payment settles the earlier ones once it is settled itself.
    for (const auto& effect : std::views::reverse(all.chains.effects)) {
        const auto chain = all.chains.chain_of(effect.by);
        const bool is_down_payment = all.rows[chain].variant == "DOWN_PAYMENT";
        if (!all.still_deducts(effect.by) || (is_down_payment && !settled.contains(all, chain)))
            continue;
        for (const auto& each : effect.deducts)
            settled.chains.insert(all.chains.chain_of(each.from));
        if (const auto& row = all.rows[effect.by];
            effect.deducts_other_money && !is_down_payment && all.may_be_same_customer(row))
            for (const auto cents : all.deducted_without_number(row))
                settled.sums.push_back({all.chains.invoices[effect.by].day, cents});
    }
    return settled;
}

bool is_deducted_by_corrected(const InvoiceAmongOthers& all, Place chain)
{
    return std::ranges::any_of(all.deducted_by(chain), [&](Place by) { return all.is_corrected(by); });
}

long long asked_until(const InvoiceAmongOthers& all, const std::vector<Place>& chains, std::string_view day)
{
    long long asked = 0;
    for (const auto chain : chains)
        if (all.chains.invoices[chain].day <= day)
            asked += all.asked_by(chain);
    return asked;
}

// Two may share the bill of one order: what the other one has paid is not deducted here.
bool is_share_of_other(const InvoiceAmongOthers& all, Place place)
{
    const auto order = all.may_be_same_customer(all.rows[place]) ? std::nullopt : all.load_order();
    return order
        && signed_cents(all.own, all.own.gross) + all.sum_of(place)
        <= std::llround(number_at(*order, "amounts.total_gross") * 100);
}

// What the customer would owe beside this invoice. Who deducts the whole sum of a cumulative down payment
// deducts those that it contains.
std::string forgotten_down_payments(const InvoiceAmongOthers& all)
{
    const auto deducted = all.deducted();
    auto settled = settled_elsewhere(all);
    // More is deducted of a growing one than it has asked for itself.
    const auto is_contained = [&](Place place) {
        return std::ranges::any_of(all.deducted_by(place), [&](Place by) {
            const auto growing = deducted.find(all.chains.chain_of(by));
            return growing != deducted.end() && growing->second > all.asked_by(growing->first);
        });
    };
    const auto is_open = [&](Place place) {
        return all.rows[place].variant == "DOWN_PAYMENT" && all.sum_of(place) > 0 && !is_contained(place)
            && !settled.contains(all, place) && (!all.named || is_deducted_by_corrected(all, place));
    };
    std::vector<std::string> forgotten;
    auto unnumbered = all.deducted_without_number(all.own);
    long long missing = 0;
    for (const auto& payment : all.own.deducted)
        missing -= std::llround(payment.gross * 100);
    const bool is_standard = all.own.variant == "STANDARD";
    auto open = all.of_same_order(is_open, is_standard ? is_same_job : may_be_same_job);
    const auto is_billed
        = [&](Place place) { return all.chains.stands(place) && all.rows[place].variant == "STANDARD"; };
    if (is_standard && !open.empty() && !all.of_same_order(is_billed).empty())
        open = all.of_same_order(is_open); // an order that is billed each month has not changed
    std::erase_if(open, [&](Place place) { return is_share_of_other(all, place); });
    for (const auto place : open) {
        const auto asked = all.asked_by(place);
        missing += asked;
        if (deducted.contains(place))
            continue;
        if (const auto entered = std::ranges::find_if(unnumbered, is_paid_by(all, place));
            entered != unnumbered.end())
            unnumbered.erase(entered);
        else
            forgotten.push_back(fmt::format("{} ({})", all.rows[all.chains.standing(place)].number,
                money(asked, all.rows[place].currency)));
    }
    for (const auto& sum : settled.sums)
        if (!sum.is_of_one && sum.cents <= std::min(missing, asked_until(all, open, sum.day)) + 1)
            missing -= sum.cents; // more was for another order
    return forgotten.empty() || missing <= 1
        ? std::string()
        : fmt::format(
            "Es sind schon Abschläge berechnet, die hier nicht abgezogen werden: {}. Gehören sie zu diesem "
            "Auftrag, müsste der Kunde sie zusätzlich bezahlen. Abziehen lassen sie sich im Dokumenteditor "
            "unter „Abschläge“.",
            join(forgotten, ", "));
}

}

Facts forgotten_payment_facts(const InvoiceAmongOthers& all)
{
    const bool bills_the_job = all.own.variant == "STANDARD" || all.own.variant == "FINAL_INVOICE"
        || all.own.preceding_effect == PrecedingEffect::REPLACES;
    return bills_the_job ? Facts{forgotten_down_payments(all)} : Facts();
}

}
