#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace orvedo::upkeep {

// Finds the names of companies, customers, vendors and users in any text, also as parts of file names:
// "Müller & Söhne" in "RE-7_Mueller_Soehne.pdf".
class NameMask {
public:
    // Throws when a database cannot be read; one that is missing holds no names.
    static NameMask from_databases(const std::vector<std::filesystem::path>& databases);

    void add(std::string_view name);
    // With "<NAME>" in their places.
    std::string apply(const std::string& text) const;

private:
    // The words of each name by their first.
    std::unordered_map<std::string, std::vector<std::vector<std::string>>> names_;
};

}
