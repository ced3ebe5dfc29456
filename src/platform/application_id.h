#pragma once

namespace orvedo::platform {

// The name under which the taskbar groups this program's windows. Call it before the first window; it matters
// only where the taskbar asks for it.
void set_application_id(const char* id);

}
