/*
 * Does nothing, so that callers need not ask for the platform.
 */
#include "platform/title_bar.h"

namespace orvedo::platform {

void use_dark_title_bar(std::uintptr_t) { }

}
