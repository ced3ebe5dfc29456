#pragma once

#include <filesystem>
#include <string>

namespace orvedo::sales {

class SalesRepository;

// The local database knows no document and no customer, although there are traces of some: its file was
// deleted, or replaced by an empty one.
struct LostDatabase {
    std::filesystem::path backup; // the newest one that holds documents or customers; may be empty
    size_t copies = 0; // documents that are left as files

    bool is_lost() const { return !backup.empty() || copies > 0; }
};

LostDatabase find_lost_database(const SalesRepository& repository);

// Stores the copies of documents that the database lacks or has in an older version. Answers their number;
// what cannot be stored is logged and keeps its copy.
size_t take_over_copies(SalesRepository& repository);

}
