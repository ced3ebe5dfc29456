#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"

// What the rule files and schemas of a bundle say, in lists that people can compare from release to release.
namespace orvedo::einvoice {

// By list id: the codes of the bundle's Genericode files, and which rules name the list.
Json collect_code_lists(const BundleFiles& bundle);

// Path by business term, as the tests of the rules suggest it. It is a guess: a rule may speak of two terms.
Json collect_rule_targets(const BundleFiles& bundle, Syntax syntax);

// The elements and imports at the top of the invoice's schema.
Json index_schema(const std::filesystem::path& schema);

}
