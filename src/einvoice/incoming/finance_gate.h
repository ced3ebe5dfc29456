#pragma once

#include "database/store.h"

#include <string>
#include <string_view>

// Received e-invoices count in finance once they were found valid and the user has released them. The newest
// decision holds.
namespace orvedo::einvoice {

inline constexpr const char* PENDING_ACCEPTANCE = "PENDING_ACCEPTANCE";
inline constexpr const char* ACCEPTED_FOR_FINANCE = "ACCEPTED_FOR_FINANCE";
inline constexpr const char* REJECTED_FOR_FINANCE = "REJECTED_FOR_FINANCE";

struct FinanceGate {
    std::string acceptance = PENDING_ACCEPTANCE;
    std::string
        validation; // "GREEN", "YELLOW", "RED", "NO_XML_ATTACHMENT"; empty while nobody has checked it
    bool was_released = false; // once, whatever was decided since

    bool is_open() const { return acceptance == ACCEPTED_FOR_FINANCE && validation == "GREEN"; }
};
FinanceGate read_finance_gate(const database::SQLiteStore& store, const std::string& document_id);

// "Freigegeben", "Abgelehnt", "Ausstehend"; an unknown code as it is.
std::string acceptance_text(std::string_view acceptance);
// "Grün", "Gelb", "Rot", "Kein XML-Anhang" or "—".
std::string validation_text(std::string_view validation);

// Why the document cannot be released, rejected or deleted, in words for the user; empty when it can.
std::string refusal_to_accept(const Json& document, const FinanceGate& gate);
std::string refusal_to_reject(const Json& document, const FinanceGate& gate);
std::string refusal_to_delete(const Json& document, const FinanceGate& gate);

// Both look at the stored state again and answer the refusal. The source says where the user decided.
std::string accept_for_finance(
    const database::SQLiteStore& store, const std::string& document_id, const std::string& source);
std::string reject_for_finance(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& source, const std::string& reason = "manual_review_decision");

}
