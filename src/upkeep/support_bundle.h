#pragma once

#include <filesystem>
#include <string>

namespace orvedo::upkeep {

struct SupportBundleResult {
    bool ok = false;
    std::filesystem::path zip_path;
    std::string error; // for the user
};

// A ZIP that the user can hand to support: facts about the installation and those logs that a list names,
// without anything that tells who he is, who his customers are or what they pay. Reads the database and whole
// logs: run it on a worker.
SupportBundleResult create_support_bundle(const std::filesystem::path& dest_dir = {});

}
