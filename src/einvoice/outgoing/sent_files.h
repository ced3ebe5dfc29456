#pragma once

#include "einvoice/outgoing/output_run.h"

namespace orvedo::einvoice {

// Keeps the file with its stored version, where the archive shows the one that was sent last. The former one
// of an issued invoice joins its attachments. A note says so, as it does when nothing was kept.
void keep_sent_file(OutputResult& result, const OutputJob& job, std::string_view artifact_kind,
    const std::filesystem::path& file);

// Files that are named in an XRechnung but not part of it go into a folder beside it.
void copy_attachments(OutputResult& result, const Json& snapshot, const std::filesystem::path& target);

}
