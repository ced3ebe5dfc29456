/*
 * Warns when an invoice would bill something that another invoice has billed already. twin_facts
 * asks three finders from the strongest link to the weakest: the same draft, the same series, the
 * same work. The first hit ends the search, so the answer holds one sentence at most. The finders
 * share the rows and chains of InvoiceAmongOthers, and the last two also read whole documents.
 */
#include "database/connection.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/related/series.h"
#include "sales/store/document_reader.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <set>

namespace orvedo::sales {

namespace {

std::string of_same_draft(const InvoiceAmongOthers& all)
{
    // The chain is asked for its sum, not the row for its amount: an invoice over 119.00 that was
    // credited in full leaves 0 and is passed over.
    for (Place place = 0; place < all.rows.size(); ++place)
        if (const auto& row = all.rows[place];
            is_issued(row.status) && all.is_of_same_draft(row) && all.sum_of(all.chains.chain_of(place)) > 0)
            return fmt::format(
                "Aus demselben Entwurf ist schon die Rechnung {} über {} ausgestellt. Der Kunde müsste "
                "beide bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
                row.number, money(signed_cents(row, row.gross), row.currency));
    return {};
}

// A series that makes up for a pause drafts all at once. An invoice that was drafted late and the next one on
// time are further apart, even where they come by the week.
bool are_of_one_go(const std::string& date, const std::string& other)
{
    constexpr std::chrono::days GO(3);
    const auto one = parse_date(date), next = parse_date(other);
    // Counted in calendar days across month ends: 30 April and 2 May are 2 days apart and of one
    // go, 30 April and 3 May with 3 days are not. An unreadable date gives false.
    return one && next && std::chrono::abs(std::chrono::sys_days(*one) - std::chrono::sys_days(*next)) < GO;
}

// A series counts from its start, and that may be the day of the invoice that was marked for it.
std::string of_same_series(const InvoiceAmongOthers& all)
{
    const auto& own = all.own;
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    for (const auto& [drafted, marked, unit, period] : find_drafted_invoices(db, own.id)) {
        // The counterpart of this invoice: the marked one if this one was drafted, otherwise the
        // drafted one.
        const auto place = all.find(all.issued, drafted == own.id ? marked : drafted);
        if (!place || all.sum_of(all.chains.chain_of(*place)) <= 0)
            continue;
        const auto& row = all.rows[*place];
        const bool has_marked = drafted == own.id || marked == own.id;
        // Where one of the two is the marked invoice, its date must fall into the period that was
        // drafted. Two drafted ones must have close dates instead.
        if (has_marked ? series_period_key(marked == own.id ? own.date : row.date, unit) != period
                       : !are_of_one_go(row.date, own.date))
            continue;
        const auto other = all.repository.load_document(DocumentType::INVOICE, row.id);
        // The link to the marked invoice is enough here, while two drafted ones must also repeat
        // each other.
        if (other && are_of_one_period(all.invoice, *other, unit)
            && (has_marked || repeats(all.invoice, *other)))
            return fmt::format(
                "Aus derselben Serie ist für diese Zeit schon die Rechnung {} ausgestellt. Der Kunde müsste "
                "beide bezahlen. Gilt diese hier für eine andere Zeit, ändern Sie bitte ihr Leistungsdatum. "
                "Ist sie überflüssig, {}.",
                row.number,
                marked == own.id ? "lassen Sie sie als Entwurf stehen: Sie ist die Vorlage der Serie"
                                 : "löschen Sie den Entwurf und überspringen Sie den Termin im Dashboard");
    }
    return {};
}

// What is paid on the spot is often alike: cash sales of one day, or the instalments of one sum.
bool may_be_alike(const InvoiceAmongOthers& all)
{
    const auto way = payment_way(document_payment_means(all.invoice));
    return way == PaymentWay::agreed || way == PaymentWay::card || !nothing_to_pay(all.invoice).empty()
        || all.own.variant == "DOWN_PAYMENT";
}

// Typed in two drafts, and nothing else links them.
std::string of_same_words(const InvoiceAmongOthers& all)
{
    if (all.names_another() || may_be_alike(all))
        return {};
    const auto& own = all.own;
    // Candidates have the same amount and variant, head their own chain and still have their full
    // sum: of 119.00 with 19.00 credited 100.00 remain, so that invoice drops out.
    const auto ids = all.last_to_customer([&](Place place) {
        const auto& row = all.rows[place];
        return row.gross == own.gross && row.variant == own.variant && all.chains.chain_of(place) == place
            && all.sum_of(place) == signed_cents(row, row.gross)
            && (row.date != own.date || row.due_date == own.due_date); // else they are instalments
    });
    const auto work = work_of(all.invoice), order = order_of(all.invoice);
    std::set<std::string> billed;
    std::string twin;
    bool is_usual = false; // a family has two pupils
    read_documents(all.repository, DocumentType::INVOICE, ids, [&](const std::string& id, const Json& other) {
        auto others = work_of(other);
        // Compared before the insert below moves others away. Two invoices that both name an order
        // are no twins here, even if it is the same one.
        if (others == work && (order.empty() || order_of(other).empty()))
            twin = id;
        // If two of the invoices read here have the same work, such repetition is normal for this
        // customer, and no twin is reported.
        is_usual = !billed.insert(std::move(others)).second || is_usual;
    });
    return twin.empty() || is_usual
        ? std::string()
        : fmt::format("Dieselbe Leistung vom selben Tag ist mit der Rechnung {} schon berechnet. Der Kunde "
                      "müsste beide bezahlen. Ist diese hier überflüssig, löschen Sie bitte den Entwurf.",
            std::ranges::find(all.rows, twin, &ArchiveRow::id)->number);
}

}

Facts twin_facts(const InvoiceAmongOthers& all)
{
    for (const auto find_twin : {of_same_draft, of_same_series, of_same_words})
        if (auto twin = find_twin(all); !twin.empty())
            return {std::move(twin)};
    return {};
}

}
