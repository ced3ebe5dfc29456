/*
 * Keeps document numbers in two hash tables, keyed by their letters and digits, and looks them up
 * in free text. `add` decides which table a number goes to and how strictly its writing is checked
 * later. `find` cuts the upper-cased text into words, joins neighbouring ones into runs and looks
 * up each run as a key. A hit in the table is only a candidate: the helpers above the class
 * methods look at the characters around it to rule out sums, rates and dates.
 */
#include "finance/matching/number_index.h"

#include "foundation/letters.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <optional>

namespace orvedo::finance {

namespace {

constexpr size_t SHORTEST_FREE = 5;

struct Word {
    size_t begin;
    size_t end;
};

std::vector<Word> words_of(std::string_view text, bool (*is_part)(char))
{
    std::vector<Word> words;
    for (size_t i = 0; i < text.size(); ++i) {
        if (!is_part(text[i]))
            continue;
        const auto begin = i;
        // Ends on the first byte behind the word or at the end of the text; the outer loop may
        // skip that byte, as it belongs to no word.
        while (i < text.size() && is_part(text[i]))
            ++i;
        words.push_back({begin, i});
    }
    return words;
}

bool is_digit_byte(char byte)
{
    return is_digit(byte);
}

std::string key_of(std::string_view text)
{
    std::string key(text);
    std::erase_if(key, [](char letter) { return !is_word_byte(letter); });
    return key;
}

// "M2-" of "M2-0014": reminders ask for their own number.
bool is_reminder(std::string_view before)
{
    const auto size = before.size();
    return size >= 3 && before[size - 1] == '-' && is_digit(before[size - 2]) && before[size - 3] == 'M';
}

// A date that follows without a blank, as in "2026001.12.03.26", is none.
bool has_cents(std::string_view after)
{
    const auto is_digit_at = [&](size_t place) { return place < after.size() && is_digit(after[place]); };
    // `substr(3)` cannot throw here, as the digit at place 2 proves that there are at least three
    // characters.
    return (after.starts_with(',') || after.starts_with('.')) && is_digit_at(1) && is_digit_at(2)
        && !is_digit_at(3) && !(after.substr(3).starts_with('.') && is_digit_at(4));
}

// The next word in "60 EUR 2026", if any; unset where no currency stands.
std::optional<std::string_view> word_behind_currency(std::string_view after)
{
    for (const std::string_view currency : {" EUR", " €"})
        if (after.starts_with(currency)) {
            after.remove_prefix(currency.size());
            // With " 2026 X" the blank is found at 5, which leaves the four characters "2026".
            // Without a second blank the count is huge and the view runs to the end of the text.
            // An empty view means that a currency stands there, but no word after it.
            return after.starts_with(' ') ? after.substr(1, after.find(' ', 1) - 1) : std::string_view();
        }
    return {};
}

// "60 EUR" and "60 EUR 2026", but not "Rechnung 60 EUR 119,00".
bool is_sum_before(std::string_view after)
{
    constexpr size_t CENTS = 3; // ",00"
    const auto next = word_behind_currency(after);
    // In "60 EUR 119,00" the currency belongs to the 119,00, so 60 may be a number. In "60 EUR
    // 12.03.26" the end ".26" looks like cents, but the two dots show a date, so 60 is the sum.
    return next
        && (next->size() <= CENTS || !has_cents(next->substr(next->size() - CENTS))
            || std::ranges::count(*next, '.') > 1); // a date
}

// "3 % Skonto"
bool is_rate_before(std::string_view after)
{
    return after.starts_with('%') || after.starts_with(" %");
}

// "12" in "12.03.2026" and in "12,50" is no number of a document; neither is a sum before "EUR".
bool stands_alone(std::string_view text, Word place)
{
    constexpr std::string_view JOINTS = ".,-/:";
    // At the start of the text `place.begin - 1` and `place.begin - 2` wrap around to huge values,
    // which the comparisons with `text.size()` turn down before anything is read.
    const auto joins = [&](size_t own, size_t sign, size_t beyond) {
        return is_digit(text[own]) && sign < text.size() && JOINTS.find(text[sign]) != std::string_view::npos
            && beyond < text.size() && is_digit(text[beyond]);
    };
    const auto after = text.substr(place.end);
    const bool is_figure = is_digit(text[place.begin]) && (is_sum_before(after) || is_rate_before(after));
    return (!joins(place.begin, place.begin - 1, place.begin - 2) || is_reminder(text.substr(0, place.begin)))
        && !joins(place.end - 1, place.end, place.end + 1) && !is_figure;
}

// What follows "1" in "1.297,10" and in "1.3.", and "3" in "3 % Skonto" and in "3 EUR".
bool makes_it_another_figure(std::string_view after)
{
    const bool goes_on = after.starts_with('.') || after.starts_with(',');
    const auto next = word_behind_currency(after);
    // A currency followed by a digit does not count, since the sum may come after it, as in "EUR
    // 119,00".
    return (goes_on && after.size() > 1 && is_digit(after[1])) || is_rate_before(after)
        || (next && (next->empty() || !is_digit(next->front())));
}

// As "2026-03" is in "2026-03-15".
bool is_in_date(std::string_view text, Word place)
{
    const auto is_part = [](char letter) { return is_digit(letter) || letter == '-' || letter == '.'; };
    // Widens the place to the whole chain of digits, dashes and dots, then drops what ends the
    // sentence: "2026-03" in "2026-03-15." is tested as "2026-03-15". The last loop stops at the
    // latest within the place itself, which ends with a digit.
    while (place.begin > 0 && is_part(text[place.begin - 1]))
        --place.begin;
    while (place.end < text.size() && is_part(text[place.end]))
        ++place.end;
    while (!is_digit(text[place.end - 1]))
        --place.end;
    return parse_date(text.substr(place.begin, place.end - place.begin)).has_value();
}

}

void NumberIndex::add(std::string_view number, size_t document)
{
    auto written = to_upper(trimmed(number));
    // The loops that strip both ends rely on the check for an empty key: at least one word byte is
    // left for them to stop at.
    auto key = key_of(written);
    if (key.empty())
        return;
    // Banks drop the sign of "#1070", and most who pay write "Rechnung 1070" for "Nr. 1070", too.
    while (!is_word_byte(written.front()))
        written.erase(0, 1);
    while (!is_word_byte(written.back()))
        written.pop_back();
    // "NR. 1070" is entered twice, as itself and as "1070". Both carry the same document, which
    // `find` reports once.
    if (written.starts_with("NR.") || written.starts_with("NR "))
        add(written.substr(3), document);
    // "RE-2026-0040" goes to words_ as `any`, "2026001" to digits_ as `as_stored`. "1070" and
    // "RE-10" have only four letters and digits, so they go to words_ as `alone` and are not found
    // inside longer words.
    const bool has_letters = !std::ranges::all_of(key, is_digit_byte);
    const bool is_short = key.size() < SHORTEST_FREE;
    auto& table = has_letters || is_short ? words_ : digits_;
    // Banks break lines within numbers, too.
    const auto words = words_of(written, is_word_byte).size();
    // One word more than the number has leaves room for a break: "RE-2026-0040" has three words,
    // "RE 2026 00 40" four.
    table.longest_run = std::max(table.longest_run, words + 1);
    const auto writing = is_short ? Writing::alone : has_letters ? Writing::any : Writing::as_stored;
    table.numbers[std::move(key)].push_back(
        {document, writing, writing == Writing::any ? std::string() : std::move(written), words});
}

std::vector<size_t> NumberIndex::find(std::string_view purpose) const
{
    std::vector<size_t> found;
    const auto text = to_upper(purpose);
    find(words_, text, is_word_byte, found);
    find(digits_, text, is_digit_byte, found);
    // `unique` removes only neighbours, so the sorting has to come first.
    std::ranges::sort(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

void NumberIndex::find(
    const Table& table, std::string_view text, bool (*is_part)(char), std::vector<size_t>& found)
{
    if (table.numbers.empty())
        return;
    const auto words = words_of(text, is_part);
    std::string run;
    for (size_t first = 0; first < words.size(); ++first) {
        run.clear();
        // A run that is no key does not end the search, as a longer one may be: "RE" and "RE2026"
        // lead to "RE20260040".
        for (size_t last = first; last < std::min(words.size(), first + table.longest_run); ++last) {
            run.append(text, words[last].begin, words[last].end - words[last].begin);
            const auto entries = table.numbers.find(run);
            if (entries == table.numbers.end())
                continue;
            const Word place{words[first].begin, words[last].end};
            const auto written = text.substr(place.begin, place.end - place.begin);
            const auto is_named = [&](const Entry& entry) {
                if (entry.writing == Writing::any) // broken once more, it may be a number and a sum
                    return last - first < entry.words || !makes_it_another_figure(text.substr(place.end));
                // Compares the text with its signs and blanks, so "2026 001" has the key of
                // "2026001" but does not name it.
                return entry.as_stored == written
                    && (entry.writing == Writing::alone
                            ? stands_alone(text, place)
                            : !has_cents(text.substr(place.end)) && !is_in_date(text, place));
            };
            // Numbers that differ only in their signs share a key, so each entry is judged by its
            // own writing.
            for (const auto& entry : entries->second)
                if (is_named(entry))
                    found.push_back(entry.document);
        }
    }
}

}
