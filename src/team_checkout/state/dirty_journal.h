#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::team_checkout {

// A record changed in the working copy.
struct DirtyEntity {
    std::string domain; // "documents", "snapshots", or the name of a table
    std::string entity_type; // "INVOICE", "OFFER", "OC"; "DOCUMENT" when empty
    std::string entity_id;
    std::string op = "update"; // "insert", "update" or "delete"
};

// A file changed beside the working copy.
struct DirtyFileEntry {
    std::string domain; // the kind when empty
    std::string kind; // "artifact", "attachment" or "document_attachment"
    std::string logical_id; // stays the same when the file is stored again
    std::string local_rel_path; // below the folder of its kind in the checkout
    std::string target_rel_path; // below the same folder of the team; the local path when empty
    std::string op = "update";
    std::string file_hash;
    std::optional<int64_t> size_bytes;
};

// How many changes wait for the next commit.
struct DirtyJournalStatus {
    int data_dirty_count = 0;
    int dirty_files_count = 0;
    std::map<std::string, int> by_domain;
    std::map<std::string, int> by_op;
    std::map<std::string, int> files_by_kind;

    int dirty_count() const { return data_dirty_count + dirty_files_count; }
    bool dirty_state() const { return dirty_count() > 0; }
};

struct JournalResult {
    std::string error; // German, or the database's own text; empty on success
    std::string changed_at_utc;
    DirtyJournalStatus open;

    bool ok() const { return error.empty(); }
};

// What has changed in the working copy of a team database since it was taken: a small database beside it.
// An entry is open until a commit has carried it home; a later change of the same record updates the open
// entry. Nothing here throws.
class TeamCheckoutDirtyJournalService {
public:
    explicit TeamCheckoutDirtyJournalService(const std::filesystem::path& journal_path);

    const std::filesystem::path& path() const { return path_; }

    // Creates the journal or brings an older one up to date. A damaged one is kept aside and begun anew.
    bool ensure_ready() const;
    // Before a change: whether it can be entered at all.
    JournalResult prepare_write(const std::string& checkout_id) const;

    // All entries or none.
    JournalResult write_change_set(const std::string& checkout_id, const std::vector<DirtyEntity>& entities,
        const std::string& changed_by = {}) const;
    JournalResult journal_files(const std::string& checkout_id, const std::vector<DirtyFileEntry>& files,
        const std::string& changed_by = {}) const;

    // Oldest first; of every checkout when the id is empty. A journal that does not exist is not created.
    std::vector<DirtyEntity> list_open_dirty_entities(const std::string& checkout_id = {}) const;
    std::vector<DirtyFileEntry> list_open_dirty_files(const std::string& checkout_id = {}) const;
    // Nothing when the journal cannot be read.
    std::optional<DirtyJournalStatus> get_open_status(const std::string& checkout_id = {}) const;

    // Of the newest open entry; empty when nothing is open.
    std::string latest_checkout_id() const;

    bool mark_entities_committed(
        const std::string& checkout_id, const std::vector<DirtyEntity>& entities) const;
    bool mark_files_committed(const std::string& checkout_id, const std::vector<DirtyFileEntry>& files) const;
    // Forgets what is open; committed entries stay as history.
    bool reset_uncommitted(const std::string& checkout_id) const;

    // Called by nothing yet.
    bool mark_all_committed(const std::string& checkout_id) const;

private:
    std::filesystem::path path_;
};

}
