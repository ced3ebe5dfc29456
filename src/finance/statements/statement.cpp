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
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

struct Format {
    StatementFormat format;
    const char* name;
    const char* label; // for the user
    std::initializer_list<std::string_view> extensions;
};
const Format FORMATS[] = {
    {StatementFormat::camt053, "CAMT053", "CAMT.053", {".xml"}},
    {StatementFormat::mt940, "MT940", "MT940", {".mt940", ".sta"}},
    {StatementFormat::csv, "CSV", "CSV", {".csv"}},
};

const Format& find_format(StatementFormat format)
{
    return *std::ranges::find(FORMATS, format, &Format::format);
}

// In capitals.
std::string read_head(std::string_view bytes)
{
    auto head = decode_text(bytes.substr(0, 4096)).value_or(std::string(bytes.substr(0, 4096)));
    std::ranges::transform(head, head.begin(), [](unsigned char letter) { return std::toupper(letter); });
    return head;
}

// By the marks that only these formats have.
std::optional<StatementFormat> find_marks(const std::string& head)
{
    const auto has = [&](std::string_view part) { return head.find(part) != std::string::npos; };
    if (has("<BKTOCSTMRSTMT") || has("<NTRY>"))
        return StatementFormat::camt053;
    if (has(":20:") && has(":25:") && has(":61:") && (has(":28:") || has(":28C:")))
        return StatementFormat::mt940;
    return std::nullopt;
}

std::string decoded(std::string_view bytes)
{
    auto text = decode_text(bytes);
    if (!text)
        throw StatementError("Die Datei ist keine Textdatei.");
    return *std::move(text);
}

Statement read_as(StatementFormat format, std::string_view bytes)
{
    switch (format) {
    case StatementFormat::camt053:
        return read_camt053(bytes);
    case StatementFormat::mt940:
        return read_mt940(decoded(bytes));
    case StatementFormat::csv:
        break;
    }
    return read_bank_csv(decoded(bytes));
}

bool is_bank_csv(std::string_view bytes)
{
    const auto text = decode_text(bytes);
    try {
        return text && !read_bank_csv(*text).entries.empty();
    } catch (const CsvError&) {
        return false;
    }
}

// For a file that could not be read as what the user took it for. Empty when it may be that all the same.
std::string name_other_format(StatementFormat chosen, std::string_view bytes)
{
    const auto head = read_head(bytes);
    auto found = find_marks(head);
    if (!found && is_bank_csv(bytes))
        found = StatementFormat::csv;
    const auto* label = find_format(chosen).label;
    if (found && found != chosen)
        return fmt::format(
            "Die Datei ist keine {}-Datei, sondern eine {}-Datei.", label, find_format(*found).label);
    const bool is_xml = trimmed(head).starts_with('<');
    return !found && is_xml != (chosen == StatementFormat::camt053)
        ? fmt::format("Die Datei ist keine {}-Datei.", label)
        : "";
}

}

const char* statement_format_name(StatementFormat format)
{
    return find_format(format).name;
}

std::optional<StatementFormat> detect_statement_format(
    const std::filesystem::path& file, std::string_view bytes)
{
    const auto extension = to_lower(from_path(file.extension()));
    for (const auto& format : FORMATS)
        if (std::ranges::find(format.extensions, extension) != format.extensions.end())
            return format.format;

    const auto head = read_head(bytes);
    if (const auto marked = find_marks(head))
        return marked;
    return head.find_first_of(";,") == std::string::npos ? std::nullopt : std::optional(StatementFormat::csv);
}

Statement read_statement(StatementFormat format, std::string_view bytes)
{
    try {
        auto statement = read_as(format, bytes);
        if (!statement.refusal.empty())
            statement.refusal = text_or(name_other_format(format, bytes), statement.refusal);
        return statement;
    } catch (const XmlError& error) {
        throw StatementError(text_or(name_other_format(format, bytes), error.what()));
    } catch (const CsvError& error) {
        throw StatementError(text_or(name_other_format(format, bytes), error.what()));
    }
}

std::optional<double> parse_bank_amount(std::string_view text)
{
    auto number = to_upper(text);
    if (number.find_first_not_of("0123456789.,+-") != std::string::npos)
        for (const char* noise : {"EUR", "€", " ", "\u00A0", "\u202F"})
            number = replace_all(std::move(number), noise, "");
    if (number.ends_with('-')) { // "1.092,22-"
        number.pop_back();
        number.insert(0, "-");
    }
    const auto last = number.find_last_of(".,");
    if (last != std::string::npos) {
        const bool grouped
            = number[last] == '.' && number.size() - last == 4 && number.find(',') == std::string::npos;
        auto whole = number.substr(0, last);
        std::erase_if(whole, [](char letter) { return letter == '.' || letter == ','; });
        number = whole + (grouped ? "" : ".") + number.substr(last + 1);
    }
    if (number.starts_with('+'))
        number.erase(0, 1);
    return parse_number(number);
}

}
