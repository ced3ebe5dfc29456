#pragma once

#include <functional>

namespace orvedo::platform {

// Runs on a thread of its own when the system asks this process to end; until then it would do so at once. A
// request that comes seconds later ends it at once, too. Windows asks the program's windows instead.
void on_end_request(std::function<void()> end);

}
