#pragma once

#include <filesystem>
#include <string>

// A document and its files are stored one after the other, and the program may die in between. The next start
// brings them together.
namespace orvedo::sales {

struct ArtifactRecord;
class SalesRepository;

// Kept on this PC from before a registered file is written until its row says so.
class UnfinishedArtifact {
public:
    explicit UnfinishedArtifact(const ArtifactRecord& record);

    void finished() const;

private:
    std::filesystem::path note_;
};

// Lets the rows of such files say what lies in their place.
void settle_artifacts();

// Writes the copies anew of documents that have changed since the last start. Not when another database has
// taken the place of the one they belong to: the user decides which versions count (find_newer_copies).
void settle_copies(const SalesRepository& repository);
// The database has refused what the copy says: from now on it says what is stored.
void take_back_copy(const std::filesystem::path& database, const std::string& type, const std::string& id);

// False when the local database is not the one whose documents were copied last: it was deleted, or a backup
// was restored.
bool belongs_to_copies(const SalesRepository& repository);
// From now on it is, whatever the copies say.
void bind_to_copies(const SalesRepository& repository);

}
