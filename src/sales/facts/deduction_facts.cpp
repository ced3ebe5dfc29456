/*
 * Examines what this invoice deducts, payment by payment, for deductions that do not belong here.
 * A payment is looked up among the issued invoices first, then among the drafts, and only one
 * found in neither is compared with what other invoices of the same order deduct. Sums in a
 * foreign currency are reported apart from that, from the settled prepayments.
 */
#include "foundation/text.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// A payment without an invoice, as a confirmation hands it to each that is made from it. Who pays half now
// and half on collection has paid the same sum twice.
bool is_handed_on(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    const auto order = all.load_order();
    // A payment without any name is never taken as handed on. With an order at hand, the order
    // must list the same gross; without one, the name is enough.
    return !text_or(payment.invoice, payment.reference).empty()
        && (!order || std::ranges::any_of(settle(*order).prepayments, [&](const Prepayment& each) {
               return each.paid.gross.to_double() == payment.gross;
           }));
}

// What came with a down payment is deducted once more at the end: for that one, or by itself.
std::string deducted_for_same_order(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    const auto is_repeated = [&, deducted = all.deducted()](Place place) {
        // A down payment of 1000 that took off a payment of 200 may stand behind the 200 entered
        // here by itself, and that is no repetition. Once this invoice deducts that down payment
        // as well, the 200 would count twice, so it is reported.
        const bool is_received_for_this = all.rows[place].variant == "DOWN_PAYMENT"
            && all.own.variant != "DOWN_PAYMENT" && !deducted.contains(all.chains.chain_of(place));
        return !is_received_for_this && all.still_deducts(place)
            && std::ranges::count(all.rows[place].deducted, payment) > 0;
    };
    const auto found = is_handed_on(all, payment) ? all.of_same_order(is_repeated) : std::vector<Place>();
    return found.empty()
        ? std::string()
        : fmt::format(
            "Den Abschlag „{}“ über {} zieht schon die Rechnung {} ab, die zum selben Auftrag gehört.",
            text_or(payment.invoice, payment.reference),
            money(std::llround(payment.gross * 100), all.own.currency), all.rows[found.front()].number);
}

std::string fault_of_deduction(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    // An issued invoice ends the search, even when it gives no fault: the draft and the repetition
    // are not looked at then.
    if (const auto issued = all.find(all.issued, payment))
        return all.of_order.contains(all.rows[*issued].id) ? std::string() : all.other_customer(*issued);
    if (const auto draft = all.find(all.drafts, payment))
        return fmt::format("Abgezogen wird {}. Diese Rechnung ist noch ein Entwurf, ihr Betrag ist also "
                           "noch nicht gefordert.",
            all.rows[*draft].number);
    return deducted_for_same_order(all, payment);
}

Facts foreign_deductions(const InvoiceAmongOthers& all)
{
    // Currencies are compared without regard to case, so "eur" and "EUR" are the same.
    Facts facts;
    for (const auto& payment : settle(all.invoice).prepayments)
        if (to_upper(payment.currency) != to_upper(all.own.currency)) {
            const auto name = text_or(payment.invoice_reference, payment.description);
            facts.push_back(
                fmt::format("Der Abschlag{} lautet auf {}, die Rechnung aber auf {}. Abgezogen werden {}.",
                    name.empty() ? name : " „" + name + "“", payment.currency, all.own.currency,
                    money(payment.paid.gross.to_cents(), all.own.currency)));
        }
    return facts;
}

}

Facts deduction_facts(const InvoiceAmongOthers& all)
{
    if (all.own.variant == "CANCELLATION_INVOICE") // it deducts what its invoice did
        return {};
    auto facts = foreign_deductions(all);
    // Each deduction adds an entry, and an empty one stands for no fault. A list with entries is
    // therefore not yet a list of faults.
    for (const auto& payment : all.own.deducted)
        facts.push_back(fault_of_deduction(all, payment));
    return facts;
}

}
