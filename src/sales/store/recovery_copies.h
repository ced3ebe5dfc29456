#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// A document whose save has failed: a file beside its database, as the user had it.
struct RecoveryCopy {
    std::filesystem::path file;
    Json snapshot;
};

// Newest first. Those that the database holds by now, word for word, are removed.
std::vector<RecoveryCopy> recovery_copies(const SalesRepository& repository);

}
