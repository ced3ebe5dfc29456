#include "team_checkout/merge/named_files.h"

#include "foundation/json_access.h"

namespace orvedo::team_checkout {

std::vector<KeptFile> kept_files(const Json& document)
{
    std::vector<KeptFile> files;
    for (const Json& item : list_at(document, "attachments.items"))
        if (const auto rel_path = text_at(item, "rel_path"); !rel_path.empty())
            files.push_back({rel_path, text_at(item, "hash")});
    return files;
}

}
