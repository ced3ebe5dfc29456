#pragma once

namespace orvedo::platform {

// Keeps freed memory for the next list of 100,000 documents instead of giving it back to the system, which
// costs several times the reading itself. Call once at the start.
void keep_freed_memory();
// Gives it back after all; takes some 40 ms where there is much.
void return_freed_memory();

}
