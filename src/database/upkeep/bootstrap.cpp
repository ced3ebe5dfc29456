/*
 * Readies the user's folder and database at a start, and checks in a separate warm-up that the
 * database is whole. Both entry points drive one Startup object, whose steps add what they did to
 * a shared result. The order counts: a waiting restore comes before a first database is made, the
 * schema before the merge of the legacy database. Steps run through `attempt` record a failure and
 * let the start go on, while the others throw to the caller. Marker files in the migrations folder
 * tell later starts what was merged, declined or refused.
 */
#include "database/upkeep/bootstrap.h"

#include "database/backups.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/upkeep/legacy_merge.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/startup.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("startup_bootstrap");

// Holds the path of the legacy database until the user has been told, and an empty object
// afterwards. That the file exists at all keeps the news from being written again.
constexpr const char* REFUSED_MERGE = "legacy_project_to_appdata_v1.refused"; // in the migrations folder
constexpr const char* SEED_FILES[] = {"firms.json", "kunden.json"};

class Startup {
public:
    explicit Startup(const StartupOptions& options)
        : project_root_(options.project_root.value_or(get_project_root())),
          appdata_root_(options.appdata_root.value_or(get_appdata_root())), db_path_(get_db_path()),
          legacy_db_(project_root_ / "data" / "sqlite" / "orvedo.db")
    {
        result.project_root = from_path(project_root_);
        result.db_path = from_path(db_path_);
    }

    // Each record has a single member named after its step, such as {"init_paths": "success"}, and
    // the list keeps the order of events.
    void note(const char* step, Json value) { result.actions.push_back({{step, std::move(value)}}); }

    // Runs a step whose failure the start survives.
    template <class Step>
    void attempt(const char* error_name, Step&& step)
    {
        try {
            step();
        } catch (const std::exception& error) {
            LOG.warning("{}: {}", error_name, error.what());
            note(error_name, error.what());
            result.ok = false;
            const auto* of_database = dynamic_cast<const SQLite::Exception*>(&error);
            // Only an SQLite error can report damage here. The flag is added to and not assigned,
            // so a later failure of another kind does not clear it.
            result.is_damaged |= of_database && is_damage(*of_database);
        }
    }

    void initialise_paths()
    {
        attempt("init_paths_error", [&] {
            init_paths();
            note("init_paths", "success");
        });
    }

    void create_folders()
    {
        const std::pair<const char*, fs::path> folders[]
            = {{"appdata_root", appdata_root_}, {"data_dir", data_folder()},
                {"sqlite_dir", data_folder() / "sqlite"}, {"migrations_dir", data_folder() / "migrations"},
                {"logs_dir", data_folder() / "logs"}, {"exports_dir", appdata_root_ / "exports"}};
        // Not run through `attempt`, because the later steps need these folders. Folders that
        // exist already are no error.
        for (const auto& [name, folder] : folders) {
            fs::create_directories(folder);
            result.dirs[name] = from_path(folder);
        }
    }

    void apply_pending_restore()
    {
        if (!restore_is_pending())
            return;
        attempt("pending_restore_error", [&] {
            // A replacement that was begun earlier is finished first; if there was one, the order
            // in the marker is not carried out again.
            if (finish_replacement())
                return note("pending_restore_applied", from_path(db_path_));
            const auto marker = get_migrations_dir() / PENDING_RESTORE_MARKER;
            const auto content = read_json_file(marker);
            if (!content.ok())
                throw std::runtime_error("Wiederherstellungsauftrag nicht lesbar: " + content.error);
            const auto staged_path = text_at(content.value, "staged_path");
            const auto staged = to_path(staged_path);
            // A vanished copy is noted but does not count as a failure: the start goes on with the
            // database it has.
            if (staged_path.empty() || !fs::exists(staged)) {
                LOG.warning("The database to be restored is gone: {}", staged_path);
                note("pending_restore_missing", staged_path);
                return;
            }
            // The copy is examined again unless its damage was accepted when it was queued.
            // Throwing here leaves the present database in place.
            const bool accepted = flag_at(content.value, "damage_accepted");
            if (const auto damage = accepted ? std::string() : find_damage(staged); !damage.empty())
                throw std::runtime_error("Die vorgemerkte Sicherung ist beschädigt: " + damage);
            // The present database is kept beside the new one. An empty path means there was none,
            // and is passed on as such.
            const auto former = fs::exists(db_path_) ? former_database() : fs::path();
            if (!former.empty())
                back_up_database(db_path_, former);
            note_restore(staged, to_path(text_at(content.value, "source_path", staged_path)), former);
            replace_local_database(staged);
            note("pending_restore_applied", staged_path);
        });
    }

    // An adoption that fails throws and ends the start. The user can then be asked about the file
    // that find_refused_first_database names, and after begin_without_first_database the next
    // start takes the other branch.
    void create_first_database()
    {
        if (fs::exists(db_path_))
            return;
        if (fs::exists(legacy_db_) && !is_declined()) {
            adopt_legacy_database(legacy_db_, db_path_);
            note("copy_legacy_db", {{"from", from_path(legacy_db_)}, {"to", from_path(db_path_)}});
            note("cleanup_dev_fingerprints", cleanup_dev_fingerprints(db_path_));
        } else {
            note("create_empty_db", from_path(db_path_)); // by the schema gate, the next step
        }
    }

    // Repeats the conditions under which create_first_database adopts the legacy database, so the
    // two must change together.
    fs::path refused_first_database() const
    {
        return fs::exists(db_path_) || !fs::exists(legacy_db_) || is_declined() ? fs::path() : legacy_db_;
    }

    // Writes the marker of a finished merge with "declined" added. One file thus keeps later
    // starts from adopting the legacy database and, unless forced, from merging it.
    void decline_first_database() const
    {
        platform::write_file_atomic(merge_marker(),
            to_json_line({{"done", true}, {"ts", local_now_iso()}, {"source", from_path(legacy_db_)},
                {"declined", true}}));
    }

    void bring_schema_up_to_date()
    {
        const auto schema = ensure_schema(db_path_);
        note("ensure_schema",
            {{"created_tables", schema.created_tables}, {"altered_tables", schema.altered_tables},
                {"schema_version_written", schema.schema_version_written}, {"warnings", schema.warnings}});
    }

    // The project's files go first and win: once its firms.json is in place, the one from the
    // resources is skipped, as existing files are left alone.
    void seed()
    {
        const auto from_project = seed_master_data(project_root_ / "data");
        if (!from_project.empty())
            note("seed_json", from_project);

        const auto seeds = get_resource_path("resources/seed");
        auto from_resources = seed_master_data(seeds);
        if (seed_presets(seeds / "presets"))
            from_resources.push_back("presets");
        if (!from_resources.empty())
            note("seed_resources", from_resources);
    }

    void merge_legacy_data(bool force)
    {
        const auto marker = merge_marker();
        if (!force && fs::exists(marker)) {
            note("migration_skipped_marker_exists", from_path(marker));
            return;
        }
        // Compares the files themselves and not the spelling of their paths, so that a database is
        // not merged into itself.
        if (!fs::exists(legacy_db_) || fs::equivalent(legacy_db_, db_path_))
            return;
        const auto refused = marker.parent_path() / REFUSED_MERGE;
        Json report;
        try {
            report = merge_legacy_database(legacy_db_, db_path_);
        } catch (...) {
            // Written only if absent: once the user knows, the file holds an empty object, and
            // overwriting it at each failed start would bring the news up again. With no "done"
            // marker written, the next start tries the merge anew.
            if (!fs::exists(refused))
                platform::write_file_atomic(refused, to_json_line({{"source", from_path(legacy_db_)}}));
            throw;
        }
        fs::remove(refused);
        cleanup_dev_fingerprints(db_path_);
        // Comes after the merge and the cleanup, so a start that breaks off before this point
        // merges again. The names not taken are stored for read_merge_losses.
        platform::write_file_atomic(marker,
            to_json_line({{"done", true}, {"ts", local_now_iso()}, {"source", from_path(legacy_db_)},
                {"not_taken", report["not_taken"]}}));
        result.actions.push_back({{"migrate_legacy_db", report}, {"marker", from_path(marker)}});
    }

    void check_database()
    {
        attempt("db_warmup_error", [&] {
            // Noted beforehand, because bring_schema_up_to_date creates the missing file and the
            // difference could not be seen afterwards.
            if (!fs::exists(db_path_))
                note("create_empty_db", from_path(db_path_));
            bring_schema_up_to_date();
            auto db = open_connection(db_path_, Access::write, std::chrono::seconds(5));
            const auto answer = query_value(db, "PRAGMA integrity_check");
            // Set before the throw, since `attempt` sees only a plain runtime_error and would not
            // take it for damage.
            result.is_damaged = answer != "ok";
            if (result.is_damaged)
                throw std::runtime_error("integrity_check: " + as_text(answer));
            note("db_open", "ok");
        });
    }

    void create_snapshot_folders()
    {
        attempt("snapshots_dirs_error", [&] {
            for (const char* kind : {"invoices", "offers", "ocs"})
                fs::create_directories(get_snapshots_dir() / kind);
            note("snapshots_dirs", from_path(get_snapshots_dir()));
        });
    }

    StartupActions result;

private:
    fs::path data_folder() const { return appdata_root_ / "data"; }
    fs::path merge_marker() const { return data_folder() / "migrations" / LEGACY_MIGRATION_MARKER; }

    bool is_declined() const { return flag_at(read_json_file(merge_marker()).value, "declined"); }

    // Puts the mark and the time stamp between stem and extension: "orvedo.db" becomes
    // "orvedo.pre_pending_restore_", the stamp and ".db", in the same folder.
    fs::path former_database() const
    {
        auto name = db_path_.stem();
        name += ".pre_pending_restore_" + file_stamp();
        name += db_path_.extension();
        return db_path_.parent_path() / name;
    }

    // True when the file was missing at its place.
    static bool seed_file(const fs::path& source, const fs::path& target)
    {
        // A missing source is as ordinary as a present target and only answers false; a source
        // that exists but cannot be read throws.
        if (fs::exists(target) || !fs::exists(source))
            return false;
        const auto content = platform::read_file(source);
        if (!content.ok())
            throw std::runtime_error(from_path(source) + ": " + content.error);
        // A half-written file would count as present at the next start and not be seeded again,
        // hence the atomic write.
        platform::write_file_atomic(target, content.text);
        return true;
    }

    std::vector<std::string> seed_master_data(const fs::path& folder) const
    {
        std::vector<std::string> copied;
        for (const char* name : SEED_FILES)
            if (seed_file(folder / name, data_folder() / name))
                copied.push_back(name);
        return copied;
    }

    bool seed_presets(const fs::path& folder) const
    {
        bool copied = false;
        if (fs::exists(folder))
            for (const auto& entry : fs::recursive_directory_iterator(folder))
                if (entry.is_regular_file())
                    copied |= seed_file(
                        entry.path(), data_folder() / "presets" / entry.path().lexically_relative(folder));
        return copied;
    }

    // Members are initialised in the order they stand here, and legacy_db_ is built from
    // project_root_, which must therefore stay before it.
    fs::path project_root_;
    fs::path appdata_root_;
    fs::path db_path_;
    fs::path legacy_db_;
};

}

MergeLosses read_merge_losses()
{
    const auto marker = read_json_file(get_migrations_dir() / LEGACY_MIGRATION_MARKER).value;
    MergeLosses losses{to_path(text_at(marker, "source"))};
    for (const auto& name : list_at(marker, "not_taken"))
        losses.names.push_back(as_text(name));
    return losses;
}

// Takes out only the names. The marker itself has to remain, or the next start would merge again.
void forget_merge_losses()
{
    const auto path = get_migrations_dir() / LEGACY_MIGRATION_MARKER;
    auto marker = read_json_file(path).value;
    marker.erase("not_taken");
    platform::write_file_atomic(path, to_json_line(marker));
}

fs::path read_refused_merge()
{
    return to_path(text_at(read_json_file(get_migrations_dir() / REFUSED_MERGE).value, "source"));
}

// Empties the file where deleting it might seem simpler: without the file, the next failed merge
// would report the same database again.
void forget_refused_merge()
{
    platform::write_file_atomic(get_migrations_dir() / REFUSED_MERGE, to_json_line(Json::object()));
}

StartupActions bootstrap_appdata(const StartupOptions& options)
{
    Startup startup(options);
    startup.initialise_paths();
    startup.create_folders();
    startup.apply_pending_restore();
    startup.create_first_database();
    startup.bring_schema_up_to_date();
    startup.seed();
    startup.merge_legacy_data(options.force_migration);
    return startup.result;
}

// Builds a Startup only for its paths and conditions; none of the steps are run.
fs::path find_refused_first_database(const StartupOptions& options)
{
    return Startup(options).refused_first_database();
}

void begin_without_first_database(const StartupOptions& options)
{
    Startup(options).decline_first_database();
}

// Applies no waiting restore, seeds nothing and merges nothing. Each check records its own
// failure, so the snapshot folders are made even when the database fails, and `ok` sums up both.
StartupActions startup_warmup(const StartupOptions& options)
{
    Startup startup(options);
    startup.initialise_paths();
    startup.create_folders();
    startup.check_database();
    startup.create_snapshot_folders();
    if (startup.result.ok)
        LOG.info("STARTUP_WARMUP OK");
    else
        LOG.warning("STARTUP_WARMUP FAIL");
    return startup.result;
}

}
