#pragma once

#include "exports/runs/booked_amounts.h"
#include "exports/runs/export_job.h"
#include "sales/document/archive_row.h"

#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

// Revenue that another invoice has booked already and that a final invoice contains once more.
struct Deduction {
    std::string invoice_number;
    std::vector<RateAmount> rates; // with the sign that they add with
};

struct BookedInvoice {
    BookedAmounts amounts;
    std::vector<Deduction> deductions;
    bool has_payment_without_invoice = false;

    // What the books gain by it.
    RateAmount sum() const;
};

// Reads many invoices as the books see them.
class BookedInvoices {
public:
    // All stored invoices, so that a final invoice finds those that asked for its down payments.
    BookedInvoices(const ExportJob& job, std::span<const sales::ArchiveRow> all);

    // In the order of the ids, each held only while it is used; one query, however many there are. The
    // snapshot of a damaged document is null.
    using Use = std::function<void(const std::string& id, const Json& snapshot, BookedInvoice& booked)>;
    void read(const std::vector<std::string>& ids, const Use& use);

private:
    void deduct(BookedInvoice& booked, const std::string& id);
    const BookedAmounts* find_down_payment(const std::string& number, const std::string& final_invoice);

    const ExportJob& job_;
    std::unordered_map<std::string, const sales::ArchiveRow*> by_number_;
    std::unordered_map<std::string, BookedAmounts> down_payments_;
};

}
