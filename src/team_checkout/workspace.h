#pragma once

#include "foundation/json.h"

#include <cstdint>
#include <filesystem>
#include <string>

namespace orvedo::team_checkout {

// Which version of the team database a working copy was taken from.
struct BasisState {
    std::string base_db_hash;
    std::string workspace_base_db_mtime;
    int64_t workspace_base_db_size = 0;
    std::string workspace_base_fingerprint;
    long long base_revision = 0; // of the change journal

    Json to_json() const;
};

struct WorkspacePreparation {
    std::filesystem::path workspace_root;
    std::filesystem::path working_db_path;
    std::filesystem::path source_db_path;
    std::string workspace_last_sync_at;
    BasisState basis;
    std::filesystem::path set_aside; // where an older copy with open changes was moved; usually empty

    Json to_json() const;
};

// The local side of a checkout: `working.db`, on which the program works, and beside it `pristine.db`, the
// same database as it came from the team. What differs between the two has still to be carried home.
class TeamCheckoutWorkspaceService {
public:
    TeamCheckoutWorkspaceService(std::filesystem::path team_db_path, std::string db_id);

    // The paths of the workspace and whether they exist.
    Json inspect_workspace() const;
    // Takes a fresh copy of the team database and of the files that its documents refer to. A former copy is
    // replaced at the very end; one with open changes is moved aside. Call it with the checkout lock held.
    // Throws when a step fails; the former copy is then still in place.
    WorkspacePreparation prepare_workspace() const;
    // Removes the databases and the files that only this checkout has.
    void remove_workspace() const;

private:
    std::filesystem::path team_db_path_;
    std::string db_id_;
};

}
