/*
 * Decides which invoices belong to the job's company, and lists issued ones that drop out for an
 * unreadable date or a missing company. An invoice gets at most one line, even if both reasons
 * hold.
 */
#include "exports/runs/left_out.h"

#include "exports/runs/export_period.h"
#include "exports/runs/listed_documents.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_reader.h"

namespace orvedo::exports {

CompanyFilter::CompanyFilter(const ExportJob& job) : wanted_(job.company_id)
{
    // Without a wanted company the map stays empty: takes then accepts every invoice, and
    // knows_no_company_of is false for each.
    if (!wanted_.empty())
        companies_ = sales::read_invoice_companies(*job.source.documents);
}

bool CompanyFilter::takes(const std::string& invoice_id) const
{
    const auto found = companies_.find(invoice_id);
    return wanted_.empty() || (found != companies_.end() && found->second == wanted_);
}

bool CompanyFilter::knows_no_company_of(const std::string& invoice_id) const
{
    const auto found = companies_.find(invoice_id);
    return found != companies_.end() && found->second.empty();
}

std::vector<std::string> invoices_left_out(const ExportJob& job)
{
    const CompanyFilter company(job);
    std::vector<std::string> lines;
    for (const auto& row : list_invoices(job.source)) {
        if (!sales::is_issued(row.status))
            continue;
        const bool is_of_none = company.knows_no_company_of(row.id);
        // An unreadable date fits no period, so the period is not asked. Invoices of another
        // company are passed over in silence.
        if (iso_day(row.date).empty() && (is_of_none || company.takes(row.id)))
            lines.push_back("Rechnung " + row.number + ": Ihr Datum „" + row.date + "“ ist nicht lesbar.");
        else if (is_of_none && is_in_period(job.period, row.date))
            lines.push_back("Rechnung " + row.number + ": Sie gehört zu keiner gespeicherten Firma.");
    }
    return lines;
}

}
