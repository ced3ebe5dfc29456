#pragma once

#include <string>

namespace orvedo::sales {

// What to say, in German, when an invoice that is cancelled already is cancelled once more.
std::string cancelled_twice_text(const std::string& invoice_number);

}
