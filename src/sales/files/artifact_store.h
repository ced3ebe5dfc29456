#pragma once

#include "foundation/json.h"
#include "sales/files/checkout_journal.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The files produced or received for a record: one fixed place for each owner and kind, with checksum. The
// owner is the snapshot id of a document version or the id of an incoming document. A registered file never
// changes, except what was made of a draft, the reports of a document that is checked again, and what is
// replaced on purpose. Database and folder are those of the binding in force.
namespace orvedo::sales {

inline constexpr const char* KIND_PDF = "PDF";
inline constexpr const char* KIND_XR_XML = "XR_XML";
inline constexpr const char* KIND_ZUGFERD_XML = "ZUGFERD_XML";
inline constexpr const char* KIND_ZUGFERD_HYBRID_PDF = "ZUGFERD_HYBRID_PDF";
inline constexpr const char* KIND_PDFA_BASE = "PDFA_BASE"; // the checked base of a hybrid PDF
inline constexpr const char* KIND_INCOMING_VIS_PDF = "INCOMING_VIS_PDF";
inline constexpr const char* KIND_INCOMING_PDF_RAW = "INCOMING_PDF_RAW";
inline constexpr const char* KIND_INCOMING_IMAGE_RAW = "INCOMING_IMAGE_RAW";
inline constexpr const char* KIND_INCOMING_ZUGFERD_XML_EXTRACTED = "INCOMING_ZUGFERD_XML_EXTRACTED";
inline constexpr const char* KIND_INCOMING_VALIDATION_REPORT_XML = "INCOMING_VALIDATION_REPORT_XML";
inline constexpr const char* KIND_INCOMING_VALIDATION_REPORT_HTML = "INCOMING_VALIDATION_REPORT_HTML";

struct ArtifactRecord {
    std::string id;
    std::string snapshot_id;
    std::string kind;
    std::string doc_type;
    std::string rel_path;
    std::string created_at;
    std::string sha256;
    std::optional<int64_t> size_bytes;
};

struct ArtifactRegisterResult {
    bool ok = false;
    bool stored = false; // this call copied the file
    std::string rel_path;
    std::string kind;
    std::string error_code;
    std::string error;
};

struct ArtifactFlags {
    bool pdf = false;
    bool xml = false;
    bool zugferd_xml = false;
    bool zugferd_hybrid_pdf = false;
    bool incoming_vis_pdf = false;
    bool incoming_pdf_raw = false;
    bool incoming_zugferd_xml_extracted = false;
};

// A file that the caller has already measured.
struct FileDigest {
    std::string sha256;
    std::optional<int64_t> size_bytes;
};

// Whoever replaces the file of an issued document has kept the former one elsewhere.
enum class Former { kept, replaced };

ArtifactRegisterResult register_artifact(const std::string& snapshot_id, std::string_view kind,
    const std::string& doc_type, const std::filesystem::path& file, const FileDigest& digest = {},
    Former former = Former::kept);

// The files that the version has now, by their ids. Issuing a draft notes them under this path, since the
// version stays the same. Null when they cannot be read.
inline constexpr const char* DRAFT_FILES = "meta.draft_files";
Json list_artifact_ids(const std::string& snapshot_id);
// True for what was made of a draft that was issued since: it may look otherwise today.
bool shows_former_draft(const std::string& snapshot_id, std::string_view kind);
std::optional<ArtifactRecord> get_artifact(const std::string& snapshot_id, std::string_view kind);
// For lists: one query, whatever their length. Every given id has an entry.
std::map<std::string, ArtifactFlags> get_artifact_flags(const std::vector<std::string>& snapshot_ids);

// Where the registered file should lie; it need not exist. Nothing for a row that names a place outside the
// program's folders: see below.
std::optional<std::filesystem::path> resolve_artifact_path(
    const std::string& snapshot_id, std::string_view kind);
// Such a place: older versions stored it, and so may anybody who writes to a shared database. It is opened
// only when the user has seen where it leads, and no disk is asked before.
std::optional<std::filesystem::path> find_artifact_elsewhere(
    const std::string& snapshot_id, std::string_view kind);
// With the desktop's program for the kind's type of file.
bool open_artifact(const std::string& snapshot_id, std::string_view kind);

// Set while a team checkout is bound: files stored meanwhile are entered there.
void set_artifact_journal(std::shared_ptr<CheckoutJournal> journal);

std::string normalize_artifact_kind(std::string_view kind);
std::filesystem::path active_artifacts_root();
// The fixed place below the root, with "/".
std::string artifact_rel_path(
    const std::string& snapshot_id, std::string_view kind, std::string_view doc_type);

// Called by nothing yet.
bool artifact_exists(const std::string& snapshot_id, std::string_view kind);
ArtifactFlags get_artifact_flags(const std::string& snapshot_id);
std::optional<std::filesystem::path> resolve_first_existing_artifact_path(
    const std::vector<std::string>& snapshot_ids, std::string_view kind);

}
