#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>

// The picture of a specification, such as a price list, that stands on a last page of its own.
namespace orvedo::pdf {

// Only pictures below this folder are printed.
std::filesystem::path specification_folder();
// The picture that the document names; empty when it has none or the file is missing.
std::filesystem::path find_specification(const Json& document);
// Once the document is stored: a picture that was added without the right to write lies on this PC alone.
void share_specification(const Json& document);
// `title` and `image`, inlined as data; null when there is none.
Json specification_page(const Json& document);

}
