#pragma once

#include "exports/runs/export_job.h"
#include "sales/document/archive_row.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

// The files that belong to stored documents, as registered when the export began: one query, however many
// there are. Rows of a shared database may name anything: only a file below the program's own folders whose
// content begins as its kind does is ever answered.
class StoredFiles {
public:
    explicit StoredFiles(const ExportSource& source);

    // What went to the customer: the PDF, the hybrid PDF, a PDF of an older version, else the XRechnung.
    std::optional<std::filesystem::path> outgoing_file(const sales::ArchiveRow& row) const;
    // The PDF alone, for any type of document. A dunning letter's id is that of its event.
    std::optional<std::filesystem::path> pdf(
        const std::string& doc_type, const std::string& doc_id, const std::string& snapshot_id) const;
    // The owner is a snapshot id or the id of a received document; the kinds are those of the artifact store.
    std::optional<std::filesystem::path> artifact(const std::string& owner, std::string_view kind) const;

    // A path that a row of the database names, under the same conditions.
    std::optional<std::filesystem::path> checked(const std::filesystem::path& path) const;

private:
    const ExportSource& source_;
    std::unordered_map<std::string, std::string> artifacts_; // relative path by "owner|kind"
    std::vector<std::filesystem::path> own_folders_;
};

}
