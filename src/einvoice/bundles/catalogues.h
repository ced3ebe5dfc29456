#pragma once

#include "einvoice/bundles/pipeline_step.h"

namespace orvedo::einvoice {

// Writes what a bundle holds as lists beside the other artefacts. They show people what a new release has
// changed; nothing that writes or judges an invoice reads them, so that a list that fails only leaves a line
// in the log.
void write_catalogues(const PipelineRun& run);

// `delta_report_from_<from>_to_<to>.md`, from the artefacts of two bundles. Throws std::runtime_error when
// one of them has none.
std::filesystem::path write_delta_report(
    const std::filesystem::path& autogen_root, const std::string& from, const std::string& to);

}
