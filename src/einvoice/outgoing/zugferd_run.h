#pragma once

#include "einvoice/outgoing/output_run.h"
#include "pdf/export/base_pdf.h"

namespace orvedo::einvoice {

enum class ZugferdOutput { xml, hybrid_pdf };

// What is missing for this output, before anything is written: `pack_not_active`, `profile_not_found`,
// `profile_disabled_productive`, `java_missing`, `verapdf_missing` and others; `ok` when all is there.
OutputResult check_zugferd_requirements(const std::string& profile, ZugferdOutput output);

// The invoice as XML of the profile, accepted by the rules of that profile. `file` is the program's own copy.
// This and the next take up to a minute: run them on a worker. They never throw.
OutputResult write_zugferd_xml(const OutputJob& job, const std::string& profile);

// The printed letter as PDF/A-3 with that XML inside.
OutputResult write_zugferd_pdf(const OutputJob& job, const std::string& profile,
    const pdf::PDFGeneratorBridge& bridge, pdf::BasePdfRequest base = {});

// Puts an invoice in CII that exists already into a copy of the PDF. Neither is checked; the notes say when
// the result is no PDF/A-3.
OutputResult join_to_zugferd_pdf(const std::filesystem::path& base_pdf, const std::filesystem::path& xml);

}
