/*
 * Gathers export runs from two database tables, a JSON history file and the export folders into
 * one list. list_export_runs passes what each reader returns through normalise, which settles type
 * and id and looks for DATEV files, and joins runs of equal id with merge_into. The order of the
 * sources counts: texts read first stand and later ones fill gaps, while most paths compete by
 * path_score. Folders come last, because those that a known run points at are left out.
 */
#include "exports/runs/history.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/chrono.h>
#include <fstream>
#include <set>
#include <unordered_map>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

const Logger LOG("export_history");

using Text = std::string ExportRun::*;

constexpr Text FACTS[] = {&ExportRun::export_type, &ExportRun::status, &ExportRun::created_at,
    &ExportRun::finished_at, &ExportRun::batch_id, &ExportRun::checksum_sha256,
    &ExportRun::protocol_json_path, &ExportRun::protocol_txt_path};
constexpr Text PATHS[]
    = {&ExportRun::target_path, &ExportRun::csv_path, &ExportRun::stammdaten_csv_path, &ExportRun::zip_path,
        &ExportRun::report_path, &ExportRun::export_log_json_path, &ExportRun::export_log_txt_path};

bool ends_with(const std::string& path, std::initializer_list<std::string_view> extensions)
{
    const auto text = to_lower(path);
    return std::ranges::any_of(extensions, [&](std::string_view each) { return text.ends_with(each); });
}

// Existing outweighs the rest: a file that is there scores at least 750, even in the temporary
// folder, and one that is not at most 60. Case and slashes are evened out first, so that both
// spellings of a path match.
int path_score(const std::string& path)
{
    std::error_code error;
    const auto text = replace_all(to_lower(path), "/", "\\");
    int score = fs::exists(to_path(path), error) ? 1000 : 0;
    if (text.find("\\appdata\\local\\temp\\") != text.npos)
        score -= 250;
    if (text.find("\\orvedo\\") != text.npos)
        score += 50;
    if (ends_with(path, {".json", ".txt", ".zip", ".csv"}))
        score += 10;
    return score;
}

// Sources disagree where a file lies; the likelier place wins.
void prefer_path(std::string& kept, const std::string& other)
{
    if (other.empty() || other == kept)
        return;
    // On equal scores the kept path stays, so the order of calls matters.
    if (kept.empty() || path_score(other) > path_score(kept))
        kept = other;
}

// What the files of one booking batch are named after.
std::string base_name(const std::string& path)
{
    // Leads from any file of a batch to the same name: "X_export_log.txt" and "X.csv" both give
    // "X".
    const auto stem = from_path(to_path(path).stem());
    for (const std::string_view suffix : {"_export_report", "_export_log"})
        if (stem.ends_with(suffix))
            return stem.substr(0, stem.size() - suffix.size());
    return stem;
}

void derive_files(ExportRun& run, const fs::path& folder, const std::string& base)
{
    prefer_path(run.report_path, from_path(folder / to_path(base + "_export_report.json")));
    prefer_path(run.export_log_json_path, from_path(folder / to_path(base + "_export_log.json")));
    prefer_path(run.export_log_txt_path, from_path(folder / to_path(base + "_export_log.txt")));
}

// Report and logs of a DATEV run lie beside its booking batch and in a folder of its own.
void find_datev_files(ExportRun& run)
{
    if (!run.is_datev())
        return;
    // Guesses are gathered apart, so that the loop below reads only paths the run brought along
    // and none just derived.
    ExportRun derived;
    for (const auto place : {&ExportRun::csv_path, &ExportRun::report_path, &ExportRun::export_log_json_path,
             &ExportRun::export_log_txt_path, &ExportRun::target_path})
        if (const auto& path = run.*place; ends_with(path, {".csv", ".txt", ".json"}))
            derive_files(derived, to_path(path).parent_path(), base_name(path));

    const auto own = get_exports_root() / "datev_history" / to_path(safe_segment(run.export_id));
    const auto named_after = text_or(run.csv_path, run.report_path);
    derive_files(derived, own, named_after.empty() ? "DATEV_EXTF700_Buchungen" : base_name(named_after));
    std::error_code error;
    std::vector<std::string> zips;
    // A folder that is missing sets error and gives an empty range instead of throwing.
    for (const auto& entry : fs::directory_iterator(own, error))
        if (ends_with(from_path(entry.path()), {".zip"}))
            zips.push_back(from_path(entry.path()));
    // A directory has no fixed order; once sorted, the first of equally scored archives wins each
    // time.
    std::ranges::sort(zips);
    for (const auto& zip : zips)
        prefer_path(derived.zip_path, zip);

    // An empty path takes the derived one even if no such file exists; a path already there gives
    // way only to a higher score.
    for (const auto place : PATHS)
        prefer_path(run.*place, derived.*place);
}

// The order of steps counts: find_datev_files asks for the type and names a folder after the id,
// so both are settled before it. A run without an id gets one from its time and type, and two
// sources that agree on both are then joined as one run.
void normalise(ExportRun& run)
{
    run.export_id = trimmed(run.export_id);
    run.export_type = text_or(to_upper(trimmed(run.export_type)), "UNKNOWN");
    // is_datev goes by the prefix "DATEV" and would not recognise "EXTF700".
    if (run.export_type == "EXTF700")
        run.export_type = "DATEV_EXTF";
    if (run.export_id.empty())
        run.export_id = "anon::" + run.created_at + "::" + run.export_type;
    find_datev_files(run);
}

// Both runs have been through normalise and share their id. What kept already tells stays, a count
// of 0 included; only paths can be replaced.
void merge_into(ExportRun& kept, const ExportRun& other)
{
    for (const auto fact : FACTS)
        if ((kept.*fact).empty())
            kept.*fact = other.*fact;
    for (const auto place : PATHS)
        prefer_path(kept.*place, other.*place);
    if (!kept.records_count)
        kept.records_count = other.records_count;
    // Each source is named once: "filesystem" joined to "database(export_runs)" gives
    // "database(export_runs) + filesystem".
    if (kept.source.find(other.source) == std::string::npos)
        kept.source += " + " + other.source;
    // The paths just taken over can point to other folders and batches, so the search is made
    // again.
    find_datev_files(kept);
}

// Keeps "no count" apart from a count of zero: merge_into fills only the former.
std::optional<int> count_of(const Json& value)
{
    return value.is_null() ? std::nullopt : std::optional(as_int(value));
}

std::vector<ExportRun> read_datev_runs(SQLite::Database& db, size_t limit)
{
    std::vector<ExportRun> runs;
    for (const auto& row : database::query(db,
             "SELECT export_id, batch_id, created_at, finished_at, mode, status, records_count,"
             " booking_row_count, csv_path, stammdaten_csv_path, zip_path, report_path, export_log_json_path,"
             " export_log_txt_path FROM datev_export_runs ORDER BY created_at DESC LIMIT ?",
             {limit})) {
        const auto text = [&](std::string_view column) { return text_at(row, column); };
        runs.push_back({.export_id = text("export_id"),
            .export_type = text("mode"),
            .status = text("status"),
            .created_at = text("created_at"),
            .finished_at = text("finished_at"),
            .source = "database(datev_export_runs)",
            .batch_id = text("batch_id"),
            .records_count = count_of(get(row, "records_count")),
            .booking_row_count = count_of(get(row, "booking_row_count")),
            .csv_path = text("csv_path"),
            .stammdaten_csv_path = text("stammdaten_csv_path"),
            .zip_path = text("zip_path"),
            .report_path = text("report_path"),
            .export_log_json_path = text("export_log_json_path"),
            .export_log_txt_path = text("export_log_txt_path")});
    }
    return runs;
}

std::vector<ExportRun> read_general_runs(SQLite::Database& db, size_t limit)
{
    std::vector<ExportRun> runs;
    for (const auto& row :
        database::query(db,
            "SELECT export_id, export_type, created_at, finished_at, status, target_path, protocol_json_path,"
            " protocol_txt_path, records_count, checksum_sha256 FROM export_runs"
            " ORDER BY created_at DESC LIMIT ?",
            {limit})) {
        const auto text = [&](std::string_view column) { return text_at(row, column); };
        const auto target = text("target_path");
        // A target that is a CSV file or an archive is entered under that path as well; for others
        // both stay empty. The protocol paths double as log paths, so that they compete with the
        // logs found on disk.
        runs.push_back({.export_id = text("export_id"),
            .export_type = text("export_type"),
            .status = text("status"),
            .created_at = text("created_at"),
            .finished_at = text("finished_at"),
            .source = "database(export_runs)",
            .checksum_sha256 = text("checksum_sha256"),
            .records_count = count_of(get(row, "records_count")),
            .target_path = target,
            .csv_path = ends_with(target, {".csv"}) ? target : "",
            .zip_path = ends_with(target, {".zip"}) ? target : "",
            .export_log_json_path = text("protocol_json_path"),
            .export_log_txt_path = text("protocol_txt_path"),
            .protocol_json_path = text("protocol_json_path"),
            .protocol_txt_path = text("protocol_txt_path")});
    }
    return runs;
}

std::vector<ExportRun> read_history_file()
{
    std::vector<ExportRun> runs;
    const auto file = read_json_file(get_exports_root() / "export_history.json");
    if (!file.ok() && file.status != JsonFile::Status::missing)
        LOG.warning("Error reading export history json: {}", file.error);
    std::set<std::string> seen; // the newest entry of a run counts
    for (const auto& entry : file.value.is_array() ? file.value : Json::array())
        if (seen.insert(text_at(entry, "id")).second)
            runs.push_back({.export_id = text_at(entry, "id"),
                .export_type = text_at(entry, "type"),
                .status = text_at(entry, "status", "SUCCESS"),
                .created_at = text_at(entry, "ts"),
                .source = "history_json (local)",
                .records_count = as_int(get(entry, "count")),
                .export_log_json_path = text_at(entry, "path")});
    return runs;
}

// The texts at the top of a manifest. It may list a hundred thousand files behind them: reading stops there.
class ManifestHead final : public nlohmann::json_sax<Json> {
public:
    std::unordered_map<std::string, std::string> texts;
    bool is_manifest = false;

    bool key(string_t& name) override
    {
        if (depth_ == 1)
            key_ = name;
        return true;
    }
    bool string(string_t& value) override
    {
        if (depth_ == 1)
            texts[key_] = value;
        return true;
    }
    bool start_object(std::size_t) override
    {
        ++depth_;
        return true;
    }
    bool end_object() override
    {
        // Closing the outermost object takes depth_ from 1 to 0, which ends the reading; after an
        // inner one it goes on.
        is_manifest = true;
        return --depth_ > 0;
    }
    bool start_array(std::size_t) override
    {
        // The first array inside an object ends the head. A file that begins with an array is
        // still at depth 0 and is no manifest. Returning false stops the parser without a call of
        // parse_error.
        is_manifest = depth_ > 0;
        return false;
    }
    bool end_array() override { return true; }
    bool null() override { return true; }
    bool boolean(bool) override { return true; }
    bool number_integer(number_integer_t) override { return true; }
    bool number_unsigned(number_unsigned_t) override { return true; }
    bool number_float(number_float_t, const string_t&) override { return true; }
    bool binary(binary_t&) override { return true; }
    bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception&) override
    {
        // A file that breaks before its first array is no manifest, even if an inner object has
        // closed before.
        is_manifest = false;
        return false;
    }

private:
    int depth_ = 0;
    std::string key_;
};

// Without an export_mode the type is cut out of the schema, between the last dot and the next
// slash: "x.gobd_package/2" gives "GOBD_PACKAGE". Only a type that matches no known part lets the
// folder's name decide.
std::string type_of_manifest(ManifestHead& head, const std::string& folder)
{
    auto type = head.texts["export_mode"];
    if (type.empty()) {
        const auto& schema = head.texts["schema"];
        // Without a dot, npos + 1 is 0 and the text is taken from its start; without a slash, the
        // length is too large and substr stops at the end.
        const auto begin = schema.rfind('.') + 1;
        type = to_upper(schema.substr(begin, schema.find('/', begin) - begin));
    }
    constexpr std::pair<const char*, const char*> MEANINGS[] = {{"IDEA_PRUEFDATEN", "IDEA"},
        {"GOBD_PACKAGE", "GOBD_PACKAGE"}, {"GOBD_EXPORT_PACKAGE", "GOBD_PACKAGE"}};
    for (const auto& [part, meaning] : MEANINGS)
        if (type.find(part) != type.npos)
            return meaning;
    return to_upper(folder).find("AUDIT_EXPORT") != folder.npos ? "AUDIT_ZIP" : type;
}

// Stands in for a created_at that the manifest lacks: local time in ISO shape, as the runs are
// sorted by this text.
std::string changed_at(const fs::path& folder)
{
    const auto time = std::chrono::time_point_cast<std::chrono::seconds>(
        std::chrono::file_clock::to_sys(fs::last_write_time(folder)));
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}", fmt::localtime(time.time_since_epoch().count()));
}

std::vector<ExportRun> read_export_folders(const fs::path& root)
{
    std::vector<ExportRun> runs;
    if (!fs::is_directory(root))
        return runs;
    for (const auto& entry : fs::directory_iterator(root)) {
        std::ifstream file(entry.path() / "manifest.json", std::ios::binary);
        if (!file)
            continue;
        ManifestHead head;
        // The result says nothing here: it is false for a good manifest too, since the reader
        // stops early.
        Json::sax_parse(file, &head);
        if (!head.is_manifest)
            continue;
        const auto name = from_path(entry.path().filename());
        // The folder itself stands as report_path; list_export_runs compares it with the targets
        // of known runs.
        runs.push_back({.export_id = name,
            .export_type = type_of_manifest(head, name),
            .status = "SUCCESS",
            .created_at = text_or(head.texts["created_at"], changed_at(entry.path())),
            .source = "filesystem",
            .report_path = from_path(entry.path())});
    }
    return runs;
}

fs::path export_root(const Json& settings)
{
    // The setting moves only the search for folders; the history file and "datev_history" stay
    // below get_exports_root.
    const auto folder = trimmed_at(settings, "default_export_dir");
    return folder.empty() ? get_exports_root() : expand_path(folder);
}

}

bool ExportRun::is_datev() const
{
    return export_type.starts_with("DATEV") || export_type == "FULL" || export_type == "DELTA";
}

// The folder is worked out once, here: a changed setting needs a new service.
ExportHistoryService::ExportHistoryService(fs::path db_path, const Json& settings)
    : db_path_(std::move(db_path)), export_root_(export_root(settings))
{
}

std::vector<ExportRun> ExportHistoryService::list_export_runs(size_t limit) const
{
    std::vector<ExportRun> runs;
    // Holds indexes and not pointers, as runs moves its elements when it grows.
    std::unordered_map<std::string, size_t> places;
    const auto add = [&](const char* source, const auto& read) {
        try {
            // read returns its whole list before the first run is added, so a reader that throws
            // leaves nothing half done in runs.
            for (auto& run : read()) {
                normalise(run);
                const auto [place, is_new] = places.try_emplace(run.export_id, runs.size());
                if (is_new)
                    runs.push_back(std::move(run));
                else
                    merge_into(runs[place->second], run);
            }
        } catch (const std::exception& error) {
            LOG.warning("Exportläufe aus {} nicht gelesen: {}", source, error.what());
        }
    };
    const auto database = [&] { return database::open_connection(db_path_, database::Access::read); };
    if (!db_path_.empty()) {
        add("datev_export_runs", [&] {
            auto db = database();
            return read_datev_runs(db, limit);
        });
        add("export_runs", [&] {
            auto db = database();
            return read_general_runs(db, limit);
        });
    }
    add("export_history.json", read_history_file);
    // Most folders are the target of a run that is known already.
    std::set<fs::path> targets;
    // Paths are made canonical here and in the comparison below, so that two spellings of one
    // folder match.
    for (const auto& run : runs)
        if (!run.target_path.empty())
            targets.insert(platform::canonical_path(to_path(run.target_path)));
    add("Exportordnern", [&] {
        auto folders = read_export_folders(export_root_);
        std::erase_if(folders, [&](const ExportRun& folder) {
            return targets.contains(platform::canonical_path(to_path(folder.report_path)));
        });
        return folders;
    });

    // Runs of equal time stay in the order of their sources. The cut has to follow the sorting, or
    // newer runs from later sources would be lost.
    std::ranges::stable_sort(runs, std::ranges::greater(), &ExportRun::created_at);
    if (runs.size() > limit)
        runs.resize(limit);
    return runs;
}

// Rows come as stored, without normalise, derived files or merging. A limit of 0 is raised to 1,
// and a failed read gives an empty list after a warning.
std::vector<ExportRun> ExportHistoryService::list_datev_export_history(size_t limit) const
{
    try {
        auto db = database::open_connection(db_path_, database::Access::read);
        return read_datev_runs(db, std::max<size_t>(limit, 1));
    } catch (const std::exception& error) {
        LOG.warning("DATEV-Läufe nicht gelesen: {}", error.what());
        return {};
    }
}

}
