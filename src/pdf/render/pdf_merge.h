#pragma once

#include "foundation/json.h"

#include <filesystem>

namespace orvedo::pdf {

// Appends the pages of attached PDF files in the mode MERGE. A file that cannot be read is left out; when the
// merge fails, the document stays as it is. `target` is the place it will have in the end.
void merge_pdf_attachments(
    const Json& attachments, const std::filesystem::path& document, const std::filesystem::path& target);

// Copies attached files into a folder beside the document in the mode SEPARATE, with a list of them.
void export_separate_attachments(const Json& attachments, const std::filesystem::path& target);

}
