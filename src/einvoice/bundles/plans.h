#pragma once

#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

// The program's list of business terms, and how it meets a bundle: files for people who look after the
// mapping. Invoices are written by the table of terms from which that list is made.
namespace orvedo::einvoice {

// Of the list of terms, in the order of their numbers.
std::vector<Json> sorted_fields(const Json& catalog);
Json build_skeleton(const Json& catalog, Syntax syntax);
// Where each term goes in both syntaxes.
Json build_overlay(const Json& catalog);
// Gives terms without a place the one that the rules suggest; answers how many.
size_t fill_targets(Json& overlay, const Json& rule_targets, Syntax syntax);
// Both put together.
Json compile_plan(const Json& skeleton, const Json& overlay, Syntax syntax);

// Whether a plan names only terms of the list, each once.
struct ContractCheck {
    bool ok = false;
    std::string report; // Markdown
};
ContractCheck check_plan(const Json& catalog, const Json& plan, const std::filesystem::path& catalog_file,
    const std::filesystem::path& plan_file);

// Called by nothing yet.

// What has changed between the plans of two bundles, as Markdown.
struct BundlePlans {
    std::filesystem::path folder; // named like the bundle
    Json skeletons; // by syntax
    Json overlay;
};
std::string compare_plans(const BundlePlans& from, const BundlePlans& to, size_t shown = 80);

// Paths by term from a plan of the first program generation, a tree of elements.
Json read_legacy_paths(const Json& plan);

}
