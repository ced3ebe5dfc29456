/*
 * Keeps a local checkout of a team database: an original, a working copy made from it, and during
 * a commit the database being committed. Local changes are found by comparing the working copy
 * with its original. prepare_workspace builds a new original beside the old one, stores in it what
 * is still open and swaps it in by renaming; finish_working_copy then makes the working copy from
 * that original alone, so it can also complete an interrupted swap. After a commit without a new
 * checkout, go_on_after_commit turns the committed database into the original. Files named by the
 * rows are brought along as far as space allows.
 */
#include "team_checkout/workspace.h"

#include "database/change_journal.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/whole_file.h"
#include "team_checkout/merge/put_back.h"
#include "team_checkout/open_changes.h"
#include "team_checkout/own_values.h"

#include <algorithm>
#include <fmt/format.h>
#include <limits>
#include <set>
#include <sqlite3.h>

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

const Logger LOG("checkout_workspace");

// Marks the folders made by set_aside, which passes over them so that one kept copy never ends up
// inside the next.
constexpr const char* KEPT = "kept_";
// Names of values stored inside the databases: first the commit id, changes, conflicts and notes
// left open, then a hash for each picture under "folder/path".
constexpr const char* LEFT_OPEN = "team_checkout_left_open";
constexpr const char* PICTURES = "team_checkout_pictures";
constexpr uintmax_t SPARE_SPACE = 16 << 20; // for logs and the first documents

// A path that cannot be examined counts as not there.
bool is_there(const fs::path& path)
{
    std::error_code ignored;
    return fs::exists(path, ignored);
}

fs::path checkouts_folder()
{
    return get_data_dir() / "team_checkout";
}

fs::path source_of(const fs::path& state_path)
{
    return to_path(trimmed_at(read_json_file(state_path).value, "source_db_path"));
}

// True when the folder's checkout was taken from another database that is still there.
bool belongs_to_another(const fs::path& state_path, const fs::path& team_db_path)
{
    const auto source = source_of(state_path);
    if (source.empty() || source == team_db_path)
        return false;
    std::error_code error;
    // One file can be reached by two spellings, so differing texts alone do not prove another
    // database. When the comparison fails, the folder stays with the caller, so a database that
    // was moved finds its checkout again.
    const bool same = fs::equivalent(source, team_db_path, error);
    return !error && !same;
}

std::string time_of(const fs::path& path)
{
    // The file clock may count from another epoch than the system clock, so the time is converted
    // before it is written as text. A file that cannot be read throws here.
    const auto time = std::chrono::file_clock::to_sys(fs::last_write_time(path));
    return to_utc_iso(std::chrono::time_point_cast<std::chrono::system_clock::duration>(time));
}

// A connection that reads keeps every writer out, and SQLite's own handle reads past no lock of this process.
void copy_through(SQLite::Database& db, const fs::path& target)
{
    sqlite3_file* file = nullptr;
    sqlite3_file_control(db.getHandle(), "main", SQLITE_FCNTL_FILE_POINTER, &file);
    sqlite3_int64 size = 0;
    // SQLite leaves pMethods null for a file that is not open, so it is tested before the call
    // through it.
    if (!file || !file->pMethods || file->pMethods->xFileSize(file, &size) != SQLITE_OK)
        throw std::runtime_error("Die Team-Datenbank kann nicht gelesen werden.");

    platform::WholeFile out(target);
    std::vector<char> piece(1 << 20);
    // Pieces of 1 MiB, the last one cut to the rest: 2.5 MiB are read as 1, 1 and 0.5. Asking for
    // more than is left would make xRead report a short read as an error.
    for (sqlite3_int64 offset = 0; offset < size; offset += static_cast<sqlite3_int64>(piece.size())) {
        const auto length = static_cast<int>(std::min<sqlite3_int64>(size - offset, 1 << 20));
        if (const int code = file->pMethods->xRead(file, piece.data(), length, offset); code != SQLITE_OK)
            throw SQLite::Exception("Die Team-Datenbank kann nicht gelesen werden.", code);
        out.write({piece.data(), static_cast<size_t>(length)});
    }
    out.finish();
}

// Fails while somebody still uses the database: its log would meet the next one.
void close_for_good(const fs::path& path)
{
    if (!is_there(path))
        return;
    try {
        // Leaving WAL mode writes the log back into the main file and removes it, which SQLite
        // does only for a sole user. After that the main file can be renamed or deleted by itself.
        auto db = database::open_connection(path, database::Access::write, std::chrono::seconds(2));
        database::query_value(db, "PRAGMA journal_mode=DELETE");
    } catch (const SQLite::Exception& error) {
        if (database::is_busy(error))
            throw std::runtime_error("Die lokale Arbeitskopie ist noch in Benutzung.");
        // A damaged database is let through, since it must still be possible to remove or replace
        // it.
        if (!database::is_damage(error))
            throw;
    }
}

void remove_database(const fs::path& path)
{
    close_for_good(path);
    // A log left behind would be taken for that of the next database with the same name. The
    // ending is added to the whole name, so "incoming.db" gives "incoming.db-wal"; files that do
    // not exist are passed over.
    for (const char* ending : {"", "-wal", "-shm", "-journal"}) {
        auto file = path;
        fs::remove(file += ending);
    }
}

// Reads the form that describe_open writes: a conflict is an array of kind, id and name, in this
// order. The held-back content is not stored there, so it does not come back.
OpenPoints points_from(const Json& note)
{
    OpenPoints points;
    for (const Json& each : list_at(note, "conflicts"))
        points.conflicts.push_back({{each.at(0), each.at(1)}, each.at(2)});
    for (const Json& text : list_at(note, "notes"))
        points.notes.push_back(as_text(text));
    return points;
}

// What stays behind is read from the team's folder: no reason to fill the disk or to give up the checkout.
void bring_file(const fs::path& source, const fs::path& target, uintmax_t reserve)
{
    std::error_code error;
    if (!fs::is_regular_file(source, error))
        return; // missing in the team as well
    fs::create_directories(target.parent_path());
    auto part = target;
    part += ".part";
    // The reserve is the room that the databases still need: with a reserve of 200 MB, a file of
    // 50 MB is brought only if 250 MB are free.
    if (free_space(target.parent_path()) < reserve + fs::file_size(source))
        return LOG.warning("No room in the checkout for {}", from_path(source));
    try {
        // Copied under another name and renamed once it is whole. Half a file under the final name
        // would count as present the next time.
        platform::copy_file_with_time(source, part);
    } catch (const std::system_error& failure) {
        return LOG.warning("Not brought into the checkout: {} ({})", from_path(source), failure.what());
    }
    platform::replace_file(part, target);
}

}

// If the free space cannot be found out, the largest number is returned, so that no caller refuses
// to work for that reason.
uintmax_t free_space(const fs::path& folder)
{
    std::error_code error;
    const auto space = fs::space(folder, error);
    return error ? std::numeric_limits<uintmax_t>::max() : space.available;
}

WorkspacePaths find_workspace(const std::string& db_id, const fs::path& team_db_path)
{
    WorkspacePaths paths{get_team_checkout_root(db_id)};
    // A copy of the database has the same id. Once it has a folder of its own, it keeps it.
    const auto own_id = db_id + "-" + sha256_hex(from_path(team_db_path)).substr(0, 8);
    // A state file marks a folder as taken. If A uses the plain folder, its copy B finds A named
    // there and gets the folder with eight digits of its own path's hash. B stays there even when
    // A is gone later.
    if (is_there(WorkspacePaths{checkouts_folder() / to_path(safe_segment(own_id))}.state)
        || belongs_to_another(paths.state, team_db_path))
        paths = WorkspacePaths{get_team_checkout_root(own_id)};
    return paths;
}

// Finds a checkout by the setting alone, without the database's id: either the configured text or
// the expanded path must match what a state file holds. The first match in the order of the
// directory is taken.
std::optional<WorkspacePaths> find_checkout_of(const std::string& configured_path)
{
    const auto resolved = expand_path(configured_path);
    std::error_code error;
    // A missing folder sets the error and gives an empty range, so the result is nothing.
    for (const auto& entry : fs::directory_iterator(checkouts_folder(), error)) {
        const WorkspacePaths paths{entry.path()};
        const auto state = read_json_file(paths.state).value;
        if (trimmed_at(state, "configured_db_path") == configured_path || source_of(paths.state) == resolved)
            return paths;
    }
    return std::nullopt;
}

TeamCheckoutWorkspaceService::TeamCheckoutWorkspaceService(fs::path team_db_path, std::string db_id)
    : team_db_path_(std::move(team_db_path)), db_id_(std::move(db_id)),
      paths_(find_workspace(db_id_, team_db_path_))
{
}

// Both are needed, since without the original no change could be told from the team's own data.
bool TeamCheckoutWorkspaceService::has_working_copy() const
{
    return is_there(paths_.working_db) && is_there(paths_.pristine_db);
}

std::vector<RowChange> TeamCheckoutWorkspaceService::find_local_changes() const
{
    return find_changes(paths_.working_db, paths_.pristine_db);
}

// Compares the last numbers given out instead of the rows. SQLite does not lower them when a row
// is deleted: 40 in the original and 41 here means that a row was added, even if it is gone again.
// Tables without AUTOINCREMENT do not show up in this.
bool TeamCheckoutWorkspaceService::has_new_rows() const
{
    const auto last_numbers = [](const fs::path& path) {
        auto db = database::open_connection(path, database::Access::read);
        return database::query(db, "SELECT name, seq FROM sqlite_sequence WHERE seq > 0 ORDER BY name");
    };
    return has_working_copy() && last_numbers(paths_.working_db) != last_numbers(paths_.pristine_db);
}

// Everything new is first built as incoming.db and next.db, so a failure up to the swap leaves the
// databases of the former checkout in place.
WorkspacePreparation TeamCheckoutWorkspaceService::prepare_workspace(const LeftOpen& left_open) const
{
    const auto fresh = paths_.root / "incoming.db";
    fs::create_directories(paths_.artifacts);
    fs::create_directories(paths_.attachments);
    // An interrupted attempt may have left it; it must go before the free space is measured.
    remove_database(fresh);
    // The former copy goes before the second new one comes.
    const bool is_built_on = left_open.has_later_work || !left_open.conflicts.empty();
    // One more copy of the team database is needed if a working copy exists, two if none does, and
    // another for next.db. With 100 MB, a working copy and open conflicts this is 2 * 100 + 16 =
    // 216 MB.
    const auto needed
        = ((has_working_copy() ? 1 : 2) + is_built_on) * fs::file_size(team_db_path_) + SPARE_SPACE;
    if (free_space(paths_.root) < needed)
        throw CheckoutError(CheckoutCode::disk_full,
            fmt::format("Auf diesem PC ist zu wenig Platz für eine Arbeitskopie: Sie braucht {} MB. Bitte "
                        "schaffen Sie Platz und versuchen Sie es erneut.",
                (needed >> 20) + 1));
    try {
        // Brought up to date before it is copied: the values that this gives older rows must be the same in
        // both.
        database::ensure_schema(team_db_path_, database::Journal::shared);
        // Braces are evaluated from left to right, so the time is that before the copy, not after
        // it.
        WorkspacePreparation preparation{utc_now_iso(), copy_team_database(fresh)};
        // With nothing left open both names mean the same file, which tells describe_open and
        // bring_files that there is nothing to add.
        const auto next = is_built_on ? paths_.root / "next.db" : fresh;
        const auto open = describe_open(fresh, next, left_open);
        const auto brought = bring_files(fresh, next, needed);
        preparation.missing_files = brought.missing;
        // It served only to work out the changes. finish_working_copy builds it again from the
        // original, in the same way as after an interruption.
        if (is_built_on)
            remove_database(next);
        // Written before the renaming, so that the new original never stands there without its
        // notes.
        write_own_value(fresh, LEFT_OPEN, open);
        write_own_value(fresh, PICTURES, brought.pictures);

        // Between these steps there is no working copy, so that it never stands beside another one's
        // original. From the second on, the original alone tells what the next one holds.
        if (left_open.has_later_work) {
            // The former copy is kept aside until the new one is in place; return_to_former_copy
            // can bring it back while there is none.
            close_for_good(paths_.working_db);
            platform::replace_file(paths_.working_db, paths_.former_db);
        } else
            remove_database(paths_.working_db);
        // The renaming replaces the main file alone, so a log of the old original would otherwise
        // lie beside the new one.
        close_for_good(paths_.pristine_db);
        platform::replace_file(fresh, paths_.pristine_db);
        // Needed up to here, since put_later_work_on compares with it.
        remove_database(paths_.committing_db);
        finish_working_copy();
        return preparation;
    } catch (...) {
        remove_begun(fresh);
        throw;
    }
}

// The changes that lead from the fresh copy to the next working copy.
Json TeamCheckoutWorkspaceService::describe_open(
    const fs::path& fresh, const fs::path& next, const LeftOpen& commit) const
{
    // A copy, because conflicts that no longer fit are taken out and notes are added on the way.
    auto left_open = commit;
    std::vector<RowChange> changes;
    if (next != fresh) {
        database::copy_database(fresh, next);
        {
            auto db = database::open_connection(next, database::Access::write);
            SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
            // Conflicts go in first, so the later work is merged into a database that already
            // holds them. One transaction covers both, and the comparison below sees the finished
            // result.
            put_conflicts_on(db, left_open);
            if (left_open.has_later_work)
                put_later_work_on(db, left_open);
            transaction.commit();
        }
        changes = find_changes(next, fresh);
    }
    auto conflicts = Json::array();
    for (const auto& [thing, name, held_back] : left_open.conflicts)
        conflicts.push_back({thing.kind, thing.id, name});
    // The former working copy is still in place here, so its notes are read from it and come
    // before the new ones.
    auto notes = open_points().notes;
    std::ranges::move(left_open.notes, std::back_inserter(notes));
    return {{"commit_id", left_open.commit_id}, {"changes", to_json(changes)}, {"conflicts", conflicts},
        {"notes", notes}};
}

// It joins what the team has by the same rules by which a commit carries it home.
void TeamCheckoutWorkspaceService::put_later_work_on(SQLite::Database& next, LeftOpen& left_open) const
{
    // Later work is what differs from the state that was committed: a value committed as 10 and
    // now 12 is a change to 12, while whatever the commit already carried is no change.
    const auto changes = find_changes(paths_.working_db, paths_.committing_db);
    auto working = database::open_connection(paths_.working_db, database::Access::read);
    auto committed = database::open_connection(paths_.committing_db, database::Access::read);
    auto merged = merge_changes(next, changes, working, committed, {.new_names = left_open.new_names});
    // Collected separately, because the commit's own conflicts have already been put back by
    // describe_open and must not be put back twice.
    LeftOpen later{.conflicts = std::move(merged.conflicts), .notes = std::move(merged.notes)};
    put_conflicts_on(next, later);
    std::ranges::move(later.conflicts, std::back_inserter(left_open.conflicts));
    std::ranges::move(later.notes, std::back_inserter(left_open.notes));
}

void TeamCheckoutWorkspaceService::put_conflicts_on(SQLite::Database& next, LeftOpen& left_open)
{
    // The test does the work: a conflict that could be put back stays in the list as open, and one
    // that could not leaves it and becomes a note.
    std::erase_if(left_open.conflicts, [&](const Conflict& conflict) {
        if (put_back(next, conflict))
            return false;
        left_open.notes.push_back(
            conflict.name + ": Ihre Fassung passt nicht mehr zu der in der Firma. Sie steht im Protokoll.");
        return true;
    });
}

// Asked of the original, because that is where a commit's id stands once its result has been taken
// over.
std::string TeamCheckoutWorkspaceService::last_commit_id() const
{
    return text_at(read_own_value(paths_.pristine_db, LEFT_OPEN), "commit_id");
}

// May be called again at any time: with a working copy in place only the former one is cleared
// away, and without an original there is nothing to build from.
void TeamCheckoutWorkspaceService::finish_working_copy() const
{
    if (is_there(paths_.working_db))
        return remove_database(paths_.former_db);
    if (!is_there(paths_.pristine_db))
        return;
    const auto begun = paths_.root / "next.db";
    // Built under another name, so that an interruption leaves no working copy that lacks its open
    // changes.
    database::copy_database(paths_.pristine_db, begun);
    if (const auto left_open = changes_from(list_at(read_own_value(begun, LEFT_OPEN), "changes"));
        !left_open.empty()) {
        auto db = database::open_connection(begun, database::Access::write);
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        make_changes(db, left_open);
        transaction.commit();
    }
    platform::replace_file(begun, paths_.working_db);
    database::ensure_schema(paths_.working_db, database::Journal::local);
    // Goes last, when the new working copy stands.
    remove_database(paths_.former_db);
}

void TeamCheckoutWorkspaceService::return_to_former_copy() const
{
    // Never replaces a working copy that is there.
    if (is_there(paths_.former_db) && !is_there(paths_.working_db))
        platform::replace_file(paths_.former_db, paths_.working_db);
}

// The working copy stays as it is. What was committed becomes its original, so the next comparison
// finds just the work done since.
void TeamCheckoutWorkspaceService::go_on_after_commit(const std::string& commit_id) const
{
    auto note = read_own_value(paths_.committing_db, LEFT_OPEN);
    note["commit_id"] = commit_id;
    // The new original already contains these changes; if they stayed, finish_working_copy would
    // make them a second time.
    note["changes"] = Json::array();
    write_own_value(paths_.committing_db, LEFT_OPEN, note);
    // The original alone is kept up to date.
    write_own_value(paths_.committing_db, PICTURES, known_pictures());
    // The renaming moves only the main file, so what is still in the log must be written back
    // first.
    close_for_good(paths_.committing_db);
    platform::replace_file(paths_.committing_db, paths_.pristine_db);
}

// The working copy is asked first, since forget_conflicts clears the list there and not in the
// original.
OpenPoints TeamCheckoutWorkspaceService::open_points() const
{
    return points_from(
        read_own_value(is_there(paths_.working_db) ? paths_.working_db : paths_.pristine_db, LEFT_OPEN));
}

// The original tells it too: a working copy that was lost is built from it.
void TeamCheckoutWorkspaceService::set_notes(const std::vector<std::string>& notes) const
{
    for (const auto& path : {paths_.pristine_db, paths_.working_db})
        if (is_there(path)) {
            // Read and written for each database by itself, so each keeps its own commit id,
            // changes and conflicts.
            auto note = read_own_value(path, LEFT_OPEN);
            note["notes"] = notes;
            write_own_value(path, LEFT_OPEN, note);
        }
}

// Uses the caller's connection, so it takes effect or is undone together with a transaction open
// there.
void TeamCheckoutWorkspaceService::forget_conflicts(SQLite::Database& working)
{
    auto note = read_own_value(working, LEFT_OPEN);
    note["conflicts"] = Json::array();
    write_own_value(working, LEFT_OPEN, note);
}

// On a full disk it would stand in the way of the next attempt.
void TeamCheckoutWorkspaceService::remove_begun(const fs::path& fresh) const noexcept
{
    // Runs while another error is on its way to the caller, so a failure here must not take its
    // place.
    std::error_code ignored;
    fs::remove(fresh, ignored);
    fs::remove(paths_.root / "next.db", ignored);
}

BasisState TeamCheckoutWorkspaceService::copy_team_database(const fs::path& target) const
{
    BasisState basis;
    {
        auto db = database::open_connection(team_db_path_, database::Access::write_shared);
        SQLite::Transaction reading(db);
        // BEGIN alone locks nothing in a deferred transaction; the first read does. Without this
        // query a writer could still come in before the copy.
        database::query_value(db, "SELECT count(*) FROM sqlite_master");
        // In WAL mode the newest pages may be in the log alone, which a copy of the main file
        // would miss. In the other modes the main file is complete and the read lock keeps it
        // unchanged.
        if (database::query_value(db, "PRAGMA journal_mode") == "wal")
            database::copy_database(team_db_path_, target);
        else
            copy_through(db, target);
        // Taken before the transaction ends, so that time and size belong to the state that was
        // copied.
        basis.workspace_base_db_mtime = time_of(team_db_path_);
        basis.workspace_base_db_size = static_cast<int64_t>(fs::file_size(team_db_path_));
    }
    // Hash and revision come from the copy, so they describe exactly what this checkout starts
    // from, whatever the team writes meanwhile.
    basis.base_db_hash = sha256_file(target).value_or("");
    auto copy = database::open_connection(target, database::Access::read);
    basis.base_revision = database::change_journal_revision(copy);
    // Another path, time, size or content gives another fingerprint. The bars keep neighbouring
    // values apart: "1|23" is not "12|3".
    basis.workspace_base_fingerprint
        = sha1_hex(fmt::format("{}|{}|{}|{}|{}", db_id_, from_path(team_db_path_),
            basis.workspace_base_db_mtime, basis.workspace_base_db_size, basis.base_db_hash));
    return basis;
}

// Only those that are new or have changed since the last checkout, and not in place of what the next working
// copy has for itself.
TeamCheckoutWorkspaceService::BroughtFiles TeamCheckoutWorkspaceService::bring_files(
    const fs::path& fresh_db, const fs::path& next_db, uintmax_t reserve) const
{
    // Several kinds of files may share a folder; the set has each folder handled once.
    std::set<std::string> folders;
    for (const auto& files : NAMED_FILES)
        folders.insert(files.folder);
    BroughtFiles brought;
    for (const auto& folder : folders) {
        const auto named = files_named_in(fresh_db, folder);
        if (holds_pictures(folder)) {
            bring_pictures(folder, named, reserve, brought);
            continue;
        }
        const auto known = files_named_in(paths_.pristine_db, folder);
        const auto wanted = next_db == fresh_db ? named : files_named_in(next_db, folder);
        const auto is_at_hand = [&](const KeptFile& file, const fs::path& here) {
            // A file stays if the old original named it with the same hash, or if its content is
            // what the next working copy names. If the team has h2 and the file here is h3, it
            // stays when the next copy names h3, and is fetched when that names h2.
            return is_there(here)
                && (known.contains(file)
                    || (!file.sha256.empty()
                        && wanted.contains({file.rel_path, sha256_file(here).value_or("")})));
        };
        for (const auto& file : named)
            if (const auto places = places_of(folder, file.rel_path)) {
                if (!is_at_hand(file, places->here))
                    bring_file(places->in_team, places->here, reserve);
                // Counts what is not here in the end, whether the team lacks it, there was no room
                // or copying failed.
                brought.missing += !is_there(places->here);
            }
    }
    return brought;
}

// All of them, since no row tells which have changed; only those stay that were replaced here.
void TeamCheckoutWorkspaceService::bring_pictures(const std::string& folder, const std::set<KeptFile>& named,
    uintmax_t reserve, BroughtFiles& brought) const
{
    const Json known = known_pictures();
    for (const auto& file : named) {
        const auto places = places_of(folder, file.rel_path);
        if (!places)
            continue;
        const auto name = folder + "/" + file.rel_path;
        // The old hash is kept, not that of the new picture: with h1 noted and h2 here, the two
        // must go on differing.
        if (is_replaced(known, folder, file.rel_path)) {
            brought.pictures[name] = get(known, name); // so that the next commit carries it home
            continue;
        }
        bring_file(places->in_team, places->here, reserve);
        brought.missing += !is_there(places->here);
        // The hash is that of the file that is really here, even if fetching failed and an older
        // one remained. A picture that is missing gets no entry.
        if (is_file(places->here))
            brought.pictures[name] = sha256_file(places->here).value_or("");
    }
}

// Nothing for a path that leads out of the folder.
std::optional<TeamCheckoutWorkspaceService::FilePlaces> TeamCheckoutWorkspaceService::places_of(
    const std::string& folder, const std::string& rel_path) const
{
    const auto in_team = resolve_inside(team_db_path_.parent_path() / folder, rel_path);
    const auto here = resolve_inside(paths_.root / folder, rel_path);
    return in_team && here ? std::optional(FilePlaces{*in_team, *here}) : std::nullopt;
}

Json TeamCheckoutWorkspaceService::known_pictures() const
{
    return read_own_value(paths_.pristine_db, PICTURES);
}

bool TeamCheckoutWorkspaceService::is_replaced(
    const Json& known_pictures, const std::string& folder, const std::string& rel_path) const
{
    // Without stored hashes nothing counts as replaced. A picture that is here but has no entry
    // does, since there is no hash that it could match.
    const auto path = resolve_inside(paths_.root / folder, rel_path);
    return known_pictures.is_object() && path && is_file(*path)
        && get(known_pictures, folder + "/" + rel_path) != sha256_file(*path).value_or("");
}

// Makes the picture as it is now the known one, so is_replaced no longer reports it. Only the
// original is written, because known_pictures reads there.
void TeamCheckoutWorkspaceService::note_picture(const std::string& folder, const std::string& rel_path) const
{
    const auto path = resolve_inside(paths_.root / folder, rel_path);
    auto pictures = known_pictures();
    if (!path || !pictures.is_object())
        return;
    pictures[folder + "/" + rel_path] = sha256_file(*path).value_or("");
    write_own_value(paths_.pristine_db, PICTURES, pictures);
}

fs::path TeamCheckoutWorkspaceService::set_aside() const
{
    // Comes before anything is moved: if the copy is still in use, this throws and the folder is
    // as it was.
    close_for_good(paths_.working_db);
    auto kept = paths_.root / (KEPT + file_stamp());
    // A second copy with the same stamp gets the ending _2, the next one _3.
    for (int number = 2; is_there(kept); ++number)
        kept = paths_.root / fmt::format("{}{}_{}", KEPT, file_stamp(), number);
    fs::create_directories(kept);
    // Collected first, because renaming entries during the walk could make it skip some. The state
    // file stays, so the folder still belongs to its team database.
    std::vector<fs::path> entries;
    for (const auto& entry : fs::directory_iterator(paths_.root))
        if (!from_path(entry.path().filename()).starts_with(KEPT) && entry.path() != paths_.state)
            entries.push_back(entry.path());
    for (const auto& entry : entries)
        platform::rename_path(entry, kept / entry.filename());
    LOG.warning("A working copy with open changes was kept in {}", from_path(kept));
    return kept;
}

void TeamCheckoutWorkspaceService::remove_databases() const
{
    // The working copy comes first: if it is in use, this throws before any of the others is gone.
    for (const auto& path : {paths_.working_db, paths_.former_db, paths_.committing_db, paths_.pristine_db})
        remove_database(path);
}

}
