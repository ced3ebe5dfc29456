#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace SQLite {
class Database;
}

// Beside the local database lies a copy of each invoice. It is written after the document, and the program
// may die in between.
namespace orvedo::sales {

class DocumentFiles;
class SalesRepository;
struct StoredDocument;

// The copy of what a customer has in hand while the database knows nothing of it, or only the draft: a backup
// has taken its place. No other document gets the number, and nothing overwrites the copy.
std::optional<Json> find_issued_copy(
    SQLite::Database& db, const DocumentFiles& files, const std::string& type, const std::string& number);

// The audit trail names the invoices that were left out when a backup was restored. It goes wherever the
// database goes, while their copies stay behind.
inline constexpr const char* LEFT_OUT_EVENT = "invoice_left_out";
std::vector<std::string> left_out_invoices(SQLite::Database& db);
// A copy as above, or number and status of an invoice of which only the trail knows.
std::optional<Json> find_issued_elsewhere(
    SQLite::Database& db, const DocumentFiles& files, const std::string& type, const std::string& number);

// Whether this is the invoice that is stored under its number, whatever its status is today: else there is
// none, a draft, or one that another computer has issued. Nobody can change more of an issued one.
bool is_known(const std::optional<StoredDocument>& stored, const Json& issued);
// The copy is of an invoice that a customer has in hand, and nothing else knows that one.
bool is_another_invoice(
    const std::string& type, const Json& copy, const std::optional<StoredDocument>& stored);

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

// Another database takes the place of theirs: each start asks what counts until the user has decided it.
struct ReleasedCopies {
    std::string last_day; // "30.12.2025", as far as that database goes; empty when it began anew
    bool with_offers = false; // those of later days have copies, too
};
void release_copies(const ReleasedCopies& state);
std::optional<ReleasedCopies> find_released_copies();

// A team's database was put back from a backup: the copies of invoices that were issued in it on this
// workstation and that it does not know any more, or only as another one that got their number since. Not
// those that its audit trail names as left out.
std::vector<Json> find_lost_invoices(const SalesRepository& repository);
// What was issued in a working copy and stands in the team's database by now: its copies belong to that, too.
void hand_over_copies(const std::filesystem::path& working_copy, const std::filesystem::path& team);
// From now on it counts, whatever the copies say.
void accept_team_database(const SalesRepository& repository);

}
