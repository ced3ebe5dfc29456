#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Files of documents on their way to a shared or team database: under names that are safe on every file
// system, checked by their SHA-256. No source is ever changed or removed.
namespace orvedo::team_checkout {

// "INVOICE/<document>/<file name>"
std::string build_target_rel_path(std::string_view invoice_ref, std::string_view filename);
// "scan_1a2b3c4d.pdf" for "scan.pdf": a place beside another file of that name
std::string with_digest(const std::string& rel_path, std::string_view sha256);
// The file that a path or file URI names; nothing for an empty text.
std::optional<std::filesystem::path> resolve_source_path(std::string_view uri);

struct StagedAttachment {
    std::string error; // German; empty when the file is there
    std::string local_rel_path;
    std::string sha256;
    int64_t size_bytes = 0;
    std::filesystem::path abs_path;

    bool ok() const { return error.empty(); }
};

// Copies the file of a document into the attachments of a checkout. Throws when the copy fails.
StagedAttachment stage_checkout_attachment(const std::filesystem::path& source_path,
    const std::filesystem::path& checkout_attachments_root, const std::string& invoice_ref,
    const std::string& filename);

struct TransferResult {
    std::string error; // German; empty when the file is there
    bool copied = false; // false when the same file was there already
    std::filesystem::path target_path;
    std::string sha256;
    int64_t size_bytes = 0;

    bool ok() const { return error.empty(); }
};

enum class Existing { keep, replace };

// Copies a file below the root; refuses to when another one has that name and is to be kept. Throws when the
// copy fails or the source is not the expected one.
TransferResult transfer_attachment_copy_first(const std::filesystem::path& source_path,
    const std::filesystem::path& target_root, const std::string& target_rel_path,
    const std::string& expected_sha256 = {}, Existing existing = Existing::keep);

struct AttachmentMigrationReport {
    struct Missing {
        std::string id;
        std::string invoice_id;
        std::string filename;
        std::string path; // empty when the reference could not be understood
    };
    struct Error {
        std::string id; // empty for a failure of the whole run
        std::string filename;
        std::string error;
    };

    int total_found = 0;
    int migrated = 0;
    int skipped = 0; // there already
    std::vector<Missing> missing;
    std::vector<Error> errors;
    std::optional<std::filesystem::path> report_path;
};

// After a database was copied to a shared folder: brings the files that its documents refer to into the
// folders beside it, and writes a report. Never throws.
AttachmentMigrationReport migrate_external_attachments(const std::filesystem::path& source_db_path,
    const std::filesystem::path& target_db_path, const std::filesystem::path& target_db_dir);

}
