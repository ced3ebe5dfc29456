#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>

// Names of exported files, made from numbers and names that people have typed.
namespace orvedo::exports {

// Readable, but without what file systems refuse: blanks stay. Empty when nothing is left.
std::string safe_filename(std::string_view text, size_t max_length = 120);

// The first digits of the text's SHA-1.
std::string short_hash(std::string_view text, size_t length = 8);

// The path itself, else the first with a number that nothing has yet: "Paket_2.zip".
std::filesystem::path free_path(const std::filesystem::path& wanted);

// Keeps the names within one folder apart, also where a file system ignores case.
class NameRegistry {
public:
    // The name itself, else with "__" and the digits of `distinction` behind it.
    std::string take(const std::string& name, std::string_view distinction);
    // For whole file names: a number before the extension, as in "Plan (2).pdf".
    std::string take_file(const std::string& name);

private:
    std::set<std::string> taken_;
};

// The name of a document's files in a package: its number, else one of its ids.
std::string choose_export_basename(const std::string& number, const std::string& document_id,
    const std::string& snapshot_id, NameRegistry& names);

}
