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
const Format FORMATS[] = {
    {StatementFormat::camt053, "CAMT053", {".xml"}},
    {StatementFormat::mt940, "MT940", {".mt940", ".sta"}},
    {StatementFormat::csv, "CSV", {".csv"}},
};

std::string decoded(std::string_view bytes)
{
    auto text = decode_text(bytes);
    if (!text)
        throw StatementError("Die Datei ist keine Textdatei.");
    return *std::move(text);
}

bool is_upper(char letter)
{
    return letter >= 'A' && letter <= 'Z';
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

    auto head = decode_text(bytes.substr(0, 4096)).value_or(std::string(bytes.substr(0, 4096)));
    std::ranges::transform(head, head.begin(), [](unsigned char letter) { return std::toupper(letter); });
    const auto has = [&](std::string_view part) { return head.find(part) != std::string::npos; };
    if (has("<BKTOCSTMRSTMT") || has("<NTRY>"))
        return StatementFormat::camt053;
    if (has(":20:") && has(":25:") && has(":61:") && (has(":28:") || has(":28C:")))
        return StatementFormat::mt940;
    if (has(";") || has(","))
        return StatementFormat::csv;
    return std::nullopt;
}

Statement read_statement(StatementFormat format, std::string_view bytes)
{
    try {
        switch (format) {
        case StatementFormat::camt053:
            return read_camt053(bytes);
        case StatementFormat::mt940:
            return read_mt940(decoded(bytes));
        case StatementFormat::csv:
            return read_bank_csv(decoded(bytes));
        }
    } catch (const XmlError& error) {
        throw StatementError(error.what());
    } catch (const CsvError& error) {
        throw StatementError(error.what());
    }
    return {};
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

bool looks_like_iban(std::string_view text)
{
    return text.size() >= 15 && text.size() <= 34 && is_upper(text[0]) && is_upper(text[1])
        && is_digit(text[2]) && is_digit(text[3])
        && std::ranges::all_of(text, [](char letter) { return is_upper(letter) || is_digit(letter); });
}

bool is_iban(std::string_view text)
{
    if (!looks_like_iban(text))
        return false;
    int rest = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char letter = text[(i + 4) % text.size()];
        rest = is_digit(letter) ? (rest * 10 + letter - '0') % 97 : (rest * 100 + letter - 'A' + 10) % 97;
    }
    return rest == 1;
}

}
