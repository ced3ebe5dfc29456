#pragma once

// Called by nothing yet.

#include <filesystem>
#include <optional>
#include <string>

namespace orvedo::ui {

inline constexpr const char* SPEC_SHEET = "Sheet1";
inline constexpr const char* SPEC_RANGE = "C6:H36";

// Draws a range of a worksheet as a picture: the last page of a document's PDF. What can't be read becomes a
// picture that says why and what to do. Answers the picture's path.
std::filesystem::path extract_excel_range_to_image(const std::filesystem::path& excel_path,
    const std::filesystem::path& output_image_path, const std::string& sheet_name = SPEC_SHEET,
    const std::string& cell_range = SPEC_RANGE);

// The same, beside the workbook unless another place is given. Nothing without a workbook, or when no picture
// could be written.
std::optional<std::filesystem::path> import_spec_from_excel(const std::filesystem::path& excel_path,
    std::filesystem::path output_image_path = {}, const std::string& sheet_name = SPEC_SHEET,
    const std::string& cell_range = SPEC_RANGE);

}
