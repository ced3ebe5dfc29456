#pragma once

#include "foundation/job_runner.h"

#include <filesystem>
#include <map>
#include <string>

// Runs the official style sheets, which need XSLT 2.0, with the Saxon that the program brings and the Java
// that the user has installed.
namespace orvedo::einvoice {

inline constexpr const char* SAXON_MISSING = "saxon_not_found";
inline constexpr const char* JAVA_MISSING = "java_not_found";

struct SaxonRun {
    std::filesystem::path xml; // checked for a document type before
    std::filesystem::path style_sheet;
    std::filesystem::path output; // its folder is created
    std::map<std::string, std::string> parameters;
    std::map<std::string, std::string> environment; // added to this process's own
    std::chrono::seconds time_limit{180};
    std::function<bool()> cancelled;
};

// Takes seconds, nearly all of them for reading the style sheet: run it on a worker. `error` is one of the
// two codes above, or why Java did not start.
JobResult run_xslt2(const SaxonRun& run);

// What the user must install first, in German; empty when all is there.
std::string saxon_problem();

}
