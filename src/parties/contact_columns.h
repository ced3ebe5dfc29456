#pragma once

#include "parties/contact_import.h"
#include "parties/contact_list.h"

#include <set>
#include <string>
#include <vector>

// How the columns of contact lists are named, and which fields they fill.
namespace orvedo::parties {

// "Kunden-Nr." is `kunden_nr`, "Straße" is `strasse`.
std::string normalize_header(std::string_view header);

bool is_known_header(ContactType type, std::string_view header);

// Lists of people have "Vorname" and "Nachname": one column "Vorname Nachname", unless another is the name.
void join_names(ContactList& list);

// What the columns of a list fill; the first one of each field counts.
struct HeaderMapping {
    std::vector<ContactImportPreview::Column> columns;
    std::vector<std::string> unknown;
    // "Name" of a list that has "Firma", too: who is the contact there, but the customer where that is empty.
    std::string person;
    // "Nr." behind the street is the house number, unless the street has one already.
    bool plain_number = false;
};
HeaderMapping map_headers(ContactType type, const std::vector<std::string>& headers);

using Targets = std::set<std::string_view>;
ListStructure detect_structure(ContactType type, const Targets& mapped);
// The usual columns that a list lacks, in German. Without the needed ones no row can be stored.
struct MissingColumns {
    std::vector<std::string> needed;
    std::vector<std::string> usual;
};
MissingColumns find_missing_columns(ContactType type, ListStructure structure, const Targets& mapped);

}
