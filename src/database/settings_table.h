#pragma once

#include "database/store.h"

namespace orvedo::database {

// All preferences that travel with the data, in one reading. Does not wait long for a database that others
// hold.
std::map<std::string, std::string> read_settings(const SQLiteStore& store);

}
