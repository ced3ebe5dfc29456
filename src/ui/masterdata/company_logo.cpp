#include "ui/masterdata/company_logo.h"

#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/form/logo_resolver.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;

constexpr const char* LOGO_FOLDER = "assets/logos";

}

std::string store_logo(
    const fs::path& picture, const std::string& company, const std::vector<std::string>& taken)
{
    const auto image = platform::read_file(picture);
    if (!image.ok())
        throw std::runtime_error(image.error);
    const auto stem = sales::logo_file_stem(company);
    const auto extension = to_lower(from_path(picture.extension()));
    auto logo = fmt::format("{}/{}{}", LOGO_FOLDER, stem, extension);
    for (int number = 2; std::ranges::count(taken, logo); ++number)
        logo = fmt::format("{}/{}_{}{}", LOGO_FOLDER, stem, number, extension);

    const auto target = get_data_dir() / to_path(logo);
    std::error_code error;
    if (fs::equivalent(picture, target, error))
        return logo;
    platform::write_file_atomic(target, image.text);
    fs::last_write_time(target, fs::last_write_time(picture, error), error);
    return logo;
}

std::optional<fs::path> find_logo_file(const std::string& logo_path)
{
    const auto path = to_path(replace_all(trimmed(logo_path), "\\", "/"));
    std::error_code error;
    if (path.empty())
        return std::nullopt;
    for (const auto& folder : {get_data_dir(), get_appdata_root()}) {
        const auto file = folder / path; // an absolute path stays as it is
        if (fs::is_regular_file(file, error) && is_inside(file, get_data_dir() / LOGO_FOLDER))
            return file;
    }
    return std::nullopt;
}

}
