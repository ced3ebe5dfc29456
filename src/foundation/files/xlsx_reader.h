#pragma once

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo {

struct XlsxError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct XlsxRow {
    size_t number = 0; // as the spreadsheet program shows it, from 1
    std::vector<std::string> cells; // by column, up to the last one with text
};

struct XlsxLimits {
    std::uint64_t megabytes = 200; // unpacked
    std::uint64_t entries = 2'000;
    std::uint64_t cells = 5'000'000;
};

// The rows with text of one sheet: the one of that name, or the sheet that was shown when the file was saved.
// Formulas give their last result, whole numbers have no decimal point, dates read 2026-01-31 or
// 2026-01-31 09:15:00, and a format such as 00000 fills up with zeros. Throws XlsxError with the German
// message.
std::vector<XlsxRow> read_xlsx(
    const std::filesystem::path& path, std::string_view sheet = {}, const XlsxLimits& limits = {});

}
