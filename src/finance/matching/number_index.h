#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvedo::finance {

// Finds document numbers in the purposes of payments.
// With letters, only letters and digits count, and only whole words, as many of them joined as the longest
// number has: "RE 2026 0040" names RE-2026-0040, but "RE-10" does not name RE-1, nor "RE-10 1,50" RE-101.
// Without letters, a number must stand as it is written: "RE2026001" and "M1-2026001" name 2026001,
// "2026 001" and an amount of "2026001,00" do not. One of fewer than five letters and digits must stand alone
// besides, or in the number of its reminder. "#1070" and "Nr. 1070" are named by "1070".
class NumberIndex {
public:
    void add(std::string_view number, size_t document);
    // The documents named in the text, each once, in ascending order.
    std::vector<size_t> find(std::string_view text) const;

private:
    enum class Writing { any, as_stored, alone };
    struct Entry {
        size_t document;
        Writing writing;
        std::string as_stored;
        size_t words;
    };
    struct Table {
        std::unordered_map<std::string, std::vector<Entry>> numbers; // by letters and digits
        size_t longest_run = 5; // words that are joined at the most
    };
    static void find(
        const Table& table, std::string_view text, bool (*is_part)(char), std::vector<size_t>& found);

    Table words_;
    Table digits_; // numbers without letters, which stand within words too
};

}
