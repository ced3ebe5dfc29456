/*
 * Writes a document as pretty JSON into the snapshots folder and reads such a file back. The name
 * is made of the cleaned document id and a time stamp, with a number added when it is taken.
 * Failures are logged and reach the caller as an empty path or as nullopt, not as exceptions.
 */
#include "sales/files/snapshot_files.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_ids.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("snapshot_files");

// Two copies of one second get different names.
std::filesystem::path write_new_file(const std::string& name, const std::string& text)
{
    using platform::Created;
    std::filesystem::create_directories(get_snapshots_dir());
    auto path = get_snapshots_dir() / to_path(name + ".json");
    // Looking for the file and creating it are one step, so two writers can't both take the same
    // free name.
    auto created = platform::create_exclusive(path, text);
    // If "A_stamp.json" is taken, "A_stamp_2.json" is tried, then "A_stamp_3.json". Only a name
    // that exists leads to another try; any other result ends the loop.
    for (int number = 2; created == Created::exists; ++number) {
        path = get_snapshots_dir() / to_path(fmt::format("{}_{}.json", name, number));
        created = platform::create_exclusive(path, text);
    }
    if (created == Created::failed)
        throw std::runtime_error("Datei kann nicht geschrieben werden: " + from_path(path.filename()));
    return path;
}

}

std::filesystem::path save_snapshot(const std::string& doc_id, const Json& snapshot)
{
    try {
        auto path = write_new_file(sanitize_doc_id(doc_id) + "_" + file_stamp(), to_pretty_json(snapshot));
        log_safe_event("snapshot.save",
            {{"ok", true}, {"operation", "snapshot_save"},
                {"doc_type", text_at(snapshot, "doc.type", "UNKNOWN")}});
        return path;
    } catch (const std::exception& error) {
        LOG.error("Snapshot-Speicherung fehlgeschlagen: {}", error.what());
        return {};
    }
}

std::optional<Json> load_snapshot(const std::filesystem::path& path)
{
    auto file = read_json_file(path);
    if (file.ok())
        return std::move(file.value);
    LOG.error("Snapshot-Laden fehlgeschlagen: {}", file.error);
    return std::nullopt;
}

}
