/*
 * Keeps installed profile packs as folders under one root, with index.json listing them and
 * current.json naming the active one. Installing unpacks and verifies a ZIP in a work folder,
 * moves the result into place and then writes its index row; activating verifies the installed
 * folder before current.json changes. Reading goes from an index row to the folder, where describe
 * takes the details from the descriptor and has the files verified. The constructor repairs the
 * index, so it must finish before other calls rely on the rows. Results of verification are shared
 * by all managers in the process, behind a mutex.
 */
#include "einvoice/zugferd/pack_store.h"

#include "foundation/files/archive.h"
#include "foundation/files/work_folder.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("zugferd_pack_manager");

// If this file is lost, repair_index builds it again from the folders.
constexpr const char* INDEX = "index.json";
constexpr const char* CURRENT = "current.json";
constexpr const char* CHECKSUMS = "checksums.sha256"; // may lie beside the manifest without standing in it
// Counted in hex digits, so 12 stand for 48 bits. The length enters pack ids and folder names:
// with another value, a ZIP installed earlier would get a new id and be installed again.
constexpr size_t SHORT_DIGEST = 12;
constexpr size_t REPORTED_ERRORS = 3;

// Each run of other characters becomes one underscore, so "1.0.0+import" gives "1.0.0_import" and
// the result can be part of an id.
std::string clean_version(const std::string& version)
{
    static const std::regex OTHERS("[^A-Za-z0-9._-]+");
    return std::regex_replace(matched_part(version), OTHERS, "_");
}

// The name has 12 characters however long the id is, which leaves room for the long names inside
// the pack. The same id gives the same folder.
std::string dir_name_of(const std::string& pack_id)
{
    return sha256_hex(pack_id).substr(0, SHORT_DIGEST);
}

// Adds every deviation to errors and does not stop at the first. The names come by value, because
// entries are struck from them below.
void check_manifest(const fs::path& pack, const Json& manifest, std::vector<std::string> names,
    std::vector<std::string>& errors)
{
    // The rows point into the manifest, which must outlive this map. When a path is listed twice,
    // the later row counts.
    std::map<std::string, const Json*> rows;
    for (const auto& row : list_at(manifest, "files"))
        rows[text_at(row, "rel_path")] = &row;
    // Without rows each file would be reported as missing its row, so one error stands for all of
    // them.
    if (rows.empty()) {
        errors.emplace_back("manifest_empty");
        return;
    }
    // The manifest cannot hold its own digest, so it is not expected among the rows.
    std::erase(names, PACK_MANIFEST);
    if (!rows.contains(CHECKSUMS))
        std::erase(names, CHECKSUMS);
    // Equal counts together with a row for each file mean that both sets agree. A row whose file
    // is gone shows up here, as the loop below walks the files alone.
    if (rows.size() != names.size())
        errors.emplace_back("manifest_path_mismatch");
    for (const auto& name : names) {
        const auto row = rows.find(name);
        if (row == rows.end()) {
            errors.push_back("manifest_missing_row:" + name);
            continue;
        }
        const auto path = pack / to_path(name);
        // A file that cannot be hashed gives no digest, which equals no text and so counts as a
        // mismatch. Digests in capitals are accepted.
        if (sha256_file(path) != to_lower(text_at(*row->second, "sha256")))
            errors.push_back("sha256_mismatch:" + name);
        // The type is tested first, because get would throw on a text. A size written as "12" is
        // therefore a mismatch and not an exception.
        const auto& size = get(*row->second, "size_bytes");
        if (!size.is_number_integer() || size.get<std::uintmax_t>() != fs::file_size(path))
            errors.push_back("size_mismatch:" + name);
    }
}

// Gathers all errors of one pack. The file count includes the descriptor and the manifest.
VerifyResult verify_files(const fs::path& pack, const std::vector<std::string>& names)
{
    VerifyResult result{.file_count = names.size()};
    auto& errors = result.errors;
    for (const char* folder : {"payload", "LICENSES"})
        if (!fs::is_directory(pack / folder))
            errors.push_back(std::string("missing:") + folder);
    const auto descriptor = read_json_file(pack / PACK_DESCRIPTOR);
    const auto manifest = read_json_file(pack / PACK_MANIFEST);
    if (descriptor.ok() && descriptor.value.is_object()) {
        result.profile_count = list_at(descriptor.value, "profiles").size();
        for (const char* key : {"pack_version", "source_version"})
            if (trimmed_at(descriptor.value, key).empty())
                errors.push_back(std::string("profilepack_missing:") + key);
    } else {
        errors.emplace_back("profilepack_invalid");
    }
    if (manifest.ok() && manifest.value.is_object())
        check_manifest(pack, manifest.value, names, errors);
    else
        errors.emplace_back("manifest_invalid");
    // install() reports just the first few errors, so sorting makes that choice the same each
    // time.
    std::ranges::sort(errors);
    return result;
}

// Changes with any file's name, size or time.
std::string fingerprint(const fs::path& pack, const std::vector<std::string>& names)
{
    std::string text;
    std::error_code error;
    for (const auto& name : names) {
        const auto path = pack / to_path(name);
        // Line breaks keep a name and the numbers after it apart. The order of the names enters
        // the digest as well. A file that vanishes meanwhile makes file_size throw, which
        // verify_pack turns into pack_unreadable.
        text += name + "\n" + std::to_string(fs::file_size(path)) + "\n"
            + std::to_string(platform::write_time(path, error).time_since_epoch().count()) + "\n";
    }
    return sha256_hex(text);
}

// A finished label wins, the nested one before the flat one. Failing both, the label is put
// together from its parts.
std::string source_display_of(const Json& descriptor)
{
    const auto& publication = get(descriptor, "source_publication");
    if (const auto label = trimmed_at(publication, "display_label"); !label.empty())
        return label;
    if (const auto label = trimmed_at(descriptor, "source_display_label"); !label.empty())
        return label;
    // Each part is looked up on its own, so a descriptor may have its language nested and its date
    // flat.
    const auto value = [&](const char* key, const char* flat) {
        return text_or(trimmed_at(publication, key), trimmed_at(descriptor, flat));
    };
    return publication_label(value("publication_family", "source_publication_family"),
        value("official_version", "source_publication_version"),
        language_label(value("language", "source_publication_language")),
        value("publication_date", "source_publication_date"));
}

// With pack version "1.2" and a status set, "ZUGFeRD 2.4 · Infopaket vom 04.12.2025" becomes "OV
// TechProfilePack v1.2 · Quelle: ZUGFeRD 2.4, Infopaket vom 04.12.2025".
std::string pack_display_of(const Json& descriptor, const std::string& source)
{
    // Either mark is enough for the technical label. A pack with neither is shown by its source
    // alone.
    if (to_lower(trimmed_at(descriptor, "pack_kind")) != "ov_technical_profilepack"
        && trimmed_at(descriptor, "distribution_status").empty())
        return source;
    return "OV TechProfilePack v" + text_or(trimmed_at(descriptor, "pack_version"), "-")
        + " · Quelle: " + replace_all(source, " · Infopaket vom", ", Infopaket vom");
}

// The profile count and the verified flag are a snapshot for the index. describe does not read
// them back but determines both anew.
Json row_from(const PackInfo& pack)
{
    return {{"pack_id", pack.pack_id}, {"pack_dir_name", pack.pack_dir_name},
        {"pack_version", pack.pack_version}, {"source_version", pack.source_version},
        {"installed_utc", pack.installed_utc}, {"profile_count", pack.profile_count},
        {"verified", pack.verified}, {"pack_sha256", pack.pack_sha256}};
}

// For logs, which name no paths.
std::string category_of(const std::exception& error)
{
    // A PackError brings its own code. Filesystem errors arrive as std::system_error, whose code
    // compares with the portable conditions on each platform.
    if (const auto* known = dynamic_cast<const PackError*>(&error))
        return known->code;
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    if (system && system->code() == std::errc::no_such_file_or_directory)
        return "file_not_found";
    return system && system->code() == std::errc::permission_denied ? "permission_denied" : "runtime_error";
}

// A pack lies deeper than where it was unpacked.
void require_short_paths(const fs::path& pack, const fs::path& target)
{
    // Length is counted in code points, so an umlaut counts once although UTF-8 needs two bytes.
    // This runs before commit, so a refusal leaves the store as it was.
    for (const auto& name : files_below(pack))
        if (to_code_points(from_path(target / to_path(name))).size() > LONGEST_PATH)
            throw PackError("path_too_long", name);
}

// The pack may lie in one more folder.
fs::path pack_root_in(const fs::path& folder)
{
    const auto is_pack = [](const fs::path& path) {
        return is_file(path / PACK_DESCRIPTOR) && is_file(path / PACK_MANIFEST);
    };
    if (is_pack(folder))
        return folder;
    // The extra folder must be the single entry: a stray file beside it makes the layout invalid.
    // The search goes no deeper than this one level.
    const std::vector<fs::directory_entry> entries{fs::directory_iterator(folder), fs::directory_iterator()};
    if (entries.size() == 1 && is_pack(entries[0].path()))
        return entries[0].path();
    throw PackError("pack_layout_invalid");
}

}

// Damage found in the files comes back in the result and not as an exception, so callers ask ok().
VerifyResult verify_pack(const fs::path& pack_dir)
{
    // Every display of the active pack asks: the digests are taken again only when a file has changed.
    struct Known {
        std::string fingerprint;
        VerifyResult result;
    };
    static std::mutex mutex;
    static std::map<fs::path, Known> known;
    if (!fs::is_directory(pack_dir))
        return {.errors = {"pack_dir_missing"}};
    try {
        const auto names = files_below(pack_dir);
        // Taken before the digests. If a file changes while they are computed, the stored
        // fingerprint is already out of date and the next call checks again.
        const auto now = fingerprint(pack_dir, names);
        {
            // The lock covers the lookup but not the hashing, which can take long. Two callers may
            // thus check the same pack at once, and the later result is kept.
            const std::scoped_lock lock(mutex);
            if (const auto found = known.find(pack_dir);
                found != known.end() && found->second.fingerprint == now)
                return found->second.result;
        }
        auto result = verify_files(pack_dir, names);
        const std::scoped_lock lock(mutex);
        // One entry for each folder, replaced when its files change. Failed checks are kept too,
        // so a damaged pack is not hashed again for every display.
        known[pack_dir] = {now, result};
        return result;
    } catch (const std::exception& error) {
        LOG.warning("Pack not readable: {}", error.what());
        // This result is not stored, so a pack that was unreadable for a moment gets a new check
        // on the next call.
        return {.errors = {"pack_unreadable"}};
    }
}

ZugferdPackManager::ZugferdPackManager() : packs_root_(get_data_dir() / "zugferd" / "packs")
{
    // The root must exist before repair_index, which walks through it.
    fs::create_directories(packs_root_);
    record_pack_event("zugferd_pack.migrate_index.started", Json::object());
    try {
        record_pack_event("zugferd_pack.migrate_index.completed", repair_index());
    } catch (const std::exception& error) {
        record_pack_event("zugferd_pack.migrate_index.failed", {{"error_code", category_of(error)}});
        // No manager comes into being when the index cannot be repaired.
        throw;
    }
}

PackInfo ZugferdPackManager::install_pack(const fs::path& zip_path)
{
    const auto name = from_path(zip_path.filename());
    record_pack_event("zugferd_pack.install.started", {{"zip_file", name}});
    // install() fills this in as it goes, so the log of a failure has the digest of the ZIP if
    // that was reached.
    Installation run;
    try {
        auto pack = install(platform::absolute_path(zip_path), run);
        Json facts = {{"pack_id", pack.pack_id}, {"profile_count", pack.profile_count}};
        // Without a commit mode no folder was put in place, because an intact one was already
        // there.
        if (run.commit_mode)
            facts["commit_mode"] = run.commit_mode;
        else
            facts["result"] = "already_installed";
        record_pack_event("zugferd_pack.install.completed", facts, run.hashes);
        return pack;
    } catch (const PackError& error) {
        // This handler must stand before the general one, since PackError is itself a
        // std::exception.
        record_pack_event("zugferd_pack.install.failed",
            {{"zip_file", name}, {"error_code", error.code}, {"error_hint", text_or(error.hint, error.code)}},
            run.hashes);
        throw;
    } catch (const std::exception& error) {
        LOG.error("Pack not installed: {}", error.what());
        record_pack_event("zugferd_pack.install.failed",
            {{"zip_file", name}, {"error_code", "install_failed"}, {"error_hint", "install_failed"}},
            run.hashes);
        // Callers thus see a PackError for these failures as well. The constructor changes the
        // code to target_not_written when the disk is full.
        throw PackError("install_failed", error);
    }
}

// Verifies the unpacked files before the store is touched, and writes the index last, when the
// folder is in place.
PackInfo ZugferdPackManager::install(const fs::path& zip_path, Installation& run)
{
    const auto digest = is_file(zip_path) ? sha256_file(zip_path) : std::nullopt;
    if (!digest)
        throw PackError("zip_missing");
    run.hashes = {{"zip_sha256_12", digest->substr(0, SHORT_DIGEST)}};
    // Must live until commit is done, because the fresh pack lies inside this folder.
    const WorkFolder work(new_unpack_path());
    unpack_package(zip_path, work.path(), PackageKind::profile_pack);
    const auto fresh = pack_root_in(work.path());
    if (const auto check = verify_pack(fresh); !check.ok()) {
        const auto count = static_cast<std::ptrdiff_t>(std::min(check.errors.size(), REPORTED_ERRORS));
        throw PackError("verify_failed", join({check.errors.begin(), check.errors.begin() + count}, ";"));
    }
    const auto descriptor = read_json_file(fresh / PACK_DESCRIPTOR).value;
    // Versions "1.0.0+a" and "2.4" with a digest that starts with 3fa9c01b7d22 give
    // "1.0.0_a__2.4__3fa9c01b7d22". The digest keeps two different ZIPs with equal versions apart.
    const auto id = clean_version(trimmed_at(descriptor, "pack_version")) + "__"
        + clean_version(trimmed_at(descriptor, "source_version")) + "__" + digest->substr(0, SHORT_DIGEST);
    auto row = row_of(id);
    const auto target = dir_of(id);
    // An intact pack stays as it is and keeps its row with the first time of installation. A
    // damaged folder is replaced and gets a new time.
    if (!fs::is_directory(target) || !verify_pack(target).ok()) {
        require_short_paths(fresh, target);
        run.commit_mode = commit(fresh, target);
        row = {{"installed_utc", utc_now_iso()}};
    }
    row["pack_id"] = id;
    row["pack_dir_name"] = from_path(target.filename());
    row["pack_sha256"] = *digest;
    // Must follow the commit, since describe reads the descriptor from the installed folder.
    const auto pack = describe(row);
    remember(pack);
    return pack;
}

// The folder comes into being by one rename: complete or not at all. Answers how, for the log.
const char* ZugferdPackManager::commit(const fs::path& fresh, const fs::path& target) const
{
    // Staging inside the root makes the last rename a move within one folder. The leading dot lets
    // repair_index pass over leftovers, and the random part keeps runs apart.
    const auto staging
        = packs_root_ / to_path(".i_" + from_path(target.filename()) + "_" + to_hex(random_bytes(3)));
    std::error_code error;
    // The work folder and the store can lie on different volumes, where a rename fails. The pack
    // is then copied.
    platform::rename_path(fresh, staging, error);
    const bool must_copy = bool(error);
    try {
        if (must_copy)
            platform::copy_folder(fresh, staging);
        // A folder with files in it cannot be replaced by a rename, so the old one goes first.
        // install() calls this when the target is missing or has failed its check.
        remove_tree(target);
        platform::rename_path(staging, target);
    } catch (const std::exception& failure) {
        LOG.error("Pack not put in place: {}", failure.what());
        // A failed clean-up is just logged, so that the first failure is the one the caller sees.
        try {
            remove_tree(staging);
        } catch (const std::exception& left) {
            LOG.warning("Unpacked files not removed: {}", left.what());
        }
        throw PackError("win_copy_failed", failure);
    }
    return must_copy ? "copy_fallback" : "rename_fast_path";
}

// Failures are logged by category and passed on unchanged, so callers still get the code of a
// PackError.
PackInfo ZugferdPackManager::activate_pack(const std::string& pack_id)
{
    record_pack_event("zugferd_pack.activate.started", {{"pack_id", pack_id}});
    try {
        auto pack = activate(pack_id);
        record_pack_event("zugferd_pack.activate.completed", {{"pack_id", pack_id}},
            {{"pack_sha256_12", pack.pack_sha256.substr(0, SHORT_DIGEST)}});
        return pack;
    } catch (const std::exception& error) {
        record_pack_event(
            "zugferd_pack.activate.failed", {{"pack_id", pack_id}, {"error_hint", category_of(error)}});
        throw;
    }
}

PackInfo ZugferdPackManager::activate(const std::string& pack_id)
{
    const auto folder = dir_of(pack_id);
    if (!fs::is_directory(folder))
        throw PackError("pack_not_installed");
    // Checked before current.json is written, so a damaged pack does not take the place of the
    // active one.
    if (!verify_pack(folder).ok())
        throw PackError("pack_verify_failed");
    // Must come before describe, which reads current.json to decide whether the pack is active.
    platform::write_file_atomic(
        packs_root_ / CURRENT, to_sorted_json({{"pack_id", pack_id}, {"activated_utc", utc_now_iso()}}));
    // dir_of can find a folder that has no index row. The row is then an empty object, and setting
    // the id gives describe what it needs.
    auto row = row_of(pack_id);
    row["pack_id"] = pack_id;
    const auto pack = describe(row);
    remember(pack);
    return pack;
}

std::vector<PackInfo> ZugferdPackManager::list_installed_packs() const
{
    std::vector<PackInfo> packs;
    for (const auto& row : read_index()) {
        // A pack whose descriptor cannot be read is left out alone and does not hide the others.
        try {
            packs.push_back(describe(row));
        } catch (const std::exception& error) {
            LOG.warning("Pack left out: {}", error.what());
        }
    }
    // Newest first, with the id deciding between equal times. The times are compared as text,
    // which works because ISO times in one format sort by date.
    std::ranges::sort(
        packs, std::greater(), [](const auto& pack) { return std::pair(pack.installed_utc, pack.pack_id); });
    return packs;
}

// Empty when no pack is chosen, its folder is gone or its descriptor is unreadable. A pack that
// fails its check is still returned, with verified false, so that it can be displayed.
std::optional<PackInfo> ZugferdPackManager::get_active_pack() const
{
    const auto id = active_id();
    if (id.empty())
        return std::nullopt;
    auto row = row_of(id);
    row["pack_id"] = id;
    try {
        return describe(row);
    } catch (const std::exception& error) {
        LOG.warning("Active pack not readable: {}", error.what());
        return std::nullopt;
    }
}

// Tells apart having no active pack and having a damaged one, which get_active_pack leaves to its
// caller.
PackInfo ZugferdPackManager::require_active_pack() const
{
    auto pack = get_active_pack();
    if (!pack)
        throw PackError("no_active_pack");
    if (!pack->verified)
        throw PackError("pack_verify_failed");
    return std::move(*pack);
}

fs::path ZugferdPackManager::resolve_active_payload_root() const
{
    const auto pack = get_active_pack();
    if (!pack)
        throw PackError("no_active_zugferd_pack");
    const auto payload = pack->pack_dir / "payload";
    if (!fs::is_directory(payload))
        throw PackError("active_pack_payload_missing");
    return payload;
}

// Rows without an id are dropped here. Since writers start from this list, such rows also
// disappear from the file at the next write.
Json ZugferdPackManager::read_index() const
{
    auto rows = Json::array();
    const auto index = read_json_file(packs_root_ / INDEX);
    for (const auto& row : list_at(index.value, "packs"))
        if (!trimmed_at(row, "pack_id").empty())
            rows.push_back(row);
    return rows;
}

void ZugferdPackManager::write_index(Json rows) const
{
    const auto age
        = [](const Json& row) { return std::pair(text_at(row, "installed_utc"), text_at(row, "pack_id")); };
    std::sort(rows.begin(), rows.end(),
        [&](const Json& left, const Json& right) { return age(left) > age(right); });
    // Written as a whole in one atomic step, so a reader finds the old list or the new one.
    platform::write_file_atomic(packs_root_ / INDEX,
        to_sorted_json(
            {{"schema_version", "1.1"}, {"updated_utc", utc_now_iso()}, {"packs", std::move(rows)}}));
}

// Packs of an older store lie in folders of other names, and an index can be lost.
Json ZugferdPackManager::repair_index() const
{
    auto rows = read_index();
    std::vector<std::string> listed;
    int migrated = 0;
    int added = 0;
    for (auto& row : rows) {
        // Such a row comes from the older store. dir_of finds its folder by the hashed name or by
        // the id itself, and the name is then kept in the row.
        if (trimmed_at(row, "pack_dir_name").empty()) {
            row["pack_dir_name"] = from_path(dir_of(text_at(row, "pack_id")).filename());
            ++migrated;
        }
        listed.push_back(text_at(row, "pack_dir_name"));
    }
    const auto active = trimmed_at(read_json_file(packs_root_ / CURRENT).value, "pack_id");
    for (const auto& entry : fs::directory_iterator(packs_root_)) {
        const auto folder = from_path(entry.path().filename());
        const auto descriptor = read_json_file(entry.path() / PACK_DESCRIPTOR);
        // Passes over loose files, staging folders, folders without a readable descriptor and
        // those the index already names.
        if (!entry.is_directory() || folder.starts_with('.') || folder.starts_with('_') || !descriptor.ok()
            || std::ranges::find(listed, folder) != listed.end())
            continue;
        const auto version = [&](const char* key) {
            return text_or(clean_version(trimmed_at(descriptor.value, key)), "unknown");
        };
        // A hashed folder name does not reveal its id, so the id in current.json is hashed and
        // compared. Otherwise the active pack would be listed under a different id.
        const bool is_active = !active.empty() && (dir_name_of(active) == folder || active == folder);
        // A folder name with "__" is taken as the id itself. Otherwise the id is composed: folder
        // "3fa9c01b7d22" with versions "1.0.0" and "2.4" gives "1.0.0__2.4__3fa9c01b7d22".
        const auto id = is_active ? active
            : folder.find("__") != std::string::npos
            ? folder
            : version("pack_version") + "__" + version("source_version") + "__" + folder;
        // The file clock may count from another epoch than the system clock, so the age is carried
        // over and not the time. A folder last written 3600 seconds ago counts as installed an
        // hour ago.
        const auto age = fs::file_time_type::clock::now() - entry.last_write_time();
        const auto time
            = std::chrono::system_clock::now() - std::chrono::duration_cast<std::chrono::seconds>(age);
        rows.push_back(row_from(describe({{"pack_id", id}, {"pack_dir_name", folder},
            {"installed_utc", to_utc_iso(std::chrono::time_point_cast<std::chrono::seconds>(time))}})));
        ++added;
    }
    const bool changed = migrated > 0 || added > 0;
    // An index in order is left alone, so a normal start does not change its update time.
    if (changed || !is_file(packs_root_ / INDEX))
        write_index(std::move(rows));
    return {{"changed", changed}, {"migrated_rows", migrated}, {"added_from_scan", added}};
}

// Reads the index file anew on each call. An unknown id gives an empty object, which callers fill
// in.
Json ZugferdPackManager::row_of(const std::string& pack_id) const
{
    for (const auto& row : read_index())
        if (text_at(row, "pack_id") == pack_id)
            return row;
    return Json::object();
}

// The result need not exist: for a pack not yet installed it is the place where install() will put
// it. Callers test for the folder themselves.
fs::path ZugferdPackManager::dir_of(const std::string& pack_id) const
{
    const auto listed = trimmed_at(row_of(pack_id), "pack_dir_name");
    // The name in the index comes first, then the hashed name, then the id itself as older stores
    // used it. A name that leads out of the root is passed over.
    for (const auto& name : {listed, dir_name_of(pack_id), pack_id})
        if (const auto folder = resolve_inside(packs_root_, name);
            !name.empty() && folder && fs::is_directory(*folder))
            return *folder;
    return packs_root_ / dir_name_of(pack_id);
}

std::string ZugferdPackManager::active_id() const
{
    const auto id = trimmed_at(read_json_file(packs_root_ / CURRENT).value, "pack_id");
    // A current.json that names a removed pack counts as no active pack.
    return !id.empty() && fs::is_directory(dir_of(id)) ? id : std::string();
}

// Versions and profiles come from the descriptor, the install time and the ZIP digest from the
// row. Throws when the descriptor cannot be read.
PackInfo ZugferdPackManager::describe(const Json& row) const
{
    PackInfo pack{.pack_id = text_at(row, "pack_id")};
    const auto named = trimmed_at(row, "pack_dir_name");
    const auto inside = resolve_inside(packs_root_, named);
    // The row's folder name is enough for packs the index does not know yet, as repair_index
    // needs. dir_of is the fallback.
    pack.pack_dir = !named.empty() && inside && fs::is_directory(*inside) ? *inside : dir_of(pack.pack_id);
    auto descriptor = read_json_file(pack.pack_dir / PACK_DESCRIPTOR);
    if (!descriptor.ok())
        throw std::runtime_error("profilepack.json: " + text_or(descriptor.error, "missing"));
    pack.descriptor = std::move(descriptor.value);
    pack.pack_dir_name = from_path(pack.pack_dir.filename());
    pack.pack_version = text_at(pack.descriptor, "pack_version");
    pack.source_version = text_at(pack.descriptor, "source_version");
    pack.installed_utc = text_at(row, "installed_utc");
    pack.pack_sha256 = text_at(row, "pack_sha256");
    pack.profile_count = list_at(pack.descriptor, "profiles").size();
    pack.is_active = pack.pack_id == active_id();
    // Cheap for an unchanged pack, since verify_pack then answers from its stored result.
    pack.verified = verify_pack(pack.pack_dir).ok();
    pack.source_display = source_display_of(pack.descriptor);
    pack.pack_display = pack_display_of(pack.descriptor, pack.source_display);
    return pack;
}

void ZugferdPackManager::remember(const PackInfo& pack) const
{
    auto rows = read_index();
    auto row = row_from(pack);
    const auto known = std::ranges::find_if(
        rows, [&](const Json& other) { return text_at(other, "pack_id") == pack.pack_id; });
    if (known == rows.end())
        rows.push_back(std::move(row));
    else
        known->update(row);
    write_index(std::move(rows));
}

}
