/*
 * Uses localtime_r because it fills the caller's struct, not a shared one.
 */
#include "platform/local_time.h"

namespace orvedo::platform {

std::tm local_time(std::time_t seconds)
{
    std::tm fields{};
    localtime_r(&seconds, &fields);
    return fields;
}

}
