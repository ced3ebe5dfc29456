#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <iostream>
#include <string>
#include <string_view>
#include <vector>

// Customers, company profiles and invoice counters as older versions keep them: JSON files in the data
// folder.
namespace orvedo {

enum class PresetKind { invoice, positions, form, offer, oc };

// data/presets/<kind>, created.
std::filesystem::path get_preset_dir(PresetKind kind);
// Sorted, without ".json"; names that begin with "_" belong to the program.
std::vector<std::string> preset_names(const std::filesystem::path& folder, bool with_hidden = false);

std::filesystem::path get_customers_path(); // kunden.json
std::filesystem::path get_customers_deleted_path();
std::filesystem::path get_suppliers_path(); // firms.json
std::filesystem::path get_counters_path();

// Reading never throws: a file that is missing or damaged gives an empty list. Writing throws when the file
// cannot be replaced, and keeps a damaged one aside.
std::vector<Json> read_customers(const std::filesystem::path& path = get_customers_path());
void write_customers(
    const std::vector<Json>& customers, const std::filesystem::path& path = get_customers_path());
std::vector<Json> read_suppliers(const std::filesystem::path& path = get_suppliers_path());
// The file then holds these profiles: one for each `profile_name` in any case, and all that have none.
void write_suppliers(
    const std::vector<Json>& suppliers, const std::filesystem::path& path = get_suppliers_path());

// What the file holds now, asked before it is written anew: a damaged one is kept aside. Throws when it
// cannot be read.
Json prepare_rewrite(const std::filesystem::path& path);

// Copies files of the oldest layout, which lay beside the program, to where they belong now; nothing is
// replaced. Comes before anything opens the settings. Answers how many were copied.
int migrate_older_layout();

// Called by nothing yet: the program numbers by `sales/rules/numbering.h` and finds logos by
// `sales/form/logo_resolver.h`.
Json read_counters();
void write_counters(const Json& counters);
// Relative logo paths are meant from the program's folder.
std::filesystem::path normalize_logo_path(std::string_view path);
// All these places on the console, for finding faults.
void print_structure_info(std::ostream& out = std::cout);

}
