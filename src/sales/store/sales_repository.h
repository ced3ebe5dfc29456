#pragma once

#include "database/connection.h"
#include "database/multi_user_state.h"
#include "foundation/json.h"
#include "sales/document/document_records.h"
#include "sales/document/errors.h"
#include "sales/document/lifecycle.h"
#include "sales/files/checkout_journal.h"
#include "sales/files/document_files.h"
#include "sales/worth/archive_row.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::sales {

struct DocumentIdentity;
struct StoredDocument;

// The repository is read-only, or the user or the document's status does not allow it.
class PermissionError : public SalesError {
public:
    using SalesError::SalesError;
};
// Somebody else has stored another version of the document in the meantime.
class SaveConflict : public SalesError {
public:
    using SalesError::SalesError;
};
class MissingFile : public SalesError {
public:
    using SalesError::SalesError;
};
// The database did not take the write; nothing of it is stored there.
class StorageError : public SalesError {
public:
    StorageError(const std::string& message, std::filesystem::path recovery_copy = {})
        : SalesError(message), recovery_copy_(std::move(recovery_copy))
    {
    }
    // The document as it should have been saved; empty when not even that could be written.
    const std::filesystem::path& recovery_copy() const { return recovery_copy_; }

private:
    std::filesystem::path recovery_copy_;
};

struct SalesBinding {
    std::filesystem::path db_path; // empty: the local database
    bool use_db = true;
    bool read_only = false;
    bool shared_mode = false;
    std::optional<database::AuthContext> auth;
    // Set for the working copy of a team checkout: every committed write is entered there.
    std::shared_ptr<CheckoutJournal> checkout_journal;
};

struct SaveOptions {
    std::string doc_type; // empty: as the snapshot says
    // The version the user worked on: its snapshot id, or "" for a new document. When another version is
    // stored by now, the save is refused with SaveConflict instead of replacing it. Unset: no such check.
    std::optional<std::string> based_on;
    // The user wants another status. Without it a draft never replaces what is no draft any more.
    bool changes_status = false;
    // Writes something more in the same transaction: both are stored or none. Only a database runs it.
    std::function<void(SQLite::Database& db, const Json& snapshot)> together_with = {};
};

struct SaveIssue {
    std::string code;
    std::string message; // German
    Json details = Json::object();
};

struct SnapshotSaveReceipt {
    std::string doc_id;
    std::string snapshot_id;
    std::string thread_id;
    std::string doc_type;
    std::string status;
    std::string saved_to; // "DB", or "JSON" while the database cannot be used
    std::string pdf_path;
    Json settled_before; // a record, see SettledBefore
    // Set when a team checkout has stored the document but could not enter it in its journal.
    std::string journal_error;
};

// A change made while the database could not be used, which it then could not take.
struct RefusedTakeover {
    std::string doc_type;
    std::string doc_id;
    std::string reason; // German
    std::filesystem::path kept_in;
};

struct BackendStatus {
    std::filesystem::path db_path;
    bool use_db = false;
    bool use_json = true;
    Json last_db_error; // `stage`, `reason` and `timestamp`, or null
    std::vector<RefusedTakeover> not_taken_over;
};

// The one store of offers, order confirmations and invoices. A document is known by its type and its business
// number and has one current version. Every operation opens its own database connection and may run on any
// thread. While the local database cannot be opened, documents are kept as JSON files and taken over into the
// database the next time it can be.
class SalesRepository {
public:
    explicit SalesRepository(SalesBinding binding = {});

    const std::filesystem::path& db_path() const { return binding_.db_path; }
    bool use_db() const { return use_db_; }
    bool shared_mode() const { return binding_.shared_mode; }
    bool read_only() const { return read_only_; }
    void set_auth_context(std::optional<database::AuthContext> auth);
    BackendStatus get_backend_status() const;
    // Looks anew whether the database can be used; it may have been locked or unreachable at the start.
    bool check_backend_availability();

    // For the working copy of a team checkout: whether changes can be entered in its journal, and why the
    // last one could not. Empty when all is well.
    std::string prepare_journal() const;
    SaveIssue journal_error() const;
    void clear_journal_error();

    // Only some roles issue an invoice. Throws a PermissionError, which also enters the audit trail, so that
    // nobody answers questions for nothing; saving asks again.
    void check_approval(const Json& document, const std::string& new_status) const;

    // Documents of every type. Saving writes the document's identity into the snapshot. A stored invoice that
    // is final keeps its number and status and leaves an audit row whenever it is saved.
    SnapshotSaveReceipt save_document_snapshot(Json& snapshot, const SaveOptions& options = {});
    std::optional<Json> get_document_snapshot(const std::string& doc_type, const std::string& doc_id) const;
    // The same, and also dunning letters: the invoice with the letter's number and date.
    std::optional<Json> load_document(const std::string& doc_type, const std::string& doc_id) const;
    // `together_with` as in SaveOptions, while the document is still there.
    bool delete_document(const std::string& doc_type, const std::string& doc_id,
        const std::function<void(SQLite::Database& db)>& together_with = {});
    // True when the number is taken, however its separators are written: by a stored document, or by one that
    // a customer has in hand while a restored backup knows nothing of it.
    bool document_exists(const std::string& doc_type, const std::string& doc_id) const;
    // The document that has taken it, as the customer has it.
    std::optional<Json> find_number_holder(const std::string& doc_type, const std::string& number) const;
    // The office counts on while somebody works on the way: his numbers never meet its own.
    static constexpr std::string_view CHECKOUT_MARK = "-M";
    // Asks for one number after the other until it gets one that no document has; at most 50 times. In a team
    // checkout the number ends with the mark.
    std::optional<std::string> first_free_number(
        const std::string& doc_type, const std::function<std::string()>& next_number) const;
    // The ids of documents that begin so, without the mark of a checkout.
    std::vector<std::string> ids_with_prefix(const std::string& doc_type, const std::string& prefix) const;

    // An unsaved copy without number and dates.
    static Json build_template_from_snapshot(const Json& snapshot);

    // Lists, newest first.
    std::vector<ArchiveRow> list_documents(
        const std::string& doc_type, const ArchiveFilter& filter = {}) const;
    // Only what the database holds; throws when it cannot be asked.
    std::vector<ArchiveRow> list_documents_strict(
        const std::string& type, const ArchiveFilter& filter = {}) const;
    std::vector<ArchiveRow> list_invoices_for_archive_strict(const ArchiveFilter& filter = {}) const
    {
        return list_documents_strict(DocumentType::INVOICE, filter);
    }

    // PDF files that older versions kept under fixed names; nothing when there is none.
    std::optional<std::filesystem::path> resolve_pdf_path(
        const std::string& doc_type, const std::string& doc_id) const;
    std::optional<std::filesystem::path> get_dunning_pdf_path(const std::string& dunning_id) const;
    std::optional<std::filesystem::path> get_latest_dunning_pdf_path(const std::string& invoice_id) const;

    // Which document followed from which.
    bool create_document_link(const DocumentLink& link);
    std::vector<LinkedDocument> list_document_links(
        const std::string& doc_type, const std::string& doc_id) const;

    // Files that the user keeps with a document.
    DocumentAttachment add_document_attachment(const std::string& doc_type, const std::string& doc_id,
        const std::filesystem::path& source_file, const AttachmentMetadata& metadata = {});
    bool remove_document_attachment(const std::string& attachment_id);
    std::vector<DocumentAttachment> list_document_attachments(
        const std::string& doc_type, const std::string& doc_id) const;
    std::optional<DocumentAttachment> resolve_document_attachment(const std::string& attachment_id) const;

    // Called by nothing yet: the program saves, reads, lists and deletes every type by what stands above.
    std::string create_offer(Json& snapshot) { return save_offer(snapshot); }
    std::string create_oc(Json& snapshot) { return save_oc(snapshot); }
    std::string save_offer(Json& snapshot);
    std::string save_oc(Json& snapshot);
    std::optional<Json> get_offer(const std::string& offer_id) const;
    std::optional<Json> get_oc(const std::string& oc_id) const;
    std::vector<OfferListRow> list_offers(const SalesListFilter& filter = {}) const;
    std::vector<OcListRow> list_ocs(const SalesListFilter& filter = {}) const;
    bool update_offer(const std::string& offer_id, Json& snapshot);
    bool update_oc(const std::string& oc_id, Json& snapshot);
    bool delete_offer(const std::string& offer_id);
    bool delete_oc(const std::string& oc_id);
    std::string convert_offer_to_oc(const std::string& offer_id);
    bool can_edit_document(const std::string& doc_id) const;
    bool can_delete_document(const std::string& doc_id) const;
    // A stored copy of an invoice as a draft with a number of its own; answers that number.
    std::optional<std::string> duplicate_document(const std::string& doc_id);
    std::vector<ArchiveRow> list_invoices_for_archive(const ArchiveFilter& filter = {}) const
    {
        return list_documents(DocumentType::INVOICE, filter);
    }
    std::vector<ArchiveRow> list_offers_for_archive(const ArchiveFilter& filter = {}) const
    {
        return list_documents(DocumentType::OFFER, filter);
    }
    std::vector<ArchiveRow> list_ocs_for_archive(const ArchiveFilter& filter = {}) const
    {
        return list_documents(DocumentType::OC, filter);
    }
    std::vector<DunningArchiveRow> list_dunnings_for_archive(const ArchiveFilter& filter = {}) const;
    std::optional<std::filesystem::path> get_invoice_pdf_path(const std::string& doc_id) const;
    int count_document_attachments(const std::string& doc_type, const std::string& doc_id) const;
    bool open_document_attachment(const std::string& attachment_id) const;
    void set_read_only(bool read_only) { read_only_ = read_only; }

private:
    void ensure_write_allowed(const std::string& operation);
    void note_db_error(const std::string& stage, const std::string& reason);
    bool open_database();
    SQLite::Database connect(database::Access access) const;
    std::string effective_role() const;

    SnapshotSaveReceipt save(Json& snapshot, const SaveOptions& options);
    std::optional<StoredDocument> store(
        const DocumentIdentity& identity, Json& snapshot, const SaveOptions& options);
    std::optional<Json> opened_copy(SQLite::Database& db, const DocumentIdentity& identity,
        const std::optional<StoredDocument>& stored, const SaveOptions& options) const;
    std::optional<StoredDocument> store_in_file(
        const DocumentIdentity& identity, const Json& snapshot, const SaveOptions& options);
    void check_change(const DocumentIdentity& identity, const std::optional<StoredDocument>& previous,
        const SaveOptions& options) const;
    void copy_to_file(const DocumentIdentity& identity, const Json& snapshot,
        const std::optional<StoredDocument>& previous) const;
    bool remove_stored(const std::string& doc_type, const std::string& doc_id,
        const std::function<void(SQLite::Database& db)>& together_with = {});
    void take_over_pending();
    void take_over_link(const Json& record);
    bool changed_since(const PendingChange& change) const;
    std::string journal(const std::vector<DirtyEntity>& entities);
    std::string note_journal_error(const char* code, const std::string& error);
    std::string stored_id(const std::string& doc_type, const std::string& doc_id) const;
    std::optional<Json> find_in_database(const std::string& doc_type, const std::string& doc_id) const;
    std::optional<Json> load_dunning(const std::string& dunning_id) const;
    bool put_link(const Json& record);
    void sync_document_links(const Json& former, const Json& snapshot);
    void end_mirrored_links(const std::string& doc_type, const std::string& doc_id) const;
    void fill_older_rows(const std::string& type) const;
    std::vector<Json> documents_only_in_files(SQLite::Database& db, const std::string& doc_type) const;
    std::string journal_attachments(
        const DocumentIdentity& identity, const Json& snapshot, const std::string& op);
    // Called by nothing yet: these two serve what waits above.
    bool update_stored(const std::string& doc_type, const std::string& doc_id, Json& snapshot);
    std::vector<SalesListRow> list_sales(const std::string& doc_type, const SalesListFilter& filter) const;

    SalesBinding binding_;
    DocumentFiles files_;
    std::atomic<bool> use_db_ = false;
    std::atomic<bool> read_only_ = false;
    mutable std::mutex mutex_; // for what follows
    std::optional<database::AuthContext> auth_;
    Json last_db_error_;
    SaveIssue journal_error_;
    std::vector<RefusedTakeover> not_taken_over_;
};

}
