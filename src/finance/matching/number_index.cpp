#include "finance/matching/number_index.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

namespace {

constexpr size_t LONGEST_RUN = 5;
constexpr size_t SHORTEST_FREE = 5;

struct Word {
    size_t begin;
    size_t end;
};

std::vector<Word> words_of(std::string_view text)
{
    std::vector<Word> words;
    for (size_t i = 0; i < text.size(); ++i) {
        if (!is_word_byte(text[i]))
            continue;
        const auto begin = i;
        while (i < text.size() && is_word_byte(text[i]))
            ++i;
        words.push_back({begin, i});
    }
    return words;
}

std::string key_of(std::string_view text)
{
    std::string key(text);
    std::erase_if(key, [](char letter) { return !is_word_byte(letter); });
    return key;
}

// "12" in "12.03.2026" and in "12,50" is no number of a document; neither is the one before "EUR".
bool stands_alone(std::string_view text, Word place)
{
    constexpr std::string_view JOINTS = ".,-/:";
    const auto joins = [&](size_t own, size_t sign, size_t beyond) {
        return is_digit(text[own]) && sign < text.size() && JOINTS.find(text[sign]) != std::string_view::npos
            && beyond < text.size() && is_digit(text[beyond]);
    };
    const auto after = text.substr(place.end);
    return !joins(place.begin, place.begin - 1, place.begin - 2)
        && !joins(place.end - 1, place.end, place.end + 1) && !after.starts_with(" EUR")
        && !after.starts_with(" €");
}

}

void NumberIndex::add(std::string_view number, size_t document)
{
    auto written = to_upper(trimmed(number));
    auto key = key_of(written);
    if (key.empty())
        return;
    const bool strict = key.size() < SHORTEST_FREE || std::ranges::all_of(key, is_digit);
    numbers_[std::move(key)].push_back({document, strict ? std::move(written) : std::string()});
}

std::vector<size_t> NumberIndex::find(std::string_view purpose) const
{
    std::vector<size_t> found;
    const auto text = to_upper(purpose);
    const auto words = words_of(text);
    std::string run;
    for (size_t first = 0; first < words.size(); ++first) {
        run.clear();
        for (size_t last = first; last < std::min(words.size(), first + LONGEST_RUN); ++last) {
            run.append(text, words[last].begin, words[last].end - words[last].begin);
            const auto entries = numbers_.find(run);
            if (entries == numbers_.end())
                continue;
            const Word place{words[first].begin, words[last].end};
            const auto written = std::string_view(text).substr(place.begin, place.end - place.begin);
            for (const auto& entry : entries->second)
                if (entry.as_written.empty() || (entry.as_written == written && stands_alone(text, place)))
                    found.push_back(entry.document);
        }
    }
    std::ranges::sort(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

}
