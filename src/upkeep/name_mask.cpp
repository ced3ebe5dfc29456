/*
 * Replaces known names in a text with a placeholder. Names are read from the databases or added
 * singly, cut into words and stored under their first word. apply cuts the text in the same way
 * and compares word by word, so case, umlaut spelling and the characters between words make no
 * difference. Word positions refer to the original text, which is why everything outside a match
 * is copied unchanged.
 */
#include "upkeep/name_mask.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::upkeep {

namespace {

struct Word {
    std::string text; // folded, in plain letters
    size_t begin = 0;
    size_t end = 0;
};

std::vector<Word> words_of(std::string_view text)
{
    std::vector<Word> words;
    for (size_t at = 0; at < text.size();) {
        const auto begin = at;
        while (at < text.size() && is_word_byte(text[at]))
            ++at;
        if (at == begin) {
            ++at;
            continue;
        }
        // Folding may change the length, `ü` to `ue` for instance, so begin and end are taken from
        // the original text and not from the folded word.
        words.push_back({in_plain_letters(fold(text.substr(begin, at - begin))), begin, at});
    }
    return words;
}

constexpr const char* NAME_COLUMNS[][2] = {{"suppliers", "name"}, {"suppliers", "former_names"},
    {"customers", "name"}, {"customers", "former_names"}, {"customers", "contact_name"}, {"vendors", "name"},
    {"vendors", "contact_name"}, {"users", "username"}, {"users", "display_name"},
    // Whoever was typed into a document alone.
    {"snapshots", "customer_name"}, {"offers", "customer_name"}, {"order_confirmations", "customer_name"},
    {"incoming_documents", "vendor_name_raw"}};

}

NameMask NameMask::from_databases(const std::vector<std::filesystem::path>& databases)
{
    NameMask mask;
    for (const auto& path : databases) {
        if (!std::filesystem::exists(path))
            continue;
        auto db = database::open_connection(path, database::Access::read);
        // The databases need not have the same tables; a column that is missing is passed over. A
        // field can hold several names, one on each line.
        for (const auto& [table, column] : NAME_COLUMNS)
            if (database::column_exists(db, table, column))
                for (const Json& row :
                    database::query(db, std::string("SELECT DISTINCT ") + column + " AS name FROM " + table))
                    for (const auto& name : split(text_at(row, "name"), "\n"))
                        mask.add(name);
    }
    return mask;
}

void NameMask::add(std::string_view name)
{
    std::vector<std::string> words;
    size_t letters = 0;
    for (auto& word : words_of(name)) {
        letters += word.text.size();
        words.push_back(std::move(word.text));
    }
    // Shorter names would hit too many ordinary words. The check also keeps front() off an empty
    // list, as a name without words has 0 letters.
    if (letters >= 3)
        names_[words.front()].push_back(std::move(words));
}

std::string NameMask::apply(const std::string& text) const
{
    std::string result;
    size_t copied = 0;
    const auto words = words_of(text);
    for (size_t at = 0; at < words.size(); ++at) {
        const auto names = names_.find(words[at].text);
        if (names == names_.end())
            continue;
        // The longest match wins: with "Müller" and "Müller & Söhne" both stored, the shorter
        // would leave "Söhne" readable. The size check keeps std::equal within the words that
        // remain.
        size_t longest = 0;
        for (const auto& name : names->second)
            if (name.size() > longest && name.size() <= words.size() - at
                && std::equal(name.begin(), name.end(), words.begin() + at,
                    [](const std::string& part, const Word& word) { return part == word.text; }))
                longest = name.size();
        if (longest == 0)
            continue;
        result += text.substr(copied, words[at].begin - copied) + "<NAME>";
        // In "RE-7_Mueller_Soehne.pdf" the match starts at word 2 and is 2 long: `at` moves to 3,
        // the loop goes on with 4, and copying resumes after "Soehne". The result is
        // "RE-7_<NAME>.pdf".
        at += longest - 1;
        copied = words[at].end;
    }
    return result + text.substr(copied);
}

}
