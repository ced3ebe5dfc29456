#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::sales {

inline constexpr const char* PENDING_LINK = "DOCUMENT_LINK";

// A change made while the database could not be used; it enters the database at the next opportunity.
struct PendingChange {
    std::string doc_type; // or PENDING_LINK
    std::string doc_id;
    std::string saved_at; // UTC
    Json snapshot; // the document or the link; null: the document was deleted
    std::string based_on; // the version that was changed; empty for a new document
    std::filesystem::path file;
};

// The JSON files beside a database: a copy of each saved document, and the documents saved while the local
// database could not be used. Each database has its own files, so that no document turns up in another one.
class DocumentFiles {
public:
    explicit DocumentFiles(const std::filesystem::path& db_path);

    // A shared database is never replaced by files of this workstation: colleagues would not see them.
    bool can_stand_in() const { return local_; }

    std::filesystem::path folder(const std::string& doc_type) const;
    std::filesystem::path links_file() const { return root_ / "document_links.json"; }
    // Throws std::system_error.
    void write(const std::string& doc_type, const std::string& doc_id, const Json& snapshot) const;
    // What lies there is another document with that number: it stays beside the one that is written next.
    void set_aside(const std::string& doc_type, const std::string& doc_id, const Json& other) const;
    bool exists(const std::string& doc_type, const std::string& doc_id) const;
    std::optional<Json> read(const std::string& doc_type, const std::string& doc_id) const;
    // The same, and also a document whose id has the same safe form, under whichever file name.
    std::optional<Json> find(const std::string& doc_type, const std::string& doc_id) const;
    std::vector<Json> read_all(const std::string& doc_type,
        std::filesystem::file_time_type written_since = std::filesystem::file_time_type::min()) const;
    // The one that has taken the number's file name: its separators may be written otherwise.
    std::optional<Json> read_alike(const std::string& doc_type, const std::string& doc_id) const;
    // The file names, without ending, of those whose ids begin so.
    std::vector<std::string> names(const std::string& doc_type, const std::string& prefix) const;
    bool remove(const std::string& doc_type, const std::string& doc_id) const;

    // A later change of the same document takes the place of the first and keeps what that was based on.
    void add_pending(const PendingChange& change) const;
    std::vector<PendingChange> pending() const; // oldest first
    // For a document that could not be stored: a file that nothing overwrites. Empty when that fails too.
    std::filesystem::path keep_recovery_copy(
        const std::string& doc_type, const std::string& doc_id, const Json& snapshot) const noexcept;

private:
    std::filesystem::path file(const std::string& doc_type, const std::string& doc_id) const;

    std::filesystem::path root_;
    bool local_ = false;
};

}
