#pragma once

#include <filesystem>
#include <string>

// Beside the local database lies a copy of each invoice. It is written after the document, and the program
// may die in between.
namespace orvedo::sales {

class SalesRepository;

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
