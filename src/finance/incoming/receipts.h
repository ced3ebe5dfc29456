#pragma once

#include "einvoice/incoming/finance_gate.h"
#include "finance/incoming/receipt_terms.h"

#include <optional>
#include <vector>

namespace orvedo::finance {

// A received document as the lists of finance and of the inbox show it.
struct Receipt {
    Json document; // as it is stored
    einvoice::FinanceGate gate;
    int links = 0; // to bank transactions
    std::string file_kind; // "RAW_PDF" for the file that shows it best, "—" without any
    std::string file_name; // the one that the user knows

    std::string id() const;
    bool is_einvoice() const;
    // Scans and photos get their data by hand.
    bool is_manual() const;
    // E-invoices count once they are valid and released.
    bool is_in_books() const { return !is_einvoice() || gate.is_open(); }
    MetadataState metadata() const { return metadata_state(document, links > 0); }
};

// All of them, newest first, in three queries however many there are. Meant for a worker.
std::vector<Receipt> read_receipts(const database::SQLiteStore& store);

// "E-Rechnung XML" for "EINV_XML"; an unknown type as it is stored.
std::string source_type_text(std::string_view source_type);
// "119.00 EUR", in the document's own currency; "—" for an amount that is not known.
std::string receipt_amount_text(const Json& amount, const Json& document);
// The payable amount, else the gross one.
std::string receipt_amount_text(const Json& document);
// "Holz GmbH (Nr. L-7)"
std::string vendor_text(const Json& document);
// The day of a time stamp, "—" without one.
std::string day_of(const std::string& time);

// What a document's files are stored as, the most telling first.
std::vector<std::string> artifact_kinds(std::string_view source_type);
// The newest report on the document's validation; nothing when there is none below the program's own folders.
std::optional<std::filesystem::path> find_validation_report(
    const database::SQLiteStore& store, const std::string& document_id);

}
