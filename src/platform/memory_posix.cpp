#include "platform/memory.h"

#include <cstdlib> // names the C library

#ifdef __GLIBC__
#include <malloc.h>
#endif

namespace orvedo::platform {

void keep_freed_memory()
{
#ifdef __GLIBC__
    constexpr int LARGEST_KEPT = 256 * 1024 * 1024;
    mallopt(M_MMAP_THRESHOLD, LARGEST_KEPT);
    mallopt(M_TRIM_THRESHOLD, LARGEST_KEPT);
    // Each worker would keep its own otherwise.
    constexpr int MOST_ARENAS = 2;
    mallopt(M_ARENA_MAX, MOST_ARENAS);
#endif
}

void return_freed_memory()
{
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}

}
