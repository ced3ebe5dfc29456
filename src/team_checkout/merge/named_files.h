#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <set>
#include <string>
#include <vector>

// The files that belong to the documents of a database. They lie in folders beside it and have to go where it
// goes.
namespace orvedo::team_checkout {

struct NamedFiles {
    const char* folder;
    const char* sql; // answers `rel_path` and `sha256`, which may be empty
};

inline constexpr NamedFiles NAMED_FILES[] = {
    {"artifacts", "SELECT rel_path, sha256 FROM artifacts"},
    {"artifacts",
        "SELECT DISTINCT 'dunning_letters/' || replace(path, rtrim(path, replace(path, '/', '')), '')"
        " AS rel_path, '' AS sha256"
        " FROM (SELECT replace(trim(artifact_ref_pdf), '\\', '/') AS path FROM dunning_events)"
        " WHERE path <> ''"},
    {"assets",
        "SELECT DISTINCT substr(logo_path, 8) AS rel_path, '' AS sha256 FROM suppliers"
        " WHERE logo_path LIKE 'assets/logos/%'"},
    // Logos and pictures of specifications, as the documents name them on the workstation where they were
    // written. A company's logo may be another one today.
    {"assets",
        "SELECT DISTINCT substr(path, instr(path, 'assets/logos/') + 7) AS rel_path, '' AS sha256"
        " FROM (SELECT replace("
        "CASE WHEN json_valid(document) THEN document ->> '$.paths.logo' END, '\\', '/') AS path"
        " FROM (SELECT payload_json AS document FROM snapshots"
        " UNION ALL SELECT snapshot_json FROM offers"
        " UNION ALL SELECT snapshot_json FROM order_confirmations))"
        " WHERE instr(path, 'assets/logos/') > 0"},
    {"doc_assets",
        "SELECT DISTINCT substr(path, instr(path, 'doc_assets/') + 11) AS rel_path, '' AS sha256"
        " FROM (SELECT replace("
        "CASE WHEN json_valid(document) THEN document ->> '$.excel_spec.path' END, '\\', '/') AS path"
        " FROM (SELECT payload_json AS document FROM snapshots"
        " UNION ALL SELECT snapshot_json FROM offers"
        " UNION ALL SELECT snapshot_json FROM order_confirmations))"
        " WHERE instr(path, 'doc_assets/') > 0"},
    {"document_attachments", "SELECT rel_path, sha256 FROM document_attachments WHERE is_active = 1"},
    // What was attached in the editor: nothing but the document names it.
    {"document_attachments",
        "SELECT DISTINCT file.value ->> '$.rel_path' AS rel_path, file.value ->> '$.hash' AS sha256"
        " FROM (SELECT payload_json AS document FROM snapshots"
        " UNION ALL SELECT snapshot_json FROM offers"
        " UNION ALL SELECT snapshot_json FROM order_confirmations),"
        " json_each(CASE WHEN json_valid(document) THEN document ELSE '{}' END, '$.attachments.items')"
        " AS file"
        " WHERE file.type = 'object' AND rel_path <> ''"},
};

struct KeptFile {
    std::string rel_path;
    std::string sha256; // empty when not known

    auto operator<=>(const KeptFile&) const = default;
};
// Those of one folder that the database names; none when there is no database.
std::set<KeptFile> files_named_in(const std::filesystem::path& db_path, std::string_view folder);
// Pictures keep their names when they are replaced: only their content tells.
bool holds_pictures(std::string_view folder);
// What was attached to this document in the editor.
std::vector<KeptFile> kept_files(const Json& document);

}
