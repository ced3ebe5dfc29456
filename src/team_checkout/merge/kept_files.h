#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

// Files that a user has attached while writing a document: they are copied into the folder
// `document_attachments` beside the database, and nothing but the document names them.
namespace orvedo::team_checkout {

struct KeptFile {
    std::string rel_path; // below that folder; older documents have paths of one computer here
    std::string sha256;
};
std::vector<KeptFile> kept_files(const Json& document);

// The same for all documents of a database, as a query with the columns `rel_path` and `sha256`.
inline constexpr const char* KEPT_FILES
    = "SELECT DISTINCT file.value ->> '$.rel_path' AS rel_path, coalesce(file.value ->> '$.hash', '') AS "
      "sha256"
      " FROM (SELECT payload_json AS document FROM snapshots"
      " UNION ALL SELECT snapshot_json FROM offers UNION ALL SELECT snapshot_json FROM order_confirmations),"
      " json_each(CASE WHEN json_valid(document) THEN document ELSE '{}' END, '$.attachments.items') AS file"
      " WHERE file.type = 'object' AND rel_path <> ''";

}
