/*
 * Finds what is wrong with the down payments that an invoice deducts, or fails to deduct, and
 * words it for the user. down_payment_facts first looks at each payment by itself, then sums the
 * deductions by chain, that is by the down payment invoice together with what changed it, and
 * compares those sums with what was asked and what other invoices deduct. Last it searches for
 * down payments that were forgotten. Sums are whole cents, and differences of one cent pass as
 * rounding.
 */
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>
#include <ranges>
#include <set>

namespace orvedo::sales {

namespace {

// In cents, by the chain of the invoice that asked for them.
std::map<Place, long long> deducted_here(const InvoiceAmongOthers& all)
{
    std::map<Place, long long> deducted;
    // Payments that match no issued invoice are left out here, as are refunds. Two payments of
    // 100.00 and 50.50 on the same chain add up to 15050.
    for (const auto& payment : all.own.deducted)
        if (const auto place = all.find(all.issued, payment); place && !is_refund(all.rows[*place]))
            deducted[all.chain_of(*place)] += std::llround(payment.gross * 100);
    return deducted;
}

// Still, once this invoice is issued.
bool still_deducts(const InvoiceAmongOthers& all, Place by)
{
    return all.stands(by) && !all.is_corrected(by) && all.rows[by].variant != "CANCELLATION_INVOICE";
}

// `cents` comes in as what this invoice deducts from the chain and grows by what the others
// deduct. If 1000.00 were asked, another invoice deducts 600.00 and this one 500.00, the total of
// 1100.00 is reported together with the number of the other.
std::string deducted_too_often(const InvoiceAmongOthers& all, Place chain, long long cents)
{
    std::vector<std::string> others;
    for (const auto& effect : all.chains.effects) {
        const auto& by = all.rows[effect.by];
        // A later down payment that deducts an earlier one does not use it up, as it is itself
        // deducted in the end. Corrected and cancelled invoices no longer count.
        if (!still_deducts(all, effect.by) || all.rows[all.chain_of(effect.by)].variant == "DOWN_PAYMENT")
            continue;
        long long deducted = 0;
        for (const auto& each : effect.deducts)
            deducted += all.chain_of(each.from) == chain ? each.gross : 0;
        if (deducted > 0)
            others.push_back(fmt::format("{} ({})", by.number, money(deducted, by.currency)));
        cents += deducted;
    }
    const auto& row = all.rows[all.standing(chain)];
    const auto asked = all.sum_of(chain);
    if (cents <= asked + 1)
        return {};
    // After a full cancellation or credit the chain amounts to nothing, so any deduction is too
    // much and the other invoices need not be named.
    if (asked <= 0)
        return fmt::format(
            "Die Rechnung {} ist storniert oder ganz gutgeschrieben, abgezogen werden aber {}.", row.number,
            money(cents, row.currency));
    return others.empty()
        ? fmt::format("Die Rechnung {} lautet über {}, abgezogen werden aber {}.", row.number,
            money(asked, row.currency), money(cents, row.currency))
        : fmt::format("Die Rechnung {} lautet über {} und wird schon abgezogen: {}. Mit dieser Rechnung "
                      "wären es {}.",
            row.number, money(asked, row.currency), join(others, ", "), money(cents, row.currency));
}

// A cumulative down payment contains the earlier ones.
std::string deducted_with_its_parts(
    const InvoiceAmongOthers& all, const std::map<Place, long long>& deducted, Place chain)
{
    long long parts = 0;
    // Invoices that were replaced are passed over, since their successor brings its own deductions
    // and they would count twice.
    for (const auto& effect : all.chains.effects)
        if (all.chain_of(effect.by) == chain && !all.chains.invoices[effect.by].replaced_by)
            for (const auto& each : effect.deducts)
                if (const auto part = deducted.find(all.chain_of(each.from)); part != deducted.end())
                    parts += std::min(each.gross, part->second);
    const auto asked = all.sum_of(chain);
    // If a cumulative invoice of 1000 contains an earlier 400, and both are deducted here in full,
    // the excess is 1000 + 400 - 1000 = 400, and 600 is proposed. Deducting 600 and 400 gives no
    // excess.
    const auto excess = deducted.at(chain) + parts - asked;
    const auto& row = all.rows[all.standing(chain)];
    return parts <= 0 || excess <= 1
        ? std::string()
        : fmt::format("Die Rechnung {} über {} enthält schon frühere Abschläge, die hier auch einzeln "
                      "abgezogen werden: Der Kunde würde {} zu wenig bezahlen. Ziehen Sie von ihr bitte nur "
                      "{} ab.",
            row.number, money(asked, row.currency), money(excess, row.currency),
            money(deducted.at(chain) - excess, row.currency));
}

// A payment without an invoice, as a confirmation hands it to each that is made from it.
std::string deducted_for_same_order(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    // Without an invoice to go by, a payment is recognised by being equal as a whole to one that
    // another invoice of the order deducts.
    const auto found = all.of_same_order([&](Place place) {
        return still_deducts(all, place) && std::ranges::count(all.rows[place].deducted, payment) > 0;
    });
    return found.empty()
        ? std::string()
        : fmt::format(
            "Den Abschlag „{}“ über {} zieht schon die Rechnung {} ab, die zum selben Auftrag gehört.",
            text_or(payment.invoice, payment.reference),
            money(std::llround(payment.gross * 100), all.own.currency), all.rows[found.front()].number);
}

// The order matters: an issued invoice is checked for its customer, a draft has not asked for any
// money yet, and only a payment that matches neither is searched for among the invoices of the
// same order.
std::string fault_of_deduction(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    if (const auto issued = all.find(all.issued, payment))
        return all.other_customer(*issued);
    if (const auto draft = all.find(all.drafts, payment))
        return fmt::format("Abgezogen wird {}. Diese Rechnung ist noch ein Entwurf, ihr Betrag ist also "
                           "noch nicht gefordert.",
            all.rows[*draft].number);
    return deducted_for_same_order(all, payment);
}

Facts foreign_deductions(const InvoiceAmongOthers& all)
{
    Facts facts;
    // Reads the payments from the settlement of the document, where each still has its own
    // currency. Upper and lower case make no difference.
    for (const auto& payment : settle(all.invoice).prepayments)
        if (to_upper(payment.currency) != to_upper(all.own.currency))
            facts.push_back(
                fmt::format("Der Abschlag „{}“ lautet auf {}, die Rechnung aber auf {}. Abgezogen werden {}.",
                    text_or(payment.invoice_reference, payment.description), payment.currency,
                    all.own.currency, money(payment.paid.gross.to_cents(), all.own.currency)));
    return facts;
}

bool is_discounted(const ArchiveRow& row, long long asked, long long cents)
{
    return std::ranges::any_of(row.cash_discounts, [&](const CashDiscount& each) {
        // A discount without a base of its own applies to the whole sum asked. With 100000 cents
        // asked and 2 percent, 98000 is recognised, give or take a cent.
        const auto base = each.base > 0 ? each.base * 100 : static_cast<double>(asked);
        return std::abs(asked - std::llround(base * each.percent / 100) - cents) <= 1;
    });
}

// What came in is less than what is settled, when the customer took the discount that he was offered. Who
// enters a net amount and no rate deducts no more than that.
std::string deducted_too_little(const InvoiceAmongOthers& all, Place chain, long long cents)
{
    const auto& row = all.rows[all.standing(chain)];
    const auto asked = all.sum_of(chain, &ArchiveRow::amount_due);
    // The net share of what is due: for 119000 cents due on an invoice of 1000 net and 1190 gross
    // this gives 100000.
    const auto without_tax = static_cast<double>(asked) * row.net / row.amount;
    // Without tax, net and gross are the same, and a full deduction would look like a net one.
    const bool is_net = row.tax != 0 && std::abs(without_tax - static_cast<double>(cents)) <= 1;
    // Any other smaller sum may be a partial payment and is not reported.
    return !is_net && !is_discounted(row, asked, cents)
        ? std::string()
        : fmt::format("Von der Rechnung {} werden {} abgezogen, also der Betrag ohne {}: Der Kunde müsste "
                      "den Rest nachzahlen. Soll er das nicht, ziehen Sie bitte {} ab.",
            row.number, money(cents, row.currency), is_net ? "die Steuer" : "das Skonto",
            money(asked, row.currency));
}

// Some people enter what was paid, and no number.
std::vector<long long> deducted_without_number(const InvoiceAmongOthers& all, const ArchiveRow& by)
{
    std::vector<long long> sums;
    // The sums stay separate, one for each payment, because each may belong to a different down
    // payment.
    for (const auto& payment : by.deducted)
        if (!all.find(all.issued, payment))
            sums.push_back(std::llround(payment.gross * 100));
    return sums;
}

// Then the sum tells for which invoice it came.
auto is_paid_by(const InvoiceAmongOthers& all, Place chain)
{
    // The test accepts what is due, the full sum of the chain, or what is due less an offered
    // discount. The sums are worked out once and kept, but `all` is held by reference and has to
    // outlive the test.
    return [&all, chain, asked = all.sum_of(chain, &ArchiveRow::amount_due), whole = all.sum_of(chain)](
               long long cents) {
        return cents == asked || cents == whole || is_discounted(all.rows[all.standing(chain)], asked, cents);
    };
}

// What other invoices deduct for good: what they name, or sums without a number.
struct SettledElsewhere {
    struct Sum {
        // A view owns no text, so the invoices from which the day is taken have to outlive this.
        std::string_view day; // later down payments are not meant
        long long cents;
        bool is_of_one = false; // of one down payment, not of several together
    };
    std::set<Place> chains;
    std::vector<Sum> sums;

    // Changes state while it answers: a sum that fits is marked as belonging to one down payment,
    // and forgotten_down_payments relies on that mark later. Chains that are named outright are
    // answered first and mark nothing.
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

// Say a final invoice deducts B, and B contains A. Going backwards, the final invoice settles B,
// so B is known as settled when its own turn comes and settles A. While nobody has deducted B, A
// stays open too.
SettledElsewhere settled_elsewhere(const InvoiceAmongOthers& all)
{
    SettledElsewhere settled;
    // The newest first: a cumulative down payment settles the earlier ones once it is settled itself.
    for (const auto& effect : std::views::reverse(all.chains.effects)) {
        const auto chain = all.chain_of(effect.by);
        const bool is_down_payment = all.rows[chain].variant == "DOWN_PAYMENT";
        if (!still_deducts(all, effect.by) || (is_down_payment && !settled.contains(all, chain)))
            continue;
        for (const auto& each : effect.deducts)
            settled.chains.insert(all.chain_of(each.from));
        // Sums without a number tell nothing about whose they are, so they are taken only from
        // invoices to the same customer, and not from down payments.
        if (const auto& row = all.rows[effect.by];
            effect.deducts_other_money && !is_down_payment && all.is_same_customer(row))
            for (const auto cents : deducted_without_number(all, row))
                settled.sums.push_back({all.chains.invoices[effect.by].day, cents});
    }
    return settled;
}

// True when an invoice that this one corrects had deducted the chain, so that a correction is
// expected to deduct it as well.
bool is_deducted_by_corrected(const InvoiceAmongOthers& all, Place chain)
{
    return std::ranges::any_of(all.deducted_by(chain), [&](Place by) { return all.is_corrected(by); });
}

long long asked_until(const InvoiceAmongOthers& all, const std::vector<Place>& chains, std::string_view day)
{
    // Down payments later than `day` are left out, because an invoice of that day can't have
    // deducted them.
    long long asked = 0;
    for (const auto chain : chains)
        if (all.chains.invoices[chain].day <= day)
            asked += all.sum_of(chain, &ArchiveRow::amount_due);
    return asked;
}

// What the customer would owe beside this invoice. Who deducts the whole sum of a cumulative down payment
// deducts those that it contains.
std::string forgotten_down_payments(const InvoiceAmongOthers& all, const std::map<Place, long long>& deducted)
{
    auto settled = settled_elsewhere(all);
    // Open is a down payment that still asks for money and that no other invoice has settled. A
    // correction looks only at those that the corrected invoice deducted. Asking this also sets
    // the marks in `settled`, so it has to run before the sums are gone through below.
    const auto is_open = [&](Place place) {
        return all.rows[place].variant == "DOWN_PAYMENT" && all.sum_of(place) > 0
            && !settled.contains(all, place) && (!all.named || is_deducted_by_corrected(all, place));
    };
    std::vector<std::string> forgotten;
    auto unnumbered = deducted_without_number(all, all.own);
    // Starts below zero by what this invoice deducts and rises by what the open down payments ask.
    // With 500 deducted and 500 and 300 open, 300 is missing.
    long long missing = 0;
    for (const auto& payment : all.own.deducted)
        missing -= std::llround(payment.gross * 100);
    const bool is_standard = all.own.variant == "STANDARD";
    // A standard invoice searches more widely at first, including orders that may have changed
    // since the down payment.
    auto open = all.of_same_order(is_open, is_standard ? SameOrder::even_changed : SameOrder::maybe);
    const auto is_billed
        = [&](Place place) { return all.stands(place) && all.rows[place].variant == "STANDARD"; };
    if (is_standard && !open.empty() && !all.of_same_order(is_billed).empty())
        open = all.of_same_order(is_open); // an order that is billed each month has not changed
    for (const auto place : open) {
        const auto asked = all.sum_of(place, &ArchiveRow::amount_due);
        // Added even for a chain that is deducted here, because its deduction was already
        // subtracted above; it merely isn't listed as forgotten.
        missing += asked;
        if (deducted.contains(place))
            continue;
        // A sum entered without a number accounts for one down payment and is then used up, so
        // that two equal down payments need two entries.
        if (const auto entered = std::ranges::find_if(unnumbered, is_paid_by(all, place));
            entered != unnumbered.end())
            unnumbered.erase(entered);
        else
            forgotten.push_back(fmt::format(
                "{} ({})", all.rows[all.standing(place)].number, money(asked, all.rows[place].currency)));
    }
    // What remains are sums that fit no single down payment but may cover several. Where 300 and
    // 200 are open, an earlier sum of 500 of a suitable day brings what is missing from 500 to 0.
    for (const auto& sum : settled.sums)
        if (!sum.is_of_one && sum.cents <= std::min(missing, asked_until(all, open, sum.day)) + 1)
            missing -= sum.cents; // more was for another order
    // Names without a missing amount are not reported: the money may have been deducted in another
    // way, for instance in one sum.
    return forgotten.empty() || missing <= 1
        ? std::string()
        : fmt::format(
            "Diesem Kunden sind schon Abschläge berechnet, die hier nicht abgezogen werden: {}. Gehören sie "
            "zu diesem Auftrag, müsste er sie zusätzlich bezahlen. Abziehen lassen sie sich im "
            "Dokumenteditor unter „Abschläge“.",
            join(forgotten, ", "));
}

}

// Runs the checks in the order in which the user reads them. A check that finds nothing answers an
// empty string, which is handed on like the others.
Facts down_payment_facts(const InvoiceAmongOthers& all)
{
    const auto& variant = all.own.variant;
    if (variant == "CANCELLATION_INVOICE") // it deducts what its invoice did
        return {};
    auto facts = foreign_deductions(all);
    for (const auto& payment : all.own.deducted)
        facts.push_back(fault_of_deduction(all, payment));
    const auto deducted = deducted_here(all);
    // Whether too much or too little is deducted is not asked of a down payment. Chains that this
    // invoice corrects are passed over as well.
    if (variant != "DOWN_PAYMENT")
        for (const auto& [chain, cents] : deducted)
            if (!all.is_corrected(chain)) {
                facts.push_back(deducted_too_often(all, chain, cents));
                facts.push_back(deducted_with_its_parts(all, deducted, chain));
                facts.push_back(deducted_too_little(all, chain, cents));
            }
    // Only an invoice that bills the whole can forget a down payment; one that states just a
    // difference leaves the earlier deductions in force.
    if (variant == "STANDARD" || variant == "FINAL_INVOICE"
        || all.own.preceding_effect == PrecedingEffect::REPLACES)
        facts.push_back(forgotten_down_payments(all, deducted));
    return facts;
}

}
