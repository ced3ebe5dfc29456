#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/outgoing/output_run.h"

namespace orvedo::einvoice {

// The syntax in which the invoice can leave: credit notes know only CII.
Syntax effective_syntax(const Json& snapshot, Syntax wanted);

// Writes the XRechnung, has the official validator judge it and puts it at the target only when it is
// accepted; the document's attachments go into a folder beside it. Takes seconds: run it on a worker. Never
// throws.
OutputResult write_xrechnung(const OutputJob& job, Syntax syntax, const std::filesystem::path& target);

// The same check without a file at the end.
OutputResult try_xrechnung(const OutputJob& job, Syntax syntax);

}
