#pragma once

#include "exports/runs/booked_amounts.h"
#include "exports/runs/export_job.h"
#include "sales/worth/invoice_worth.h"

#include <functional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

// Revenue of another invoice that this one takes back: it contains a down payment once more, or stands in the
// other one's place. The cancellation of a final invoice gives it back.
struct Deduction {
    std::string invoice_number;
    std::vector<RateAmount> rates; // with the sign that they add with
    bool replaces = false;
};

struct BookedInvoice {
    BookedAmounts amounts;
    std::vector<Deduction> deductions;
    bool has_payment_without_invoice = false;
    std::vector<sales::BookedTaking> taken_back; // what the registry of exports has to remember

    // What the books gain by it.
    RateAmount sum() const;
};

// Reads many invoices as the books see them: the one answer for the booking batch and for every sum in a
// list.
class BookedInvoices {
public:
    // All stored invoices, so that each finds those that it names.
    BookedInvoices(const ExportJob& job, std::span<const sales::ArchiveRow> all);

    // In the order of the ids, each held only while it is used; one query, however many there are. The
    // snapshot of a damaged document is null.
    using Use = std::function<void(const std::string& id, const Json& snapshot, BookedInvoice& booked)>;
    void read(const std::vector<std::string>& ids, const Use& use);

    // What the books gain by an issued invoice, gross.
    Decimal revenue(const std::string& id) const;

private:
    void add_deductions(BookedInvoice& booked, size_t place);
    const std::vector<RateAmount>& taken_rates(size_t entry);
    void split_by_rate(const std::vector<size_t>& entries);
    const BookedAmounts& amounts_of(size_t place);

    const ExportJob& job_;
    std::span<const sales::ArchiveRow> all_;
    std::unordered_map<std::string_view, size_t> places_; // by id
    sales::InvoiceWorths worths_;
    std::unordered_map<size_t, std::vector<size_t>> taken_by_; // places in `worths_.taken`
    std::unordered_map<size_t, std::vector<size_t>> deducted_from_; // by chain
    std::unordered_map<size_t, std::vector<RateAmount>> taken_rates_;
    std::unordered_map<size_t, BookedAmounts> amounts_;
};

}
