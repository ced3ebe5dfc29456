#pragma once

#include <cstdint>

namespace orvedo::platform {

// Makes the native title bar of a window dark, as the program's own colours are. Only Windows has one that
// does not follow by itself; elsewhere nothing happens.
void use_dark_title_bar(std::uintptr_t native_window);

}
