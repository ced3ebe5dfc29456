#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

// The files that a user has attached to a document, as its snapshot names them.
namespace orvedo::pdf {

struct AttachmentFile {
    std::filesystem::path path; // empty when the item names none; the file need not exist
    std::string name;
};

// In upper case: "MERGE", "SEPARATE" or a word for none.
std::string attachment_mode(const Json& attachments);
// In order; relative paths are looked for in the attachments' own folder too.
std::vector<AttachmentFile> attachment_files(const Json& attachments);

}
