/*
 * Reports a factor of 1, leaving the scaling to the window system.
 */
#include "platform/display_scale.h"

namespace orvedo::platform {

double display_scale()
{
    return 1.0;
}

}
