#pragma once

#include <string>
#include <string_view>

namespace orvedo::pdf {

// The picture without anything that it takes from outside itself: a logo must not bring other files of the
// computer onto a letter. Throws XmlError when it cannot be read.
std::string self_contained_svg(std::string_view svg);

}
