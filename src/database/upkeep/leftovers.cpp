/*
 * Collects the places and name fragments under which unfinished work may lie, then deletes what
 * matches and is old enough. `leftovers` builds the list of folder, name part and age; `find`
 * lists the matches of one entry, with `is_older` judging each; `clear_leftovers` removes them one
 * entry at a time. The copy that a waiting restore names in its marker is kept whatever its age.
 */
#include "database/upkeep/leftovers.h"

#include "database/upkeep/queued_restore.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <regex>

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("leftovers");

constexpr int DAY = 1;
constexpr int MONTH = 30;

struct Leftover {
    fs::path folder;
    const char* part; // of the name
    int days;
};

// The root itself isn't in the answer, just the folders below it. A missing root or an error on
// the way ends the walk without throwing, with what was found so far.
std::vector<fs::path> export_folders()
{
    std::vector<fs::path> folders;
    std::error_code error;
    for (auto entry = fs::recursive_directory_iterator(get_exports_root(), error);
         !error && entry != fs::recursive_directory_iterator(); entry.increment(error))
        if (entry->is_directory())
            folders.push_back(entry->path());
    return folders;
}

std::vector<Leftover> leftovers()
{
    const auto databases = get_db_path().parent_path();
    std::vector<Leftover> all{{databases, ".restore-", DAY}, {databases, ".restore.tmp", DAY},
        {databases, ".legacy.tmp", DAY}, {databases, ".bak_schema_version_", MONTH},
        {get_migrations_dir(), "pending_restore_", DAY},
        {get_migrations_dir(), "pending_restore.json.done", DAY}, {get_temp_root(), "list_", DAY},
        {get_temp_root(), "audit_", DAY},
        {get_temp_root() / "zugferd" / "base_pdf", "invoice_pdfa_base_", MONTH}};
    for (const auto& folder : {databases, get_db_backup_dir(), get_migrations_dir()})
        for (const char* part : {".db.part", ".db-wal.part"})
            all.push_back({folder, part, DAY});
    for (const auto& folder : export_folders())
        all.push_back({folder, ".tmp", DAY});
    return all;
}

// By the time in the name, where there is one: a copy has the time of its original.
bool is_older(const fs::path& path, int days)
{
    static const std::regex STAMP(R"((\d{8})_\d{6})");
    std::smatch found;
    // Year first and of fixed width, so text order is date order: on 12 March 2024 with one day
    // the bound is 20240311, and a file stamped 20240310_235959 goes while 20240311_000000 stays.
    if (const auto name = from_path(path.filename()); std::regex_search(name, found, STAMP))
        return found[1].str() < replace_all(to_iso(add_days(today(), -days)), "-", "");
    std::error_code error;
    const auto written = fs::last_write_time(path, error);
    return !error && written < fs::file_time_type::clock::now() - std::chrono::days(days);
}

std::vector<fs::path> find(const Leftover& wanted)
{
    std::vector<fs::path> found;
    if (fs::exists(wanted.folder))
        for (const auto& entry : fs::directory_iterator(wanted.folder))
            if (from_path(entry.path().filename()).find(wanted.part) != std::string::npos
                && is_older(entry.path(), wanted.days))
                found.push_back(entry.path());
    return found;
}

}

int clear_leftovers()
{
    const auto marker = read_json_file(get_migrations_dir() / PENDING_RESTORE_MARKER).value;
    const auto waiting = to_path(text_at(marker, "staged_path"));
    int deleted = 0;
    // A file system error ends this entry alone; the next one still gets its turn.
    for (const auto& wanted : leftovers())
        try {
            for (const auto& path : find(wanted))
                if (path != waiting) {
                    remove_tree(path);
                    ++deleted;
                }
        } catch (const fs::filesystem_error& error) {
            LOG.warning("{}", error.what());
        }
    return deleted;
}

}
