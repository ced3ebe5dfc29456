#pragma once

// Called by nothing yet: the program asks the official validator, `einvoice/xrechnung/kosit.h`.

#include "einvoice/model/finding.h"

#include <chrono>
#include <filesystem>
#include <string>

namespace orvedo::einvoice {

// How an XML file is checked by Schematron rules outside the official road (see kosit.h).
enum class SchematronStrategy {
    skip,
    in_process, // style sheets in XSLT 1.0 only; the official ones need more
    external_kosit,
    external_saxon,
};

struct SchematronCheck {
    SchematronStrategy strategy = SchematronStrategy::skip;
    std::filesystem::path style_sheet; // for in_process and external_saxon
    std::filesystem::path jar; // of the external program
    std::filesystem::path scenarios; // for external_kosit
    std::filesystem::path report; // where the rules' report goes; may be empty
    std::chrono::seconds time_limit{60};
};

struct SchematronResult {
    bool ok = false;
    Findings findings;
};

// Never throws; what went wrong is a finding.
SchematronResult check_schematron(const std::filesystem::path& xml, const SchematronCheck& check);

}
