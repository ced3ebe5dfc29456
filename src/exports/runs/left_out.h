#pragma once

#include "exports/runs/export_job.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

// Which invoices belong to the job's company; every one without such a choice.
class CompanyFilter {
public:
    explicit CompanyFilter(const ExportJob& job);

    bool takes(const std::string& invoice_id) const;
    // It is left out whichever company is wanted.
    bool knows_no_company_of(const std::string& invoice_id) const;

private:
    std::string wanted_;
    std::unordered_map<std::string, std::string> companies_; // by invoice
};

// Issued invoices that no export of a period can hold, each with the reason, for the user.
std::vector<std::string> invoices_left_out(const ExportJob& job);

}
