/*
 * Reads invoices from the older table and fills the same DatevInvoiceData that a stored invoice of
 * today gives. One function picks the numbers of a period, the other loads a single invoice by
 * such a number.
 */
#include "exports/datev/older_invoices.h"

#include "exports/datev/invoice_data.h"
#include "exports/runs/export_period.h"
#include "foundation/json_access.h"

namespace orvedo::exports {

std::vector<std::string> list_older_invoices(
    const sales::legacy::LegacyInvoices& invoices, const Period& period)
{
    std::vector<std::string> numbers;
    // Rows without a number are left out, as the number is the key for reading the details. The
    // order is that of list_invoices; nothing is sorted here.
    for (const auto& row : invoices.list_invoices())
        if (const auto number = text_at(row, "invoice_number");
            !number.empty() && is_in_period(period, text_at(row, "invoice_date")))
            numbers.push_back(number);
    return numbers;
}

DatevInvoiceData read_older_invoice(const sales::legacy::LegacyInvoices& invoices, const std::string& number)
{
    const auto details = invoices.get_invoice_with_full_details(number);
    const auto& header = object_at(details, "header");
    const auto& customer = object_at(details, "customer");
    DatevInvoiceData invoice;
    invoice.doc_id = invoice.invoice_number = number;
    // Keeps the day of a longer timestamp: "2026-04-01T08:00:00" becomes "2026-04-01".
    invoice.invoice_date = parse_date(text_at(header, "invoice_date").substr(0, 10));
    invoice.customer_number = text_at(header, "customer_number");
    invoice.customer_name = text_at(customer, "name");
    invoice.debtor_number = text_at(customer, "datev_debtor_number");
    // Set without looking for a file.
    invoice.xrechnung_status = XRECHNUNG_MISSING;
    invoice.booked.amounts = read_booked_amounts(
        {{"lines", list_at(details, "lines")}, {"invoice", {{"total", get(header, "total")}}}}, number);
    return invoice;
}

}
