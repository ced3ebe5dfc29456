/*
 * Turns typed text into file names and keeps the names of one folder apart. choose_export_basename
 * takes the first text that is not blank, cleans it with safe_filename and has the registry
 * reserve it, where a clash adds digits of a hash. free_path asks the disk instead and reserves
 * nothing.
 */
#include "exports/runs/file_names.h"

#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::exports {

namespace {

void drop_trailing_dots(std::string& text)
{
    // With only dots and blanks left, find_last_not_of gives npos, and npos + 1 is 0: the whole
    // text goes.
    text.erase(text.find_last_not_of(". ") + 1);
}

}

std::string safe_filename(std::string_view text, size_t max_length)
{
    constexpr char32_t FIRST_PRINTABLE = 0x20;
    std::u32string kept;
    for (const char32_t letter : to_code_points(trimmed(text))) {
        const bool refused = letter < FIRST_PRINTABLE
            || std::u32string_view(U"<>:\"/\\|?*").find(letter) != std::u32string_view::npos;
        kept += refused ? U'_' : letter;
    }
    auto name = collapse_blanks(from_code_points(kept));
    drop_trailing_dots(name);
    name = first_characters(name, max_length);
    // The cut can leave a dot or blank at the end again: "ab. cd" cut to four characters is "ab.
    // ".
    drop_trailing_dots(name);
    return name;
}

std::string short_hash(std::string_view text, size_t length)
{
    return sha1_hex(text).substr(0, length);
}

std::filesystem::path free_path(const std::filesystem::path& wanted)
{
    auto path = wanted;
    for (int count = 2; std::filesystem::exists(path); ++count)
        path = wanted.parent_path()
            / to_path(fmt::format("{}_{}{}", from_path(wanted.stem()), count, from_path(wanted.extension())));
    return path;
}

std::string NameRegistry::take(const std::string& name, std::string_view distinction)
{
    auto candidate = name;
    const auto distinct = name + "__" + short_hash(distinction);
    // Names are compared folded but returned as given. A second "A" becomes "A__" with eight
    // digits; if that is taken too, "-2" follows.
    for (int count = 1; !taken_.insert(fold(candidate)).second; ++count)
        candidate = count == 1 ? distinct : fmt::format("{}-{}", distinct, count);
    return candidate;
}

std::string NameRegistry::take_file(const std::string& name)
{
    const auto path = to_path(name);
    auto candidate = name;
    for (int count = 2; !taken_.insert(fold(candidate)).second; ++count)
        candidate = fmt::format("{} ({}){}", from_path(path.stem()), count, from_path(path.extension()));
    return candidate;
}

std::string choose_export_basename(const std::string& number, const std::string& document_id,
    const std::string& snapshot_id, NameRegistry& names)
{
    std::string name;
    for (const auto& text : {number, document_id, snapshot_id})
        if (name.empty())
            name = trimmed(text);
    return names.take(
        text_or(safe_filename(name), "document"), document_id + "|" + snapshot_id + "|" + number);
}

}
