/*
 * Turns a range of worksheet cells into a PNG, drawn as a plain grid with the cells' texts. The
 * range is parsed and checked, the rows are read, and draw paints those that fall inside it.
 * Errors up to that point become a picture with the reason, while an error in writing is thrown.
 * import_spec_from_excel wraps this, fills in a default path and turns a thrown error into an
 * empty result.
 */
#include "ui/editor/dialogs/spec_image.h"

#include "foundation/files/xlsx_reader.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "ui/widgets/look/qt_text.h"

#include <QBuffer>
#include <QImage>
#include <QPainter>

namespace orvedo::ui {

namespace {

const Logger LOG("spec_image");

constexpr int CELL_WIDTH = 120;
constexpr int CELL_HEIGHT = 24;
constexpr int TEXT_INSET = 4;
// Together with the cell size these two bound the picture: 200 * 120 + 1 by 1000 * 24 + 1, so
// 24001 pixels each way at most.
constexpr int MOST_COLUMNS = 200;
constexpr int MOST_ROWS = 1000;

struct Cell {
    int column = 0; // from 1
    int row = 0;
};

struct Range {
    Cell first;
    Cell last;

    int columns() const { return last.column - first.column + 1; }
    int rows() const { return last.row - first.row + 1; }
};

// "H36"
Cell parse_cell(const std::string& text)
{
    // Letters count in base 26 with A as 1: "H36" gives column 8 and row 36, "AA5" gives column 1
    // * 26 + 1 = 27. At most three letters are taken, which also keeps the sum small.
    Cell cell;
    size_t at = 0;
    for (; at < text.size() && text[at] >= 'A' && text[at] <= 'Z' && at < 3; ++at)
        cell.column = cell.column * 26 + (text[at] - 'A' + 1);
    const auto row = parse_integer(std::string_view(text).substr(at));
    if (cell.column == 0 || !row || *row < 1 || *row > 1'048'576)
        throw std::runtime_error("ungültiger Bereich");
    // The check above holds the row between 1 and 1048576, so the cast loses nothing.
    cell.row = static_cast<int>(*row);
    return cell;
}

// Takes two corners, upper left first: "C6:H36" gives 6 columns and 31 rows. "H36:C6" would give
// -4 columns and is refused, as is a single cell without a colon.
Range parse_range(const std::string& text)
{
    const auto ends = split(to_upper(trimmed(text)), ":");
    if (ends.size() != 2)
        throw std::runtime_error("ungültiger Bereich");
    const Range range{parse_cell(trimmed(ends[0])), parse_cell(trimmed(ends[1]))};
    if (range.columns() < 1 || range.rows() < 1 || range.columns() > MOST_COLUMNS || range.rows() > MOST_ROWS)
        throw std::runtime_error("ungültiger Bereich");
    return range;
}

QImage draw(const std::vector<XlsxRow>& rows, const Range& range)
{
    // The extra pixel makes room for the closing line at the right and the bottom: C6:H36 gives
    // 721 by 745.
    QImage image(range.columns() * CELL_WIDTH + 1, range.rows() * CELL_HEIGHT + 1, QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    painter.setPen(Qt::black);
    for (int column = 0; column <= range.columns(); ++column)
        painter.drawLine(column * CELL_WIDTH, 0, column * CELL_WIDTH, image.height());
    for (int row = 0; row <= range.rows(); ++row)
        painter.drawLine(0, row * CELL_HEIGHT, image.width(), row * CELL_HEIGHT);
    auto font = painter.font();
    font.setPixelSize(13);
    painter.setFont(font);
    for (const auto& row : rows) {
        // Cast before subtracting, so a row above the range turns negative and is skipped: row 4
        // in a range from row 6 gives -2.
        const int below = static_cast<int>(row.number) - range.first.row;
        if (below < 0 || below >= range.rows())
            continue;
        for (int column = 0; column < range.columns(); ++column) {
            // Columns count from 1 but cells from 0, so column C, which is 3, starts at index 2. A
            // row may end before the range does; its remaining cells stay blank.
            const auto index = static_cast<size_t>(range.first.column - 1 + column);
            if (index < row.cells.size())
                painter.drawText(QRect(column * CELL_WIDTH + TEXT_INSET, below * CELL_HEIGHT + TEXT_INSET,
                                     CELL_WIDTH - 2 * TEXT_INSET, CELL_HEIGHT - TEXT_INSET),
                    Qt::AlignLeft | Qt::AlignTop, to_qt(row.cells[index]));
        }
    }
    return image;
}

// Needs no range or workbook, so it works whichever step failed.
QImage draw_failure(const std::string& reason)
{
    QImage image(800, 200, QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    painter.setPen(Qt::red);
    painter.drawText(QRect(20, 20, 760, 30), Qt::AlignLeft, to_qt("FEHLER: Excel-Spec-Fehler: " + reason));
    painter.setPen(Qt::black);
    painter.drawText(QRect(20, 50, 760, 30), Qt::AlignLeft, "Bitte Excel manuell exportieren.");
    return image;
}

void write_png(const QImage& image, const std::filesystem::path& path)
{
    QByteArray png;
    QBuffer buffer(&png);
    if (!image.save(&buffer, "PNG"))
        throw std::runtime_error("Das Bild lässt sich nicht als PNG speichern.");
    platform::write_file_atomic(path, {png.constData(), static_cast<size_t>(png.size())});
}

}

std::filesystem::path extract_excel_range_to_image(const std::filesystem::path& excel_path,
    const std::filesystem::path& output_image_path, const std::string& sheet_name,
    const std::string& cell_range)
{
    QImage image;
    try {
        // Parsed before the workbook is read, so a bad range is reported without opening the file.
        const auto range = parse_range(cell_range);
        image = draw(read_xlsx(excel_path, sheet_name), range);
    } catch (const std::exception& error) {
        LOG.warning("Excel-Spec: {}", error.what());
        image = draw_failure(error.what());
    }
    // Stands outside the try: a picture of the failure would have to be written to the same place,
    // so this error goes to the caller.
    write_png(image, output_image_path);
    return output_image_path;
}

std::optional<std::filesystem::path> import_spec_from_excel(const std::filesystem::path& excel_path,
    std::filesystem::path output_image_path, const std::string& sheet_name, const std::string& cell_range)
{
    if (excel_path.empty())
        return {};
    // Made absolute first, so the answered path names its folder even when the workbook was given
    // as a bare file name.
    if (output_image_path.empty())
        output_image_path = platform::absolute_path(excel_path).parent_path() / "excel_spec.png";
    try {
        return extract_excel_range_to_image(excel_path, output_image_path, sheet_name, cell_range);
    } catch (const std::exception& error) {
        LOG.error("Excel-Spec: {}", error.what());
        return {};
    }
}

}
