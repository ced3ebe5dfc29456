#pragma once

#include "exports/runs/package.h"
#include "foundation/period.h"

#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace orvedo::exports {

// What the files are whose path begins so.
struct FileDescription {
    std::string_view begin;
    const char* text;
};

std::string describe_file(
    const std::string& path, std::span<const FileDescription> descriptions, const char* otherwise);

// `paketuebersicht.csv`: a row for every file that was added before, and for itself.
void add_package_overview(const Package& root, const Period& period,
    std::span<const FileDescription> categories, std::span<const FileDescription> descriptions);

// The folder at the top of a package is named after its file.
std::string top_folder_name(const std::filesystem::path& package);

// "2026-04-01 bis 2026-04-30", with "-" for an open side.
std::string shown_period(const Period& period);

}
