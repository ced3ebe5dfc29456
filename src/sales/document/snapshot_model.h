#pragma once

#include "foundation/json.h"

#include <stdexcept>
#include <string>
#include <string_view>

// The document snapshot: one nested record for an offer, an order confirmation or an invoice, with the blocks
// `meta`, `doc`, `seller`, `buyer`, `lines`, `amounts` and more. Its keys are read with
// foundation/json_access.
namespace orvedo::sales {

// A block of a snapshot holds something else than the record or list that belongs there.
class MalformedSnapshot : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

Json create_empty_snapshot(const std::string& doc_type);

// Adds every missing block and key with its default; nothing is overwritten, renamed or removed.
void ensure_all_blocks(Json& snapshot, const std::string& doc_type);

// Brings a stored snapshot, also one of an older version, to the current key set in place.
Json& normalize_snapshot_schema(Json& snapshot);

// "invoice", "offer" or "oc": the key of the block that only this type has; empty for other types.
std::string_view type_block_key(std::string_view doc_type);

// Writes the number to every place that is read as the document's identity.
void set_document_number(Json& snapshot, const std::string& number);

// Copies values from older key names where the current ones are unset.
void apply_known_legacy_aliases(Json& snapshot);
void apply_aliases_v10_to_v11(Json& snapshot);

// Street and house number as one line for display; everywhere else they stay two values.
std::string render_street_line(std::string_view street, std::string_view house_no);

}
