#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/rules/numbering.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>

namespace orvedo::sales {

namespace {

// In cents, by the chain of the invoice that asked for them.
std::map<Place, long long> deducted_here(const InvoiceAmongOthers& all)
{
    std::map<Place, long long> deducted;
    for (const auto& payment : all.own.deducted)
        if (const auto place = all.find(all.issued, payment); place && !is_refund(all.rows[*place]))
            deducted[all.chain_of(*place)] += std::llround(payment.gross * 100);
    return deducted;
}

// A stored offer that was turned into an invoice keeps its number.
std::string number_of_another_type(const InvoiceAmongOthers& all)
{
    const auto& number = all.own.number;
    const auto own = shared_numbering().get_template("invoice");
    if (!number.starts_with(own.substr(0, own.find('{'))))
        for (const auto* type : {DocumentType::OFFER, DocumentType::OC})
            if (all.repository.document_exists(type, number))
                return fmt::format("Die Rechnung trägt die Nummer {0}. So heißt schon: {1} {0}.", number,
                    get_doc_type_label(type));
    return {};
}

std::string deducted_too_often(const InvoiceAmongOthers& all, Place chain, long long cents)
{
    std::vector<std::string> others;
    for (const auto& effect : all.chains.effects) {
        const auto& by = all.rows[effect.by];
        if (!all.stands(effect.by) || all.is_corrected(effect.by) || by.variant == "CANCELLATION_INVOICE"
            || all.rows[all.chain_of(effect.by)].variant == "DOWN_PAYMENT")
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
    return others.empty()
        ? fmt::format("Die Rechnung {} lautet über {}, abgezogen werden aber {}.", row.number,
            money(asked, row.currency), money(cents, row.currency))
        : fmt::format("Die Rechnung {} lautet über {} und wird schon abgezogen: {}. Mit dieser Rechnung "
                      "wären es {}.",
            row.number, money(asked, row.currency), join(others, ", "), money(cents, row.currency));
}

// A payment without an invoice, as a confirmation hands it to each that is made from it.
std::string deducted_for_same_order(const InvoiceAmongOthers& all, const DeductedPayment& payment)
{
    const auto found = all.of_same_order([&](Place place) {
        return all.stands(place) && !all.is_corrected(place)
            && all.rows[place].variant != "CANCELLATION_INVOICE"
            && std::ranges::count(all.rows[place].deducted, payment) > 0;
    });
    return found.empty()
        ? std::string()
        : fmt::format(
            "Den Abschlag „{}“ über {} zieht schon die Rechnung {} ab, die zum selben Auftrag gehört.",
            text_or(payment.invoice, payment.reference),
            money(std::llround(payment.gross * 100), all.own.currency), all.rows[found.front()].number);
}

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
    for (const auto& payment : settle(all.invoice).prepayments)
        if (to_upper(payment.currency) != to_upper(all.own.currency))
            facts.push_back(
                fmt::format("Der Abschlag „{}“ lautet auf {}, die Rechnung aber auf {}. Abgezogen werden {}.",
                    text_or(payment.invoice_reference, payment.description), payment.currency,
                    all.own.currency, money(payment.paid.gross.to_cents(), all.own.currency)));
    return facts;
}

// What the customer would owe beside this invoice for the same order.
std::string forgotten_down_payments(const InvoiceAmongOthers& all, const std::map<Place, long long>& deducted)
{
    std::vector<std::string> forgotten;
    for (const auto place : all.of_same_order([&](Place place) {
             return all.rows[place].variant == "DOWN_PAYMENT" && all.sum_of(place) > 0
                 && !deducted.contains(place) && all.deducted_by(place).empty();
         }))
        forgotten.push_back(fmt::format("{} ({})", all.rows[all.standing(place)].number,
            money(all.sum_of(place, &ArchiveRow::amount_due), all.rows[place].currency)));
    return forgotten.empty()
        ? std::string()
        : fmt::format("Für denselben Auftrag sind schon Abschläge berechnet, die hier nicht abgezogen "
                      "werden: {}. Der Kunde müsste sie zusätzlich bezahlen. Abziehen lassen sie sich im "
                      "Dokumenteditor unter „Abschläge“.",
            join(forgotten, ", "));
}

}

Facts order_facts(const InvoiceAmongOthers& all)
{
    Facts facts{number_of_another_type(all)};
    const auto& variant = all.own.variant;
    if (variant == "CANCELLATION_INVOICE") // it deducts what its invoice did
        return facts;
    for (auto& fact : foreign_deductions(all))
        facts.push_back(std::move(fact));
    for (const auto& payment : all.own.deducted)
        facts.push_back(fault_of_deduction(all, payment));
    const auto deducted = deducted_here(all);
    if (variant != "DOWN_PAYMENT")
        for (const auto& [chain, cents] : deducted)
            if (!all.is_corrected(chain))
                facts.push_back(deducted_too_often(all, chain, cents));
    if (variant == "STANDARD" || variant == "FINAL_INVOICE")
        facts.push_back(forgotten_down_payments(all, deducted));
    return facts;
}

}
