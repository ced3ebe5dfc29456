#pragma once

#include <ctime>

namespace orvedo::platform {

// From any thread.
std::tm local_time(std::time_t seconds);

}
