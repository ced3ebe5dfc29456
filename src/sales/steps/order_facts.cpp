#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/rules/numbering.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/steps/source_facts.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <array>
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

// What a checkout brings home of a draft that the firm has issued meanwhile lies beside it as "RE-7-2".
std::string issued_from_same_draft(const InvoiceAmongOthers& all)
{
    for (Place place = 0; place < all.rows.size(); ++place)
        if (const auto& row = all.rows[place]; is_issued(row.status) && row.created_at == all.own.created_at
            && all.own.number.starts_with(row.number + "-") && all.sum_of(all.chain_of(place)) > 0)
            return fmt::format(
                "Aus demselben Entwurf ist schon die Rechnung {} über {} ausgestellt. Der Kunde müsste "
                "beide bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
                row.number, money(signed_cents(row, row.amount), row.currency));
    return {};
}

std::string service_period(const Json& invoice, const std::string& unit)
{
    const auto day = parse_date(trimmed_at(invoice, "invoice.service_date"));
    return day ? series_period_key(to_iso(*day), unit) : std::string();
}

// Most of its positions, for the same time. Extra work has others, and who bills an order by the month or
// week says for which.
bool repeats(const Json& invoice, const Json& other)
{
    const auto& lines = list_at(invoice, "lines");
    const auto repeated = std::ranges::count_if(lines, [&](const Json& line) {
        return std::ranges::any_of(list_at(other, "lines"), [&](const Json& each) {
            return std::ranges::all_of(std::array{"name", "quantity", "unit_price", "period_start"},
                [&](const char* key) { return get(line, key) == get(each, key); });
        });
    });
    constexpr const char* END = "invoice.service_period_end";
    return 2 * repeated > std::ssize(lines) && trimmed_at(invoice, END) == trimmed_at(other, END)
        && service_period(invoice, "month") == service_period(other, "month");
}

constexpr const char* CONFIRMATION = "reference.source_oc_id";

// The confirmation, or the offer where nobody has written one.
std::optional<Json> load_order(const InvoiceAmongOthers& all)
{
    for (const auto& [type, path] :
        {std::pair(DocumentType::OC, CONFIRMATION), {DocumentType::OFFER, "reference.source_offer_id"}})
        if (const auto number = trimmed_at(all.invoice, path); !number.empty())
            return all.repository.load_document(type, number);
    return std::nullopt;
}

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
        return all.chain_of(place) == place && all.sum_of(place) > 0 && !deducted.contains(place)
            && all.rows[place].variant != "DOWN_PAYMENT";
    };
    const auto own = trimmed_at(all.invoice, CONFIRMATION);
    std::vector<BilledPart> parts;
    for (const auto place : all.of_same_order(is_part))
        if (auto invoice = all.repository.load_document(DocumentType::INVOICE, all.rows[place].id)) {
            const auto confirmation = trimmed_at(*invoice, CONFIRMATION);
            if (own.empty() || confirmation.empty() || confirmation == own)
                parts.push_back({place, std::move(*invoice)});
        }
    return parts;
}

// An order can be turned into invoices again and again: for its parts, by the month, for each visit, or by
// mistake.
std::string given_or_billed_twice(const InvoiceAmongOthers& all, const Json& order)
{
    const auto ordered = std::llround(number_at(order, "amounts.total_gross") * 100);
    auto billed = signed_cents(all.own, all.own.amount);
    const auto parts = billed_parts(all);
    std::string discount;
    for (const auto& [place, invoice] : parts) {
        billed += all.sum_of(place);
        if (discount.empty())
            discount = discount_given_twice(order, all.invoice, invoice);
    }
    if (billed <= ordered)
        return discount;
    const auto find_repeated = [&](const Json& invoice) {
        return std::ranges::find_if(parts, [&](const BilledPart& part) {
            return &part.invoice != &invoice && repeats(invoice, part.invoice);
        });
    };
    const auto repeated = find_repeated(all.invoice);
    return repeated == parts.end() || 2 * billed <= 3 * ordered
            || std::ranges::any_of(parts, // who has done it before means it
                [&](const BilledPart& part) { return find_repeated(part.invoice) != parts.end(); })
        ? std::string()
        : fmt::format("Derselbe Auftrag ist mit der Rechnung {} schon berechnet. Der Kunde müsste beide "
                      "bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
            all.rows[all.standing(repeated->place)].number);
}

// A series counts from its start, and that may be the day of the invoice that was marked for it.
std::string billed_by_same_series(const InvoiceAmongOthers& all)
{
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    for (const auto& [drafted, marked, unit, period] : find_drafted_invoices(db, all.own.id)) {
        const bool is_drafted = drafted == all.own.id;
        const auto place = all.find(all.issued, is_drafted ? marked : drafted);
        if (!place || all.sum_of(all.chain_of(*place)) <= 0
            || series_period_key((is_drafted ? all.rows[*place] : all.own).date, unit) != period)
            continue;
        const auto& number = all.rows[*place].number;
        const auto other = all.repository.load_document(DocumentType::INVOICE, number);
        if (other && service_period(*other, unit) == service_period(all.invoice, unit))
            return fmt::format(
                "Für denselben Serientermin ist schon die Rechnung {} ausgestellt. Der Kunde müsste "
                "beide bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
                number);
    }
    return {};
}

}

Facts order_facts(const InvoiceAmongOthers& all)
{
    const auto order = all.names_another() ? std::nullopt : load_order(all);
    auto billed = issued_from_same_draft(all);
    if (billed.empty() && order && all.own.variant != "DOWN_PAYMENT") // two drafts of one kind are told once
        billed = given_or_billed_twice(all, *order);
    return {order ? fault_of_source(*order) : std::string(), billed, number_of_another_type(all),
        billed_by_same_series(all)};
}

}
