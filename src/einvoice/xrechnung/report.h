#pragma once

#include "einvoice/model/finding.h"

#include <filesystem>

namespace orvedo::einvoice {

enum class Verdict { acceptable, rejected, unknown };

// What the official validator writes about one invoice.
struct ValidationReport {
    Verdict verdict = Verdict::unknown;
    bool has_rules = true; // false: the validator knows no rules for this kind of file, and rejects it
    std::string conformance; // two sentences of the report for people; either may be empty
    std::string assessment;
    Findings findings;
    std::string xml_file;
    std::string timestamp;
    std::string html; // the same for people; empty when the report brings none
};

// Throws XmlError for a file that is no XML.
ValidationReport read_validation_report(const std::filesystem::path& path);

// The findings of such a report, or of the summary that the check of a ZUGFeRD profile writes; the worst
// first. Empty when the report cannot be read.
Findings read_findings(const std::filesystem::path& report);

// Called by nothing yet: the views show `ui/widgets/lists/findings_list.h`.
// A finding on several lines, as the validator views show it.
std::string format_issue_for_display(const Finding& finding);

}
