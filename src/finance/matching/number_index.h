#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvedo::finance {

// Finds document numbers in the purposes of payments. "RE 2026 0040" names RE-2026-0040, but "RE-10" does not
// name RE-1: only letters and digits count, and only whole words, up to five of them joined. A number that is
// short or has no letter must stand as it is written and be no part of a date or an amount.
class NumberIndex {
public:
    void add(std::string_view number, size_t document);
    // The documents named in the text, each once, in ascending order.
    std::vector<size_t> find(std::string_view text) const;

private:
    struct Entry {
        size_t document;
        std::string as_written; // empty when any writing will do
    };
    std::unordered_map<std::string, std::vector<Entry>> numbers_; // by letters and digits
};

}
