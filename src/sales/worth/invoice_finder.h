#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace orvedo::sales {

// Finds the invoice that a person means: the number exactly as it stands, else the only one that differs in
// nothing but blanks, signs and case. "re 2026 0001" is RE-2026-0001, but RE-1-11 is never RE-11-1.
class InvoiceFinder {
public:
    // The numbers must outlive the finder. The place is what it answers.
    void add(std::string_view number, size_t place);

    std::optional<size_t> find(std::string_view typed) const;

private:
    std::vector<std::pair<std::string_view, size_t>> numbers_;
    std::unordered_map<std::string_view, size_t> exact_;
    // Worked out once a number is not found exactly: most lists never need it.
    mutable std::unordered_map<std::string, std::vector<size_t>> plain_;
    mutable size_t known_plain_ = 0;
};

}
