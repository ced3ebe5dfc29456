#pragma once

#include "sales/rules/numbering.h"

namespace orvedo::sales {

class SalesRepository;

// The next number that no document has: it goes on from the highest stored one, whoever counted it. `former`
// is a number whose stage an invoice continues when it is one of the same kind, customer and year. Nothing
// when the template leaves no other number. Throws when the stored documents cannot be read.
std::optional<std::string> next_free_number(
    const SalesRepository& repository, const NumberingContext& context, const std::string& former = {});

// A number made of the time, for when the template gives none.
std::string makeshift_number(const std::string& doc_type);

}
