#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

// What a received document is called and how complete it is, wherever it is listed.
namespace orvedo::finance {

// How far the data of a photographed or scanned receipt go; an e-invoice brings its own.
enum class MetadataState { none, missing, partial, ready, matched };
const char* metadata_state_text(MetadataState state); // "Metadaten fehlen", …
MetadataState metadata_state(const Json& document, bool has_payment);

// "Erfasst" for "CAPTURED"; an unknown code as it is stored.
std::string receipt_status_text(std::string_view status);

// Stored files carry fixed names; this is the one that the user knows. "—" when there is none.
std::string receipt_file_name(const Json& document, const std::string& stored_name = {});

}
