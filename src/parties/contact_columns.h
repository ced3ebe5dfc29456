#pragma once

#include "parties/contact_import.h"

#include <set>
#include <span>

// How the columns of contact lists are named, and which fields they fill.
namespace orvedo::parties {

// "Kunden-Nr." is `kunden_nr`, "Straße" is `strasse`.
std::string normalize_header(std::string_view header);

// The field of the contact that a column fills; empty for a column that means nothing in such a list.
std::string_view target_of_header(ContactType type, std::string_view header);

using Targets = std::set<std::string_view>;
ListStructure detect_structure(ContactType type, const Targets& mapped);
// The fields that a list of that kind must have and this one lacks, sorted.
std::vector<std::string> missing_required_columns(
    ContactType type, ListStructure structure, const Targets& mapped);

}
