#pragma once

#include "exports/datev/booking_row.h"

#include <string>
#include <string_view>
#include <vector>

// The forms in which a booking batch is written.
namespace orvedo::exports {

// All 125 columns of today's format: the default.
inline constexpr const char* DATEV_LAYOUT_PROFILE_V3_FULL = "extf700_v3_full";
inline constexpr const char* DATEV_LAYOUT_PROFILE_V1 = "extf700_v1";
inline constexpr const char* DATEV_LAYOUT_PROFILE_V2_XRECHNUNG_STATUS = "extf700_v2_xrechnung_status";

struct DatevHeaderValues {
    std::string beraternummer;
    std::string mandantennummer;
    std::string wirtschaftsjahr_beginn; // 2026
    std::string sachkontenlaenge;
    std::string datum_von; // 20260401
    std::string datum_bis;
    std::string bezeichnung;
    std::string erzeugt_am; // 17 digits; now when empty
};

struct DatevBookingColumn {
    std::string title;
    // The field as it stands in the file; none leaves the column empty.
    std::string (*field)(const BookingRow& row) = nullptr;
};

struct BookingLayout {
    const char* profile;
    std::vector<DatevBookingColumn> columns;
    bool quoted_titles;
    std::vector<std::string> (*header)(
        const DatevHeaderValues& values); // the fields as they stand in the file

    int layout_n() const { return static_cast<int>(columns.size()); }
    bool is_full() const { return profile == std::string_view(DATEV_LAYOUT_PROFILE_V3_FULL); }
};

// An unknown profile is the first of the older ones.
const BookingLayout& find_booking_layout(std::string_view layout_profile);

// Year to milliseconds, local time.
std::string datev_now_timestamp();

// In quotes, inner ones doubled; line breaks become blanks.
std::string datev_text(std::string_view text);
// "1234,50".
std::string datev_amount(const Decimal& amount);

}
