/*
 * Lists the files that a database names for one folder, using the queries of NAMED_FILES, or those
 * attached to a single document.
 */
#include "team_checkout/merge/named_files.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

namespace orvedo::team_checkout {

std::set<KeptFile> files_named_in(const std::filesystem::path& db_path, std::string_view folder)
{
    std::set<KeptFile> files;
    if (!is_file(db_path))
        return files;
    auto db = database::open_connection(db_path, database::Access::read);
    // A folder can have several queries, so the search goes on after a match. Slashes are made
    // alike first, so the set keeps a file once when path and hash agree.
    for (const auto& [name, sql] : NAMED_FILES)
        if (name == folder)
            for (const Json& row : database::query(db, sql))
                files.insert({replace_all(trimmed_at(row, "rel_path"), "\\", "/"), text_at(row, "sha256")});
    return files;
}

bool holds_pictures(std::string_view folder)
{
    return folder.ends_with("assets");
}

std::vector<KeptFile> kept_files(const Json& document)
{
    std::vector<KeptFile> files;
    for (const Json& item : list_at(document, "attachments.items"))
        if (const auto rel_path = text_at(item, "rel_path"); !rel_path.empty())
            files.push_back({rel_path, text_at(item, "hash")});
    return files;
}

}
