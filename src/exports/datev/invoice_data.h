#pragma once

#include "exports/datev/booking_rows.h"
#include "exports/runs/export_job.h"
#include "exports/runs/stored_files.h"
#include "sales/document/archive_row.h"

#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

inline constexpr const char* XRECHNUNG_PRESENT = "XRECHNUNG_PRESENT";
inline constexpr const char* XRECHNUNG_MISSING = "XRECHNUNG_MISSING";

// Turns stored invoices into what the books need of them.
class InvoiceReader {
public:
    // All stored invoices, so that a final invoice finds those that asked for its down payments.
    InvoiceReader(const ExportJob& job, const StoredFiles& files, std::span<const sales::ArchiveRow> all);

    // In their order, each held only while it is used; one query, however many there are. The second argument
    // warns; what blocks stands in the invoice's amounts.
    using Use = std::function<void(DatevInvoiceData& invoice, std::vector<DatevIssue>& warnings)>;
    void read(const std::vector<std::string>& ids, const Use& use);

private:
    DatevInvoiceData from_snapshot(const std::string& id, const Json& snapshot) const;
    void deduct(DatevInvoiceData& invoice, std::vector<DatevIssue>& warnings);
    const BookedAmounts* find_down_payment(const std::string& number, const std::string& final_invoice);

    const ExportJob& job_;
    const StoredFiles& files_;
    std::unordered_map<std::string, const sales::ArchiveRow*> by_number_;
    std::unordered_map<std::string, BookedAmounts> down_payments_;
};

}
