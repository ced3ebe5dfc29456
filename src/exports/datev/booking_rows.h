#pragma once

#include "exports/datev/booking_row.h"
#include "exports/datev/layouts.h"
#include "exports/datev/preflight.h"
#include "exports/runs/booked_invoices.h"
#include "foundation/json.h"
#include "foundation/time.h"

#include <optional>
#include <string>
#include <vector>

namespace orvedo::exports {

// One invoice as the books see it.
struct DatevInvoiceData {
    std::string doc_id;
    std::string snapshot_id;
    std::string invoice_number;
    std::optional<Date> invoice_date;
    std::optional<Date> served_until; // when the work was done
    std::string currency = "EUR";
    std::string status;
    std::string mandant_label; // the company that has written it
    std::string customer_number;
    std::string customer_name;
    std::string debtor_number; // as the invoice carries it
    Json buyer; // what else it says of him, as stored: most invoices never need it
    std::string xrechnung_status;
    std::string corrected_number; // the invoice that a correction invoice replaces
    BookedInvoice booked;
};

// An invoice's number that the receiving software would not take as it is.
struct NumberChange {
    std::string original;
    std::string exported;
};

struct BelegfeldNormalization {
    std::string value;
    std::vector<DatevIssue> blockers;
    std::vector<DatevIssue> warnings;
    std::optional<NumberChange> mapping;
};

// Letters, digits, "_", "/" and "-" alone. A longer number keeps its beginning and gets digits of its own,
// the same in every run; with the strategy "error_on_overflow" it blocks.
BelegfeldNormalization normalize_belegfeld_1(
    const std::string& invoice_number, int max_len, const std::string& strategy);

struct BookingText {
    std::string invoice_number;
    std::string customer_name;
    std::string vat_rate;
    std::string vat_key;
};
// Why no VAT is charged, where that belongs on an account of its own: "§ 13b". The settings know one for all.
std::string untaxed_as(const RateAmount& amount);

// Replaces {invoice_number} and the like. A template that names anything else gives the usual text.
std::string render_booking_text(const std::string& booking_template, const BookingText& values);

struct MappedInvoice {
    std::vector<BookingRow> rows;
    std::vector<DatevIssue> blockers;
    std::vector<DatevIssue> warnings;
    std::optional<NumberChange> normalization;
};

// One row for each VAT rate, and the deductions turned round. With a blocker no row may be used.
MappedInvoice map_invoice_to_booking_rows(const DatevInvoiceData& invoice, const std::string& debtor_account,
    const DatevSettings& settings, const BookingLayout& layout);

// The fee of a reminder; the invoice's number and date are those of the letter.
BookingRow map_dunning_fee(const DatevInvoiceData& letter, const Decimal& fee, int stage,
    const std::string& debtor_account, const DatevSettings& settings, const BookingLayout& layout);

// "ddMM", "ddMMyy" or "ddMMyyyy"; empty for any other format.
std::string format_belegdatum(Date date, std::string_view format_name);

// The full layout writes accounts at their full length: 8400 is 840000 for six digits.
std::string full_length_account(std::string account, int account_length);

}
