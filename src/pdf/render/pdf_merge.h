#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace orvedo::pdf {

// The names of attached files that did not reach the output, with what the system says: the user must be
// told.
using MissingAttachments = std::vector<std::string>;

// Appends the pages of attached PDF files in the mode MERGE. A file that cannot be read is left out; when the
// merge fails, the document stays as it is. `target` is the place it will have in the end.
MissingAttachments merge_pdf_attachments(const Json& attachments, const std::filesystem::path& document,
    const std::filesystem::path& target, const std::function<bool()>& cancelled = {});

// Copies attached files into a folder beside the document in the mode SEPARATE, with a list of them.
MissingAttachments export_separate_attachments(const Json& attachments, const std::filesystem::path& target);

}
