#pragma once

#include "foundation/json.h"
#include "sales/store/user_prompt.h"

#include <string>
#include <string_view>

namespace orvedo::pdf {

struct ExportVerdict {
    bool allowed = false;
    std::string message; // German
};

// Whether the lifecycle of the document lets it leave the house. A draft passes with a notice that the user
// should confirm; final documents must be complete.
struct PolicyVerdict : ExportVerdict {
    bool needs_confirmation = false;
};
PolicyVerdict validate_export_policy(const Json& snapshot, const std::string& doc_type);

// How strictly a document is checked before it is rendered: "soft" or "hard". This table is stricter than the
// export policy of the lifecycle.
std::string_view get_validation_policy(std::string_view doc_type, std::string_view status);

// The last check before the render: positions, buyer and total. Questions go through the prompt; without one
// a draft without positions passes.
ExportVerdict validate_document_for_export(const Json& snapshot, sales::UserPrompt* prompt = nullptr);

}
