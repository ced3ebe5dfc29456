#pragma once

#include "sales/files/artifact_migration.h"
#include "team_checkout/merge/attachments.h"

#include <filesystem>
#include <functional>
#include <stdexcept>
#include <string>

// Setting up the one database in which a whole team works.
namespace orvedo::upkeep {

enum class TeamDatabaseState {
    prepared,
    not_prepared, // one of ours without an id, or from an older version
    missing,
    foreign, // a file of something else
    unreachable, // nobody can tell at the moment
};
TeamDatabaseState look_at_team_database(const std::filesystem::path& path);
// What that means for the user; empty for a prepared one.
std::string describe(TeamDatabaseState state);

struct TeamDatabaseError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Throws one for this workstation's own database: with it as the team's, no stored file is found any more.
void refuse_local(const std::filesystem::path& path);

// Creates the database, or brings one of ours up to date, and answers its id. Throws TeamDatabaseError for a
// foreign file, for this workstation's own database and for one that somebody is writing to.
std::string prepare_team_database(const std::filesystem::path& path);

struct MoveReport {
    team_checkout::AttachmentMigrationReport attachments;
    sales::ArtifactMigrationReport artifacts;

    size_t failures() const { return attachments.errors.size() + artifacts.errors.size(); }
    std::string first_reason() const
    {
        return attachments.errors.empty() ? artifacts.failure : attachments.errors.front().error;
    }
};

// A new team database. It is made beside its place and takes it only when all is done: until then, and when
// it never comes to that, colleagues find there what they had.
class NewTeamDatabase {
public:
    // Throws a TeamDatabaseError when somebody works with the database that lies there.
    explicit NewTeamDatabase(std::filesystem::path place);
    ~NewTeamDatabase();
    NewTeamDatabase(const NewTeamDatabase&) = delete;
    NewTeamDatabase& operator=(const NewTeamDatabase&) = delete;

    void create_empty();
    // Copies this workstation's documents with their files; the local ones stay as they are. A later attempt
    // copies only the files that are still missing. `go_on` hears what is being done and how much of it, 0 to
    // 1; when it says no, a TeamDatabaseError ends the copying.
    MoveReport copy_local(const std::function<bool(const std::string& step, double share_done)>& go_on);

    // A database that lies there is kept beside it. Answers the id of the new one.
    std::string take_place();

private:
    void remove() const;

    std::filesystem::path place_;
    std::filesystem::path path_;
};

}
