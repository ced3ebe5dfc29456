/*
 * Does nothing, as the id is set only on Windows.
 */
#include "platform/application_id.h"

namespace orvedo::platform {

void set_application_id(const char*) { }

}
