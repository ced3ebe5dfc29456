#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/rules/numbering.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"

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
    return {number_of_another_type(all), issued_from_same_draft(all), billed_by_same_series(all)};
}

}
