#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::parties {

// A file with one contact a row.
struct ContactList {
    struct Column {
        std::string header;
        size_t index; // in each row
    };

    std::vector<Column> columns; // those with a header; of two with the same one the first
    std::vector<std::vector<std::string>> rows; // without blank ones

    // In one line, as the fields of a contact are; cells may have several.
    static std::string cell(const std::vector<std::string>& row, const Column& column);
};

// Throw a std::runtime_error with the German message.
ContactList read_csv_list(const std::filesystem::path& path);
ContactList read_xlsx_list(const std::filesystem::path& path);

}
