#include "platform/memory.h"

namespace orvedo::platform {

// The heap of Windows does so by itself.
void keep_freed_memory() { }
void return_freed_memory() { }

}
