#pragma once

#include "foundation/json_file.h"
#include "sales/document/position_row.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::sales {

// The presets of one folder: a JSON file each, named as the user called it.
class PresetFolder {
public:
    explicit PresetFolder(std::filesystem::path folder) : folder_(std::move(folder)) { }

    const std::filesystem::path& path() const { return folder_; }
    // Sorted; names that begin with "_" belong to the program.
    std::vector<std::string> names(bool with_hidden = false) const;

    JsonFile read(const std::string& name) const;
    // Throws std::invalid_argument for a name that no file can have, std::system_error when writing fails.
    void write(const std::string& name, const Json& preset) const;

    // Called by nothing yet.
    // The existing preset of that name in any case: saving would replace it, so ask first.
    std::optional<std::string> find(const std::string& name) const;

private:
    std::filesystem::path folder_;
};

Json positions_preset(std::span<const PositionRow> rows);
// For another time than that of the saved ones. Nothing when the file holds no rows.
std::optional<std::vector<PositionRow>> rows_of_preset(const Json& preset);

}
