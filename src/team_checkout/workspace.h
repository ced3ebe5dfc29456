#pragma once

#include "foundation/json.h"
#include "team_checkout/merge/merge.h"
#include "team_checkout/merge/named_files.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>

namespace orvedo::team_checkout {

// The local side of a checkout, one folder for each team database.
struct WorkspacePaths {
    std::filesystem::path root;
    std::filesystem::path working_db = root / "working.db"; // what the program works on
    std::filesystem::path pristine_db = root / "pristine.db"; // the same as it came from the team
    std::filesystem::path committing_db = root / "committing.db"; // what a commit carries home
    // The working copy while the next one is built, where it holds what no commit has carried yet.
    std::filesystem::path former_db = root / "former.db";
    std::filesystem::path dirty_journal = root / "dirty_journal.db";
    std::filesystem::path state = root / "checkout_state.json";
    std::filesystem::path artifacts = root / "artifacts";
    std::filesystem::path attachments = root / "attachments";
};

// Copies of a database share its id: the second one gets a folder of its own.
WorkspacePaths find_workspace(const std::string& db_id, const std::filesystem::path& team_db_path);
// The same when the team database cannot be asked for its id; nothing when no checkout was taken from it.
// Without the share a link or a drive letter leads nowhere: the path counts as the settings name it.
std::optional<WorkspacePaths> find_checkout_of(const std::string& configured_path);

// Which version of the team database a working copy was taken from.
struct BasisState {
    std::string base_db_hash;
    std::string workspace_base_db_mtime;
    int64_t workspace_base_db_size = 0;
    std::string workspace_base_fingerprint;
    long long base_revision = 0; // of the change journal
};

// As much as possible when nobody can tell.
uintmax_t free_space(const std::filesystem::path& folder);

// What a commit leaves to the next working copy.
struct LeftOpen {
    std::string commit_id;
    std::vector<Conflict> conflicts;
    std::vector<std::string> notes; // for the user, in German
    Json new_names; // of what it has carried home
    bool has_later_work = false; // since the commit was cut short, the former copy has been worked on
};

// What waits for the user in a working copy.
struct OpenPoints {
    struct Conflict {
        Record thing;
        std::string name;
    };
    std::vector<Conflict> conflicts;
    std::vector<std::string> notes; // that he has not read yet
};

struct WorkspacePreparation {
    std::string workspace_last_sync_at;
    BasisState basis;
    int missing_files = 0; // that documents need and that did not come along
};

// The working copy and the files that its documents refer to. What differs between the working and the
// pristine database has still to be carried home.
class TeamCheckoutWorkspaceService {
public:
    TeamCheckoutWorkspaceService(std::filesystem::path team_db_path, std::string db_id);

    WorkspacePaths paths() const { return paths_; }
    bool has_working_copy() const;
    std::vector<RowChange> find_local_changes() const;
    // Cheap, and right about nearly every change: rows were added since, be it to the audit trail.
    bool has_new_rows() const;

    // Takes a fresh copy of the team database, read once, with what was left open on top. The former copy is
    // replaced at the very end: make sure that it holds nothing else of value. Call it with the checkout lock
    // held. Throws when a step fails.
    WorkspacePreparation prepare_workspace(const LeftOpen& left_open = {}) const;
    // The commit after which the copy was taken; empty when it was another reason.
    std::string last_commit_id() const;
    // Ends a preparation that was interrupted when the former copy had gone already.
    void finish_working_copy() const;
    // Gives up one that was interrupted before: the former copy is worked on again.
    void return_to_former_copy() const;
    // Without a fresh copy: what was committed is what later changes are compared with.
    void go_on_after_commit(const std::string& commit_id) const;

    OpenPoints open_points() const;
    void set_notes(const std::vector<std::string>& notes) const;
    // They are decided with what else the caller's transaction changes in the working copy.
    static void forget_conflicts(SQLite::Database& working);
    // Hashes of the pictures as they came from the team, by "folder/path": a logo is replaced in its place,
    // and no row tells of it.
    Json known_pictures() const;
    bool is_replaced(
        const Json& known_pictures, const std::string& folder, const std::string& rel_path) const;
    // The team has got the one that lies here.
    void note_picture(const std::string& folder, const std::string& rel_path) const;
    // Moves a copy with changes that no commit may carry home into a folder `kept_<time>` beside it, and
    // answers which.
    std::filesystem::path set_aside() const;
    void remove_databases() const;

private:
    // Leaves the next working copy there, if it is another file than the fresh one.
    Json describe_open(const std::filesystem::path& fresh, const std::filesystem::path& next,
        const LeftOpen& left_open) const;
    void put_later_work_on(SQLite::Database& next, LeftOpen& left_open) const;
    static void put_conflicts_on(SQLite::Database& next, LeftOpen& left_open);
    BasisState copy_team_database(const std::filesystem::path& target) const;
    struct BroughtFiles {
        int missing = 0; // here, afterwards
        Json pictures = Json::object(); // their hashes, by path
    };
    BroughtFiles bring_files(
        const std::filesystem::path& fresh_db, const std::filesystem::path& next_db, uintmax_t reserve) const;
    void bring_pictures(const std::string& folder, const std::set<KeptFile>& named, uintmax_t reserve,
        BroughtFiles& brought) const;
    struct FilePlaces {
        std::filesystem::path in_team;
        std::filesystem::path here;
    };
    std::optional<FilePlaces> places_of(const std::string& folder, const std::string& rel_path) const;
    void remove_begun(const std::filesystem::path& fresh) const noexcept;

    std::filesystem::path team_db_path_;
    std::string db_id_;
    WorkspacePaths paths_;
};

}
