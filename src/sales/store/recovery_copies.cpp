/*
 * Lists the files in the `recovery` folder beside the offers' folder, each compared with the
 * stored document of the same type and id. What the database holds already is deleted as it is
 * met, so a call changes the folder.
 */
#include "sales/store/recovery_copies.h"

#include "foundation/json_file.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "sales/files/document_files.h"
#include "sales/store/sales_repository.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

std::vector<std::filesystem::path> newest_first(const std::filesystem::path& folder)
{
    std::vector<std::pair<std::filesystem::file_time_type, std::filesystem::path>> found;
    std::error_code error;
    // With the error code a missing folder gives an empty list instead of an exception.
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (entry.path().extension() == ".json")
            found.emplace_back(platform::write_time(entry.path(), error), entry.path());
    // Pairs compare by time first, then by path, so equal times still give a fixed order.
    std::ranges::sort(found, std::greater());
    std::vector<std::filesystem::path> files;
    for (auto& [time, path] : found)
        files.push_back(std::move(path));
    return files;
}

}

std::vector<RecoveryCopy> recovery_copies(const SalesRepository& repository)
{
    std::vector<RecoveryCopy> copies;
    const auto folder
        = DocumentFiles(repository.db_path()).folder(DocumentType::OFFER).parent_path() / "recovery";
    for (const auto& file : newest_first(folder)) {
        auto snapshot = read_json_file(file).value;
        const auto id = snapshot.is_object() ? snapshot_primary_id(snapshot) : std::string();
        if (id.empty())
            continue; // kept for whoever repairs the database
        const auto stored = repository.load_document(document_type(snapshot), id);
        std::error_code ignored;
        // A file that cannot be removed is left out all the same and tried again on the next call.
        if (stored && same_contents(*stored, snapshot))
            std::filesystem::remove(file, ignored);
        else
            copies.push_back({file, std::move(snapshot)});
    }
    return copies;
}

}
