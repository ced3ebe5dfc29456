#pragma once

#include "database/store_banking.h"
#include "database/store_interface.h"

#include <SQLiteCpp/Database.h>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>

namespace orvedo::database {

// The store refuses what it was given. The text is the reason; engine errors stay SQLite::Exception.
struct StoreError : std::runtime_error {
    using std::runtime_error::runtime_error;
};
// The file is no database: nothing is read from it and nothing written.
struct StoreDisabled : StoreError {
    using StoreError::StoreError;
};
// The bank transaction is already linked to that document.
struct DuplicateLink : StoreError {
    using StoreError::StoreError;
};
// A recurring series has already drafted its document of that period.
struct DuplicateSeriesPeriod : StoreError {
    using StoreError::StoreError;
};

struct StoreOptions {
    std::filesystem::path snapshots_dir; // "snapshots" beside the database when empty
    bool read_only = false;
    bool shared_mode = false; // several workstations use the file
};

// Which of the checked texts another record of the master data carries already.
struct Similar {
    bool name_zip = false;
    bool email = false;
    bool vat_id = false;

    bool any() const { return name_zip || email || vat_id; }
};
struct SimilarQuery {
    std::string name;
    std::string zip_code;
    std::string email;
    std::string vat_id;
    std::string exclude_number; // the record being edited
};

struct CustomerName {
    std::string customer_number;
    std::string name;
};

struct SnapshotFilter {
    std::string doc_type;
    std::string status;
    int limit = 200;
    int offset = 0;
};

struct ArchiveFilter {
    std::string date_from; // 2026-01-31
    std::string date_to;
    std::string customer_number;
};

struct VendorCandidate {
    std::string vendor_number;
    std::string name;
    int score = 0;
    std::string match_reason;
    Json vendor;
};
struct Counterparty {
    std::string name;
    std::string iban;
    std::string iban_raw; // as the bank's export had it, before validation
};

struct BankImportResult {
    std::string status; // "SUCCESS", "WARNING" or "ERROR"
    int total = 0;
    int imported = 0;
    int duplicates = 0;
    int errors = 0;
    std::string logs; // a JSON list of lines
};

struct IncomingFilter {
    std::vector<std::string> status;
    std::optional<std::string> vendor_number;
};

struct SeriesRun {
    std::string status; // "created", "skipped" or "failed"
    std::string created_doc_type;
    std::string created_doc_id;
    std::string snapshot_id;
    std::string message;
    std::string run_date; // today when empty
};

// A legacy invoice by its row id or its number.
using InvoiceRef = std::variant<long long, std::string>;

// The document store on one database file. It keeps no connection: every operation opens its own, works in
// one transaction and closes it, so that any thread may use the store. Records are JSON objects whose keys
// are the column names.
class SQLiteStore : public IRepo {
public:
    // Creates or upgrades the file unless the store is read-only. A file that is no database switches the
    // store off; it is left as it is.
    explicit SQLiteStore(std::filesystem::path db_path, StoreOptions options = {});

    const std::filesystem::path& db_path() const { return db_path_; }
    const std::filesystem::path& snapshots_dir() const { return options_.snapshots_dir; }
    bool read_only() const { return options_.read_only; }
    bool shared_mode() const { return options_.shared_mode; }
    // False on the working copy of a team checkout: only this workstation uses it.
    bool effective_shared_mode() const { return effective_shared_mode_; }
    // Why the store is switched off; empty while it works.
    const std::string& disabled_reason() const { return disabled_reason_; }

    // A connection for statements of the caller's own; waits that long for another one's lock.
    SQLite::Database conn(double timeout_sec = 30.0) const;
    // For reads that must not stall the window.
    SQLite::Database conn_readonly_fast(double timeout_sec = 2.0) const;

    // Facts about the file itself.
    std::optional<std::string> get_meta(const std::string& key) const;
    void set_meta(const std::string& key, const std::string& value);

    // Preferences that travel with the data.
    std::string get_setting(const std::string& key, const std::string& fallback = {}) const;
    void set_setting(const std::string& key, const std::string& value);

    // Customers
    void upsert_customer(const Customer& customer) override;
    std::optional<Customer> find_customer(const std::string& customer_number) const override;
    // The first active customer of that name, letter case aside.
    std::optional<Customer> find_customer_by_name(const std::string& name) const;
    std::vector<Customer> list_customers() const override;
    std::vector<Customer> list_active_customers() const { return list_customers(); }
    std::vector<CustomerName> list_customer_names() const;
    Similar exists_similar_customer(const SimilarQuery& query) const;
    void delete_customer(const std::string& identifier) override;
    void archive_customer(const std::string& identifier) { delete_customer(identifier); }
    void restore_customer(const std::string& identifier) override;
    // That one alone: by its number, or by its name among those without a number.
    void delete_customer(const Customer& customer);
    void restore_customer(const Customer& customer);
    std::vector<Customer> list_deleted_customers() const override;
    std::vector<Customer> list_archived_customers() const { return list_deleted_customers(); }

    // Own companies
    void upsert_supplier(const Supplier& supplier) override;
    std::optional<Supplier> get_supplier() const override;
    std::optional<Supplier> get_supplier_profile(const std::string& profile_name) const;
    std::vector<Supplier> list_suppliers() const;
    void delete_supplier(const std::string& name) override;
    Records list_deleted_suppliers() const override;
    void restore_supplier(const std::string& name) override;

    // Vendors
    void upsert_vendor(const Json& vendor);
    enum class Vendors { active, archived, all };
    Records list_vendors(Vendors which = Vendors::active) const;
    Records list_active_vendors() const { return list_vendors(); }
    Records list_archived_vendors() const { return list_vendors(Vendors::archived); }
    std::optional<Json> get_vendor_by_number(const std::string& vendor_number) const;
    std::optional<Json> get_vendor_by_id(const std::string& vendor_id) const;
    void archive_vendor(const std::string& identifier);
    void restore_vendor(const std::string& identifier);
    Similar exists_similar_vendor(const SimilarQuery& query) const;
    std::vector<VendorCandidate> find_vendor_candidates_for_bank_tx(
        const Counterparty& counterparty, int limit = 5) const;

    // Bank accounts and statement imports
    void init_default_profile();
    Records get_bank_profiles() const;
    long long upsert_bank_profile(const Json& profile);
    // Nothing when the file has been imported already.
    std::optional<long long> create_bank_import_run(
        const std::string& file_name, const std::string& file_hash);
    void update_bank_import_run(long long run_id, const BankImportResult& result);
    Records list_bank_import_runs() const;

    // Bank transactions
    // False for a transaction that is stored already.
    bool upsert_bank_transaction(const Json& transaction);
    Records list_bank_transactions(long long profile_id = 0) const;
    Records list_unmatched_bank_transactions(long long profile_id) const;

    // Payments of outgoing invoices and incoming documents
    long long create_bank_tx_link(long long tx_id, const std::string& target_id, double amount,
        const std::string& target_type = TARGET_TYPE_OUTGOING_INVOICE);
    void delete_bank_tx_link(long long link_id);
    void delete_bank_tx_link_by_target(long long tx_id, const std::string& target_id,
        const std::string& target_type = TARGET_TYPE_OUTGOING_INVOICE);
    Records list_bank_transactions_for_target(
        const std::string& target_type, const std::string& target_id) const;
    Records get_links_for_bank_tx(long long tx_id) const;
    Records get_bank_tx_links_for_target(const std::string& target_type, const std::string& target_id) const;
    int count_bank_tx_links_for_target(const std::string& target_type, const std::string& target_id) const;
    // What has been paid on each invoice; 0 for those without a payment.
    std::map<std::string, double> sum_allocated_for_invoices(
        const std::vector<std::string>& invoice_ids) const;
    double sum_allocated_for_invoice(const std::string& invoice_id) const;

    // Incoming documents
    std::string upsert_incoming_document(const Json& document);
    std::optional<Json> get_incoming_document(const std::string& doc_id) const;
    Records list_incoming_documents(const IncomingFilter& filter = {}) const;
    static bool is_erechnung_incoming_source_type(std::string_view source_type);
    // E-invoices count in finance once they are valid and accepted.
    bool is_incoming_document_operationally_visible(const Json& document) const;
    Records list_incoming_documents_operational(const IncomingFilter& filter = {}) const;
    void delete_incoming_document(const std::string& doc_id);
    double sum_allocated_for_incoming_document(const std::string& doc_id) const;
    long long append_incoming_document_event(
        const std::string& incoming_id, const std::string& event_type, const Json& meta = nullptr);
    Records list_incoming_document_events(const std::string& incoming_id,
        const std::vector<std::string>& event_types = {}, int limit = 0) const;
    // "GREEN", "YELLOW", "RED", "NO_XML_ATTACHMENT" or empty.
    std::string get_latest_incoming_validation_status(const std::string& incoming_id) const;
    // "ACCEPTED_FOR_FINANCE", "REJECTED_FOR_FINANCE" or "PENDING_ACCEPTANCE".
    std::string get_incoming_finance_acceptance_state(const std::string& incoming_id) const;

    // Recurring series
    long long upsert_series_template(const Json& series);
    std::optional<Json> get_series_template(long long series_id) const;
    std::optional<Json> get_series_template_by_source(
        const std::string& source_doc_type, const std::string& source_doc_id) const;
    std::optional<Json> get_series_last_run(long long series_id) const;
    Records list_series_runs(long long series_id, int limit = 10) const;
    Records list_due_series_templates(int limit = 5, const std::string& as_of_date = {}) const;
    // Moves the series on to its next due date when the run was created or skipped.
    long long register_series_run(long long series_id, const SeriesRun& run);
    long long skip_series_template_due(
        long long series_id, const std::string& reason = "manuell übersprungen");

    // Snapshots as plain records; sales documents are kept by the sales repository.
    std::string insert_snapshot(const Json& snapshot);
    std::optional<Json> get_snapshot(const std::string& snapshot_id) const;
    Records list_snapshots(const SnapshotFilter& filter) const;
    Records list_snapshots() const override { return list_snapshots(SnapshotFilter{}); }

    // Invoices of the first program generation, on databases that still have them
    std::optional<Invoice> get_invoice_by_number(const std::string& invoice_number) const override;
    std::optional<Invoice> load_current_invoice() const override;
    void save_current_invoice(Invoice invoice) override;
    std::string snapshot_invoice(const Invoice& invoice) const override;
    Records list_document_allowances(const std::string& invoice_number) const override;
    Records list_document_charges(const std::string& invoice_number) const override;
    void save_document_allowances(const std::string& invoice_number, const Records& items) override;
    void save_document_charges(const std::string& invoice_number, const Records& items) override;
    Records list_line_allowances(long long line_id) const override;
    Records list_line_charges(long long line_id) const override;
    Records list_invoices() const override;
    // Null on a database without such invoices.
    Json get_invoice_with_full_details(const InvoiceRef& invoice) const;
    Records list_invoices_for_archive(const ArchiveFilter& filter = {}) const;
    std::optional<std::filesystem::path> get_invoice_pdf_path(const std::string& doc_id) const;

private:
    struct IndexedVendor;
    std::shared_ptr<const std::vector<IndexedVendor>> active_vendors() const;

    std::filesystem::path db_path_;
    StoreOptions options_;
    bool effective_shared_mode_ = false;
    std::string disabled_reason_;

    // Matching a bank statement asks for the vendors at each of its transactions.
    mutable std::mutex vendors_mutex_;
    mutable std::shared_ptr<const std::vector<IndexedVendor>> indexed_vendors_;
    mutable long long indexed_revision_ = -1;
};

}
