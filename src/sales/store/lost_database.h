#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

// The local database was deleted, emptied or replaced by an older one. Copies of the invoices may know more.
namespace orvedo::sales {

class SalesRepository;

// The newest backup that holds documents or customers when the local database has none; else empty.
std::filesystem::path find_backup_of_lost_database(const SalesRepository& repository);

// True when the local database is not the one of the last start.
bool may_have_newer_copies(const SalesRepository& repository);
// The copies of documents that the database lacks, has in an older version, or has not at all since another
// invoice bears the number: two computers may have given it. Reads them all.
std::vector<Json> find_newer_copies(const SalesRepository& repository);

// The user leaves the database without them. The audit trail names the invoices that customers have in hand.
void note_left_out(const std::filesystem::path& database, const std::vector<Json>& copies);
// Stores them, and answers what could not be stored and why. Those keep their copies, and count as left out.
std::vector<std::string> take_over_copies(SalesRepository& repository, std::vector<Json> copies);

// A backup has taken the former database's place, or will at the next start. Offers and order confirmations
// have no copies: those get one that the backup lacks or has in an older version.
void release_copies_of(const std::filesystem::path& former, const std::filesystem::path& present);

// "30.12.2025", the day of the last change that the database knows of; empty when it knows of none.
std::string day_of_last_change(const std::filesystem::path& database);

}
