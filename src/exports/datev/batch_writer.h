#pragma once

#include "exports/datev/layouts.h"

#include <span>
#include <string>

namespace orvedo::exports {

inline constexpr const char* DATEV_ENCODING_UTF8_BOM = "utf-8-sig";
inline constexpr const char* DATEV_ENCODING_CP1252 = "cp1252"; // "?" for what it lacks

// The bytes of a text in one of the two encodings. Throws std::invalid_argument for any other.
std::string datev_encoded(std::string_view text, std::string_view encoding_mode);

struct BookingBatch {
    DatevHeaderValues header;
    std::span<const BookingRow> rows;
    std::string_view layout_profile = DATEV_LAYOUT_PROFILE_V3_FULL;
    std::string_view encoding_mode = DATEV_ENCODING_UTF8_BOM;
    bool include_column_header = true;
};

// The whole file, as the tax adviser's software reads it.
std::string render_booking_batch(const BookingBatch& batch);

}
