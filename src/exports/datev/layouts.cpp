/*
 * Turns booking rows into the columns, header fields and quoted texts of three forms of a DATEV
 * booking batch. Each layout pairs column titles with functions that read one field of a
 * BookingRow, and brings its own function for the header line. find_booking_layout builds the
 * table of layouts on its first call and hands out references into it. The full layout joins its
 * titles from fixed lists and numbered pairs, then attaches fields by column number; the two short
 * ones share one list of columns.
 */
#include "exports/datev/layouts.h"

#include "foundation/files/csv.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <map>

namespace orvedo::exports {

namespace {

// Columns 1 to 20. The order counts in all three title lists, as full_fields refers to a column by
// its place: a title added or dropped here would move the fields behind it into wrong columns.
constexpr const char* TITLES[] = {"Umsatz (ohne Soll/Haben-Kz)", "Soll/Haben-Kennzeichen", "WKZ Umsatz",
    "Kurs", "Basis-Umsatz", "WKZ Basis-Umsatz", "Konto", "Gegenkonto (ohne BU-Schlüssel)", "BU-Schlüssel",
    "Belegdatum", "Belegfeld 1", "Belegfeld 2", "Skonto", "Buchungstext", "Postensperre",
    "Diverse Adressnummer", "Geschäftspartnerbank", "Sachverhalt", "Zinssperre", "Beleglink"};
// Columns 37 to 47, after eight pairs of document info in 21 to 36.
constexpr const char* TITLES_AFTER_DOCUMENT_INFO[]
    = {"KOST1 - Kostenstelle", "KOST2 - Kostenstelle", "Kost-Menge", "EU-Land u. UStID (Bestimmung)",
        "EU-Steuersatz (Bestimmung)", "Abw. Versteuerungsart", "Sachverhalt L+L", "Funktionsergänzung L+L",
        "BU 49 Hauptfunktionstyp", "BU 49 Hauptfunktionsnummer", "BU 49 Funktionsergänzung"};
// Columns 88 to 125, after twenty pairs in 48 to 87. Festschreibung is the 27th here and so column
// 114.
constexpr const char* TITLES_AFTER_MORE_INFO[] = {"Stück", "Gewicht", "Zahlweise", "Forderungsart",
    "Veranlagungsjahr", "Zugeordnete Fälligkeit", "Skontotyp", "Auftragsnummer", "Buchungstyp",
    "USt-Schlüssel (Anzahlungen)", "EU-Land (Anzahlungen)", "Sachverhalt L+L (Anzahlungen)",
    "EU-Steuersatz (Anzahlungen)", "Erlöskonto (Anzahlungen)", "Herkunft-Kz", "Buchungs GUID", "KOST-Datum",
    "SEPA-Mandatsreferenz", "Skontosperre", "Gesellschaftername", "Beteiligtennummer",
    "Identifikationsnummer", "Zeichnernummer", "Postensperre bis", "Bezeichnung SoBil-Sachverhalt",
    "Kennzeichen SoBil-Buchung", "Festschreibung", "Leistungsdatum", "Datum Zuord. Steuerperiode",
    "Fälligkeit", "Generalumkehr (GU)", "Steuersatz", "Land", "Abrechnungsreferenz", "BVV-Position",
    "EU-Land u. UStID (Ursprung)", "EU-Steuersatz (Ursprung)", "Abw. Skontokonto"};
constexpr int DOCUMENT_INFOS = 8;
constexpr int MORE_INFOS = 20;

using Field = std::string (*)(const BookingRow&);

// The member is a template argument, so each instance is a plain function that fits the bare
// pointer in DatevBookingColumn. A lambda with a capture would not.
template <std::string BookingRow::*member>
std::string quoted_field(const BookingRow& row)
{
    return datev_text(row.*member);
}

template <std::string BookingRow::*member>
std::string plain_field(const BookingRow& row)
{
    return row.*member;
}

std::string amount_field(const BookingRow& row)
{
    return datev_amount(row.umsatz);
}

// The accounts of the defaults know their tax: only a numeric key says more.
std::string numeric_vat_key(const BookingRow& row)
{
    const auto& key = row.vat_key;
    constexpr size_t DIGITS = 4;
    if (key.empty() || key.size() > DIGITS
        || !std::ranges::all_of(key, [](unsigned char c) { return std::isdigit(c); }))
        return {};
    // Filled up to four digits: "9" becomes "0009" and "401" becomes "0401". A key with letters or
    // a fifth digit has already left the field empty.
    return datev_text(std::string(DIGITS - key.size(), '0') + key);
}

// By their number in the format description.
const std::map<size_t, Field>& full_fields()
{
    // Columns without an entry stay empty. 48 and 49 are type and content of the first additional
    // information: both are filled when the row has a belegfeld_3, or neither.
    static const std::map<size_t, Field> FIELDS = {
        {1, amount_field}, {2, quoted_field<&BookingRow::soll_haben>}, {3, quoted_field<&BookingRow::wkz>},
        {7, plain_field<&BookingRow::konto>}, {8, plain_field<&BookingRow::gegenkonto>}, {9, numeric_vat_key},
        {10, plain_field<&BookingRow::belegdatum>}, {11, quoted_field<&BookingRow::belegfeld_1>},
        {14, quoted_field<&BookingRow::buchungstext>},
        {48, [](const BookingRow& row) { return row.belegfeld_3.empty() ? "" : datev_text("XRechnung"); }},
        {49,
            [](const BookingRow& row) { return row.belegfeld_3.empty() ? "" : datev_text(row.belegfeld_3); }},
        {114, [](const BookingRow&) { return std::string("0"); }}, // the adviser may still correct it
    };
    return FIELDS;
}

std::vector<DatevBookingColumn> full_columns()
{
    std::vector<std::string> titles(std::begin(TITLES), std::end(TITLES));
    for (int n = 1; n <= DOCUMENT_INFOS; ++n)
        for (const char* part : {"Art", "Inhalt"})
            titles.push_back(fmt::format("Beleginfo - {} {}", part, n));
    titles.insert(titles.end(), std::begin(TITLES_AFTER_DOCUMENT_INFO), std::end(TITLES_AFTER_DOCUMENT_INFO));
    // Type and content alternate, so pair n lies in columns 46 + 2n and 47 + 2n: the first in 48
    // and 49, the last in 86 and 87.
    for (int n = 1; n <= MORE_INFOS; ++n) {
        titles.push_back(fmt::format("Zusatzinformation - Art {}", n));
        titles.push_back(fmt::format("Zusatzinformation- Inhalt {}", n));
    }
    titles.insert(titles.end(), std::begin(TITLES_AFTER_MORE_INFO), std::end(TITLES_AFTER_MORE_INFO));

    std::vector<DatevBookingColumn> columns;
    for (const auto& title : titles) {
        // The size before the push counts the finished columns, so the next one has the number
        // size + 1.
        const auto field = full_fields().find(columns.size() + 1);
        columns.push_back({title, field == full_fields().end() ? nullptr : field->second});
    }
    return columns;
}

// Accounts and dates are quoted here, while the full layout writes them bare.
std::vector<DatevBookingColumn> columns_with_xrechnung_status()
{
    return {
        {"Umsatz (EUR)", amount_field},
        {"S/H", quoted_field<&BookingRow::soll_haben>},
        {"Konto", quoted_field<&BookingRow::konto>},
        {"Gegenkonto", quoted_field<&BookingRow::gegenkonto>},
        {"Belegdatum", quoted_field<&BookingRow::belegdatum>},
        {"Belegfeld 1", quoted_field<&BookingRow::belegfeld_1>},
        {"Belegfeld 2", quoted_field<&BookingRow::belegfeld_2>},
        {"Belegfeld 3", quoted_field<&BookingRow::belegfeld_3>},
        {"Buchungstext", quoted_field<&BookingRow::buchungstext>},
        {"WKZ", quoted_field<&BookingRow::wkz>},
    };
}

// Takes the ten columns above and drops one by its title, which leaves nine. If that title changes
// there, it must change here too, or the column stays in.
std::vector<DatevBookingColumn> short_columns()
{
    auto columns = columns_with_xrechnung_status();
    std::erase_if(columns, [](const DatevBookingColumn& column) { return column.title == "Belegfeld 3"; });
    return columns;
}

std::string created_at(const DatevHeaderValues& values)
{
    return text_or(values.erzeugt_am, datev_now_timestamp());
}

// Position gives each of the 31 fields its meaning, so the blank ones must stay. Blank texts are
// written as quotes, other blanks as nothing. The year gets its first day appended: 2026 becomes
// 20260101.
std::vector<std::string> full_header(const DatevHeaderValues& values)
{
    const auto empty = datev_text("");
    return {datev_text("EXTF"), "700", "21", datev_text("Buchungsstapel"), "13", created_at(values), "",
        datev_text("RE"), empty, empty, values.beraternummer, values.mandantennummer,
        values.wirtschaftsjahr_beginn + "0101", values.sachkontenlaenge, values.datum_von, values.datum_bis,
        datev_text(values.bezeichnung), empty, "1", "0",
        "0", // a 1 would lock the bookings on import
        datev_text("EUR"), "", empty, "", "", empty, "", "", empty, empty};
}

// Three bare fields and ten quoted ones. The year stands alone here, without the month and day
// that full_header adds.
std::vector<std::string> short_header(const DatevHeaderValues& values)
{
    std::vector<std::string> fields = {"EXTF", "700", "21"};
    for (const auto& text : {std::string("Buchungsstapel"), std::string("12"), created_at(values),
             values.beraternummer, values.mandantennummer, values.wirtschaftsjahr_beginn,
             values.sachkontenlaenge, values.datum_von, values.datum_bis, values.bezeichnung})
        fields.push_back(datev_text(text));
    return fields;
}

}

const BookingLayout& find_booking_layout(std::string_view layout_profile)
{
    // Built once and kept until the program ends, so callers may hold on to the reference they
    // get.
    static const BookingLayout LAYOUTS[] = {
        {DATEV_LAYOUT_PROFILE_V1, short_columns(), true, short_header},
        {DATEV_LAYOUT_PROFILE_V2_XRECHNUNG_STATUS, columns_with_xrechnung_status(), true, short_header},
        {DATEV_LAYOUT_PROFILE_V3_FULL, full_columns(), false, full_header},
    };
    // Compared with a string_view, a profile is matched by its characters and not by its address.
    const auto* found = std::ranges::find(LAYOUTS, layout_profile, &BookingLayout::profile);
    return found == std::end(LAYOUTS) ? LAYOUTS[0] : *found;
}

std::string datev_now_timestamp()
{
    constexpr size_t DIGITS = 17; // 2026-01-31T10:15:00.123456 without its signs and microseconds
    std::string digits;
    for (const char letter : local_now_iso())
        if (std::isdigit(static_cast<unsigned char>(letter)))
            digits += letter;
    // Cuts surplus digits of the fraction and fills up a shorter time with zeros:
    // 2026-01-31T10:15:00 has 14 digits and ends as 20260131101500000.
    digits.resize(DIGITS, '0');
    return digits;
}

std::string datev_text(std::string_view text)
{
    return csv_quoted(collapse_blanks(text));
}

std::string datev_amount(const Decimal& amount)
{
    return replace_all(amount.to_fixed(2), ".", ",");
}

}
