/*
 * Renders a booking batch as DATEV text: a header line, optional column titles and one line for
 * each booking, all shaped by the layout that the batch names. The finished text is encoded once
 * as a whole, so a byte order mark stands only at its start.
 */
#include "exports/datev/batch_writer.h"

#include "foundation/files/text_encoding.h"
#include "foundation/letters.h"
#include "foundation/text.h"

#include <stdexcept>

namespace orvedo::exports {

std::string datev_encoded(std::string_view text, std::string_view encoding_mode)
{
    if (encoding_mode == DATEV_ENCODING_UTF8_BOM)
        return with_byte_order_mark(without_hidden_signs(text));
    if (encoding_mode == DATEV_ENCODING_CP1252)
        return to_windows_1252(without_hidden_signs(text));
    throw std::invalid_argument("Unsupported encoding_mode=" + std::string(encoding_mode)
        + ", allowed: " + DATEV_ENCODING_UTF8_BOM + ", " + DATEV_ENCODING_CP1252);
}

std::string render_booking_batch(const BookingBatch& batch)
{
    const auto& layout = find_booking_layout(batch.layout_profile);
    std::string text = join(layout.header(batch.header), ";") + "\r\n";
    // Puts a semicolon after every field, then turns the last one into the line end: "a;b;"
    // becomes "a;b" plus CRLF. The layout needs at least one column.
    const auto add_line = [&](const auto& field_of) {
        for (const auto& column : layout.columns) {
            text += field_of(column);
            text += ';';
        }
        text.replace(text.size() - 1, 1, "\r\n");
    };
    if (batch.include_column_header)
        add_line([&](const DatevBookingColumn& column) {
            return layout.quoted_titles ? datev_text(column.title) : column.title;
        });
    for (const auto& row : batch.rows)
        add_line([&](const DatevBookingColumn& column) {
            return column.field ? column.field(row) : std::string();
        });
    return datev_encoded(text, batch.encoding_mode);
}

}
