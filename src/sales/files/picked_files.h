#pragma once

#include "foundation/json.h"

#include <filesystem>

// Files that were copied beside the database for a document that isn't stored yet: an attachment, a picture.
// Each lies in a folder of its own with an unmistakable name. Until something that lasts names it, only this
// PC knows of it.
namespace orvedo::sales {

// Before the file is written.
void note_picked_file(const std::filesystem::path& file);
// A document or a preset that is being stored: what it names stays.
void keep_picked_files(const Json& stored);
// Deletes what an earlier run of the program has left and nothing has ever named, once it is older than a
// day.
void clear_picked_files();

// What is typed and not saved, as the editor leaves it behind for the next start. What was typed for the team
// waits for its database, which knows its number and its customer.
std::filesystem::path unsaved_document_path();
std::filesystem::path unsaved_team_document_path();

}
