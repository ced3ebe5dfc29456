#pragma once

#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"

// What the official style sheets reveal: the parameters they take, and where they find each business term.
// All of it is read from the description of the style sheets that the pipeline has written before.
namespace orvedo::einvoice {

Json collect_parameters(const Json& style_sheets);
// By syntax; the first place that a style sheet names for a term counts.
Json collect_term_paths(const Json& style_sheets);
// The same for the main style sheet of one syntax alone, as plain pairs.
Json collect_mappings(const Json& style_sheets, Syntax syntax);

}
