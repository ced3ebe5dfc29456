/*
 * Lists stored documents in a fixed order and filters them by what the window shows.
 * find_documents builds on the order of list_documents, tests a copy that carries the shown
 * customer and status, and returns the stored row unchanged.
 */
#include "exports/runs/listed_documents.h"

#include "exports/runs/export_period.h"
#include "parties/customers.h"
#include "sales/document/lifecycle.h"
#include "sales/worth/document_list.h"
#include "sales/worth/invoice_chains.h"

#include <algorithm>
#include <string_view>
#include <tuple>

namespace orvedo::exports {

std::vector<sales::ArchiveRow> list_documents(const ExportSource& source, const std::string& doc_type)
{
    auto rows = source.documents->list_documents_strict(doc_type);
    std::vector<std::tuple<std::string, std::string_view, std::string_view, size_t>> order;
    order.reserve(rows.size());
    // The views point into rows, so nothing may be moved out of there until the sort is done.
    // place comes last: it settles ties and leads back to the row.
    for (size_t place = 0; place < rows.size(); ++place)
        order.emplace_back(iso_day(rows[place].date), rows[place].number, rows[place].id, place);
    // Descending in all parts, with numbers compared as text: "9" stands before "10". An empty day
    // goes to the end.
    std::ranges::sort(order, std::greater());
    std::vector<sales::ArchiveRow> sorted;
    sorted.reserve(rows.size());
    for (const auto& entry : order)
        sorted.push_back(std::move(rows[std::get<size_t>(entry)]));
    return sorted;
}

std::vector<sales::ArchiveRow> list_invoices(const ExportSource& source)
{
    return list_documents(source, sales::DocumentType::INVOICE);
}

std::vector<sales::ArchiveRow> find_documents(
    const ExportSource& source, const std::string& doc_type, const sales::ArchiveFilter& filter)
{
    const auto rows = list_documents(source, doc_type);
    const auto chains = sales::read_invoice_chains(rows);
    const parties::CustomerLabels labels(*source.store);
    std::vector<sales::ArchiveRow> found;
    for (size_t place = 0; place < rows.size(); ++place) {
        auto shown = rows[place];
        shown.customer = labels.label(shown.customer_number, shown.customer);
        // chains answers by position in rows, so both must come from the same list. An invoice
        // that no longer stands is searched as cancelled, whatever status is stored.
        if (is_found(shown, filter, chains.stands(place) ? shown.status : sales::DocumentStatus::CANCELED))
            found.push_back(rows[place]);
    }
    return found;
}

}
