#pragma once

#include "foundation/json.h"
#include "sales/form/editor_form.h"

#include <filesystem>
#include <string>
#include <vector>

// The files that go with the open document. Picked files are copied beside the database, where every
// workstation finds them and nobody changes them.
namespace orvedo::pdf {

// The entry for the form's list. Throws std::filesystem::filesystem_error or std::system_error.
Json keep_attachment(const std::filesystem::path& picked);
// Where the entry's file is; empty when it names none.
std::filesystem::path attachment_path(const Json& entry);
// The name of a kept file, the whole path of any other.
std::string attachment_label(const Json& entry);

// Files that the document's PDF needs and that the user should know about before it is written.
struct AttachmentConcerns {
    std::vector<std::string> missing;
    std::vector<std::string> foreign; // outside the program's folders: somebody else may have put them there
};
AttachmentConcerns attachment_concerns(const sales::EditorForm& form);

// Why the file must not become part of a PDF/A; empty when it may. Takes seconds.
std::string merge_warning(const std::filesystem::path& attachment);

// A new place for the picture of a specification, always: a stored document may name the one before.
std::filesystem::path spec_image_path(const std::string& title);

}
