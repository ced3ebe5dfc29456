#include "exports/runs/stored_files.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fstream>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

std::string first_bytes(const fs::path& path)
{
    constexpr size_t ENOUGH = 64;
    std::string bytes(ENOUGH, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    bytes.resize(static_cast<size_t>(file.gcount()));
    return bytes;
}

// A row may call any file an invoice.
bool begins_as_named(const fs::path& path)
{
    const auto extension = to_lower(from_path(path.extension()));
    const auto begin = first_bytes(path);
    if (extension == ".pdf")
        return begin.find("%PDF-") != begin.npos;
    if (extension == ".xml") {
        const std::string_view mark = "\xEF\xBB\xBF";
        return trimmed(std::string_view(begin).substr(begin.starts_with(mark) ? mark.size() : 0))
            .starts_with('<');
    }
    return true;
}

std::string artifact_key(const std::string& owner, std::string_view kind)
{
    return owner + "|" + std::string(kind);
}

}

StoredFiles::StoredFiles(const ExportSource& source) : source_(source)
{
    own_folders_ = source.artifact_roots;
    own_folders_.insert(own_folders_.end(), {source.attachments_root, get_data_dir(), get_pdfs_root()});
    auto db = source.store->conn();
    SQLite::Statement rows(db, "SELECT snapshot_id, kind, rel_path FROM artifacts");
    while (rows.executeStep())
        artifacts_[artifact_key(
            rows.getColumn(0), sales::normalize_artifact_kind(rows.getColumn(1).getString()))]
            = rows.getColumn(2).getString();
}

std::optional<fs::path> StoredFiles::outgoing_file(const sales::ArchiveRow& row) const
{
    if (auto file = pdf(row.doc_type, row.id, row.snapshot_id))
        return file;
    return artifact(row.snapshot_id, sales::KIND_XR_XML);
}

std::optional<fs::path> StoredFiles::pdf(
    const std::string& doc_type, const std::string& doc_id, const std::string& snapshot_id) const
{
    for (const auto* kind : {sales::KIND_PDF, sales::KIND_ZUGFERD_HYBRID_PDF})
        if (auto file = artifact(snapshot_id, kind))
            return file;
    if (doc_type == "DUNNING") {
        const auto letter = source_.documents->get_dunning_pdf_path(doc_id);
        return letter ? checked(*letter) : std::nullopt;
    }
    const auto older = source_.documents->resolve_pdf_path(doc_type, doc_id);
    return older && begins_as_named(*older) ? older : std::nullopt;
}

std::optional<fs::path> StoredFiles::artifact(const std::string& owner, std::string_view kind) const
{
    const auto found = artifacts_.find(artifact_key(owner, kind));
    if (found == artifacts_.end() || owner.empty())
        return std::nullopt;
    for (const auto& root : source_.artifact_roots)
        if (auto file = checked(root / to_path(found->second)))
            return file;
    return std::nullopt;
}

std::optional<fs::path> StoredFiles::checked(const fs::path& path) const
{
    const bool own
        = std::ranges::any_of(own_folders_, [&](const fs::path& folder) { return leads_into(path, folder); });
    return own && is_file(path) && begins_as_named(path) ? std::optional(path) : std::nullopt;
}

}
