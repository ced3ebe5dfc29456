/*
 * Sets one invoice beside the stored invoice rows and answers what the facts about issuing ask:
 * who shares its customer, what a chain of invoices comes to, what is deducted where, and what
 * belongs to the same order. The constructor reads and indexes everything in a fixed order; after
 * it, the methods work on rows, chains and finders by Place, an index into rows. Documents are
 * loaded where the rows alone can't decide. Sums are compared in whole cents.
 */
#include "sales/facts/invoice_among_others.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_load.h"
#include "sales/parties/present_parties.h"
#include "sales/store/document_reader.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

constexpr size_t MOST_READ = 300; // of one customer, the newest first

// Its confirmation, or the offer where nobody has written one.
constexpr std::pair<const char*, const char*> ORDERS[]
    = {{DocumentType::OC, "reference.source_oc_id"}, {DocumentType::OFFER, "reference.source_offer_id"}};

// An invoice may be linked from the offer and from its confirmation as well. The set keeps it
// once, and links to documents of other types are passed over.
std::set<std::string> made_from_order(const SalesRepository& repository, const Json& invoice)
{
    std::set<std::string> ids;
    for (const auto& [type, path] : ORDERS)
        for (const auto& next : repository.list_document_links(type, trimmed_at(invoice, path)))
            if (next.linked_doc_type == DocumentType::INVOICE)
                ids.insert(next.linked_doc_id);
    return ids;
}

// Who has no number is known by his name, whatever it is today, and by those that he had and nobody else has.
void find_customer(InvoiceAmongOthers& all)
{
    // Both lists start with what the invoice itself carries, so that customers can still be
    // compared when there is no database or no stored customer is found.
    all.customer_numbers = {all.own.customer_number};
    all.customer_names = {fold(all.own.customer)};
    if (!all.repository.use_db())
        return;
    const database::SQLiteStore store(
        all.repository.db_path(), {.read_only = true, .shared_mode = all.repository.shared_mode()});
    const parties::Customers customers(store);
    all.customer_numbers = customers.list_numbers(all.own.customer_number);
    const auto stored = customers.find_meant_customer(customer_key(load_form(all.invoice).parties));
    if (!stored)
        return;
    all.customer_names.push_back(fold(stored->name));
    for (const auto& former : split(stored->former.names, "\n"))
        if (!former.empty() && customers.find_namesakes(former).empty())
            all.customer_names.push_back(fold(former));
}

}

InvoiceAmongOthers::InvoiceAmongOthers(const SalesRepository& all, const Json& document)
    : repository(all), invoice(document), own(extract_archive_row(document, DocumentType::INVOICE)),
      rows(all.list_invoices_for_archive_strict()), of_order(made_from_order(all, document))
{
    find_customer(*this);
    // The stored draft of this invoice has to leave the rows before chains and finders are built:
    // they work with places, and erasing moves each later row down by one. Its creation time is
    // kept, because is_of_same_draft compares it.
    if (const auto draft = std::ranges::find(rows, own.id, &ArchiveRow::id); draft != rows.end()) {
        own.created_at = draft->created_at;
        rows.erase(draft);
    }
    chains = read_invoice_chains(rows);
    for (Place place = 0; place < rows.size(); ++place)
        (is_issued(rows[place].status) ? issued : drafts).add(rows[place].number, place);
    // Only now can the name be looked up, as the finder was empty until the loop above. A number
    // that no issued invoice has leaves `named` empty, although names_another stays true.
    if (names_another())
        named = find(issued, own.preceding_number);
}

std::optional<Place> InvoiceAmongOthers::find(const InvoiceFinder& numbers, const std::string& number)
{
    return number.empty() ? std::nullopt : numbers.find(number);
}

// The invoice number goes first; the reference is tried only when that is empty or unknown.
std::optional<Place> InvoiceAmongOthers::find(const InvoiceFinder& numbers, const DeductedPayment& payment)
{
    const auto place = find(numbers, payment.invoice);
    return place ? place : find(numbers, payment.reference);
}

bool InvoiceAmongOthers::names_another() const
{
    return std::ranges::count(
               std::array{"CANCELLATION_INVOICE", "CORRECTION_INVOICE", "CREDIT_NOTE"}, own.variant)
        > 0;
}

// Needs `named` to be set, so ask for it before. A difference leads to the head of its chain and
// from there to what stands; otherwise the search starts at the named invoice itself.
Place InvoiceAmongOthers::corrected() const
{
    const bool is_difference = rows[*named].preceding_effect == PrecedingEffect::CHANGES;
    return chains.standing(is_difference ? chains.chain_of(*named) : *named);
}

// Replaced members are left out, or an invoice and its replacement would both count: 119,00
// replaced by 100,00 comes to 10000, not 21900.
long long InvoiceAmongOthers::sum_of(Place chain, double ArchiveRow::*amount) const
{
    long long sum = 0;
    for (const auto place : chains.members(chain))
        if (!chains.invoices[place].replaced_by)
            sum += signed_cents(rows[place], rows[place].*amount);
    return sum;
}

// A sum without a number may be what an earlier one has asked for, unless nothing else is left of this one.
long long InvoiceAmongOthers::asked_by(Place chain) const
{
    // Earlier means an issued down payment to the same customer, created before this chain's first
    // invoice, whose gross sum or claim is exactly these cents.
    const auto is_of_earlier = [&](long long cents) {
        for (Place place = 0; place < rows.size(); ++place)
            if (const auto& row = rows[place]; row.variant == "DOWN_PAYMENT" && is_issued(row.status)
                && row.created_at < rows[chain].created_at && is_same_customer(row)
                && (sum_of(place) == cents || sum_of(place, &ArchiveRow::claim) == cents))
                return true;
        return false;
    };
    // A claim is already reduced by what was deducted, so money received for this one is added
    // back. With a claim of 70000 and 30000 deducted without a number, the result is 100000, or
    // 70000 if an earlier down payment came to 30000.
    auto asked = sum_of(chain, &ArchiveRow::claim);
    long long received = 0;
    for (const auto cents : deducted_without_number(rows[chains.standing(chain)])) {
        received += cents;
        asked += is_of_earlier(cents) ? 0 : cents;
    }
    // With a claim of 0 and one deduction of 50000 that matches an earlier sum, nothing would
    // remain; then the 50000 count as asked for here.
    return asked == 0 ? received : asked;
}

// A number that leads to no issued invoice counts as none. Rounding matters, since 0.29 * 100 lies
// just below 29 as a double and would be cut to 28.
std::vector<long long> InvoiceAmongOthers::deducted_without_number(const ArchiveRow& by) const
{
    std::vector<long long> sums;
    for (const auto& payment : by.deducted)
        if (!find(issued, payment))
            sums.push_back(std::llround(payment.gross * 100));
    return sums;
}

// Nothing is kept between calls: each one opens a connection and reads the payments again, so hold
// on to the result.
std::vector<InvoiceWorth> InvoiceAmongOthers::worths() const
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    return read_invoice_worths(rows, read_money_received(db, rows)).invoices;
}

// Expects the place that chain_of returns, as it is compared with that. Deductions within the
// chain itself don't count, and an invoice that deducts several of its members is listed once.
std::vector<Place> InvoiceAmongOthers::deducted_by(Place chain) const
{
    std::vector<Place> found;
    for (const auto& effect : chains.effects)
        if (chains.stands(effect.by) && chains.chain_of(effect.by) != chain
            && rows[effect.by].variant != "CANCELLATION_INVOICE"
            && std::ranges::any_of(effect.deducts,
                [&](const InvoiceDeduction& each) { return chains.chain_of(each.from) == chain; }))
            found.push_back(effect.by);
    return found;
}

bool InvoiceAmongOthers::still_deducts(Place by) const
{
    return chains.stands(by) && !is_corrected(by) && rows[by].variant != "CANCELLATION_INVOICE";
}

// Several payments on one chain add up: 100,00 and 50,00 give 15000 under its head. Those that
// find no issued invoice are left to deducted_without_number.
std::map<Place, long long> InvoiceAmongOthers::deducted() const
{
    std::map<Place, long long> deducted;
    for (const auto& payment : own.deducted)
        if (const auto place = find(issued, payment); place && !is_refund(rows[*place]))
            deducted[chains.chain_of(*place)] += std::llround(payment.gross * 100);
    return deducted;
}

// The first reference that is filled in decides. If the confirmation can't be loaded, the offer is
// not tried instead.
std::optional<Json> InvoiceAmongOthers::load_order() const
{
    for (const auto& [type, path] : ORDERS)
        if (const auto number = trimmed_at(invoice, path); !number.empty())
            return repository.load_document(type, number);
    return std::nullopt;
}

std::vector<Place> InvoiceAmongOthers::of_same_order(
    const std::function<bool(Place)>& fits, JobRule belongs) const
{
    if (!belongs(invoice, invoice)) // it names none
        return {};
    std::map<std::string, Place> places;
    std::vector<std::string> ids;
    size_t unlinked = 0;
    for (Place place = 0; place < rows.size(); ++place) {
        const auto& row = rows[place];
        const bool is_linked = of_order.contains(row.id);
        if (!is_issued(row.status) || !(is_linked || (unlinked < MOST_READ && may_be_same_customer(row)))
            || !fits(place))
            continue;
        // Counted after `fits`, so rows that are turned away use up nothing of the limit. Linked
        // invoices are read however many there are.
        unlinked += !is_linked;
        places.emplace(row.id, place);
        ids.push_back(row.id);
    }
    std::vector<Place> found;
    if (!ids.empty())
        read_documents(repository, DocumentType::INVOICE, ids, [&](const std::string& id, const Json& other) {
            const auto place = places.at(id);
            // The rows let in customers who merely share a name. Here the document must confirm
            // them, by the same order or the same buyer, unless the row already shows the same
            // customer.
            if (belongs(invoice, other)
                && (is_same_customer(rows[place]) || is_same_order(invoice, other)
                    || is_same_buyer(invoice, other)))
                found.push_back(place);
        });
    return found;
}

std::vector<std::string> InvoiceAmongOthers::last_to_customer(const std::function<bool(Place)>& fits) const
{
    std::vector<std::string> ids;
    for (Place place = 0; place < rows.size() && ids.size() < MOST_READ; ++place)
        if (const auto& row = rows[place]; is_issued(row.status) && fits(place) && is_same_customer(row))
            ids.push_back(row.id);
    return ids;
}

bool InvoiceAmongOthers::is_of_same_draft(const ArchiveRow& row) const
{
    // The hyphen belongs to the prefix: "RE-7-2" comes from "RE-7", but "RE-70" does not.
    return row.created_at == own.created_at && own.number.starts_with(row.number + "-");
}

bool InvoiceAmongOthers::is_same_customer(const ArchiveRow& row) const
{
    // Two numbers decide alone, even against equal names. If either side has none, the folded
    // names are compared.
    return own.customer_number.empty() || row.customer_number.empty()
        ? std::ranges::count(customer_names, fold(row.customer)) > 0
        : std::ranges::count(customer_numbers, row.customer_number) > 0;
}

bool InvoiceAmongOthers::may_be_same_customer(const ArchiveRow& row) const
{
    return is_same_customer(row) || fold(own.customer) == fold(row.customer);
}

std::string InvoiceAmongOthers::other_customer(Place place) const
{
    const auto& row = rows[place];
    // Only a row with the same name but another customer number needs its document. If that can't
    // be loaded, the customers count as different.
    const auto other = is_same_customer(row) || !may_be_same_customer(row)
        ? std::nullopt
        : repository.load_document(DocumentType::INVOICE, row.id);
    return is_same_customer(row) || (other && is_same_buyer(invoice, *other))
        ? std::string()
        : fmt::format(
            "Die Rechnung {} ging an {}, diese hier geht an {}.", row.number, row.customer, own.customer);
}

bool is_discounted(const ArchiveRow& row, long long asked, long long cents)
{
    return std::ranges::any_of(row.cash_discounts, [&](const CashDiscount& each) {
        // A base of zero or less means the whole sum asked for. With 11900 asked and 2 percent,
        // the discount is 238 and 11662 is expected; 11661 and 11663 pass too, as rounding may
        // differ by a cent.
        const auto base = each.base > 0 ? each.base * 100 : static_cast<double>(asked);
        return std::abs(asked - std::llround(base * each.percent / 100) - cents) <= 1;
    });
}

std::string money(long long cents, const std::string& currency)
{
    return fmt::format("{} {}", format_money(static_cast<double>(std::abs(cents)) / 100), currency);
}

}
