/*
 * Gathers facts about the installation and selected log files, masks private data in them and
 * packs them into one zip file. create_support_bundle has collect fill a Staging folder, searches
 * it for user folders that are still readable and writes the zip only when none is found.
 * Redaction masks texts and JSON values on their way in. Staging notes each file that it writes,
 * and this list drives the manifest, the search and the zip, so the manifest must be added last.
 */
#include "upkeep/support_bundle.h"

#include "database/failure_text.h"
#include "database/upkeep/admin.h"
#include "foundation/files/work_folder.h"
#include "foundation/files/zip_writer.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/private_text.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/whole_file.h"
#include "upkeep/name_mask.h"

#include <algorithm>
#include <fstream>
#include <optional>
#include <regex>

namespace orvedo::upkeep {

namespace fs = std::filesystem;

namespace {

const Logger LOG("support_bundle");

constexpr const char* SAFE_EVENTS = "safe_events.jsonl";

// How their names begin and end; without an end it is the whole name.
constexpr std::pair<std::string_view, std::string_view> ALLOWED_LOGS[] = {
    {SAFE_EVENTS, ""},
    {"runtime_manifest.json", ""},
    {"setup_build_", ".log"},
    {"setup_install.log", ""},
    {"installer_manifest_", ".json"},
    {"installer_inventory_", ".json"},
    {"validator_backend.log", ""},
    {"autogen_run.log", ""},
    {"xml_generation_debug.json", ""},
    {"xml_visualization.log", ""},
    {"xrechnung_xml_generation.log", ""},
};

// The name is compared in lower case, so entries in ALLOWED_LOGS must be lower case too. The
// length test keeps beginning and end from sharing characters: "setup_build_.log" has 16, just the
// 12 and 4 that it needs, and passes.
bool is_allowed(const std::string& name)
{
    const auto lower = to_lower(name);
    return std::ranges::any_of(ALLOWED_LOGS, [&](const auto& pattern) {
        const auto& [begin, end] = pattern;
        return end.empty()
            ? lower == begin
            : lower.starts_with(begin) && lower.ends_with(end) && lower.size() >= begin.size() + end.size();
    });
}

// A validator's report holds the invoice that it judges.
bool is_report(const std::string& name)
{
    static const std::regex REPORT(
        R"(validation[_-]?report|\bsvrl\b|kosit.*report|report\.xml$)", std::regex::icase);
    // A match anywhere in the name is enough, so "validation-report-7.json" and
    // "validationreport.xml" both count.
    return std::regex_search(name, REPORT);
}

// A part of the key is enough: "net_total" matches, and so does "network".
bool is_amount_key(const std::string& key)
{
    const auto name = to_lower(key);
    return std::ranges::any_of(std::array{"amount", "total", "gross", "net", "tax"},
        [&](const char* part) { return name.find(part) != std::string::npos; });
}

// Goes by part of the key as well, so "db_password" and "AccessToken" both match.
bool is_secret_key(const std::string& key)
{
    const auto name = to_lower(key);
    return std::ranges::any_of(std::array{"password", "passwort", "kennwort", "token", "secret"},
        [&](const char* part) { return name.find(part) != std::string::npos; });
}

class Redaction {
public:
    // Takes the names to mask from the program's database and the active one. If that fails the
    // bundle is still made, but names_ stays empty and text then withholds lines that mention a
    // document.
    Redaction()
    {
        try {
            names_ = NameMask::from_databases({get_db_path(), get_active_context().db_path});
        } catch (const std::exception& error) {
            LOG.warning("The database's names are not known: {}", error.what());
        }
    }

    // Nothing for a line that may name a customer whom nobody knows.
    std::optional<std::string> text(const std::string& line) const
    {
        static const std::regex DOCUMENT(R"(\.(pdf|xml|xlsx|csv|zip)\b)", std::regex::icase);
        // Without the names, a line such as "opened 4711.pdf" gives no value, and the caller
        // decides what becomes of it: json puts in a placeholder, add_log drops the line from an
        // ordinary log.
        if (!names_ && std::regex_search(line, DOCUMENT))
            return std::nullopt;
        // Folders first: they are found by the user's name in them.
        const auto masked = mask_private_text(line);
        return names_ ? names_->apply(masked) : masked;
    }

    // Returns a copy with the texts masked at every depth. Numbers, booleans and null pass
    // unchanged, so a number is held back only by its key, through the secret test or through
    // leave_out.
    Json json(const Json& value, bool (*leave_out)(const std::string& key) = nullptr) const
    {
        if (value.is_string())
            return text(value.get_ref<const std::string&>()).value_or("<FILE>");
        if (!value.is_structured())
            return value;
        Json result = value.is_array() ? Json::array() : Json::object();
        // For an array items() gives the index as the key, so the tests on keys are for objects
        // only.
        for (const auto& [key, member] : value.items()) {
            if (value.is_array())
                result.push_back(json(member, leave_out));
            else if (is_secret_key(key))
                result[key] = "<SECRET>";
            else if (key != "cdm_probe"
                && !(leave_out && leave_out(key))) // the probe shows an invoice's values
                result[key] = json(member, leave_out);
        }
        return result;
    }

private:
    std::optional<NameMask> names_;
};

std::string ascii_json(const Json& value, int indent = 2)
{
    return value.dump(indent, ' ', true, Json::error_handler_t::replace);
}

// Holds the bundle's files until they are zipped. A file belongs to the bundle once note has
// recorded it; anything else in the folder is left out of the zip.
class Staging {
public:
    Staging() { fs::create_directories(folder_.path() / "logs"); }

    void add(const std::string& name, const std::string& content)
    {
        platform::write_file_atomic(folder_.path() / to_path(name), content);
        note(name);
    }

    // Line by line, since logs may be larger than the memory.
    void add_log(const fs::path& log, const Redaction& redaction)
    {
        const auto name = "logs/" + from_path(log.filename());
        std::ifstream from(log, std::ios::binary);
        platform::WholeFile to(folder_.path() / to_path(name));
        const bool events = to_lower(from_path(log.filename())) == SAFE_EVENTS;
        for (std::string line; std::getline(from, line);) {
            if (events && trimmed(line).empty())
                continue;
            // The event log has one JSON record in each line and keeps that form: a line that
            // cannot be parsed is wrapped in a record of its own, with its masked text under
            // "raw". Members with amounts are left out of the records.
            const auto record = events ? parse_json(line) : std::nullopt;
            if (record)
                to.write(to_json_line(redaction.json(*record, is_amount_key)) + "\n");
            else if (const auto masked = redaction.text(line); events)
                to.write(to_json_line({{"_invalid", true}, {"raw", masked.value_or("<FILE>")}}) + "\n");
            else if (masked)
                to.write(*masked + "\n");
        }
        // getline stops in the same way at the end of the file and at a read error; only bad()
        // tells them apart, and a log cut short must not pass as whole.
        if (from.bad())
            throw std::runtime_error("Nicht lesbar: " + from_path(log));
        // The file has to be complete before note takes its size and hash.
        to.finish();
        note(name);
    }

    void add_manifest(const std::string& created_at, int ignored_unknown)
    {
        std::ranges::sort(files_, {}, [](const Json& file) { return to_lower(text_at(file, "path")); });
        std::uintmax_t total = 0;
        for (const Json& file : files_)
            total += file["bytes"].get<std::uintmax_t>();
        // The manifest does not list itself, because add notes it only after this copy is made.
        // With the five meta files and two logs it counts 7, while the zip holds 8.
        const auto files = files_;
        add("meta/manifest.json",
            ascii_json({{"created_at", created_at}, {"count", files.size()}, {"total_bytes", total},
                {"ignored_unknown", ignored_unknown}, {"files", files}}));
    }

    // What a mask has missed, such as the name of a member.
    void check_for_user_folders() const
    {
        // JSON doubles each backslash, and JSON inside JSON does so again. One separator can thus
        // become 2, 4 or 8, and up to eight are accepted.
        static const std::regex USER_FOLDER(R"([A-Z]:[\\/]{1,8}Users[\\/])", std::regex::icase);
        auto names = Json::array();
        for (const Json& file : files_) {
            const auto name = text_at(file, "path");
            std::ifstream content(folder_.path() / to_path(name), std::ios::binary);
            for (std::string line; std::getline(content, line);)
                if (std::regex_search(line, USER_FOLDER)) {
                    // Only the file's name goes into the error, not the line that was found, and
                    // one hit in a file is enough.
                    names.push_back(from_path(to_path(name).filename()));
                    break;
                }
        }
        if (!names.empty())
            throw std::runtime_error(
                "Support bundle blocked: sanitizing failed. Details: " + to_json_line({{"paths", names}}));
    }

    void zip(const fs::path& target) const
    {
        ZipWriter writer(target);
        for (const Json& file : files_)
            writer.add_file(text_at(file, "path"), folder_.path() / to_path(text_at(file, "path")));
        writer.write();
    }

private:
    // Measures the file on the disk. A hash that cannot be made is recorded as an empty text,
    // while a missing size is an exception.
    void note(const std::string& name)
    {
        const auto path = folder_.path() / to_path(name);
        files_.push_back(
            {{"path", name}, {"bytes", fs::file_size(path)}, {"sha256", sha256_file(path).value_or("")}});
    }

    // The random part of the name keeps bundles that are made at the same time apart.
    WorkFolder folder_{fs::temp_directory_path() / ("ov_support_bundle_" + random_uuid())};
    std::vector<Json> files_;
};

Json paths_summary()
{
    const auto bundle = get_active_bundle_dir_optional();
    return {{"appdata_root", from_path(get_appdata_root())}, {"db_path", from_path(get_db_path())},
        {"db_backup_dir", from_path(get_db_backup_dir())}, {"logs_root", from_path(get_logs_root())},
        {"exports_root", from_path(get_exports_root())}, {"config_path", from_path(get_config_path())},
        {"xr_bundle_current", from_path(bundle.value_or(get_xr_bundle_root()))},
        {"xr_autogen_root", from_path(get_xr_autogen_root())}};
}

Json database_facts()
{
    const auto status = database::get_db_status();
    return {{"db_type", status.db_type}, {"db_path", from_path(status.db_path)}, {"exists", status.exists},
        {"schema_version", status.schema_version}, {"health", status.health},
        {"last_migration", status.last_migration}, {"errors", status.errors}};
}

// The names of the settings, never their values.
Json settings_keys()
{
    // A file that is there but holds no JSON object gives "exists" as true with no keys, which
    // tells it from a missing one.
    const auto file = read_json_file(get_config_path());
    std::vector<std::string> keys;
    if (file.value.is_object())
        for (const auto& [key, value] : file.value.items())
            keys.push_back(key);
    std::ranges::sort(keys);
    return {{"exists", file.status != JsonFile::Status::missing}, {"keys", keys}};
}

Json build_facts()
{
    auto manifest = read_build_manifest().value_or(Json::object());
    // The test comes first because operator[] would add the member to a manifest that lacks it.
    // The folder actually in use replaces the recorded one.
    if (get(manifest, "expected_runtime_roots").is_object())
        manifest["expected_runtime_roots"]["logs_root"] = from_path(get_logs_root());
    return manifest;
}

void collect(Staging& staging)
{
    const Redaction redaction;
    const auto created_at = local_now_iso();
    staging.add("meta/created_at.txt", created_at);
    staging.add("meta/paths_summary.json", ascii_json(redaction.json(paths_summary())));
    staging.add("meta/db_meta.json", ascii_json(redaction.json(database_facts())));
    staging.add("meta/config_summary.json", ascii_json(settings_keys()));
    staging.add("meta/runtime_build.json", ascii_json(redaction.json(build_facts())));

    // Only the number of unknown files reaches the bundle, not their names. Folders and validator
    // reports are passed over before the count.
    int unknown = 0;
    if (fs::exists(get_logs_root()))
        for (const auto& entry : fs::directory_iterator(get_logs_root())) {
            const auto name = from_path(entry.path().filename());
            if (!entry.is_regular_file() || is_report(name))
                continue;
            if (!is_allowed(name)) {
                ++unknown;
                continue;
            }
            // A .json file is read whole, so that its members can be judged by their keys. If it
            // cannot be read as JSON, it is masked line by line like the other logs.
            const auto json = to_lower(from_path(entry.path().extension())) == ".json"
                ? read_json_file(entry.path())
                : JsonFile{};
            if (json.ok())
                staging.add("logs/" + name, ascii_json(redaction.json(json.value)));
            else
                staging.add_log(entry.path(), redaction);
        }
    staging.add_manifest(created_at, unknown);
}

}

SupportBundleResult create_support_bundle(const fs::path& dest_dir)
{
    try {
        const auto folder = dest_dir.empty() ? get_exports_root() : dest_dir;
        fs::create_directories(folder);
        const auto target = folder / ("support_bundle_" + file_stamp() + ".zip");
        Staging staging;
        collect(staging);
        // Must run before zip, since its exception is what keeps the bundle from being written.
        staging.check_for_user_folders();
        staging.zip(target);
        return {.ok = true, .zip_path = target};
    } catch (const std::exception& error) {
        // The caller gets a failure as text in the result, not as an exception.
        LOG.error("Support bundle failed: {}", error.what());
        return {.error = database::describe_failure(error)};
    }
}

}
