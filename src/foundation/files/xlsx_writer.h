#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

struct lxw_format;
struct lxw_workbook;
struct lxw_worksheet;

namespace orvedo {

// A text always stays a text: one that begins with "=" is no formula.
using XlsxCell = std::variant<std::string, double>;

struct XlsxLook {
    std::uint32_t header_fill = 0x4472C4;
    std::uint32_t header_text = 0xFFFFFF;
    bool fitted_columns = true; // as wide as their longest text; else the spreadsheet program's own width
};

struct XlsxWriteError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A list as a workbook of one sheet, with a header row. Memory does not grow with the rows. The file comes to
// its place in `finish`; without that call nothing is left. Failures throw XlsxWriteError with the German
// message.
class XlsxWriter {
public:
    XlsxWriter(std::filesystem::path target, const std::string& sheet,
        const std::vector<std::string>& headings, const XlsxLook& look = {});
    ~XlsxWriter();
    XlsxWriter(const XlsxWriter&) = delete;
    XlsxWriter& operator=(const XlsxWriter&) = delete;

    void add_row(const std::vector<XlsxCell>& cells);
    void finish();

private:
    void write(std::uint16_t column, const std::string& text, lxw_format* format);
    void measure(std::uint16_t column, const std::string& text);

    std::filesystem::path target_;
    std::filesystem::path temporary_;
    XlsxLook look_;
    std::unique_ptr<lxw_workbook, void (*)(lxw_workbook*)> workbook_;
    lxw_worksheet* sheet_ = nullptr;
    std::uint32_t row_ = 0;
    size_t filled_cells_ = 0;
    std::vector<size_t> widths_;
};

}
