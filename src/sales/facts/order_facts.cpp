#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/facts/source_facts.h"
#include "sales/rules/numbering.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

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

constexpr const char* CONFIRMATION = "reference.source_oc_id";

struct BilledPart {
    Place place;
    Json invoice;
};

// What stands of the same order besides down payments, and is not deducted here. An offer can be accepted in
// parts or again: each has a confirmation of its own.
std::vector<BilledPart> billed_parts(const InvoiceAmongOthers& all)
{
    const auto deducted = all.deducted();
    const auto is_part = [&](Place place) {
        return all.chains.chain_of(place) == place && all.sum_of(place) > 0 && !deducted.contains(place)
            && all.rows[place].variant != "DOWN_PAYMENT" && !all.is_of_same_draft(all.rows[place]);
    };
    const auto own = trimmed_at(all.invoice, CONFIRMATION);
    const auto load = [&](Place place) {
        return all.repository.load_document(DocumentType::INVOICE, all.rows[place].id).value_or(Json());
    };
    std::vector<BilledPart> parts;
    for (const auto place : all.of_same_order(is_part)) {
        auto invoice = load(place);
        const auto confirmation = trimmed_at(invoice, CONFIRMATION); // its correction names none
        if (!own.empty() && !confirmation.empty() && confirmation != own)
            continue;
        const auto standing = all.chains.standing(place);
        parts.push_back({place, standing == place ? std::move(invoice) : load(standing)});
    }
    return parts;
}

// Those of which the customer has all positions, and has to pay them besides this invoice: nothing was
// returned or changed by a difference, and no money is deducted here that may have been paid for them.
Documents delivered_parts(const InvoiceAmongOthers& all, const std::vector<BilledPart>& parts)
{
    long long paid = 0;
    for (const auto cents : all.deducted_without_number(all.own))
        paid += cents;
    double taken_off = 0; // by a position, without VAT
    for (const Json& line : list_at(all.invoice, "lines"))
        taken_off += std::max(0.0, -number_at(line, "net_amount"));
    const auto is_own = [&](Place member) { return !all.chains.invoices[member].replaced_by; };
    Documents delivered;
    for (const auto& [place, invoice] : parts)
        if (std::ranges::count_if(all.chains.members(place), is_own) == 1 && all.sum_of(place) > paid
            && number_at(invoice, "amounts.tax_exclusive") - taken_off > 0.01)
            delivered.emplace_back(invoice);
    return delivered;
}

// An order can be turned into invoices again and again: for its parts, by the month, for each visit, or by
// mistake.
std::string billed_again(const InvoiceAmongOthers& all, const std::vector<BilledPart>& parts)
{
    const auto find_repeated = [&](const Json& invoice) {
        return std::ranges::find_if(parts, [&](const BilledPart& part) {
            return &part.invoice != &invoice && repeats(invoice, part.invoice);
        });
    };
    const auto repeated = find_repeated(all.invoice);
    return repeated == parts.end()
            || std::ranges::any_of(parts, // who has done it before means it
                [&](const BilledPart& part) { return find_repeated(part.invoice) != parts.end(); })
        ? std::string()
        : fmt::format("Derselbe Auftrag ist mit der Rechnung {} schon berechnet. Der Kunde müsste beide "
                      "bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
            all.rows[all.chains.standing(repeated->place)].number);
}

// Its parts come to the order, a little more or less, and this invoice asks for all of it once more. An order
// that is billed each month may have its parts within one, too, or other sums each time: it has the same
// positions, and no final invoice.
std::string billed_in_parts(
    const InvoiceAmongOthers& all, const Json& order, const std::vector<BilledPart>& parts)
{
    const auto ordered = std::llround(number_at(order, "amounts.total_gross") * 100);
    if (parts.size() < 2 || 10 * signed_cents(all.own, all.own.gross) < 9 * ordered
        || !has_positions_of(all.invoice, order) || !all.deducted_without_number(all.own).empty())
        return {};
    auto left = ordered;
    std::vector<std::string> numbers;
    for (const auto& part : parts) {
        left -= all.sum_of(part.place);
        numbers.push_back(all.rows[all.chains.standing(part.place)].number);
    }
    const auto is_month_of_all = [&](const Json& invoice) {
        return std::ranges::all_of(
            parts, [&](const BilledPart& part) { return are_within_a_month(invoice, part.invoice); });
    };
    const bool comes_each_month = all.own.variant != "FINAL_INVOICE" && !is_month_of_all(all.invoice)
        && std::ranges::all_of(parts, [&](const BilledPart& part) {
               return is_month_of_all(part.invoice) && has_positions_of(part.invoice, order);
           });
    std::ranges::sort(numbers);
    return comes_each_month || 10 * std::abs(left) > ordered
        ? std::string()
        : fmt::format("Derselbe Auftrag ist schon in Teilen berechnet: {}. Der Kunde müsste ihn doppelt "
                      "bezahlen. Abziehen lassen sich die Teile im Dokumenteditor unter „Abschläge“. Ist "
                      "diese Rechnung überflüssig, löschen Sie bitte den Entwurf.",
            join(numbers, ", "));
}

// What a surcharge adds to the order, in cents.
long long surcharges(const Json& order, long long ordered)
{
    const auto net = number_at(order, "amounts.tax_exclusive");
    return net > 0 ? std::llround(ordered * number_at(order, "amounts.charge_total") / net) : 0;
}

Facts billed_before(const InvoiceAmongOthers& all, const Json& order)
{
    const auto parts = billed_parts(all);
    Documents invoices;
    auto billed = signed_cents(all.own, all.own.gross);
    for (const auto& [place, invoice] : parts) {
        billed += all.sum_of(place);
        invoices.emplace_back(invoice);
    }
    const auto ordered = std::llround(number_at(order, "amounts.total_gross") * 100);
    const auto is_more = billed > ordered + surcharges(order, ordered) + std::ssize(parts); // each is rounded
    auto facts = positions_asked_twice(order, all.invoice, delivered_parts(all, parts));
    if (facts.empty() && is_more)
        return {2 * billed > 3 * ordered
                ? text_or(billed_in_parts(all, order, parts), billed_again(all, parts))
                : std::string()};
    std::ranges::copy(adjusted_twice(order, all.invoice, invoices), std::back_inserter(facts));
    return facts;
}

}

Facts order_facts(const InvoiceAmongOthers& all)
{
    Facts facts;
    if (const auto order = all.names_another() ? std::nullopt : all.load_order()) {
        if (all.own.variant != "DOWN_PAYMENT")
            facts = billed_before(all, *order);
        facts.insert(facts.begin(), fault_of_source(*order));
    }
    facts.push_back(number_of_another_type(all));
    return facts;
}

}
