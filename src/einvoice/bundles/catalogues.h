#pragma once

#include "einvoice/bundles/pipeline_step.h"

namespace orvedo::einvoice {

// Writes what a bundle holds as lists beside the other artefacts. They show people what a new release has
// changed; nothing that writes or judges an invoice reads them, so that a list that fails only leaves a line
// in the log.
void write_catalogues(const PipelineRun& run);

// Called by nothing yet.

// Gives terms that have no place yet the one of a plan of the first program generation, and keeps what it
// read as `legacy_bt_xpath_UBL.json`. Answers how many. Throws std::runtime_error when a file is missing.
size_t take_over_legacy_paths(
    const std::filesystem::path& artefacts, const std::filesystem::path& legacy_plan, Syntax syntax);

// `delta_report_from_<from>_to_<to>.md`, from the artefacts of two bundles. Throws std::runtime_error when
// one of them has none.
std::filesystem::path write_delta_report(
    const std::filesystem::path& autogen_root, const std::string& from, const std::string& to);

}
