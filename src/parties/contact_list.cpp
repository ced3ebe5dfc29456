/*
 * Reads a CSV or XLSX file into named columns and rows of raw cells. Both readers take the first
 * row as the header and move the later rows over unchanged, so a column's index must stay its
 * position in the file. ContactList::cell tidies a value only when it is asked for.
 */
#include "parties/contact_list.h"

#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xlsx_reader.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <span>

namespace orvedo::parties {

namespace {

std::vector<ContactList::Column> read_headers(const std::vector<std::string>& cells)
{
    std::vector<ContactList::Column> columns;
    // Cells without a header are passed over but still counted: "Name", "", "Ort" gives the
    // indexes 0 and 2.
    for (size_t index = 0; index < cells.size(); ++index) {
        auto header = trimmed(cells[index]);
        if (header.empty())
            continue;
        // The contact's address comes before the one for deliveries.
        if (std::ranges::find(columns, header, &ContactList::Column::header) == columns.end())
            columns.push_back({std::move(header), index});
    }
    return columns;
}

}

std::string ContactList::cell(const std::vector<std::string>& row, const Column& column)
{
    // A row may be shorter than the header; its missing cells read as empty.
    if (column.index >= row.size())
        return {};
    const auto& text = row[column.index];
    return text.find_first_of("\r\n") == text.npos ? trimmed(text) : collapse_blanks(text);
}

ContactList read_csv_list(const std::filesystem::path& path)
{
    const auto file = platform::read_file(path);
    if (!file.ok())
        throw std::runtime_error(text_or(file.error, "Die Datei wurde nicht gefunden."));
    const auto text = decode_text(file.text);
    if (!text)
        throw std::runtime_error("Die Datei ist keine Textdatei.");

    ContactList list;
    auto rows = read_csv(*text, detect_csv_separator(*text));
    // An empty file gives a list without columns, not an error; the subspan below needs at least
    // one row.
    if (rows.empty())
        return list;
    list.columns = read_headers(rows.front().fields);
    for (auto& row : std::span(rows).subspan(1)) {
        // Only columns with a header count, so a row with text solely under an empty header is
        // dropped as blank.
        const auto has_text
            = [&](const auto& column) { return !ContactList::cell(row.fields, column).empty(); };
        if (std::ranges::any_of(list.columns, has_text))
            list.rows.push_back(std::move(row.fields));
    }
    return list;
}

ContactList read_xlsx_list(const std::filesystem::path& path)
{
    ContactList list;
    auto rows = read_xlsx(path);
    // The header must stand in row 1 of the sheet; otherwise the list stays empty.
    if (rows.empty() || rows.front().number != 1)
        return list;
    list.columns = read_headers(rows.front().cells);
    for (auto& row : std::span(rows).subspan(1))
        list.rows.push_back(std::move(row.cells));
    return list;
}

}
