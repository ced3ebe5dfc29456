#pragma once

#include "exports/runs/export_job.h"
#include "sales/worth/archive_row.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvedo::exports {

// The files that belong to stored documents, as registered when the export began: one query, however many
// there are. Rows of a shared database may name anything: only a file below the program's own folders whose
// content begins as its kind does is ever answered, and only while it is as it was stored.
class StoredFiles {
public:
    explicit StoredFiles(const ExportSource& source);

    // What went to the customer: the hybrid PDF, the PDF, a PDF of an older version, else the XRechnung.
    std::optional<std::filesystem::path> outgoing_file(const sales::ArchiveRow& row) const;
    // The same without the XRechnung, for any type of document. A dunning letter's id is that of its event.
    std::optional<std::filesystem::path> pdf(
        const std::string& doc_type, const std::string& doc_id, const std::string& snapshot_id) const;
    // The owner is a snapshot id or the id of a received document; the kinds are those of the artifact store.
    std::optional<std::filesystem::path> artifact(const std::string& owner, std::string_view kind) const;

    // The owner's files that are there, but no longer as they were stored: "PDF", "XRechnung" and the like.
    std::vector<std::string> damaged(const std::string& owner) const;
    // What a person must know of a document: "Rechnung RE-1: PDF beschädigt", or why there is no file of it.
    std::vector<std::string> missing(
        const std::string& document, const std::string& owner, bool has_file) const;

    // A path that a row of the database names, under the same conditions.
    std::optional<std::filesystem::path> checked(const std::filesystem::path& path) const;

private:
    enum class State { missing, damaged, whole };
    struct Artifact {
        std::string rel_path;
        std::string sha256;
        std::optional<std::uintmax_t> size;
        // Worked out when it is first asked for.
        std::optional<State> state = {};
        std::filesystem::path file = {};
    };
    const Artifact* find(const std::string& owner, std::string_view kind) const;
    void inspect(Artifact& artifact) const;
    bool is_own_file(const std::filesystem::path& path) const;

    const ExportSource& source_;
    mutable std::unordered_map<std::string, Artifact> artifacts_; // by "owner|kind"
    std::vector<std::filesystem::path> own_folders_;
};

// Whether the file has kept its size and content, as far as they are known.
bool is_as_stored(
    const std::filesystem::path& file, std::optional<std::uintmax_t> size, const std::string& sha256);

}
