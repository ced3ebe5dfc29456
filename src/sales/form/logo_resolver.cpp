/*
 * Makes the `paths.logo` of a snapshot name a picture from a logo folder. `resolve_logo` first
 * checks whether the stored path needs that at all; `find_logo` then tries the file chosen in the
 * editor, taking a copy where it lies elsewhere, and after it the files named after the seller.
 * Storing and searching both build file names with `slug`, so a change there parts companies from
 * logos already stored. When nothing is found, the snapshot stays as it was.
 */
#include "sales/form/logo_resolver.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("logo_resolver");

constexpr const char* LOGO_FOLDER = "assets/logos";
constexpr std::string_view COPIED_EXTENSIONS[] = {".bmp", ".gif", ".jpg", ".png", ".svg", ".jpeg", ".webp"};
// The order counts: `find_by_name` takes the first extension that fits, so "Bau.png" goes before
// "Bau.jpg".
constexpr std::string_view SEARCHED_EXTENSIONS[] = {".png", ".jpg", ".jpeg", ".svg", ".webp"};

std::string with_slashes(std::string_view path)
{
    // Made for comparing: the result is in lower case and need not open the file where case
    // matters.
    return to_lower(replace_all(trimmed(path), "\\", "/"));
}

bool is_placeholder(std::string_view path)
{
    const auto text = with_slashes(path);
    return text.ends_with("/data/logo.png") || text.ends_with("/data/logo_placeholder.png");
}

// Letters and digits of any script, everything else as single underscores.
std::string slug(std::string_view name)
{
    // Works on code points, so "ü" stays whole. "Müller & Söhne!" becomes "Müller_Söhne": the run
    // " & " gives one underscore, and the last one is cut off. A name without letters or digits
    // gives an empty text.
    std::u32string result;
    for (const auto letter : to_code_points(name)) {
        if (is_letter_or_digit(letter))
            result += letter;
        else if (!result.empty() && result.back() != U'_')
            result += U'_';
    }
    if (result.ends_with(U'_'))
        result.pop_back();
    return from_code_points(result);
}

std::string owner_name(const Json& snapshot, const Json& ui_data)
{
    // The snapshot's seller goes before the editor's, and the next record is asked only if the
    // first has no name.
    for (const auto* record : {&snapshot, &ui_data})
        if (auto name = trimmed(first_text(object_at(*record, "seller"), {"name", "company_name"}));
            !name.empty())
            return name;
    return {};
}

fs::path copy_to_logo_folder(const fs::path& source, const std::string& owner)
{
    auto extension = to_lower(from_path(source.extension()));
    // Any other ending is stored as ".png"; the content is copied as it is.
    if (!std::ranges::count(COPIED_EXTENSIONS, extension))
        extension = ".png";
    const auto picture = platform::read_file(source);
    if (!picture.ok())
        return {};
    // An owner whose name leaves no slug would give the picture no name of its own, so the source
    // file lends its name.
    const auto name = slug(owner).empty() ? from_path(source.stem()) : owner;
    const auto target = get_data_dir() / to_path(place_for_logo(name, extension, picture.text));
    if (!is_file(target))
        platform::write_file_atomic(target, picture.text);
    return target;
}

// "Bau.png" or "Bau_2024.png" belong to "Bau", "Bauer.png" does not.
bool is_logo_of(const std::string& file_name, const std::string& company)
{
    const auto name = to_lower(file_name);
    if (!name.starts_with(company) || !std::ranges::any_of(SEARCHED_EXTENSIONS, [&](auto extension) {
            return name.ends_with(extension);
        }))
        return false;
    // `company` has to be a slug in lower case. As a slug holds no point, at least the extension
    // is left behind it, and `front` always has a character to look at.
    return !is_letter_or_digit(to_code_points(name.substr(company.size())).front());
}

fs::path find_by_name(const fs::path& folder, const std::string& company)
{
    // The exact name goes first, so "Bau.png" wins over "Bau_2024.png" whatever order the folder
    // is listed in.
    for (const auto extension : SEARCHED_EXTENSIONS)
        if (const auto path = folder / to_path(company + std::string(extension)); is_file(path))
            return path;
    // With the error code, a folder that cannot be opened gives an empty loop instead of an
    // exception.
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error))
        if (is_logo_of(from_path(entry.path().filename()), to_lower(company)) && is_file(entry.path()))
            return entry.path();
    return {};
}

fs::path find_logo(const Json& snapshot, const Json& ui_data)
{
    const auto owner = owner_name(snapshot, ui_data);
    if (get(ui_data, "paths").is_object()) {
        const auto chosen = trimmed_at(ui_data, "paths.logo");
        // Here the editor has a say about paths and names no logo: the search ends, and none is
        // looked up by the company's name.
        if (chosen.empty())
            return {};
        const auto path = to_path(chosen);
        // The server test stands first so that `is_file` does not touch a path which that test
        // turns down.
        if (!is_strange_server(path) && is_file(path)) {
            if (platform::is_absolute_path(path) && is_logo_asset(chosen))
                return path;
            // A copy that fails is no end: the search goes on with the steps below.
            if (const auto copy = copy_to_logo_folder(expand_path(chosen), owner); !copy.empty())
                return copy;
        }
        // A relative path may also mean a file below one of the asset roots; the first root that
        // has it wins.
        if (!platform::is_absolute_path(path) && is_logo_asset(chosen)) {
            for (const auto& root : get_asset_roots())
                if (const auto stored = resolve_inside(root, replace_all(chosen, "\\", "/"));
                    stored && is_file(*stored))
                    return *stored;
        }
    }
    const auto company = slug(owner);
    // An empty slug must not reach `find_by_name`, because every file name starts with an empty
    // text.
    for (const auto& root : get_asset_roots())
        if (auto logo = company.empty() ? fs::path() : find_by_name(root / LOGO_FOLDER, company);
            !logo.empty())
            return logo;
    return {};
}

bool needs_resolution(const Json& logo)
{
    // Besides an empty entry, a text that names a placeholder or a file outside the logo folder
    // needs a new path. A value that is neither empty nor a text is left alone.
    if (is_empty(logo))
        return true;
    const auto path = as_text(logo);
    return logo.is_string() && (is_placeholder(path) || !is_logo_asset(path));
}

}

bool is_logo_asset(std::string_view path)
{
    // Judges the text alone, with either slash and in any case; whether the file exists is for the
    // caller to ask.
    return with_slashes(path).find("assets/logos/") != std::string::npos;
}

std::string place_for_logo(std::string_view company, std::string_view extension, std::string_view picture)
{
    const auto stem = fmt::format("{}/{}", LOGO_FOLDER, text_or(slug(company), "firm_logo"));
    auto place = fmt::format("{}{}", stem, extension);
    // Sees `place` by reference, so every round of the loop tests the newest name. A file with the
    // same bytes does not count as taken, which lets one picture keep one name.
    const auto is_taken = [&](const fs::path& root) {
        const auto file = root / to_path(place);
        return is_file(file) && platform::read_file(file).text != picture;
    };
    // If "Bau.png" holds another picture, "Bau_2.png" is tried, then "Bau_3.png", until no root
    // has a different picture under that name.
    for (int number = 2; std::ranges::any_of(get_asset_roots(), is_taken); ++number)
        place = fmt::format("{}_{}{}", stem, number, extension);
    return place;
}

void resolve_logo(Json& snapshot, const Json& ui_data)
{
    if (!needs_resolution(get_path(snapshot, "paths.logo")))
        return;
    // A failing copy or search is logged and goes no further: the document can do without a logo.
    try {
        const auto logo = find_logo(snapshot, ui_data);
        if (!is_file(logo))
            return;
        set_path(snapshot, "paths.logo", from_path(logo));
        set_path(snapshot, "settings.paths.logo", from_path(logo));
    } catch (const std::exception& error) {
        LOG.warning("Logo konnte nicht übernommen werden: {}", error.what());
    }
}

}
