#include "database/connection.h"
#include "database/schema_gate.h"
#include "support/small_disk.h"
#include "support/store_fixture.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <future>
#include <unistd.h>

namespace orvedo::database {
namespace {

TEST_F(StoreTest, KeepsMetaValuesAndSettings)
{
    store_.set_meta("current_invoice_number", "1");
    store_.set_meta("current_invoice_number", "2");
    EXPECT_EQ(store_.get_meta("current_invoice_number"), "2");
    EXPECT_EQ(store_.get_meta("unknown"), std::nullopt);

    // The fallback is returned but not saved, and it no longer counts once a value is stored.
    EXPECT_EQ(store_.get_setting("due_days", "14"), "14");
    store_.set_setting("due_days", "30");
    store_.set_setting("due_days", "7");
    EXPECT_EQ(store_.get_setting("due_days", "14"), "7");
    EXPECT_EQ(select("SELECT * FROM settings WHERE key = 'due_days'").size(), 1u);
}

TEST(Store, SwitchesItselfOffForAFileThatIsNoDatabase)
{
    const test::TemporaryAppData data;
    const auto path = data.scratch() / "orvedo.db";
    // The text "SQLite" is just the beginning of the real file header, so a comparison of these
    // few letters must not be enough.
    for (const std::string content : {"", "SQLite", "not a database at all"}) {
        test::write_text(path, content);
        // The constructor does not throw. It notes the reason, and the first write reports it as
        // StoreDisabled.
        SQLiteStore store(path);
        EXPECT_EQ(store.disabled_reason(), "Not a SQLite database file: " + path.string());
        EXPECT_THROW(store.set_setting("a", "b"), StoreDisabled);
        EXPECT_EQ(test::read_text(path), content);
    }
}

TEST_F(StoreTest, ReadsWithoutTouchingTheFile)
{
    store_.set_setting("due_days", "30");
    SQLiteStore reader(store_.db_path(), {.read_only = true, .shared_mode = true});
    // The store is not switched off here, so the refusal comes from SQLite and not as
    // StoreDisabled.
    EXPECT_THROW(reader.set_setting("due_days", "7"), SQLite::Exception);
    EXPECT_EQ(reader.get_setting("due_days"), "30");

    const auto missing = data_.scratch() / "elsewhere" / "orvedo.db";
    // Opening succeeds without the file; the first read fails. Neither may create the file or its
    // folder.
    SQLiteStore nothing(missing, {.read_only = true});
    EXPECT_THROW(nothing.get_setting("due_days"), SQLite::Exception);
    EXPECT_FALSE(std::filesystem::exists(missing.parent_path()));
}

TEST_F(StoreTest, ReadsWhenTheDiskFills)
{
    const auto disk = data_.scratch() / "disk";
    test::on_small_disk(disk, 2, [&] {
        // The store and its setting must exist before the disk is filled. After that, reading has
        // to manage without new space, while writing must report the failure.
        SQLiteStore store(disk / "orvedo.db");
        store.set_setting("due_days", "30");
        test::fill_disk(disk);
        EXPECT_EQ(store.get_setting("due_days"), "30");
        EXPECT_THROW(store.set_setting("due_days", "7"), SQLite::Exception);
    });
}

TEST(Store, KeepsTheWriteAheadLogOffSharedFiles)
{
    const test::TemporaryAppData data;
    struct {
        const char* path;
        bool shared;
        const char* journal;
    } cases[] = {{"local.db", false, "wal"}, {"shared.db", true, "delete"},
        {"Team_Checkout/1/Working.db", true, "wal"},
        {"team_checkout/blocked_runtime/working.db", true, "delete"}, {"working.db", true, "delete"}};
    for (const auto& [path, shared, journal] : cases) {
        if (shared)
            create_shared_database(data.scratch() / path);
        const SQLiteStore store(data.scratch() / path, {.shared_mode = shared});
        auto db = store.conn();
        EXPECT_EQ(as_text(query_value(db, "PRAGMA journal_mode")), journal) << path;
        // SQLite keeps this switch for each connection and not in the file, so conn() has to set
        // it anew.
        EXPECT_EQ(as_int(query_value(db, "PRAGMA foreign_keys")), 1) << path;
    }
}

TEST(Store, LeavesItsLocksToAThreadThatIsWriting)
{
    const test::TemporaryAppData data;
    const auto path = data.scratch() / "team.db";
    create_shared_database(path);
    // Stays open until the writer is done: under POSIX, closing any descriptor of a file drops the
    // ordinary locks that the process holds on it.
    const int colleague = ::open(path.c_str(), O_RDWR | O_CLOEXEC); // such a file meets our own locks, too
    const auto is_locked = [&] {
        // Only asks and takes no lock; a length of 0 reaches to the end of the file. The kernel
        // answers F_UNLCK if nothing is in the way, and l_pid must be 0 for this kind of request.
        struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
        return ::fcntl(colleague, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
    };
    EXPECT_FALSE(is_locked());
    {
        auto writer = open_connection(path, Access::write_shared);
        // IMMEDIATE takes the write lock at once, without waiting for a first change.
        const SQLite::Transaction transaction(writer, SQLite::TransactionBehavior::IMMEDIATE);
        // If the store opened and closed the file by itself to check it, the locks of the writer
        // in the same process would be gone.
        const SQLiteStore store(path, {.read_only = true, .shared_mode = true});
        EXPECT_TRUE(store.disabled_reason().empty());
        EXPECT_TRUE(is_locked());
    }
    ::close(colleague);
}

TEST_F(StoreTest, WaitsAtLeastHalfASecondForALock)
{
    struct {
        double timeout;
        // The timeout is given in seconds: 2 becomes 2000, while 0.1 would be 100 and is raised to
        // 500.
        int milliseconds;
    } cases[] = {{30, 30000}, {0.1, 500}, {2, 2000}};
    for (const auto& [timeout, milliseconds] : cases) {
        auto db = store_.conn(timeout);
        EXPECT_EQ(as_int(query_value(db, "PRAGMA busy_timeout")), milliseconds);
    }
    auto fast = store_.conn_readonly_fast(0);
    EXPECT_EQ(as_int(query_value(fast, "PRAGMA busy_timeout")), 2000);
}

TEST_F(StoreTest, ServesSeveralThreadsAtOnce)
{
    std::vector<std::future<void>> writers;
    // The threads are all started before the first is waited for, or they would run one after
    // another. Each gets its own copy of the loop counter, which goes on changing.
    for (int thread = 0; thread < 4; ++thread)
        writers.push_back(std::async(std::launch::async, [&, thread] {
            for (int i = 0; i < 10; ++i)
                store_.set_meta(fmt::format("{}-{}", thread, i), "V");
        }));
    for (auto& writer : writers)
        writer.get();
    // Four threads with ten keys each make 40 rows, as no key occurs twice. The value V tells them
    // from other entries in the table.
    EXPECT_EQ(select("SELECT 1 FROM app_meta WHERE value = 'V'").size(), 40u);
}

}
}
