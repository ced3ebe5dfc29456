/*
 * Tests opening, copying and replacing SQLite databases, mostly where the write-ahead log matters:
 * changes that stand only in the log, a log left by a crash, a full disk, a folder that cannot be
 * written and a drive without shared memory. The fixture marks each database with an owner in its
 * settings, so a test can tell by one value whose content it reads. The remaining tests cover rows
 * as JSON, read-only URIs, the connection probe and the change journal.
 */
#include "database/change_journal.h"
#include "database/connection.h"
#include "database/replacement.h"
#include "database/schema_gate.h"
#include "foundation/safe_path.h"
#include "platform/file.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <string_view>

namespace orvedo::database {
namespace {

// A network drive on which no program can share memory with another: everything below "share".
class DriveWithoutSharedMemory {
public:
    // Copies the system's usual VFS, SQLite's layer for files, changes its name and its open
    // function, and makes it the default. Connections opened from now on go through it, without
    // the tested code knowing.
    DriveWithoutSharedMemory() : drive_(*usual_)
    {
        drive_.zName = "without_shared_memory";
        drive_.xOpen = open;
        sqlite3_vfs_register(&drive_, 1);
    }
    // The usual one becomes the default again before this one goes; SQLite keeps a pointer to
    // drive_, which must not outlive the object.
    ~DriveWithoutSharedMemory()
    {
        sqlite3_vfs_register(usual_, 1);
        sqlite3_vfs_unregister(&drive_);
    }

private:
    static int open(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* opened)
    {
        const int result = usual_->xOpen(usual_, name, file, flags, opened);
        // The flag is tested before the name: SQLite may open temporary files with a null name,
        // but a main database has one.
        if (result == SQLITE_OK && (flags & SQLITE_OPEN_MAIN_DB)
            && std::string_view(name).find("/share/") != std::string_view::npos) {
            // Static because the open file keeps a pointer to the table. Version 1 of the table
            // has no functions for shared memory; SQLite can then use a write-ahead log only in
            // exclusive locking mode.
            static sqlite3_io_methods methods;
            methods = *file->pMethods;
            methods.iVersion = 1;
            file->pMethods = &methods;
        }
        return result;
    }

    // Found at program start, before a drive is registered, so it is the real default.
    static inline sqlite3_vfs* const usual_ = sqlite3_vfs_find(nullptr);
    sqlite3_vfs drive_;
};

class Connection : public testing::Test {
protected:
    // The connection is closed on return. As the last one it merges the log into the file, so each
    // test begins with a complete database.
    std::filesystem::path new_database(const std::string& name, const std::string& setting)
    {
        const auto path = data_.scratch() / name;
        ensure_schema(path);
        auto db = open_connection(path, Access::write);
        execute(db, "INSERT INTO settings VALUES ('owner', ?)", {setting});
        return path;
    }

    static Json owner_of(const std::filesystem::path& path)
    {
        auto db = open_connection(path, Access::read);
        return query_value(db, "SELECT value FROM settings WHERE key = 'owner'");
    }

    test::TemporaryAppData data_;
};

// SQLite would create a missing file if it were allowed to; a mistyped path must fail instead of
// giving an empty database.
TEST_F(Connection, CreatesNoFile)
{
    for (const Access access : {Access::read, Access::write, Access::write_shared})
        EXPECT_THROW(open_connection(data_.scratch() / "missing.db", access), SQLite::Exception);
    EXPECT_TRUE(std::filesystem::is_empty(data_.scratch()));
}

TEST_F(Connection, ReadsRowsAsRecordsInTheirOrder)
{
    const auto path = new_database("a.db", "Anna");
    auto db = open_connection(path, Access::write);
    // A list is stored as its compact JSON text. Together with the owner there are three rows, and
    // "it's" sorts before "none" and "owner", so it is rows[0]. Its columns keep the order of the
    // SELECT.
    const Json list = {1, 2};
    execute(db, "INSERT INTO settings VALUES (?, ?), ('none', ?)", {"it's", list, nullptr});
    const auto rows = query(db, "SELECT value, key, 1.5 AS rate, 7 AS count FROM settings ORDER BY key");
    EXPECT_EQ(to_compact_json(rows[0]), R"({"value":"[1,2]","key":"it's","rate":1.5,"count":7})");
    EXPECT_EQ(query_row(db, "SELECT * FROM settings WHERE key = ?", {"absent"}), nullptr);
    EXPECT_EQ(execute(db, "UPDATE settings SET value = ''"), 3);
    // SQLite's own change counter would still say 3 from the UPDATE before; a statement that
    // changes no rows has to answer 0.
    EXPECT_EQ(execute(db, "CREATE TABLE " + database::quoted("a \"b\"") + " (x)"), 0);
    EXPECT_TRUE(table_exists(db, "a \"b\""));
}

TEST_F(Connection, CopiesWhatOnlyStandsInTheLog)
{
    const auto path = new_database("a.db", "Anna");
    auto writer = open_connection(path, Access::write); // keeps the log from being merged
    execute(writer, "UPDATE settings SET value = 'Berta'");
    const auto copy = data_.scratch() / "new folder" / "copy.db";
    // A plain copy of the file would say Anna, as Berta is still in the log. The target's folder
    // does not exist yet and is created by the copying.
    copy_database(path, copy);
    EXPECT_EQ(owner_of(copy), "Berta");
    EXPECT_FALSE(std::filesystem::exists(copy.string() + "-wal"));
}

TEST_F(Connection, CopiesOntoADriveWithoutSharedMemory)
{
    const auto path = new_database("a.db", "Anna");
    const DriveWithoutSharedMemory drive;
    const auto copy = data_.scratch() / "share" / "copy.db";
    copy_database(path, copy);
    EXPECT_EQ(owner_of(copy), "Anna");
    // One entry means that neither a temporary file nor a log stays beside the copy. The count
    // below proves the same after a failure.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(copy.parent_path()), {}), 1);

    test::write_text(path, "no database");
    EXPECT_THROW(copy_database(path, copy), SQLite::Exception);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(copy.parent_path()), {}), 1);
}

TEST_F(Connection, ReadsOnAFullDisk)
{
    const auto path = new_database("a.db", "Anna");
    const auto disk = data_.scratch() / "disk";
    test::on_small_disk(disk, 2, [&] {
        // closed.db has all its content in the file. crashed.db gets the file from before the
        // change and the log from after it, as after a crash. The log must be copied while the
        // writer is open, since closing would merge and delete it.
        std::filesystem::copy_file(path, disk / "closed.db");
        std::filesystem::copy_file(path, disk / "crashed.db");
        {
            auto writer = open_connection(path, Access::write);
            execute(writer, "UPDATE settings SET value = 'Berta'");
            std::filesystem::copy_file(path.string() + "-wal", disk / "crashed.db-wal");
        }
        // From here on SQLite cannot get room for the index that it normally creates beside a
        // database with a log.
        test::fill_disk(disk);
        EXPECT_EQ(owner_of(disk / "closed.db"), "Anna");
        // Stays open, so the next read has to work beside another reader.
        const auto another = open_connection(disk / "crashed.db", Access::read);
        EXPECT_EQ(owner_of(disk / "crashed.db"), "Berta") << "stands in the log only";
    });
}

TEST_F(Connection, CopiesFromAMediumThatCannotBeWritten)
{
    const auto folder = new_database("medium/a.db", "Anna").parent_path();
    using std::filesystem::perms;
    // Without write permission no log or index can be created beside the source, though a database
    // in WAL mode normally wants both.
    std::filesystem::permissions(folder, perms::owner_read | perms::owner_exec);
    const bool writable = platform::is_folder_writable(folder); // an administrator may write everywhere
    if (!writable) {
        copy_database(folder / "a.db", data_.scratch() / "copy.db");
        EXPECT_EQ(owner_of(data_.scratch() / "copy.db"), "Anna");
    }
    // Restored before the test can end, or the temporary folder could not be deleted.
    std::filesystem::permissions(folder, perms::owner_all);
    if (writable)
        GTEST_SKIP() << "needs a user who may not write everywhere";
}

TEST_F(Connection, ReplacesADatabaseTogetherWithItsLog)
{
    const auto target = new_database("a.db", "Anna");
    const auto source = new_database("b.db", "Berta");
    const auto log = target.string() + "-wal";
    {
        auto writer = open_connection(target, Access::write);
        execute(writer, "UPDATE settings SET value = 'Clara'");
        // Closing the writer deletes the log, so a copy is put aside and brought back afterwards.
        // If it stayed beside the new database, SQLite might apply its old pages to it.
        std::filesystem::copy_file(log, log + ".kept");
    }
    std::filesystem::rename(log + ".kept", log); // as a crash leaves it
    put_in_place(source, target);
    EXPECT_EQ(owner_of(target), "Berta");
    EXPECT_FALSE(std::filesystem::exists(source));
}

// Text without SQLite's header is noticed before the target is touched, so Anna is still there.
TEST_F(Connection, KeepsTheTargetWhenTheSourceIsNoDatabase)
{
    const auto target = new_database("a.db", "Anna");
    const auto source = data_.scratch() / "letter.db";
    test::write_text(source, std::string(5000, 'x'));
    EXPECT_THROW(copy_database(source, target), SQLite::Exception);
    EXPECT_EQ(owner_of(target), "Anna");
}

TEST_F(Connection, WritesReadOnlyNamesForEveryKindOfPath)
{
    // The question mark would begin the parameters of the URI and the percent sign an escape, so
    // both must be encoded; slashes stay. The ü becomes its two UTF-8 bytes, %C3%BC.
    EXPECT_EQ(sqlite_read_only_uri("/home/Büro 1/x?.db"), "file:/home/B%C3%BCro%201/x%3F.db?mode=ro");
    const auto path = new_database("Grüße & 100%.db", "Anna");
    // OPEN_URI is needed for ATTACH to understand a file: name. This connection may write, so the
    // failing DELETE shows that mode=ro protects the attached database by itself.
    SQLite::Database db(":memory:", SQLite::OPEN_READWRITE | SQLite::OPEN_URI);
    execute(db, "ATTACH ? AS other", {sqlite_read_only_uri(path)});
    EXPECT_EQ(query_value(db, "SELECT value FROM other.settings"), "Anna");
    EXPECT_THROW(execute(db, "DELETE FROM other.settings"), SQLite::Exception);
}

TEST_F(Connection, TellsInWordsWhetherASharedDatabaseCanBeOpened)
{
    const auto path = from_path(new_database("a.db", "Anna"));
    const auto letter = data_.scratch() / "letter.db";
    test::write_text(letter, std::string(5000, 'x'));
    struct {
        std::string path;
        bool ok;
        std::string message;
    } cases[] = {{" ", false, "Kein DB-Pfad gesetzt."}, {"/none.db", false, "Pfad nicht gefunden: /none.db"},
        {path, true, "Verbindung erfolgreich: " + path},
        {from_path(letter), false, "Verbindung fehlgeschlagen: "}};
    // Only the beginning is compared, because a failed connection is followed by its cause.
    for (const auto& [file, ok, message] : cases) {
        const auto result = probe_shared_db(file);
        EXPECT_EQ(result.ok, ok) << file;
        EXPECT_TRUE(result.message.starts_with(message)) << result.message;
    }
}

TEST_F(Connection, NamesOnlyStoredChangesInTheJournal)
{
    const auto path = new_database("a.db", "Anna");
    auto db = open_connection(path, Access::write);
    {
        // Ends without a commit, so the entry is rolled back. That is why the query below, which
        // has no condition, can only find the second one.
        SQLite::Transaction undone(db);
        append_change_journal_entry(db, "vendors", "L-1", "delete");
    }
    // Blanks are trimmed, the domain becomes lower case and the operation upper case.
    append_change_journal_entry(db, "Customers ", " K-1 ", "upsert", "anna");
    const auto entry = query_row(db, "SELECT domain, entity_id, operation, changed_by FROM change_journal");
    EXPECT_EQ(to_compact_json(entry),
        R"({"domain":"customers","entity_id":"K-1","operation":"UPSERT","changed_by":"anna"})");
    const auto revision = change_journal_revision(db);
    // The revision must grow even after the journal was emptied. A number taken from the remaining
    // rows would start again, and a reader that compares revisions would miss the change.
    db.exec("DELETE FROM change_journal");
    append_change_journal_entry(db, "customers", "K-2", "UPSERT");
    EXPECT_GT(change_journal_revision(db), revision);

    // In a database without this table an entry is dropped silently and the revision is 0, so
    // saving still works.
    db.exec("DROP TABLE change_journal");
    EXPECT_NO_THROW(append_change_journal_entry(db, "customers", "K-3", "UPSERT"));
    EXPECT_EQ(change_journal_revision(db), 0);
}

}
}
