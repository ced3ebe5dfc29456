#pragma once

#include <string>
#include <string_view>

namespace orvedo {

// Texts in the order of these keys stand as in a German dictionary, in any case: "Änne" before "Möbelhaus".
std::string dictionary_key(std::string_view text);

}
