/*
 * Keeps each sales document as a JSON file in a folder for its type, below a root that the
 * constructor fixes once from the database path. Reading, writing, testing and deleting by id go
 * through one function that picks the file name, so they agree on the place. Records are
 * normalized as they are read. Two side folders sit beside the documents: changes that still wait,
 * one for each document, and recovery copies that are never overwritten on purpose.
 */
#include "sales/files/document_files.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_repository");

std::string primary_id_in(const std::filesystem::path& path)
{
    return snapshot_primary_id(read_json_file(path).value);
}

// The result becomes part of folder and file names. Another length or hash would leave existing
// databases, second names and pending entries unfound.
std::string short_hash(std::string_view text)
{
    return sha256_hex(text).substr(0, 12);
}

// A folder that does not exist yields an empty list. Sorting matters because the directory order
// is unspecified and find takes the first match.
std::vector<std::filesystem::path> json_files(const std::filesystem::path& folder)
{
    std::vector<std::filesystem::path> files;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (entry.path().extension() == ".json")
            files.push_back(entry.path());
    std::sort(files.begin(), files.end());
    return files;
}

// A missing file is normal and stays silent; damaged content, a value that is no object and an
// empty object are logged and count as no record.
std::optional<Json> read_record(const std::filesystem::path& path)
{
    auto file = read_json_file(path);
    if (file.ok() && file.value.is_object() && !file.value.empty())
        return std::move(file.value);
    if (file.status != JsonFile::Status::missing)
        LOG.warning("Fehler beim Laden von {}: {}", from_path(path.filename()), file.error);
    return std::nullopt;
}

}

DocumentFiles::DocumentFiles(const std::filesystem::path& db_path) : root_(get_sales_root())
{
    // "z:\\team" and "Z:\\Team" are one database.
    const auto path = expand_path(from_path(db_path));
    local_ = path == expand_path(from_path(get_db_path()));
    if (!local_)
        root_ /= to_path("databases/" + short_hash(from_path(path)));
}

std::filesystem::path DocumentFiles::folder(const std::string& doc_type) const
{
    if (doc_type == DocumentType::OFFER)
        return root_ / "offers";
    if (doc_type == DocumentType::OC)
        return root_ / "ocs";
    return root_ / "snapshots"
        / to_path(doc_type == DocumentType::INVOICE ? "invoices" : safe_segment(to_lower(doc_type)));
}

// RE/1 and RE_1 want the same name: whoever comes second gets one of its own.
std::filesystem::path DocumentFiles::file(const std::string& doc_type, const std::string& doc_id) const
{
    const auto safe = sanitize_doc_id(doc_id);
    const auto usual = folder(doc_type) / to_path(safe + ".json");
    const auto own = folder(doc_type) / to_path(safe + "~" + short_hash(doc_id) + ".json");
    // The own name is tried first. If RE/1 holds RE_1.json, RE_1 is stored under its own name, and
    // it must still be found there after RE/1 is deleted and the usual name is free.
    if (is_file(own))
        return own;
    if (!is_file(usual))
        return usual;
    const auto holder = primary_id_in(usual);
    // A file without a primary id counts as free, so the next write replaces it.
    return holder.empty() || holder == doc_id ? usual : own;
}

// The snapshot must carry doc_id as its primary id. Otherwise the next lookup takes the file for
// another document's and turns to the own name.
void DocumentFiles::write(const std::string& doc_type, const std::string& doc_id, const Json& snapshot) const
{
    write_json_file(file(doc_type, doc_id), snapshot);
}

// Frees the document's name, so call it before the new content is written. The copy keeps the
// .json ending in the same folder, so read_all still returns it.
void DocumentFiles::set_aside(const std::string& doc_type, const std::string& doc_id, const Json& other) const
{
    // Without a snapshot id the hash is taken from the whole content.
    const auto version = short_hash(text_or(text_at(other, "meta.snapshot_id"), other.dump()));
    platform::rename_path(file(doc_type, doc_id),
        folder(doc_type) / to_path(sanitize_doc_id(doc_id) + "~" + version + ".json"));
}

bool DocumentFiles::exists(const std::string& doc_type, const std::string& doc_id) const
{
    return std::filesystem::exists(file(doc_type, doc_id));
}

std::optional<Json> DocumentFiles::read(const std::string& doc_type, const std::string& doc_id) const
{
    auto record = read_record(file(doc_type, doc_id));
    return record ? std::optional(normalized(std::move(*record))) : std::nullopt;
}

// The cheap lookup by name comes first; only when it fails is the folder read file by file.
std::optional<Json> DocumentFiles::find(const std::string& doc_type, const std::string& doc_id) const
{
    if (auto exact = read(doc_type, doc_id))
        return exact;
    for (const auto& path : json_files(folder(doc_type)))
        if (auto record = read_record(path); record && snapshot_matches_doc_id(*record, doc_id))
            return normalized(std::move(*record));
    return std::nullopt;
}

std::vector<Json> DocumentFiles::read_all(
    const std::string& doc_type, std::filesystem::file_time_type written_since) const
{
    std::vector<Json> records;
    std::error_code gone;
    // The time is compared before the file is opened, which spares parsing old ones. An equal time
    // is included.
    for (const auto& path : json_files(folder(doc_type)))
        if (platform::write_time(path, gone) >= written_since)
            if (auto record = read_record(path))
                records.push_back(normalized(std::move(*record)));
    return records;
}

// Ignores own names: asked for RE_1 it may return RE/1, so the caller must compare the ids.
std::optional<Json> DocumentFiles::read_alike(const std::string& doc_type, const std::string& doc_id) const
{
    auto record = read_record(folder(doc_type) / to_path(sanitize_doc_id(doc_id) + ".json"));
    return record ? std::optional(normalized(std::move(*record))) : std::nullopt;
}

// Returns file names without ending, not ids, unsorted and with any "~" part.
std::vector<std::string> DocumentFiles::names(const std::string& doc_type, const std::string& prefix) const
{
    std::vector<std::string> names;
    const auto begin = sanitize_doc_id(prefix);
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder(doc_type), error))
        if (auto name = from_path(entry.path().stem()); name.starts_with(begin))
            names.push_back(std::move(name));
    return names;
}

// False means either that no file was there or that deleting failed; only the failure is logged.
bool DocumentFiles::remove(const std::string& doc_type, const std::string& doc_id) const
{
    std::error_code error;
    const bool removed = std::filesystem::remove(file(doc_type, doc_id), error);
    if (error)
        LOG.warning("JSON-Datei nicht gelöscht: {}", error.message());
    return removed;
}

void DocumentFiles::add_pending(const PendingChange& change) const
{
    const auto name = safe_segment(change.doc_type + "-" + short_hash(change.doc_id)) + ".json";
    const auto path = root_ / "pending" / to_path(name);
    const auto earlier = read_record(path);
    // A second change replaces the first but keeps its based_on: after A, then B, the entry holds
    // the newer snapshot, still based on A.
    write_json_file(path,
        {{"doc_type", change.doc_type}, {"doc_id", change.doc_id}, {"saved_at", utc_now_iso()},
            {"snapshot", change.snapshot},
            {"based_on", earlier ? text_at(*earlier, "based_on") : change.based_on}});
}

std::vector<PendingChange> DocumentFiles::pending() const
{
    std::vector<PendingChange> changes;
    for (const auto& path : json_files(root_ / "pending"))
        if (const auto record = read_record(path))
            changes.push_back({text_at(*record, "doc_type"), text_at(*record, "doc_id"),
                text_at(*record, "saved_at"), get(*record, "snapshot"), text_at(*record, "based_on"), path});
    // The times are text from one UTC format, so text order is time order, oldest first.
    std::ranges::sort(changes, {}, &PendingChange::saved_at);
    return changes;
}

// An empty path tells the caller that no copy exists.
std::filesystem::path DocumentFiles::keep_recovery_copy(
    const std::string& doc_type, const std::string& doc_id, const Json& snapshot) const noexcept
{
    try {
        // The random part keeps two copies with the same time stamp apart.
        const auto name = fmt::format(
            "{}_{}_{}_{}.json", doc_type, sanitize_doc_id(doc_id), file_stamp(), random_uuid().substr(0, 8));
        const auto path = root_ / "recovery" / to_path(sanitize_filesystem_component(name));
        write_json_file(path, snapshot);
        return path;
    } catch (const std::exception& error) {
        LOG.error("Wiederherstellungskopie nicht geschrieben: {}", error.what());
        return {};
    }
}

}
