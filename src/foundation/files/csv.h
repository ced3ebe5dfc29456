#pragma once

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo {

struct CsvError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct CsvRow {
    std::vector<std::string> fields; // none for an empty line
    size_t line = 0; // of the file, counted from 1; a row with quoted line breaks covers several
};

// Quoted fields may hold separators, doubled quotes and line breaks. Lines end with LF, CR LF or CR. Throws
// CsvError with the German message when a quote is never closed: the file was cut off.
std::vector<CsvRow> read_csv(std::string_view text, char separator = ';');

// What separates the fields, judged by the first lines: the character that surrounds quoted fields, else the
// one that stands equally often in nearly every line. ";" when that is open.
char detect_csv_separator(std::string_view text, std::string_view candidates = ";,\t");

struct CsvFormat {
    char separator = ';';
    std::string_view line_end = "\r\n";
};

// Appends one line; a field is quoted only when it has to be.
void append_csv_row(std::string& csv, const std::vector<std::string>& fields, const CsvFormat& format = {});
// In quotes, the inner ones doubled.
std::string csv_quoted(std::string_view field);

}
