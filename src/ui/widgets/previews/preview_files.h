#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::ui {

// The stored files that a preview of an entity shows; empty paths where there is none.
struct PreviewFiles {
    std::filesystem::path pdf;
    std::filesystem::path xml;
    std::filesystem::path image;
    bool image_expected = false; // a scan is registered, whether or not its file is there
};

PreviewFiles find_preview_files(
    const std::string& entity_id, const std::vector<std::string>& kind_priorities);

// The first of the entity's reports that exists, else the given path, also below the application data; empty
// when there is no such file.
std::filesystem::path find_report(const std::string& report_path, const std::string& entity_id,
    const std::vector<std::string>& report_kinds);

}
