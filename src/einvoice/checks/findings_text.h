#pragma once

#include "einvoice/model/finding.h"

#include <map>

// Findings as plain text and in numbers, for messages and logs that have no room for a list.
namespace orvedo::einvoice {

// What a person needs comes first, the term's number last: "Beim Kunden fehlt der Ort. (BT-52)".
std::string sentence_of(const Finding& finding);

// Called by nothing yet: messages take `sentence_of`.

// The verdict, the counts and every finding.
std::string get_validation_summary(const Findings& findings);
// What the user has to correct; empty without findings.
std::string format_validation_errors_for_ui(const Findings& findings);

// How many findings each part of an invoice has, whatever their severity.
struct FindingCounts {
    size_t total_errors = 0;
    size_t header_errors = 0;
    size_t supplier_errors = 0;
    size_t customer_errors = 0;
    size_t line_errors = 0;
    std::map<std::string, std::vector<std::string>> errors_by_field; // messages
};
FindingCounts count_by_part(const Findings& findings);

}
