#pragma once

#include "database/store.h"
#include "einvoice/incoming/finance_gate.h"

#include <unordered_map>

namespace orvedo::einvoice {

// What this computer has drawn from a received document. It may be deleted at any time.
std::filesystem::path drawing_folder(const std::string& document_id);

// Files are kept with the database in force. The user may bind another one while a worker still has this
// store.
bool holds_files_of(const database::SQLiteStore& store);

// In the transaction in which he gets another number: documents name their vendor by it.
void renumber_vendor(SQLite::Database& db, const std::string& former, const std::string& number);

struct IncomingFilter {
    std::vector<std::string> status;
    std::optional<std::string> vendor_number;
};

// Documents that others have sent, and what happened to each of them.
class IncomingDocuments {
public:
    explicit IncomingDocuments(const database::SQLiteStore& store) : store_(store) { }

    std::string upsert_incoming_document(const Json& document);
    // A new document with its first events, each a type and what it says: all of it is stored, or nothing.
    void add_incoming_document(const Json& document, const std::vector<std::pair<std::string, Json>>& events);
    // Writes these columns alone; false when there is no such document.
    bool change_incoming_document(const std::string& doc_id, const Json& changes);
    std::optional<Json> get_incoming_document(const std::string& doc_id) const;
    database::Records list_incoming_documents(const IncomingFilter& filter = {}) const;
    // Another document with the same number, date and sum, as "Rechnung 4711 von Holz GmbH"; empty without.
    // Many vendors send both XML and PDF. Their names differ once one of them is assigned to a stored vendor.
    // A rejected one is expected to come again, but not to be paid again.
    std::string find_sent_before(const std::string& doc_id) const;
    // With its events, files, drawings and links to bank transactions.
    void delete_incoming_document(const std::string& doc_id);

    static bool is_erechnung_incoming_source_type(std::string_view source_type);
    // E-invoices count in finance once they are valid and accepted.
    database::Records list_incoming_documents_operational(const IncomingFilter& filter = {}) const;

    long long append_incoming_document_event(
        const std::string& incoming_id, const std::string& event_type, const Json& meta = nullptr);
    database::Records list_incoming_document_events(const std::string& incoming_id,
        const std::vector<std::string>& event_types = {}, int limit = 0) const;
    // "GREEN", "YELLOW", "RED", "NO_XML_ATTACHMENT" or empty.
    std::string get_latest_incoming_validation_status(const std::string& incoming_id) const;
    // "ACCEPTED_FOR_FINANCE", "REJECTED_FOR_FINANCE" or "PENDING_ACCEPTANCE".
    std::string get_incoming_finance_acceptance_state(const std::string& incoming_id) const;
    // Both of every document that has any, in one query.
    std::unordered_map<std::string, FinanceGate> read_finance_gates() const;

    // Called by nothing yet: lists ask `list_incoming_documents_operational`.
    bool is_incoming_document_operationally_visible(const Json& document) const;

private:
    const database::SQLiteStore& store_;
};

}
