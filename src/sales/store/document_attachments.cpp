/*
 * Keeps the files attached to documents, each as a copy below the attachments folder with a row in
 * document_attachments. Adding copies the file first and then writes the row and its audit event
 * in one transaction; removing only marks the row as inactive and leaves the file in place. The
 * queries see active rows only, and attachment_from turns each into a result and looks for its
 * file. attachments_in_document does the same for attachments listed inside a document, without
 * asking the database.
 */
#include "sales/store/sales_repository.h"

#include "database/audit.h"
#include "foundation/files/file_copy.h"
#include "foundation/files/mime.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/desktop.h"
#include "platform/identity.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/files/stored_name.h"
#include "sales/store/document_reader.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

DocumentAttachment attachment_from(const Json& record, const std::filesystem::path& root)
{
    DocumentAttachment attachment;
    attachment.attachment_id = text_at(record, "attachment_id");
    attachment.owner_doc_type = text_at(record, "owner_doc_type");
    attachment.owner_doc_id = text_at(record, "owner_doc_id");
    attachment.original_filename = text_at(record, "original_filename");
    attachment.display_filename = text_at(record, "display_filename");
    attachment.rel_path = text_at(record, "rel_path");
    attachment.mime_type = text_at(record, "mime_type");
    attachment.file_ext = text_at(record, "file_ext");
    attachment.size_bytes = static_cast<int64_t>(number_at(record, "size_bytes"));
    attachment.sha256 = text_at(record, "sha256");
    attachment.created_at = text_at(record, "created_at");
    attachment.updated_at = text_at(record, "updated_at");
    // Paths may have been stored with backslashes; "a\b.pdf" is looked up as "a/b.pdf". rel_path
    // itself stays as stored.
    const auto relative = replace_all(trimmed(attachment.rel_path), "\\", "/");
    // If the path doesn't resolve inside root, abs_path stays empty. attachments_in_document
    // relies on this to notice such paths.
    if (const auto path = resolve_inside(root, relative)) {
        attachment.exists = is_file(*path);
        // The checkout is asked only if the file is not below root. If it is in neither place,
        // abs_path still names the place below root where it was expected.
        const auto other
            = attachment.exists ? std::nullopt : find_checkout_file("document_attachments", relative);
        attachment.exists = attachment.exists || other;
        attachment.abs_path = other.value_or(*path);
    }
    return attachment;
}

// Shared by the list and the count so that both see the same rows. It expects two values, the type
// and then the id, normalized and trimmed as add_document_attachment stores them.
constexpr const char* OWNED
    = "FROM document_attachments WHERE owner_doc_type = ? AND owner_doc_id = ? AND is_active = 1";

database::AuditEvent audit_event(const char* action, const DocumentAttachment& attachment)
{
    database::AuditEvent event;
    event.action = action;
    event.entity = "document_attachment";
    event.entity_id = attachment.attachment_id;
    event.os_user = platform::user_name();
    event.details
        = {{"owner_doc_type", attachment.owner_doc_type}, {"owner_doc_id", attachment.owner_doc_id}};
    return event;
}

// Must run inside the caller's transaction, so that the row and its audit event are stored
// together or not at all. An empty hash is stored as NULL, and both timestamps start out equal.
void insert_attachment(SQLite::Database& db, const DocumentAttachment& attachment)
{
    const auto now = local_now_iso();
    database::execute(db,
        "INSERT INTO document_attachments (attachment_id, owner_doc_type, owner_doc_id, original_filename,"
        " display_filename, rel_path, mime_type, file_ext, size_bytes, sha256, is_active, created_at,"
        " updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?)",
        {attachment.attachment_id, attachment.owner_doc_type, attachment.owner_doc_id,
            attachment.original_filename, attachment.display_filename, attachment.rel_path,
            attachment.mime_type, attachment.file_ext, attachment.size_bytes,
            attachment.sha256.empty() ? Json() : Json(attachment.sha256), now, now});
}

}

DocumentAttachment SalesRepository::add_document_attachment(const std::string& doc_type,
    const std::string& doc_id, const std::filesystem::path& source_file, const AttachmentMetadata& metadata)
{
    ensure_write_allowed("Dokument-Anhang hinzufügen");
    if (!use_db_)
        throw StorageError("Document attachments require DB backend");
    DocumentAttachment attachment;
    attachment.owner_doc_type = normalize_doc_type(doc_type);
    attachment.owner_doc_id = trimmed(doc_id);
    // The id becomes a folder name. If nothing of it is left after cleaning, there would be no
    // folder for the document, so the call is refused before a file is touched.
    const auto folder = sanitize_doc_id(attachment.owner_doc_id);
    if (folder.empty())
        throw InvalidDocument("doc_type/doc_id missing");
    if (!std::filesystem::is_regular_file(source_file))
        throw MissingFile("Die Datei ist nicht da. Ist das Laufwerk verbunden?\n" + from_path(source_file));

    const auto extension = stored_extension(source_file);
    attachment.attachment_id = random_uuid();
    attachment.original_filename = from_path(source_file.filename());
    attachment.display_filename = text_or(metadata.display_filename, attachment.original_filename);
    attachment.mime_type = text_or(metadata.mime_type, mime_type(extension));
    attachment.file_ext = text_or(metadata.file_ext, extension);
    attachment.sha256 = metadata.sha256;
    // For scan.pdf on invoice RE-7 this looks like "invoice/RE-7/<uuid>_scan.pdf", if cleaning
    // changes none of the names. The fresh id keeps two files of the same name apart.
    attachment.rel_path = fmt::format("{}/{}/{}_{}{}", safe_segment(to_lower(attachment.owner_doc_type)),
        folder, attachment.attachment_id, stored_stem(source_file), extension);

    const auto target = get_document_attachments_root() / to_path(attachment.rel_path);
    // The copy comes before the row, so no committed row points to a file that was never written.
    // The size is taken from the copy, because the source may change meanwhile.
    copy_file_atomic(source_file, target);
    attachment.size_bytes = static_cast<int64_t>(std::filesystem::file_size(target));
    try {
        auto db = connect(database::Access::write);
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        insert_attachment(db, attachment);
        auto event = audit_event("document_attachment_added", attachment);
        event.details["display_filename"] = attachment.display_filename;
        event.details["mime_type"] = attachment.mime_type;
        event.details["size_bytes"] = attachment.size_bytes;
        database::append_audit_event(db, event);
        transaction.commit();
    } catch (...) {
        // Without a committed row nobody would find the copy, so it is deleted again. The error
        // code keeps a failed deletion from replacing the exception that is passed on.
        std::error_code ignored;
        std::filesystem::remove(target, ignored);
        throw;
    }
    // Stands after the try block on purpose: the row is committed by now, and an error here must
    // not delete its file.
    journal({{"documents", attachment.owner_doc_type, attachment.owner_doc_id}});
    // Reading the row back adds what only the stored row and the lookup provide, such as the
    // timestamps and abs_path. If it can't be found any more, the caller gets the values gathered
    // above.
    return resolve_document_attachment(attachment.attachment_id).value_or(attachment);
}

bool SalesRepository::remove_document_attachment(const std::string& attachment_id)
{
    ensure_write_allowed("Dokument-Anhang entfernen");
    if (!use_db_)
        throw StorageError("Document attachments require DB backend");
    // Read before the update, since resolve_document_attachment finds active rows only, and the
    // owner is still needed for the audit event and the journal.
    const auto attachment = resolve_document_attachment(attachment_id);
    if (!attachment)
        return false;
    auto db = connect(database::Access::write);
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    // The row is checked again under the write lock. If someone else has removed it since it was
    // read, nothing changes, no event or journal entry is written and the result is false.
    const bool removed = database::execute(db,
                             "UPDATE document_attachments SET is_active = 0, updated_at = ?"
                             " WHERE attachment_id = ? AND is_active = 1",
                             {local_now_iso(), attachment_id})
        > 0;
    if (removed)
        database::append_audit_event(db, audit_event("document_attachment_removed", *attachment));
    transaction.commit();
    if (removed)
        journal({{"documents", attachment->owner_doc_type, attachment->owner_doc_id}});
    return removed;
}

std::vector<DocumentAttachment> SalesRepository::list_document_attachments(
    const std::string& doc_type, const std::string& doc_id) const
{
    std::vector<DocumentAttachment> attachments;
    if (!use_db_ || trimmed(doc_id).empty())
        return attachments;
    // Looked up once for the whole list rather than for each row.
    const auto root = get_document_attachments_root();
    auto db = connect(database::Access::read);
    for (const Json& record :
        database::query(db, fmt::format("SELECT * {} ORDER BY created_at DESC, attachment_id DESC", OWNED),
            {normalize_doc_type(doc_type), trimmed(doc_id)}))
        attachments.push_back(attachment_from(record, root));
    return attachments;
}

int SalesRepository::count_document_attachments(const std::string& doc_type, const std::string& doc_id) const
{
    if (!use_db_ || trimmed(doc_id).empty())
        return 0;
    auto db = connect(database::Access::read);
    return as_int(database::query_value(
        db, fmt::format("SELECT count(*) {}", OWNED), {normalize_doc_type(doc_type), trimmed(doc_id)}));
}

std::optional<DocumentAttachment> SalesRepository::resolve_document_attachment(
    const std::string& attachment_id) const
{
    if (!use_db_ || attachment_id.empty())
        return std::nullopt;
    auto db = connect(database::Access::read);
    const auto record = database::query_row(
        db, "SELECT * FROM document_attachments WHERE attachment_id = ? AND is_active = 1", {attachment_id});
    return record.is_null() ? std::nullopt
                            : std::optional(attachment_from(record, get_document_attachments_root()));
}

bool SalesRepository::open_document_attachment(const std::string& attachment_id) const
{
    const auto attachment = resolve_document_attachment(attachment_id);
    // False if the attachment is unknown or removed, if its file is missing, or if the desktop
    // can't open it.
    return attachment && attachment->exists && platform::open_document(attachment->abs_path);
}

// Reads the attachments of all documents of one type with one query, grouped by document id. A
// document without any has no entry in the map. Within a document the oldest comes first, the
// reverse of list_document_attachments.
std::map<std::string, std::vector<DocumentAttachment>> read_attachments(
    const SalesRepository& repository, const std::string& doc_type, const std::filesystem::path& root)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    std::map<std::string, std::vector<DocumentAttachment>> attachments;
    for (const Json& record : database::query(db,
             "SELECT * FROM document_attachments WHERE owner_doc_type = ? AND is_active = 1"
             " ORDER BY created_at, attachment_id",
             {normalize_doc_type(doc_type)}))
        attachments[text_at(record, "owner_doc_id")].push_back(attachment_from(record, root));
    return attachments;
}

std::vector<DocumentAttachment> attachments_in_document(
    const Json& snapshot, const std::filesystem::path& root)
{
    const auto& block = get(snapshot, "attachments");
    std::vector<DocumentAttachment> attachments;
    // The attachments may be a plain array or an object with an "items" list, and each item either
    // a bare path or an object with the path under one of three keys.
    for (const auto& item : block.is_array() ? block : list_at(block, "items")) {
        const auto path
            = trimmed(item.is_string() ? as_text(item) : first_text(item, {"rel_path", "file_path", "path"}));
        if (path.empty() || text_at(item, "uri").find("://") != std::string::npos) // a place on the web
            continue;
        // A record with nothing but the path is enough for attachment_from to look for the file as
        // it does for stored rows. The other details are filled in from the item below.
        auto& attachment = attachments.emplace_back(attachment_from({{"rel_path", path}}, root));
        // The path led outside root, so it is taken as it stands. It counts as present only if
        // is_own_path accepts it too; otherwise not even its size is read.
        if (attachment.abs_path.empty()) {
            attachment.abs_path = to_path(path);
            attachment.exists = is_own_path(attachment.abs_path) && is_file(attachment.abs_path);
        }
        // Backslashes are turned first, so that "C:\a\b.pdf" gives "b.pdf" on systems where a
        // backslash doesn't separate folders. This name is used only if the item brings none.
        const auto name = to_path(replace_all(path, "\\", "/")).filename();
        attachment.original_filename
            = text_or(trimmed(first_text(item, {"filename", "file_name"})), from_path(name));
        attachment.sha256 = trimmed(first_text(item, {"hash", "sha256"}));
        attachment.mime_type = trimmed(first_text(item, {"mime", "mime_type"}));
        // The file may vanish after it was found. With the error code this doesn't throw and end
        // the whole list; size_bytes then becomes -1.
        std::error_code error;
        if (attachment.exists)
            attachment.size_bytes
                = static_cast<int64_t>(std::filesystem::file_size(attachment.abs_path, error));
    }
    return attachments;
}

}
