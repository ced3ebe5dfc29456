#pragma once

#include <string>

namespace orvedo::pdf {

// A PDF knows one text for each glyph: what once stood for "-", "ü" or a digit is copied wherever they are
// printed. Here each has its usual text, without the signs that show nothing.
std::string as_copied(const std::string& text);

}
