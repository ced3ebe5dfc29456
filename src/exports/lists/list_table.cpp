/*
 * Renders a ListTable as CSV or XLSX content in memory and opens the folder for a list export. The
 * CSV forms share render_csv and differ only in what it does to texts and in the byte-order mark.
 * XLSX takes a detour through a temporary file, because the writer works on a path.
 */
#include "exports/lists/list_table.h"

#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::exports {

namespace {

// Spreadsheet programs run a text that begins like a formula, such as a customer named "=HYPERLINK(…)".
std::string without_formula(const std::string& text)
{
    const bool looks_like_formula = text.find_first_of("=+-@\t\r") == 0;
    // Phone numbers and negative amounts also begin with a sign but stay as they are: "+49 30
    // 1234" and "-12,50" pass, while "=A1" and "@name" get the apostrophe. An empty text begins
    // with none of these characters and stays empty.
    const bool is_number = text.find_first_not_of("0123456789 +-/().,") == text.npos;
    return looks_like_formula && !is_number ? "'" + text : text;
}

std::string as_is(const std::string& text)
{
    return text;
}

std::string render_csv(const ListTable& table, std::string (*field)(const std::string&))
{
    std::string csv;
    append_csv_row(csv, table.columns);
    std::vector<std::string> fields;
    for (const auto& row : table.rows) {
        // A row of another length would shift its values below the wrong headings.
        if (row.size() != table.columns.size())
            throw std::logic_error(
                fmt::format("{} cells below {} headings", row.size(), table.columns.size()));
        fields.clear();
        for (const auto& cell : row) {
            // Amounts bypass the text function, so a minus sign never brings them an apostrophe.
            const auto* amount = std::get_if<double>(&cell);
            fields.push_back(amount ? amount_text(*amount) : field(std::get<std::string>(cell)));
        }
        append_csv_row(csv, fields);
    }
    return csv;
}

}

std::string amount_text(double amount)
{
    return Json(amount).dump();
}

std::string csv_text(const ListTable& table)
{
    return render_csv(table, without_formula);
}

std::string to_csv(const ListTable& table)
{
    return with_byte_order_mark(csv_text(table));
}

std::string to_exact_csv(const ListTable& table)
{
    return with_byte_order_mark(render_csv(table, as_is));
}

std::string to_xlsx(const ListTable& table, const XlsxSheet& sheet)
{
    // The random name keeps exports that run at the same time out of each other's files.
    const auto path = get_temp_root() / to_path("list_" + random_uuid() + ".xlsx");
    XlsxWriter writer(path, sheet.title, table.columns,
        {.header_fill = sheet.header_fill, .header_text = 0, .fitted_columns = false});
    for (const auto& row : table.rows)
        writer.add_row(row);
    writer.finish();
    auto file = platform::read_file(path);
    // Removed before the read result is checked, so a failed read leaves no temporary file either.
    // A failed removal does not matter to the list, whose content is already in memory.
    std::error_code ignored;
    std::filesystem::remove(path, ignored);
    if (!file.ok())
        throw ExportError(file.error);
    return std::move(file.text);
}

Package open_list_folder(const ExportJob& job, const char* prefix, const char* label)
{
    // The job's target must already exist as a folder; the export gets its own subfolder there,
    // named by prefix and time stamp.
    if (!std::filesystem::is_directory(job.target))
        throw ExportError(std::string("Zielordner für ") + label + " ist ungültig.");
    return {Package::Form::folder, job.target / to_path(prefix + file_stamp()), job};
}

}
