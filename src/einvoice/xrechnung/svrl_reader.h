#pragma once

#include "foundation/files/xml.h"

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::einvoice {

// A rule that a document breaks, as the validator views list it.
struct SvrlIssue {
    std::string severity; // "warning" or "error"
    std::string rule_id;
    std::string location;
    std::string message;
    std::string test;
};

// One entry of a Schematron report, a failed assertion or a successful report.
SvrlIssue read_svrl_issue(const xmlNode* entry);
// The failed assertions of a Schematron report in their order. Throws std::runtime_error for a missing file
// and for one that is no XML.
std::vector<SvrlIssue> read_svrl_issues(const std::filesystem::path& svrl_path);

}
