#pragma once

#include "exports/runs/history.h"
#include "foundation/json.h"

#include <filesystem>

// Which files of a past export can be opened. Only existing ones are answered; nothing else is empty.
namespace orvedo::ui {

std::filesystem::path readable_protocol(const exports::ExportRun& run);
std::filesystem::path technical_protocol(const exports::ExportRun& run);
std::filesystem::path packed_file(const exports::ExportRun& run);
// What the export has written: a file or a folder.
std::filesystem::path exported_files(const exports::ExportRun& run);

// As a list shows the run; `index` is its place.
Json history_row(const exports::ExportRun& run, size_t index);

}
