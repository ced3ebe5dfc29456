#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

// Money received before a final invoice, as its row says. Some people enter a count as the invoice's number,
// and the number itself as reference.
struct DeductedPayment {
    std::string invoice; // that asked for it
    std::string reference;
    double tax_rate = 0.0;
    double gross = 0.0;

    bool operator==(const DeductedPayment&) const = default;
};

// "2 % within 7 days".
struct CashDiscount {
    int days = 0;
    double percent = 0.0;
    double base = 0.0; // gross, of which it is taken; 0 for the whole invoice

    // What it comes to, in cents, where so much is asked for.
    long long cents_of(long long asked) const;
    bool operator==(const CashDiscount&) const = default;
};

// One stored document in a list, of whichever type. Each has an id, a number, a status and a currency.
struct ArchiveRow {
    std::string id; // under which other records know it
    std::string snapshot_id; // of the stored version
    std::string doc_type;
    std::string number;
    std::string date;
    std::string customer;
    std::string customer_number;
    double gross = 0.0;
    double net = 0.0;
    double tax = 0.0;
    double claim = 0.0; // gross less prepayments; below zero when money is to be paid back
    std::string type_code; // of an invoice, UNTDID 1001
    std::string variant; // of an invoice: "STANDARD", "DOWN_PAYMENT", …
    std::string preceding_number; // the invoice that this one corrects or cancels
    std::string preceding_effect; // what it does to that one, see PrecedingEffect
    std::vector<DeductedPayment> deducted; // of an invoice
    std::vector<CashDiscount> cash_discounts; // that an invoice offers for early payment
    std::string status;
    std::string due_date; // for offers the end of validity
    std::string currency = "EUR";
    std::string created_at;
    std::string updated_at;
};

// What a list shows; everything left empty does not filter.
struct ArchiveFilter {
    std::string year;
    std::vector<std::string> status; // one of these
    std::string search; // in number and customer
    std::string customer; // in his name or number
    std::string customer_number;
    std::vector<std::string> former_numbers = {}; // of that customer: older documents name him by them
    std::string date_from; // 2026-01-31
    std::string date_to;
};

// A dunning letter that was produced.
struct DunningArchiveRow {
    std::string doc_id; // of the dunning event
    std::string number;
    std::string date;
    std::string customer;
    double gross = 0.0; // of the invoice
    std::string status = "Erstellt";
    std::string pdf_path;
};

ArchiveRow extract_archive_row(const Json& snapshot, const std::string& doc_type);
bool archive_filter_matches(const ArchiveRow& row, const ArchiveFilter& filter);

}
