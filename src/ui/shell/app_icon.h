#pragma once

#include <QIcon>
#include <QPixmap>
#include <filesystem>

namespace orvedo::ui {

// The icon of the window, its dialogs and the taskbar; empty when none is installed.
std::filesystem::path find_app_icon();
// Gives it to every window of the program, those to come included.
void install_app_icon();

// The program's logo, that many pixels wide; null when there is none.
QPixmap load_logo(int size, double device_pixel_ratio);

}
