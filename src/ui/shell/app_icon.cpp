/*
 * Looks for the program's icon and logo in lists of candidate files and hands the first one found
 * to Qt. When none is found, the program carries on without it.
 */
#include "ui/shell/app_icon.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "platform/identity.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>

namespace orvedo::ui {

namespace {

const Logger LOG("app_icon");

// Order is preference: the icon of the current theme comes before the general ones.
constexpr const char* ICONS[] = {
    "themes/current/icons/app_icon.ico",
    "tools_logo_multisize2.ico",
    "tools_logo.ico",
    "resources/tools_logo_multisize2.ico",
    "resources/tools_logo.ico",
};
constexpr const char* LOGOS[] = {
    "resources/tools_logo.png",
    "resources/tools_logo.ico",
    "tools_logo.png",
    "tools_logo.ico",
};

// Beside the program's resources first, then beside the executable.
std::filesystem::path find_resource(std::span<const char* const> names)
{
    // All names are tried in one folder before the next, so even the last name beside the
    // resources beats the first beside the executable. With the error code, a failing lookup
    // counts as not found instead of throwing.
    for (const auto& folder : {get_project_root(), platform::executable_path().parent_path()})
        for (const char* name : names)
            if (std::error_code error; std::filesystem::is_regular_file(folder / name, error))
                return folder / name;
    return {};
}

}

std::filesystem::path find_app_icon()
{
    return find_resource(ICONS);
}

void install_app_icon()
{
    const auto path = find_app_icon();
    const QIcon icon(to_qt(path));
    // A file that exists but yields no image has no sizes and is treated as missing.
    if (path.empty() || icon.availableSizes().isEmpty()) {
        LOG.warning("Kein App-Icon gefunden (Fenster/Taskbar bleibt Default).");
        return;
    }
    QApplication::setWindowIcon(icon);
}

QPixmap load_logo(int size, double device_pixel_ratio)
{
    const auto path = find_resource(LOGOS);
    QPixmap logo(path.empty() ? QString() : to_qt(path));
    if (logo.isNull())
        return logo;
    // Size 32 at a ratio of 1.5 gives 48 real pixels, which the ratio set below shows as 32 again.
    const int pixels = qRound(size * device_pixel_ratio);
    logo = logo.scaled(pixels, pixels, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    logo.setDevicePixelRatio(device_pixel_ratio);
    return logo;
}

}
