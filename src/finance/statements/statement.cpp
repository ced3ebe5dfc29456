/*
 * Picks the reader for a bank's file and gives its failures one shape. detect_statement_format
 * decides by extension or content, and read_statement turns away archives, decodes the text for
 * MT940 and CSV and passes the bytes on. Errors of the XML and CSV layers leave it as
 * StatementError with a text for the user. parse_bank_amount stands apart from this path and reads
 * amounts in the ways banks write them.
 */
#include "finance/statements/statement.h"

#include "finance/statements/readers.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xml.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <cctype>

namespace orvedo::finance {

namespace {

struct Format {
    StatementFormat format;
    const char* name;
    std::initializer_list<std::string_view> extensions;
};
// Every StatementFormat needs a row here, since statement_format_name uses the result of its
// search unchecked. The extensions are in lower case, as the file's own is lowered before the
// comparison.
const Format FORMATS[] = {
    {StatementFormat::camt053, "CAMT053", {".xml"}},
    {StatementFormat::mt940, "MT940", {".mt940", ".sta"}},
    {StatementFormat::csv, "CSV", {".csv"}},
};

// Banks pack many statements into one archive, and spreadsheets are such archives, too.
void refuse_archive(std::string_view bytes)
{
    if (!bytes.starts_with("PK\3\4"))
        return;
    // A ZIP archive stores the names of its files uncompressed, so a workbook shows in the raw
    // bytes.
    if (bytes.find("xl/workbook.xml") != std::string_view::npos)
        throw StatementError(
            "Die Datei ist eine Excel-Tabelle. Bitte laden Sie den Kontoauszug bei Ihrer Bank "
            "als CSV-Datei herunter.");
    throw StatementError(
        "Die Datei ist ein ZIP-Archiv. Bitte entpacken Sie es, und importieren Sie die Dateien "
        "daraus, eine nach der anderen.");
}

std::string decoded(std::string_view bytes)
{
    auto text = decode_text(bytes);
    if (!text)
        throw StatementError("Die Datei ist keine Textdatei.");
    return *std::move(text);
}

}

const char* statement_format_name(StatementFormat format)
{
    return std::ranges::find(FORMATS, format, &Format::format)->name;
}

std::optional<StatementFormat> detect_statement_format(
    const std::filesystem::path& file, std::string_view bytes)
{
    const auto extension = to_lower(from_path(file.extension()));
    for (const auto& format : FORMATS)
        if (std::ranges::find(format.extensions, extension) != format.extensions.end())
            return format.format;

    // Reached only if the extension is unknown. Bytes that cannot be decoded are searched as they
    // are.
    auto head = decode_text(bytes.substr(0, 4096)).value_or(std::string(bytes.substr(0, 4096)));
    std::ranges::transform(head, head.begin(), [](unsigned char letter) { return std::toupper(letter); });
    const auto has = [&](std::string_view part) { return head.find(part) != std::string::npos; };
    if (has("<BKTOCSTMRSTMT") || has("<NTRY>"))
        return StatementFormat::camt053;
    // Has to come before the CSV test: MT940 amounts contain commas and would pass for CSV.
    if (has(":20:") && has(":25:") && has(":61:") && (has(":28:") || has(":28C:")))
        return StatementFormat::mt940;
    if (has(";") || has(","))
        return StatementFormat::csv;
    return std::nullopt;
}

std::string Statement::payer_account(const std::string& iban) const
{
    // own_accounts holds IBANs without blanks, so the blanks go before the lookup. The IBAN is
    // returned as it was stored.
    return own_accounts.contains(compact(iban)) ? std::string() : iban;
}

Statement read_statement(
    StatementFormat format, std::string_view bytes, const std::set<std::string>& own_accounts)
{
    // Must come first, or an archive would reach a reader and fail with a message that does not
    // help the user.
    refuse_archive(bytes);
    try {
        switch (format) {
        case StatementFormat::camt053:
            return read_camt053(bytes, own_accounts);
        case StatementFormat::mt940:
            return read_mt940(decoded(bytes), own_accounts);
        case StatementFormat::csv:
            return read_bank_csv(decoded(bytes), own_accounts);
        }
    } catch (const XmlError& error) {
        // The empty path leaves the decision to the content. If it looks like CAMT, the parser's
        // own message is shown; otherwise the user learns that it is another kind of file.
        const bool is_camt = detect_statement_format({}, bytes) == StatementFormat::camt053;
        throw StatementError(is_camt ? error.what() : "Die Datei ist keine CAMT.053-Datei.");
    } catch (const CsvError& error) {
        throw StatementError(error.what());
    }
    return {};
}

std::optional<double> parse_bank_amount(std::string_view text)
{
    auto number = to_upper(text);
    // The upper case above lets "eur" match too. Letters other than these stay in and are left for
    // parse_number to judge.
    if (number.find_first_not_of("0123456789.,+-") != std::string::npos)
        for (const char* noise : {"EUR", "€", " ", "\u00A0", "\u202F"})
            number = replace_all(std::move(number), noise, "");
    if (number.ends_with('-')) { // "1.092,22-"
        number.pop_back();
        number.insert(0, "-");
    }
    const auto last = number.find_last_of(".,");
    if (last != std::string::npos) {
        // "1.500" has one point with three digits behind it and becomes 1500; "12.50" stays 12.50.
        // With a comma anywhere, as in "1,234.567", the last point is the decimal one.
        const bool grouped
            = number[last] == '.' && number.size() - last == 4 && number.find(',') == std::string::npos;
        // Separators before the last one can only group: "-1.092,22" gives "-1092", then "." and
        // "22".
        auto whole = number.substr(0, last);
        std::erase_if(whole, [](char letter) { return letter == '.' || letter == ','; });
        number = whole + (grouped ? "" : ".") + number.substr(last + 1);
    }
    if (number.starts_with('+'))
        number.erase(0, 1);
    return parse_number(number);
}

}
