#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::einvoice {

enum class Severity { error, warning, info };

// What a check objects to: our own rules, the schema, the official rules and the validator all answer this
// record.
struct Finding {
    Severity severity = Severity::error;
    std::string rule; // "BR-DE-15"
    std::string term; // "BT-10"; empty when the finding is about no single term
    std::string field; // its German name, as the form shows it
    std::string place; // path into the record ("lines[0].Itemname") or into the XML
    std::string message; // German
    int line = 0; // of the XML; 0 when unknown
    int column = 0;
    std::string test; // the expression that failed, where the rule has one
    std::string official; // the rule's own words, where the message is ours
    std::string step; // of the official validator: "val-xsd"

    bool operator==(const Finding&) const = default;
};

using Findings = std::vector<Finding>;

bool has_errors(const Findings& findings);
size_t count(const Findings& findings, Severity severity);

// "error", "warning" or "info".
std::string to_text(Severity severity);
Json to_json(const Finding& finding);

// Called by nothing yet: people read `sentence_of` of `einvoice/checks/findings_text.h`.
// One line for logs and lists: "[ERROR] (BT-1) Rechnungsnummer fehlt at invoice.Invoicenumber".
std::string to_text(const Finding& finding);

}
