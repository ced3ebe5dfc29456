#pragma once

#include "parties/customers.h"

#include <vector>

namespace orvedo::parties {

// Among the former numbers of a customer: the time before his first.
inline constexpr const char* NO_NUMBER = "-";

// Whom a document means by its buyer, or a choice by what it knows, whatever he is called today: the one who
// has or had that number; else the one of that name who has lived at that address or is reached as the
// document says. Who was written down without a number may also have moved without a trace, as long as nobody
// else of his name has none; with a number the name alone is never enough. Nobody, when several may be meant.
Customer* find_meant(std::vector<Customer*> known, const PartyKey& buyer);

}
