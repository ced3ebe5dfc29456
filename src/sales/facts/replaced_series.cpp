/*
 * Finds the running series that a document with a new price would leave going beside it. The
 * templates are collected by the document from which each series began, without the document's
 * own. A series that has drafted the document is taken at once; otherwise the source documents are
 * read and compared by price and customer. The result is the template as the series listed it, or
 * nothing.
 */
#include "sales/facts/replaced_series.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "parties/customers.h"
#include "sales/facts/same_job.h"
#include "sales/form/form_load.h"
#include "sales/parties/present_parties.h"
#include "sales/related/series.h"
#include "sales/store/document_reader.h"
#include "sales/store/sales_repository.h"

#include <map>

namespace orvedo::sales {

namespace {

constexpr int ALL = 5000;
constexpr const char* LAST_DAY = "9999-12-31"; // until then every running series is due

// Between the two he may have received his first number.
bool is_same_customer(
    const parties::Customers& customers, const parties::PartyKey& one, const parties::PartyKey& other)
{
    // The keys are compared first, and the customers are looked up where that fails. Two keys for
    // which no customer is found are not the same.
    if (means_the_same(one, other))
        return true;
    const auto first = customers.find_meant_customer(one), second = customers.find_meant_customer(other);
    return first && second && first->id == second->id;
}

// The document with which the series began that has drafted this one.
std::string began_with(const SalesRepository& repository, const std::string& doc_id)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    // Other drafts may be listed too, so the one with this very id is picked.
    for (const auto& drafted : find_drafted_invoices(db, doc_id))
        if (drafted.id == doc_id)
            return drafted.marked;
    return {};
}

}

std::optional<Json> find_replaced_series(const SalesRepository& repository, const Series& series,
    const std::string& doc_type, const std::string& doc_id)
{
    const auto document = repository.load_document(doc_type, doc_id);
    if (!document)
        return std::nullopt;
    // A source may occur twice in the list of sources, but the map keeps the first template for
    // it.
    std::map<std::string, Json> running;
    std::vector<std::string> sources;
    for (auto& each : series.list_due_series_templates(ALL, LAST_DAY))
        if (const auto source = text_at(each, "source_doc_id");
            source != doc_id && text_at(each, "source_doc_type") == doc_type) {
            sources.push_back(source);
            running.emplace(source, std::move(each));
        }
    // A series known to have drafted the document needs no guess by price, so this comes before
    // the customers are opened.
    if (const auto own = running.find(began_with(repository, doc_id)); own != running.end())
        return own->second;
    const auto customer = customer_key(load_form(*document).parties);
    const database::SQLiteStore store(
        repository.db_path(), {.read_only = true, .shared_mode = repository.shared_mode()});
    const parties::Customers customers(store);
    std::optional<Json> found;
    // The first match in reading order wins. The price is compared before the customer because it
    // needs nothing but the two documents, while the customer may have to be looked up.
    read_documents(repository, doc_type, sources, [&](const std::string& id, const Json& source) {
        if (!found && has_higher_price(*document, source)
            && is_same_customer(customers, customer, customer_key(load_form(source).parties)))
            found = running.at(id);
    });
    return found;
}

}
