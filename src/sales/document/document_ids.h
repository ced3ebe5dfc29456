#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

// How documents are named: in the database by their business number, in files by a safe form of it.
namespace orvedo::sales {

// The number that identifies a document: trimmed, without control characters, at most 200 characters.
std::string normalize_business_doc_number(std::string_view value);

// A name that Windows accepts as well. Files of existing installations carry these names.
std::string sanitize_filesystem_component(std::string_view value);
std::string sanitize_doc_id(std::string_view doc_id);

// The number under which a snapshot belongs to its document; empty when it has none.
std::string snapshot_primary_id(const Json& snapshot);
// RE/7 and RE_7 name one file: a look-up may take either, a save or a deletion never does.
bool snapshot_matches_doc_id(const Json& snapshot, std::string_view requested_id);

}
