/*
 * Finds files of an installed bundle by place, name or folder, and leads paths saved in artefacts
 * back to where the bundle lies now. The file list is read once at construction and the searches
 * work on that list, so a file added later stays unknown to the object.
 */
#include "einvoice/bundles/bundle_files.h"

#include "foundation/files/archive.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace fs = std::filesystem;

// The list is made from root_, not from the parameter, which is already moved from; root_ must
// stay declared before names_.
BundleFiles::BundleFiles(fs::path root) : root_(std::move(root)), names_(files_below(root_)) { }

fs::path BundleFiles::path(std::string_view name) const
{
    return root_ / to_path(name);
}

std::optional<fs::path> BundleFiles::first_of(std::initializer_list<std::string_view> places) const
{
    // The order of the places decides. The binary search needs names_ sorted and matches the exact
    // case.
    for (const auto place : places)
        if (std::ranges::binary_search(
                names_, place, {}, [](const auto& name) { return std::string_view(name); }))
            return path(place);
    return std::nullopt;
}

std::optional<fs::path> BundleFiles::find(std::string_view file_name) const
{
    const std::string* best = nullptr;
    const auto depth = [](const std::string& name) { return std::ranges::count(name, '/'); };
    for (const auto& name : names_)
        if (file_name_of(name) == file_name && (!best || depth(name) < depth(*best)))
            best = &name;
    return best ? std::optional(path(*best)) : std::nullopt;
}

std::optional<fs::path> BundleFiles::folder_with(std::string_view word) const
{
    for (const auto& name : names_) {
        const auto top = name.substr(0, name.find('/'));
        // A name without a slash is a file in the root and yields itself as top, so it is skipped.
        // The word must come in lower case.
        if (top.size() < name.size() && to_lower(top).find(word) != std::string::npos)
            return path(top);
    }
    return std::nullopt;
}

fs::path present_path(const fs::path& artefacts, const fs::path& written)
{
    const auto bundle = artefacts.filename();
    auto present = get_xr_bundle_root() / bundle;
    // From D:/old/XR/xsd/a.xsd and artefacts in a folder XR, the parts after XR are put below the
    // present bundle root.
    const auto name = std::find(written.begin(), written.end(), bundle);
    if (name == written.end())
        return written;
    for (auto part = std::next(name); part != written.end(); ++part)
        present /= *part;
    return fs::exists(present) ? present : written;
}

std::string_view file_name_of(std::string_view path)
{
    // Without a slash, npos + 1 wraps to 0 and the whole text is returned.
    return path.substr(path.rfind('/') + 1);
}

XmlDocument parse_official_xml(const fs::path& path)
{
    const auto file = platform::read_file(path);
    if (!file.ok())
        throw XmlError("Datei des Bundles nicht lesbar: " + from_path(path));
    try {
        return parse_xml(file.text);
    } catch (const XmlError& error) {
        throw XmlError(from_path(path.filename()) + ": " + error.what());
    }
}

}
