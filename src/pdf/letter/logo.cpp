/*
 * Finds the logo that a document names and turns it into something a letter can print.
 * find_logo_file tries the known places in the document and accepts a path only if existing_logo
 * can match it to a file on this machine. place_logo writes the result back into the document, and
 * logo_data_uri later reads those same two paths and inlines the picture as base64. A logo that
 * cannot be found or read leads to an empty text, not to an error.
 */
#include "pdf/letter/logo.h"

#include "foundation/file_uri.h"
#include "foundation/files/xml.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "pdf/letter/svg_picture.h"
#include "platform/file.h"
#include "sales/form/logo_resolver.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_logo");

constexpr std::string_view SVG = "image/svg+xml";

// The order is the precedence: the first place whose path leads to an existing file wins, and one
// that leads nowhere does not stop the search.
constexpr std::string_view LOGO_PLACES[] = {"paths.logo", "settings.paths.logo", "settings.logo_path",
    "seller.logo_path", "seller.logo", "logo_path"};

std::optional<std::filesystem::path> existing_logo(const std::filesystem::path& candidate)
{
    if (!sales::is_logo_asset(from_path(candidate)))
        return std::nullopt;
    // Candidates are tried in the order they are added: the path as written, then the asset roots,
    // then the application data folder.
    std::vector<std::filesystem::path> places;
    if (platform::is_absolute_path(candidate) && !is_strange_server(candidate))
        places.push_back(candidate);
    // A colleague's document names the folder on his own PC.
    const auto text = replace_all(from_path(candidate), "\\", "/");
    auto roots = get_asset_roots();
    roots.push_back(get_appdata_root());
    // Only the part from the last "assets/logos/" on is kept: "D:\firm\assets\logos\a.png" is
    // looked up as "assets/logos/a.png" below each root.
    for (const auto& root : roots)
        if (const auto start = text.rfind("assets/logos/"); start != text.npos)
            if (auto place = resolve_inside(root, text.substr(start)))
                places.push_back(std::move(*place));
    for (const auto& place : places)
        if (is_file(place))
            return platform::canonical_path(place);
    return std::nullopt;
}

// Goes by the extension alone, in either case; whatever is not PNG, GIF or SVG is declared a JPEG.
std::string_view image_type(const std::filesystem::path& path)
{
    const auto extension = to_lower(from_path(path.extension()));
    if (extension == ".png")
        return "image/png";
    if (extension == ".gif")
        return "image/gif";
    return extension == ".svg" ? SVG : "image/jpeg";
}

}

std::optional<std::filesystem::path> find_logo_file(const Json& snapshot)
{
    for (const auto place : LOGO_PLACES) {
        const auto text = trimmed_at(snapshot, place);
        if (text.empty())
            continue;
        if (auto file = existing_logo(path_from_file_uri(text)))
            return file;
    }
    return std::nullopt;
}

std::string resolve_logo_uri(const Json& snapshot)
{
    const auto file = find_logo_file(snapshot);
    return file ? to_file_uri(*file) : std::string();
}

void place_logo(Json& render)
{
    const auto logo = resolve_logo_uri(render);
    render["logo_path"] = logo;
    render["has_logo"] = !logo.empty();
    // With no logo the path is blanked only where its parent object exists already, so that a
    // document without one does not gain it.
    if (!logo.empty() || get(render, "paths").is_object())
        set_path(render, "paths.logo", logo);
    if (!logo.empty() || get_path(render, "settings.paths").is_object())
        set_path(render, "settings.paths.logo", logo);
    if (logo.empty() && get(render, "settings").is_object())
        render["settings"]["logo_path"] = "";
}

std::string logo_data_uri(const Json& context)
{
    const auto logo = trimmed(first_text(context, {"paths.logo", "settings.paths.logo"}));
    // Inlined pictures pass through unchanged except SVG, which is dropped because it has not been
    // through self_contained_svg.
    if (logo.starts_with("data:"))
        return logo.starts_with("data:image/") && !logo.starts_with("data:image/svg") ? logo : std::string();
    if (logo.empty())
        return {};
    const auto path = path_from_file_uri(logo);
    std::error_code error;
    // The overload with an error code reports an unreadable path as false instead of throwing.
    if (!std::filesystem::is_regular_file(path, error))
        return {};
    const auto content = platform::read_file(path);
    if (!content.ok()) {
        LOG.warning("Fehler beim Laden des Logos: {}", content.error);
        return {};
    }
    const auto type = image_type(path);
    // An SVG that is not valid XML costs the letter its logo, not the whole print.
    try {
        const auto picture = type == SVG ? self_contained_svg(content.text) : content.text;
        return fmt::format("data:{};base64,{}", type, to_base64(picture));
    } catch (const XmlError& error) {
        LOG.warning("Das Logo {} ist nicht lesbar: {}", from_path(path), error.what());
        return {};
    }
}

}
