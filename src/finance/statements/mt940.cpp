/*
 * Reads MT940 text into a Statement in two passes: split_fields cuts the text into tagged fields,
 * then read_mt940 goes through them in file order. The order matters, because the loop carries
 * state from field to field: the reference of the last :20:, the currency of the last balance, and
 * whether a transaction still waits for its :86:. read_transaction takes a :61: apart from left to
 * right, and read_purpose adds purpose and counterparty to the entry made just before.
 */
#include "finance/statements/readers.h"

#include "foundation/json.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>

namespace orvedo::finance {

namespace {

using std::chrono::day;
using std::chrono::month;
using std::chrono::sys_days;
using std::chrono::year;

bool is_capital(char letter)
{
    return letter >= 'A' && letter <= 'Z';
}

// False as well when the text is shorter than count, so after a true result that many characters
// can be cut out.
bool are_digits(std::string_view text, size_t count)
{
    return text.size() >= count && std::ranges::all_of(text.substr(0, count), is_digit);
}

// Does not check its input: callers make sure with are_digits that only a few digits arrive.
int number_of(std::string_view digits)
{
    int number = 0;
    for (const char digit : digits)
        number = number * 10 + digit - '0';
    return number;
}

struct Field {
    std::string tag; // "61", "60F"
    std::vector<std::string> lines;
    size_t line = 0; // of the file
};

// A field starts with a colon, two digits, perhaps a letter and a colon. Purposes contain colons too.
size_t tag_length(std::string_view line)
{
    // The result is the length of the tag without its colons: ":61:" gives 2, ":60F:" gives 3, and
    // 0 means an ordinary line. The content therefore starts at length + 2.
    if (line.size() < 4 || line[0] != ':' || !is_digit(line[1]) || !is_digit(line[2]))
        return 0;
    if (line[3] == ':')
        return 2;
    return line.size() > 4 && is_capital(line[3]) && line[4] == ':' ? 3 : 0;
}

std::vector<Field> split_fields(std::string_view text)
{
    std::vector<Field> fields;
    bool inside = false;
    size_t number = 0;
    for (auto& line : split(text, "\n")) {
        ++number;
        while (line.ends_with('\r'))
            line.pop_back();
        const auto length = tag_length(line);
        // inside is set only after a field was added, so fields.back() exists here.
        if (length && inside && line.starts_with(":86:") && fields.back().tag == "86")
            fields.back().lines.push_back(line.substr(4)); // a long text in several fields
        else if (length) {
            // Each field is created with one line, perhaps an empty one, so lines.front() is valid
            // everywhere below.
            fields.push_back({line.substr(1, length), {line.substr(length + 2)}, number});
            inside = true;
        } else if (line == "-" || line.starts_with("-}"))
            inside = false; // the statement's end
        else if (inside && !line.empty())
            fields.back().lines.push_back(std::move(line));
    }
    return fields;
}

std::optional<Date> date_of(int years, int months, int days)
{
    const Date date{year(years), month(unsigned(months)), day(unsigned(days))};
    // Rejects days that the calendar lacks, such as 30 February or month 13.
    return date.ok() ? std::optional(date) : std::nullopt;
}

std::optional<Date> read_value_date(std::string_view payload)
{
    if (!are_digits(payload, 6))
        return std::nullopt;
    const int short_year = number_of(payload.substr(0, 2));
    // Two-digit years below 70 belong to this century: "260131" is 2026-01-31, "991231" is
    // 1999-12-31.
    return date_of(short_year + (short_year < 70 ? 2000 : 1900), number_of(payload.substr(2, 2)),
        number_of(payload.substr(4, 2)));
}

// The booking day has no year of its own: around New Year it lies in the other one.
Date booking_day(Date value_date, std::string_view month_and_day)
{
    const int months = number_of(month_and_day.substr(0, 2));
    const int days = number_of(month_and_day.substr(2, 2));
    int years = int(value_date.year());
    // 29 February may exist in one year and not in the other. Whenever the day cannot be built,
    // here or after the shift, the value date stands in.
    const auto same_year = date_of(years, months, days);
    if (!same_year)
        return value_date;
    const auto distance = (sys_days(*same_year) - sys_days(value_date)).count();
    // More than half a year apart means the wrong year was tried. Value date 2025-12-30 with
    // "0102" first gives 2025-01-02, 362 days earlier, so the year becomes 2026. Value date
    // 2026-01-02 with "1230" goes back to 2025 in the same way.
    years += distance > 180 ? -1 : distance < -180 ? 1 : 0;
    return date_of(years, months, days).value_or(value_date);
}

struct Mark {
    std::string_view text;
    int sign;
};
// A reversed credit takes money away.
constexpr Mark MARKS[] = {{"RC", -1}, {"RD", 1}, {"C", 1}, {"D", -1}};

std::string transaction_code(std::string_view tail)
{
    // Takes the first N or F that three capitals or digits follow, so "NTRFREF1" gives "NTRF".
    // Adding to i instead of subtracting from the size keeps the unsigned bound right for a tail
    // shorter than four.
    for (size_t i = 0; i + 4 <= tail.size(); ++i)
        if ((tail[i] == 'N' || tail[i] == 'F') && std::ranges::all_of(tail.substr(i + 1, 3), [](char letter) {
                return is_capital(letter) || is_digit(letter);
            }))
            return std::string(tail.substr(i, 4));
    return {};
}

std::optional<StatementEntry> read_transaction(const Field& field)
{
    // Example: "2601310131DR1234,56NTRFREF1//B2" has value date 2026-01-31, booking day 0131, mark
    // D, currency letter R and amount -1234.56. The rest gives "NTRFREF1" as the owner's
    // reference, "B2" as the bank's and "NTRF" as the code.
    const auto payload = trimmed(field.lines.front());
    if (payload.size() < 7)
        return std::nullopt;
    StatementEntry entry;
    std::string_view rest = payload;
    const auto value_date = read_value_date(rest);
    // The six characters go even if they are no valid date; the transaction is then kept with both
    // dates empty.
    rest.remove_prefix(6);
    std::string_view entry_date;
    // The booking day is optional. Without it the value date serves for both.
    if (are_digits(rest, 4)) {
        entry_date = rest.substr(0, 4);
        rest.remove_prefix(4);
    }
    if (value_date) {
        entry.value_date = to_iso(*value_date);
        entry.booking_date = to_iso(entry_date.empty() ? *value_date : booking_day(*value_date, entry_date));
    }

    // Without a known mark the amount counts as received.
    int sign = 1;
    for (const auto& mark : MARKS)
        if (rest.starts_with(mark.text)) {
            sign = mark.sign;
            rest.remove_prefix(mark.text.size());
            break;
        }
    if (!rest.empty() && std::isalpha(static_cast<unsigned char>(rest.front())))
        rest.remove_prefix(1); // the currency's third letter

    // When the amount reaches to the end of the line, the search gives npos, and min turns that
    // into the remaining length.
    const auto length = std::min(rest.find_first_not_of("0123456789,."), rest.size());
    // Points group thousands and the comma is the decimal sign: "1.234,56" becomes "1234.56". A
    // bare comma at the end, as in "100,", leaves a point that is dropped.
    auto digits = replace_all(std::string(rest.substr(0, length)), ".", "");
    digits = replace_all(std::move(digits), ",", ".");
    if (digits.ends_with('.'))
        digits.pop_back();
    const auto amount = parse_number(digits);
    if (!amount)
        return std::nullopt;
    // Zero is set apart because a debit of zero would otherwise become -0.0.
    entry.amount = *amount == 0.0 ? 0.0 : sign * std::abs(*amount);

    const auto tail = trimmed(rest.substr(length));
    const auto slashes = tail.find("//");
    // Without "//" the whole tail is the owner's reference. The transaction code is not cut off
    // from it.
    entry.account_owner_reference = trimmed(tail.substr(0, slashes));
    if (slashes != std::string::npos)
        entry.bank_reference = trimmed(tail.substr(slashes + 2));
    entry.transaction_code = transaction_code(tail);
    if (field.lines.size() > 1)
        entry.supplementary_details = trimmed(field.lines[1]);
    return entry;
}

// The subfields by their numbers; empty when the text is plain. Banks cut the lines anywhere, even inside a
// number, so they are joined exactly as they stand.
std::map<int, std::string> subfields(const Field& field)
{
    const auto joined = join(field.lines, "");
    std::string_view text = joined;
    while (text.starts_with(' '))
        text.remove_prefix(1);
    // The structured form starts with three digits and a question mark, as in "166?00...".
    // Anything else is plain text.
    if (!are_digits(text, 3) || text.substr(3, 1) != "?")
        return {};
    std::map<int, std::string> parts;
    std::string* part = nullptr;
    for (size_t i = 3; i < text.size(); ++i) {
        // A question mark without two digits behind it is part of the text. A number that comes
        // twice continues its earlier part.
        if (text[i] == '?' && are_digits(text.substr(i + 1), 2)) {
            part = &parts[number_of(text.substr(i + 1, 2))];
            i += 2;
        } else if (part)
            *part += text[i];
    }
    return parts;
}

// A part of full length was cut there; a shorter one ended by itself.
std::string joined_parts(
    const std::map<int, std::string>& parts, std::initializer_list<std::pair<int, int>> ranges)
{
    constexpr size_t FULL_LENGTH = 27;
    std::string text;
    // The ranges are taken in the order given, and the parts within one by number, not by their
    // place in the file.
    for (const auto& [first, last] : ranges)
        for (auto part = parts.lower_bound(first); part != parts.end() && part->first <= last; ++part) {
            text += part->second;
            // Counted in code points, as an umlaut has two bytes in UTF-8. "Rechnung 4711 vom 12.
            // Janua" has 27, so a following "r" is joined directly to make "Januar"; after a
            // shorter part comes a blank.
            if (to_code_points(part->second).size() < FULL_LENGTH)
                text += ' ';
        }
    return trimmed(text);
}

std::string part_at(const std::map<int, std::string>& parts, int number)
{
    const auto found = parts.find(number);
    return found == parts.end() ? std::string() : trimmed(found->second);
}

// An IBAN in running text may be written in groups, and words may follow it without a sign between.
std::string find_iban(std::string_view text, const std::set<std::string>& own_accounts)
{
    constexpr size_t SHORTEST = 15, LONGEST = 34;
    const auto is_word = [](char letter) { return is_capital(letter) || is_digit(letter); };
    const auto is_others
        = [&](const std::string& iban) { return is_iban(iban) && !own_accounts.contains(iban); };
    for (size_t start = 0; start + SHORTEST <= text.size(); ++start) {
        // A start within a word is passed over, so the tail of a longer reference is not tried.
        if (!is_capital(text[start]) || (start > 0 && is_word(text[start - 1])))
            continue;
        std::string iban;
        for (size_t i = start; i < text.size() && iban.size() <= LONGEST; ++i) {
            if (is_word(text[i])) {
                iban += text[i];
                continue;
            }
            // The text gathered so far is tested at every gap, before the next word is added. An
            // IBAN of 22 characters in groups of four is tested at 4, 8, 12, 16, 20 and then 22,
            // where it is returned, and a name behind it does no harm. A blank lets the gathering
            // go on; other signs end it.
            if (is_others(iban))
                return iban;
            if (text[i] != ' ')
                break;
        }
        // Covers an IBAN that ends with the text. One of the user's own does not end the search;
        // the next start is tried.
        if (is_others(iban))
            return iban;
    }
    return {};
}

void read_purpose(const Field& field, StatementEntry& entry, const std::set<std::string>& own_accounts)
{
    const auto parts = subfields(field);
    if (parts.empty()) {
        std::vector<std::string> lines;
        for (const auto& line : field.lines)
            lines.push_back(trimmed(line));
        entry.purpose_raw = join(lines, " ");
        entry.purpose = collapse_blanks(entry.purpose_raw);
        // Plain text does not mark the name, so the start of the purpose stands in for it.
        entry.counterparty_name = trimmed(first_characters(entry.purpose, 70));
        entry.counterparty_iban = find_iban(entry.purpose, own_accounts);
        return;
    }
    // Parts 20 to 29 and 60 to 63 carry the purpose; part 0 is used only when they are empty.
    entry.purpose_raw = text_or(joined_parts(parts, {{20, 29}, {60, 63}}), part_at(parts, 0));
    entry.purpose = collapse_blanks(entry.purpose_raw);
    entry.counterparty_name = collapse_blanks(joined_parts(parts, {{32, 33}}));
    if (const auto iban = part_at(parts, 31); looks_like_iban(iban))
        entry.counterparty_iban = iban;
    // Domestic payments name a bank code here.
    if (const auto bic = part_at(parts, 30);
        bic.size() >= 8 && std::ranges::all_of(bic.substr(0, 6), is_capital))
        entry.counterparty_bic = bic;
}

// "C060603EUR1234,56"
std::string currency_of(std::string_view balance)
{
    // In the example C is followed by six digits, and the three capitals from position 7 give
    // "EUR".
    for (size_t i = 0; i + 10 <= balance.size(); ++i)
        if ((balance[i] == 'C' || balance[i] == 'D') && are_digits(balance.substr(i + 1), 6)
            && std::ranges::all_of(balance.substr(i + 7, 3), is_capital))
            return std::string(balance.substr(i + 7, 3));
    return {};
}

}

Statement read_mt940(std::string_view text, const std::set<std::string>& own_accounts)
{
    Statement result{.own_accounts = own_accounts};
    std::string currency = "EUR";
    std::string reference;
    bool has_transaction = false;
    for (const auto& field : split_fields(text)) {
        if (field.tag == "20")
            reference = trimmed(field.lines.front());
        else if (field.tag == "60F" || field.tag == "60M" || field.tag == "62F" || field.tag == "62M")
            currency = text_or(currency_of(field.lines.front()), currency);
        else if (field.tag == "61") {
            auto entry = read_transaction(field);
            // After an unreadable :61: this is false, so its :86: is not written over the purpose
            // of the entry before.
            has_transaction = entry.has_value();
            if (!entry) {
                result.warn(fmt::format("line {}: booking not parseable", field.line),
                    fmt::format("Zeile {}: Die Buchung ist nicht lesbar.", field.line));
                continue;
            }
            entry->currency = currency;
            // The running number keeps equal bookings of one day apart. With reference "A1", a
            // first entry of -12.5 on 2026-01-31 gets "A1|1|2026-01-31|-12.5"; a zero amount
            // leaves the last part empty. Unreadable bookings do not advance the number.
            entry->uid = fmt::format("{}|{}|{}|{}", reference, result.entries.size() + 1, entry->booking_date,
                entry->amount == 0.0 ? "" : Json(entry->amount).dump());
            result.entries.push_back(*std::move(entry));
        } else if (field.tag == "86" && has_transaction) {
            read_purpose(field, result.entries.back(), own_accounts);
            has_transaction = false; // a second one belongs to the statement
        }
    }
    return result;
}

}
