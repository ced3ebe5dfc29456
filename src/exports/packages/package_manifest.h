#pragma once

#include "exports/runs/package.h"
#include "foundation/json.h"

#include <functional>
#include <string>

namespace orvedo::exports {

// Tells of a file what it is, by its path.
using FileKind = std::function<std::string(const std::string& path)>;

// The list of everything that was added before, for machines, for people and for checking: `manifest.json`
// with the files under its key "files", `manifest.csv` and `checksums.sha256`, all in the folder `manifest`.
// Some packages have columns that stay empty.
void add_manifest(const Package& root, const Json& manifest, FileKind kind,
    const std::vector<std::string>& empty_columns = {"entity_type", "entity_id"});

}
