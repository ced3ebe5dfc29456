#pragma once

#include "foundation/json.h"
#include "foundation/settings/named_settings.h"

#include <map>
#include <optional>
#include <string>

// An order confirmation from an offer, an invoice from either.
namespace orvedo::sales {

struct FollowUp {
    std::string source_type;
    std::string source_id;
    std::string target_type;
    int payment_days = settings::DUE_DAYS.fallback; // of an invoice, unless the source agrees on others
};

struct TransformationInfo {
    bool allowed = false; // else the rest is empty
    std::string target_status; // of the new document
    std::string source_status_after; // as before: a conversion leaves its source alone
    std::map<std::string, std::string> rules;
};
TransformationInfo get_workflow_transformation_info(
    const std::string& source_type, const std::string& source_status, const std::string& target_type);

// Why the source cannot be converted in its status, and what the user can do; nothing when it can.
std::optional<std::string> conversion_refusal(const FollowUp& follow_up, const std::string& source_status);

// The new document: a draft without number that knows where it comes from. Throws std::invalid_argument when
// there is no way from the source to the target.
Json build_follow_up(const Json& source, const FollowUp& follow_up);

}
