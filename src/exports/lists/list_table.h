#pragma once

#include "exports/runs/package.h"
#include "foundation/files/xlsx_writer.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

// Lists for people and spreadsheets. Numbers are amounts; everything else, counts too, is a text.
namespace orvedo::exports {

struct ListTable {
    std::vector<std::string> columns;
    std::vector<std::vector<XlsxCell>> rows;
};

// An amount unrounded with a point: "119.0", "12.5".
std::string amount_text(double amount);

// For spreadsheet programs, which would run a text that begins like a formula: it gets an apostrophe, which
// the import of contacts drops.
std::string csv_text(const ListTable& table);
// The same with byte-order mark, by which they read the umlauts.
std::string to_csv(const ListTable& table);
// For programs that compare or book what they read: every text as it is.
std::string to_exact_csv(const ListTable& table);

struct XlsxSheet {
    std::string title;
    std::uint32_t header_fill;
};
// As the content of a file.
std::string to_xlsx(const ListTable& table, const XlsxSheet& sheet);

// The folder of one list export, in the one that the job names. Throws ExportError when that is no folder.
Package open_list_folder(const ExportJob& job, const char* prefix, const char* label);

}
