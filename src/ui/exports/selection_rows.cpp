/*
 * Collects the rows a list offers for an export. For each wanted type it reads the documents,
 * replaces the customer by its label, works out the status to show and keeps what the filter
 * finds, each turned into a Json row by row_of. The marks of the documents are read once
 * beforehand and looked up by type and id.
 */
#include "ui/exports/selection_rows.h"

#include "finance/dunning/invoice_marks.h"
#include "finance/dunning/stored_letters.h"
#include "foundation/numbers.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/document_marks.h"
#include "sales/worth/document_list.h"
#include "sales/worth/preceding.h"

#include <functional>
#include <set>

namespace orvedo::ui {

namespace {

Json row_of(
    const sales::ArchiveRow& document, const std::string& shown_status, const sales::ArtifactFlags& files)
{
    const auto amount = signed_amount(document, document.gross);
    // amount is the text to display and amount_raw the number behind it; status and status_shown
    // pair up the same way. The status of a dunning letter is shown as it is, without a label
    // lookup.
    return {{"id", document.id}, {"doc_type", document.doc_type}, {"number", document.number},
        {"date", document.date}, {"customer", document.customer},
        {"amount", fixed_text(amount, 2) + " " + document.currency}, {"amount_raw", amount},
        {"status", document.doc_type == "DUNNING" ? shown_status : sales::get_status_label(shown_status)},
        {"status_shown", shown_status}, {"pdf", files.pdf}, {"xml", files.xml},
        {"zugferd", files.zugferd_xml || files.zugferd_hybrid_pdf}};
}

}

SelectionRows read_selection_rows(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& doc_type, const sales::ArchiveFilter& filter)
{
    const auto marks = sales::read_document_marks(repository);
    const parties::CustomerLabels labels(store);
    SelectionRows result;
    // Sorts descending by text, which for four digits is the order of the years, and drops
    // duplicates.
    std::set<std::string, std::greater<>> years;
    for (const std::string type :
        {sales::DocumentType::INVOICE, sales::DocumentType::OFFER, sales::DocumentType::OC, "DUNNING"}) {
        if (!doc_type.empty() && type != doc_type)
            continue;
        constexpr size_t YEAR_LENGTH = 4;
        auto documents
            = type == "DUNNING" ? finance::list_letter_rows(store) : repository.list_documents_strict(type);
        auto invoices = type == sales::DocumentType::INVOICE ? finance::read_invoice_marks(store, documents)
                                                             : finance::InvoiceMarks();
        for (auto& document : documents) {
            // The label has to be in place before is_found, which judges the document with it.
            document.customer = labels.label(document.customer_number, document.customer);
            // Years are gathered ahead of the filter, so a narrow filter does not shorten the list
            // of years. A date under four characters adds none.
            if (document.date.size() >= YEAR_LENGTH)
                years.insert(document.date.substr(0, YEAR_LENGTH));
            const auto shown_status = invoices[document.id].shown_status(document.status);
            if (!is_found(document, filter, shown_status))
                continue;
            // A document without marks gets default flags and still makes a row.
            const auto found = marks.find({type, document.id});
            result.rows.push_back(row_of(
                document, shown_status, found == marks.end() ? sales::ArtifactFlags() : found->second.files));
        }
    }
    result.years.assign(years.begin(), years.end());
    return result;
}

}
