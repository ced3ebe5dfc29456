/*
 * Streams a list into an .xlsx file through libxlsxwriter and puts it in place only when it proves
 * complete. The constructor opens a workbook under a temporary name and writes the headings;
 * `add_row` then appends row by row, while a count of filled cells and the widest text of each
 * column build up. `finish` sets the widths, closes the workbook, reads it back to compare that
 * count, and moves it over the target. It must be the last call, since the workbook is freed in
 * it.
 */
#include "foundation/files/xlsx_writer.h"

#include "foundation/files/xml_writer.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>
#include <cerrno>
#include <xlsxwriter.h>
#include <zip.h>

namespace orvedo {

namespace {

[[noreturn]] void fail(const std::string& reason)
{
    throw XlsxWriteError("XLSX-Datei konnte nicht geschrieben werden: " + reason);
}

void check(lxw_error error)
{
    if (error != LXW_NO_ERROR)
        fail(lxw_strerror(error));
}

// The library collects the sheet in temporary files and does not ask whether their disk had room for it.
bool is_whole(const std::filesystem::path& workbook, size_t filled_cells)
{
    // Markup in cell texts is escaped, so this tag occurs only where a cell with content ends.
    constexpr std::string_view CELL_END = "</c>";
    const std::unique_ptr<zip_t, decltype(&zip_discard)> zip(
        zip_open(from_path(workbook).c_str(), ZIP_RDONLY, nullptr), zip_discard);
    size_t found = 0;
    int sheets = 0;
    for (zip_int64_t part = 0; part < zip_get_num_entries(zip.get(), 0); ++part) {
        const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(
            zip_fopen_index(zip.get(), static_cast<zip_uint64_t>(part), 0), zip_fclose);
        std::string text; // from the last cell on
        std::vector<char> piece(1 << 20);
        // A part that cannot be opened leaves `text` empty and fails the test for ">" below.
        for (zip_int64_t got = 0; file && (got = zip_fread(file.get(), piece.data(), piece.size())) > 0;) {
            text.append(piece.data(), static_cast<size_t>(got));
            size_t begin = 0;
            for (size_t end; (end = text.find(CELL_END, begin)) != std::string::npos; ++found)
                begin = end + CELL_END.size();
            // The rest stays for the next round, so a tag split into "</" and "c>" by two pieces
            // is still counted, and counted once.
            text.erase(0, begin);
        }
        if (!trimmed(text).ends_with('>'))
            return false;
        sheets += text.ends_with("</worksheet>");
    }
    // An unopened archive has no parts to go through and ends here with 0 sheets.
    return sheets == 1 && found == filled_cells;
}

}

XlsxWriter::XlsxWriter(std::filesystem::path target, const std::string& sheet,
    const std::vector<std::string>& headings, const XlsxLook& look)
    : target_(std::move(target)), temporary_(target_), look_(look), workbook_(nullptr, lxw_workbook_free)
{
    // Next to the target, as in "list.xlsx.4711.tmp", so that the replacement stays within one
    // folder.
    temporary_ += "." + std::to_string(platform::process_id()) + ".tmp";
    lxw_workbook_options options{};
    // The library then keeps only the current row in memory, so rows must come in ascending order
    // and cannot be changed later.
    options.constant_memory = LXW_TRUE;
    workbook_.reset(workbook_new_opt(from_path(temporary_).c_str(), &options));
    sheet_ = workbook_ ? workbook_add_worksheet(workbook_.get(), sheet.c_str()) : nullptr;
    // The library also gives no sheet for a name it rejects, such as one of more than 31
    // characters.
    if (!sheet_)
        throw XlsxWriteError("XLSX-Datei kann nicht angelegt werden: " + from_path(target_));

    lxw_format* format = workbook_add_format(workbook_.get());
    format_set_bold(format);
    format_set_pattern(format, LXW_PATTERN_SOLID);
    format_set_fg_color(format, look.header_fill);
    format_set_font_color(format, look.header_text);
    for (std::uint16_t column = 0; column < headings.size(); ++column)
        write(column, headings[column], format);
    ++row_;
}

XlsxWriter::~XlsxWriter() = default;

void XlsxWriter::add_row(const std::vector<XlsxCell>& cells)
{
    for (std::uint16_t column = 0; column < cells.size(); ++column) {
        if (const auto* number = std::get_if<double>(&cells[column])) {
            check(worksheet_write_number(sheet_, row_, column, *number, nullptr));
            ++filled_cells_;
            measure(column, shortest_text(*number));
        } else {
            write(column, std::get<std::string>(cells[column]), nullptr);
        }
    }
    ++row_;
}

void XlsxWriter::write(std::uint16_t column, const std::string& text, lxw_format* format)
{
    constexpr size_t LONGEST_CELL = 32'767; // spreadsheet programs hold no more characters
    // "_x000D_" would be read as the character that it names.
    const auto escaped = replace_all(first_characters(allowed_in_xml(text), LONGEST_CELL), "_x", "_x005F_x");
    check(worksheet_write_string(sheet_, row_, column, escaped.c_str(), format));
    // An empty text leaves no closing cell tag in the sheet, so counting it would make `is_whole`
    // fail.
    filled_cells_ += *escaped.c_str() != '\0';
    measure(column, text);
}

void XlsxWriter::measure(std::uint16_t column, const std::string& text)
{
    widths_.resize(std::max<size_t>(widths_.size(), column + 1));
    // A text never has more code points than bytes, so most short texts need no decoding: "Müller"
    // has 7 bytes but counts as 6.
    if (text.size() > widths_[column])
        widths_[column] = std::max(widths_[column], to_code_points(text).size());
}

void XlsxWriter::finish()
{
    constexpr size_t MARGIN = 2;
    constexpr size_t WIDEST = 50;
    // A longest text of 10 characters gives a width of 12, one of 60 gives 50.
    for (std::uint16_t column = 0; look_.fitted_columns && column < widths_.size(); ++column)
        worksheet_set_column(
            sheet_, column, column, static_cast<double>(std::min(widths_[column] + MARGIN, WIDEST)), nullptr);
    // Cleared so that an older error is not taken for the reason why closing failed, and read
    // again before another call can change it.
    errno = 0;
    // Closing frees the workbook even when it fails, hence `release`; `sheet_` points to nothing
    // from here on.
    const auto error = workbook_close(workbook_.release());
    const std::error_code reason(errno, std::generic_category());
    try {
        if (error != LXW_NO_ERROR && reason)
            fail(describe_system_error(reason));
        check(error);
        if (!is_whole(temporary_, filled_cells_))
            fail("Auf dem Laufwerk für temporäre Dateien ist kein Platz mehr.");
        platform::replace_file(temporary_, target_);
    } catch (...) {
        // A failed removal must not replace the error that is on its way to the caller.
        std::error_code ignored;
        std::filesystem::remove(temporary_, ignored);
        throw;
    }
}

}
