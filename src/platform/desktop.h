#pragma once

#include <filesystem>

namespace orvedo::platform {

// Opens a folder, or a regular file of a known document type, with the desktop's own program and does not
// wait for it. False when it is neither or nothing takes it.
bool open_document(const std::filesystem::path& path);

// Shows where a file lies in the desktop's file manager, selected where that is possible.
bool show_in_folder(const std::filesystem::path& file);

// Programs and scripts are no documents, whatever folder they lie in.
bool is_known_document(const std::filesystem::path& path);

}
