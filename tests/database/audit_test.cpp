/*
 * Tests the lock file that guards a database's metadata, and the audit trail. The lock tests work
 * with real files, backdated times and a forked process; the audit tests build on the same fixture
 * and read back the stored rows. In shared mode events wait in a queue until flush_audit_events
 * gets them written, so that test publishes a binding context and clears it again, because the
 * context is shared by the whole process.
 */
#include "database/audit.h"
#include "database/connection.h"
#include "database/meta_lock.h"
#include "database/schema_gate.h"
#include "foundation/settings/binding_context.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace orvedo::database {
namespace {

using namespace std::chrono_literals;

class MetaLocks : public testing::Test {
protected:
    // Backdates the file, so that tests about old locks need not wait.
    static void make_older(const std::filesystem::path& file, std::chrono::seconds age)
    {
        std::filesystem::last_write_time(file, std::filesystem::last_write_time(file) - age);
    }

    // Must stay the first member: the two paths below are built from its scratch folder.
    test::TemporaryAppData data_;
    std::filesystem::path db_path_ = data_.scratch() / "orvedo.db";
    std::filesystem::path lock_ = data_.scratch() / "orvedo.db.meta.lock";
};

TEST_F(MetaLocks, ExcludeEachOther)
{
    {
        const MetaLock lock(db_path_);
        EXPECT_TRUE(std::filesystem::exists(lock_));
        try {
            // The lock is exclusive even within one process: the second attempt gives up after 200
            // ms. The message names the lock file without its folder.
            acquire_meta_lock(db_path_, 200ms);
            FAIL();
        } catch (const MetaLockTimeoutError& error) {
            EXPECT_STREQ(error.what(), "Meta-Lock Timeout für orvedo.db.meta.lock");
        }
    }
    EXPECT_FALSE(std::filesystem::exists(lock_));
    // With no time to wait, this works only if the lock is free at the first try.
    release_meta_lock(acquire_meta_lock(db_path_, 0ms));
}

TEST_F(MetaLocks, SayThatTheDriveCannotBeReached)
{
    // A plain file where the path needs a folder, so the lock file cannot be created. The user
    // must hear of an unreachable drive and not of a timeout.
    test::write_text(data_.scratch() / "drive", "no folder");
    try {
        acquire_meta_lock(data_.scratch() / "drive" / "orvedo.db", 200ms);
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_NE(std::string(error.what()).find("nicht erreichbar"), std::string::npos) << error.what();
    }
}

TEST_F(MetaLocks, OfAKilledProcessHoldNobodyUpOnItsMachine)
{
    const pid_t child = fork();
    if (child == 0) {
        acquire_meta_lock(db_path_);
        // Ends the child without releasing the lock and without running the exit handlers it
        // inherited from the test program.
        _exit(0);
    }
    // Without this the ended child would remain as a zombie, whose number still counts as
    // existing.
    waitpid(child, nullptr, 0);
    ASSERT_TRUE(std::filesystem::exists(lock_));
    // The lock file is only moments old, so it is the dead holder and not the age that frees it
    // within 2 s.
    EXPECT_NO_THROW(release_meta_lock(acquire_meta_lock(db_path_, 2s)));
}

TEST_F(MetaLocks, AreTakenOverOnlyFromTheDead)
{
    // Higher than any process number that Linux gives out.
    constexpr const char* NO_PROCESS = "999999999";
    const auto local = data_.root() / "orvedo.db";
    // A database below the scratch folder counts as shared, one directly below the root as local.
    // For a shared one a dead number proves nothing, as the holder may sit at another machine, so
    // age decides: 60 s is respected, 130 s is not. For a local one the process decides, even at
    // age 0.
    struct {
        const char* what;
        std::filesystem::path db_path;
        std::string holder;
        std::chrono::seconds age;
        bool taken_over;
    } cases[] = {
        {"shared, held on another machine", db_path_, NO_PROCESS, 60s, false},
        {"shared, left behind", db_path_, NO_PROCESS, 130s, true},
        {"local, held", local, std::to_string(platform::process_id()), 60s, false},
        {"local, holder ended", local, NO_PROCESS, 0s, true},
    };
    for (const auto& [what, db_path, holder, age, taken_over] : cases) {
        auto lock = db_path;
        // The += changes lock itself, so the lines below also mean the lock file and not the
        // database.
        test::write_text(lock += ".meta.lock", holder);
        make_older(lock, age);
        bool taken = true;
        try {
            release_meta_lock(acquire_meta_lock(db_path, 300ms));
        } catch (const MetaLockTimeoutError&) {
            taken = false;
        }
        EXPECT_EQ(taken, taken_over) << what;
        // A lock that was respected is still there and would disturb the next case, which may use
        // the same path.
        std::filesystem::remove(lock);
    }
}

class Audit : public MetaLocks {
protected:
    Audit() { ensure_schema(db_path_); }

    std::vector<Json> rows()
    {
        auto db = open_connection(db_path_, Access::read);
        return query(db, "SELECT * FROM audit_events ORDER BY id");
    }
};

TEST_F(Audit, StoresWhoDidWhat)
{
    AuditEvent event;
    event.action = " login ";
    event.entity = "";
    event.host = "pc1";
    event.reason = "";
    // The keys come in the wrong order at the top level; the stored text has them sorted, keeps
    // umlauts unescaped and puts a space after each comma and colon.
    event.details = {{"b", Json::array({1, {{"z", 1}, {"ä", "ö"}}})}, {"a", nullptr}};
    EXPECT_TRUE(append_audit_event(db_path_, event));
    EXPECT_TRUE(emit_business_audit(db_path_, "invoice_created", "invoice", "42"));

    const auto stored = rows();
    ASSERT_EQ(stored.size(), 2u);
    EXPECT_EQ(stored[0]["action"], "login");
    // An empty entity becomes "system", while an empty reason stays empty. The second event has no
    // details and stores null, not an empty record.
    EXPECT_EQ(stored[0]["entity"], "system");
    EXPECT_EQ(stored[0]["reason"], "");
    EXPECT_EQ(stored[0]["details_json"], R"({"a": null, "b": [1, {"z": 1, "ä": "ö"}]})");
    EXPECT_EQ(stored[1]["details_json"], nullptr);
    EXPECT_NE(stored[1]["os_user"], "");
    EXPECT_FALSE(std::filesystem::exists(lock_));

    auto db = open_connection(db_path_, Access::read);
    EXPECT_EQ(query_value(db, "PRAGMA journal_mode"), "wal");
}

// An empty entity id, no database path and a missing file: each gives false, and nothing is thrown
// into the business action that reports the event.
TEST_F(Audit, AnswersFalseInsteadOfFailing)
{
    EXPECT_FALSE(emit_business_audit(db_path_, "invoice_created", "invoice", ""));
    EXPECT_FALSE(emit_business_audit({}, "invoice_created", "invoice", "42"));
    EXPECT_FALSE(emit_business_audit(data_.scratch() / "missing.db", "invoice_created", "invoice", "42"));
    EXPECT_TRUE(rows().empty());
}

TEST_F(Audit, DoesNotKeepTheUserWaitingForASharedDatabase)
{
    BindingContext binding;
    binding.db_path = db_path_;
    binding.shared_mode = true;
    publish_active_context(binding);
    {
        const MetaLock busy(db_path_);
        // True means accepted, not stored: the lock is held here, so nothing can be written yet.
        // The flush therefore runs out of its 50 ms, and the same events must still be there for
        // the one after the release.
        for (const char* id : {"1", "2", "3"})
            EXPECT_TRUE(emit_business_audit(db_path_, "invoice_updated", "invoice", id));
        EXPECT_FALSE(flush_audit_events(50ms));
    }
    EXPECT_TRUE(flush_audit_events(5s));
    publish_active_context({});
    const auto stored = rows();
    ASSERT_EQ(stored.size(), 3u);
    EXPECT_EQ(stored[2]["entity_id"], "3");
}

// "Anna " and "Anna" are equal once trimmed, but null and "" differ. zip is gone and email is new,
// so both are named; updated_at differs too but is excluded. The names come back sorted.
TEST(AuditDetails, CompareAndCountFlatRecords)
{
    const Json before = {{"name", "Anna "}, {"city", nullptr}, {"zip", "1"}, {"same", 0}, {"updated_at", 1}};
    const Json after = {{"name", "Anna"}, {"city", ""}, {"email", "a@b"}, {"same", 0}, {"updated_at", 2}};
    EXPECT_THAT(
        diff_mapping_fields(before, after, {"updated_at"}), testing::ElementsAre("city", "email", "zip"));
    // Null stands for a record without fields, so each of the five fields of after counts as
    // changed, even the empty city.
    EXPECT_EQ(diff_mapping_fields(nullptr, after).size(), 5u);
    // A blank text and null are empty, the number 0 is not: one field remains.
    EXPECT_EQ(count_non_empty_fields({{"blank", " "}, {"zero", 0}, {"none", nullptr}}), 1);
}

}
}
