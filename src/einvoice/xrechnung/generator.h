#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/checks/checks.h"
#include "einvoice/model/einvoice.h"

#include <filesystem>
#include <string>
#include <string_view>

namespace orvedo::einvoice {

struct GeneratedXml {
    std::string xml; // empty when the invoice was refused
    Findings findings; // what is missing or doubtful, then what the schema objects to

    // Called by nothing yet.
    bool ok() const { return !xml.empty() && !has_errors(findings); }
};

// What the rules of XRechnung refuse in only one syntax.
Findings check_syntax(const EInvoice& invoice, Syntax syntax);

// Writes XRechnung files by the rules of an installed bundle. Schema and order of the elements are read once
// per bundle, so that a generator costs nothing; any number of threads may use one.
class XRechnungGenerator {
public:
    // The active bundle unless another is named. Throws std::runtime_error with the German message when there
    // is none.
    explicit XRechnungGenerator(std::filesystem::path bundle_root = {});

    // Never throws for what the invoice holds: whatever prevents the XML is a finding.
    GeneratedXml generate(
        const EInvoice& invoice, Syntax syntax, Recipient recipient = Recipient::business) const;

    const std::filesystem::path& bundle_root() const { return bundle_root_; }

private:
    std::filesystem::path bundle_root_;
};

}
