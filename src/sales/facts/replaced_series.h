#pragma once

#include "foundation/json.h"

#include <optional>
#include <string>

namespace orvedo::sales {

class SalesRepository;
class Series;

// Whoever raises a price marks the first document that has it as a series. This is the one that would go on
// beside it: it has drafted the document, or bills the same customer for the same positions at a lower price.
std::optional<Json> find_replaced_series(const SalesRepository& repository, const Series& series,
    const std::string& doc_type, const std::string& doc_id);

}
