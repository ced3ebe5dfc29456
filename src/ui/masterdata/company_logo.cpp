/*
 * Copies a chosen picture into the logo folders and finds it again from the path a profile keeps.
 * On the way in, a four-ink JPEG becomes a PNG, place_for_logo settles the relative path, and the
 * same bytes go to each asset root that may be written. On the way back the path is tried in the
 * asset roots and then in the appdata root, and the first file that lies in a logo folder wins.
 */
#include "ui/masterdata/company_logo.h"

#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/form/logo_resolver.h"

#include <QBuffer>
#include <QImage>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;

constexpr const char* LOGO_FOLDER = "assets/logos";

// A JPEG made for printing presses: its frame header counts four inks.
bool has_four_inks(std::string_view jpeg)
{
    // Reads 0 past the end, so a cut-off file ends the loop below.
    const auto byte = [&](size_t at) { return at < jpeg.size() ? static_cast<unsigned char>(jpeg[at]) : 0; };
    if (byte(0) != 0xff || byte(1) != 0xd8)
        return false;
    // Each segment is 0xff, a marker and two length bytes that count themselves but not the
    // marker: at 2 with length 16, the next one starts at 2 + 2 + 16 = 20.
    for (size_t at = 2; byte(at) == 0xff; at += 2 + byte(at + 2) * 256 + byte(at + 3)) {
        const auto marker = byte(at + 1);
        const bool is_frame
            = marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
        if (is_frame)
            return byte(at + 9) == 4;
    }
    return false;
}

// Letters are made of red, green and blue: other pictures come out brown, and no PDF/A file may hold them.
QByteArray as_png(const std::string& picture)
{
    const auto image
        = QImage::fromData(reinterpret_cast<const uchar*>(picture.data()), static_cast<int>(picture.size()));
    QByteArray png;
    QBuffer buffer(&png);
    if (image.isNull() || !image.save(&buffer, "PNG"))
        throw std::runtime_error("Das Bild kann nicht gelesen werden.");
    return png;
}

}

std::string store_logo(const fs::path& picture, const std::string& company)
{
    auto image = platform::read_file(picture);
    if (!image.ok())
        throw std::runtime_error(image.error);
    auto extension = to_lower(from_path(picture.extension()));
    if (has_four_inks(image.text)) {
        image.text = as_png(image.text).toStdString();
        extension = ".png";
    }
    const auto logo = sales::place_for_logo(company, extension, image.text);
    for (const auto& root : get_asset_roots()) {
        const auto target = root / to_path(logo);
        std::error_code error;
        // In a read-only context only the data folder is written.
        const bool is_forbidden = root != get_data_dir() && get_active_context().read_only;
        // Whoever picks a file that is already the target keeps it as it is; the other roots still
        // get their copy.
        if (is_forbidden || fs::equivalent(picture, target, error))
            continue;
        platform::write_file_atomic(target, image.text);
        fs::last_write_time(target, fs::last_write_time(picture, error), error);
    }
    return logo;
}

std::optional<fs::path> find_logo_file(const std::string& logo_path)
{
    const auto path = to_path(replace_all(trimmed(logo_path), "\\", "/"));
    std::error_code error;
    if (path.empty())
        return std::nullopt;
    const auto roots = get_asset_roots();
    auto folders = roots;
    folders.push_back(get_appdata_root());
    for (const auto& folder : folders) {
        const auto file = folder / path; // an absolute path stays as it is
        const auto is_in = [&](const fs::path& root) { return leads_into(file, root / LOGO_FOLDER); };
        // Wherever the file was found, it must lie in the logo folder of an asset root. An
        // absolute path or one with ".." has to pass this too.
        if (std::ranges::any_of(roots, is_in) && fs::is_regular_file(file, error))
            return file;
    }
    return std::nullopt;
}

}
