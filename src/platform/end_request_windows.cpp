/*
 * Takes the callback and drops it, so it never runs here.
 */
#include "platform/end_request.h"

namespace orvedo::platform {

void on_end_request(std::function<void()>) { }

}
