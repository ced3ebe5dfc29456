#pragma once

#include "database/store.h"
#include "sales/worth/archive_row.h"

#include <optional>
#include <string>
#include <vector>

namespace orvedo::finance {

// A dunning letter that was produced, with the invoice it reminds of.
struct StoredLetter {
    std::string id; // of the event
    std::string invoice_id; // of the document
    std::string invoice_number;
    int stage = 1;
    std::string date; // 2026-01-31
    std::string customer;
    double invoice_gross = 0.0;
    std::string currency = "EUR"; // of the invoice
    std::optional<double> fee; // as the letter asked for it; unset for older letters
    std::string pdf_path; // as stored: check it before opening

    std::string title() const; // "Stufe 2 zu RE-7"
};

// Newest first, one query. Throws when the database cannot be asked.
std::vector<StoredLetter> list_stored_letters(const database::SQLiteStore& store);
// The same in a list of documents.
std::vector<sales::ArchiveRow> list_letter_rows(const database::SQLiteStore& store);

}
