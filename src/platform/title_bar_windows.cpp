#include "platform/title_bar.h"

#include <windows.h>

#include <dwmapi.h>

namespace orvedo::platform {

void use_dark_title_bar(std::uintptr_t native_window)
{
    // Early builds of Windows 10 know the attribute by another number.
    constexpr DWORD DARK_MODE_ATTRIBUTES[] = {20, 19};
    const BOOL on = TRUE;
    for (const DWORD attribute : DARK_MODE_ATTRIBUTES)
        DwmSetWindowAttribute(reinterpret_cast<HWND>(native_window), attribute, &on, sizeof on);
}

}
