#pragma once

#include <exception>

namespace orvedo::database {

// True for errors that say that a disk has no room left: the one failure that the user can mend himself.
bool is_full_disk(const std::exception& error);

}
