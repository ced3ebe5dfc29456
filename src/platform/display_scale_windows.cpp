#include "platform/display_scale.h"

#include <windows.h>

namespace orvedo::platform {

double display_scale()
{
    // Windows tells the true value only to a thread that scales for itself.
    const auto former = SetThreadDpiAwarenessContext(DPI_AWARENESS_CONTEXT_SYSTEM_AWARE);
    const auto dots_per_inch = GetDpiForSystem();
    if (former)
        SetThreadDpiAwarenessContext(former);
    return dots_per_inch / 96.0;
}

}
