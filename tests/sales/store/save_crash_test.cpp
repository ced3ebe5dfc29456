/*
 * Breaks off saves by force and checks that whatever was acknowledged can still be read. Two tests
 * fork a child that saves in an endless loop, kill it with SIGKILL and then look at the store from
 * the parent through a new SalesRepository. The others let a save fail in the process itself,
 * through a file size limit, a full disk or a write lock, expect a StorageError and save the same
 * snapshot again once the obstacle is gone.
 */
#include "database/schema_gate.h"
#include "repository_fixture.h"
#include "support/small_disk.h"

#include "foundation/hash.h"
#include "sales/files/artifact_store.h"
#include "sales/files/unfinished_artifacts.h"
#include "sales/store/document_copies.h"
#include "sales/store/document_table.h"

#include <csignal>
#include <fmt/format.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace orvedo::sales {
namespace {

class SaveCrash : public RepositoryTest {
protected:
    // Saves one version after the other and tells the pipe each one that was acknowledged.
    static void save_without_end(int pipe)
    {
        SalesRepository repository;
        auto snapshot = invoice("RE-1");
        for (int version = 1;; ++version) {
            snapshot["meta"]["snapshot_id"] = "";
            snapshot["lines"] = Json::array();
            // All fifty lines carry the version, so a document mixed from two saves shows up as a
            // first and a last line that differ.
            for (int line = 0; line < 50; ++line)
                snapshot["lines"].push_back({{"version", version}, {"text", std::string(300, 'x')}});
            repository.save_document_snapshot(snapshot);
            // The number goes out only after the save has returned, so the pipe can lag behind the
            // store but not run ahead of it.
            if (::write(pipe, &version, sizeof version) != sizeof version)
                ::_exit(0);
        }
    }
};

TEST_F(SaveCrash, AnAcknowledgedSaveSurvivesTheDeathOfTheProcess)
{
    for (int round = 0; round < 5; ++round) {
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        const pid_t child = ::fork();
        if (child == 0)
            save_without_end(ends[1]);
        ::close(ends[1]);
        int acknowledged = 0;
        // The kill waits for version 3 in the first round and for 11 in the fifth. The parent has
        // closed its own write end above; otherwise the reads after the kill would never see the
        // end of the pipe.
        while (acknowledged < 3 + round * 2 && ::read(ends[0], &acknowledged, sizeof acknowledged) > 0) { }
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        while (::read(ends[0], &acknowledged, sizeof acknowledged) > 0) { }
        ::close(ends[0]);

        const auto stored = SalesRepository().load_document("INVOICE", "RE-1");
        ASSERT_TRUE(stored);
        const auto& lines = (*stored)["lines"];
        EXPECT_EQ(lines.size(), 50u);
        // The child may die after a save but before its write, so the store can be ahead.
        EXPECT_GE(lines.front()["version"], acknowledged);
        EXPECT_EQ(lines.front()["version"], lines.back()["version"]);
    }
}

// The program dies between a document and its files, again and again; each next start settles what differs.
TEST_F(SaveCrash, TheNextStartBringsFilesAndDatabaseTogether)
{
    const auto work = [&] {
        SalesRepository repository;
        const auto pdf = data_.scratch() / "new.pdf";
        for (int version = 1;; ++version) {
            const auto number = fmt::format("RE-{}", version % 3);
            auto snapshot = invoice(number);
            snapshot["meta"]["snapshot_id"] = "version-of-" + number;
            // Process and version make each text different, so a file from an earlier save can't
            // pass for the present one.
            snapshot["note"] = fmt::format("{} {}", ::getpid(), version);
            repository.save_document_snapshot(snapshot);
            test::write_text(pdf, text_at(snapshot, "note"));
            register_artifact("version-of-" + number, KIND_PDF, "INVOICE", pdf);
            if (version % 5 == 0)
                repository.delete_document("INVOICE", number);
        }
    };
    int unsettled = 0;
    const auto differences = [&] {
        int count = 0;
        auto db = database::open_connection(repository_.db_path(), database::Access::read);
        for (const Json& row : database::query(db, "SELECT snapshot_id, sha256 FROM artifacts"))
            count += text_at(row, "sha256")
                != sha256_file(*resolve_artifact_path(text_at(row, "snapshot_id"), KIND_PDF)).value_or("");
        const DocumentFiles files(repository_.db_path());
        for (const std::string number : {"RE-0", "RE-1", "RE-2"}) {
            const auto stored = read_document(db, "INVOICE", number);
            // A document that is not in the database is compared as nullopt, so a copy left behind
            // counts as a difference.
            count
                += files.read("INVOICE", number) != (stored ? std::optional(stored->snapshot) : std::nullopt);
        }
        return count;
    };
    for (int round = 0; round < 60; ++round) {
        const pid_t child = ::fork();
        if (child == 0)
            work();
        // The delay grows from 30 ms to about 111 ms, which moves the kill through the steps of
        // the work.
        std::this_thread::sleep_for(std::chrono::microseconds(30'000 + round * 1'370));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);

        // Counted before anything is settled; without one hit in sixty rounds the test would prove
        // nothing.
        unsettled += differences();
        const SalesRepository next_start;
        settle_artifacts();
        settle_copies(next_start);
        EXPECT_EQ(differences(), 0) << "round " << round;
    }
    EXPECT_GT(unsettled, 0) << "no kill has hit between a file and its row";
}

// Files cannot grow any more, as on a full disk.
TEST_F(SaveCrash, AFullDiskIsReportedAndLeavesTheStoredVersion)
{
    auto snapshot = invoice("RE-1");
    repository_.save_document_snapshot(snapshot);
    snapshot["note"] = std::string(3'000'000, 'x');

    rlimit former{};
    ::getrlimit(RLIMIT_FSIZE, &former);
    // Only the soft limit drops; the hard one stays, so the former value can be set again.
    const rlimit full{1'000'000, former.rlim_max};
    // Writing past the limit raises SIGXFSZ, which ends the process by default; ignored, the write
    // fails with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_THROW(repository_.save_document_snapshot(snapshot), StorageError);
    ::setrlimit(RLIMIT_FSIZE, &former);
    std::signal(SIGXFSZ, handler);

    EXPECT_FALSE(repository_.load_document("INVOICE", "RE-1")->contains("note"));
    EXPECT_EQ(repository_.save_document_snapshot(snapshot).saved_to, "DB");
}

TEST_F(SaveCrash, AFullShareLeavesTheTextOnThisPc)
{
    const auto share = data_.scratch() / "share";
    test::on_small_disk(share, 8, [&] {
        SalesBinding binding;
        binding.db_path = share / "team.db";
        binding.shared_mode = true;
        binding.auth.emplace().role = "editor";
        database::create_shared_database(binding.db_path);
        SalesRepository team(binding);
        auto snapshot = invoice("RE-1");
        snapshot["note"] = std::string(100'000, 'x');
        // The disk is filled after the database exists, so that the save is what runs out of room.
        const auto filler = test::fill_disk(share);
        try {
            team.save_document_snapshot(snapshot);
            ADD_FAILURE() << "acknowledged a save that is not stored";
        } catch (const StorageError& error) {
            EXPECT_TRUE(std::filesystem::exists(error.recovery_copy()));
            EXPECT_THAT(error.what(), testing::HasSubstr("kein Platz mehr"));
        }
        EXPECT_FALSE(team.document_exists("INVOICE", "RE-1"));
        std::filesystem::remove(filler);
        EXPECT_EQ(team.save_document_snapshot(snapshot).saved_to, "DB");
    });
}

TEST_F(SaveCrash, ALockedDatabaseIsReported)
{
    auto other = database::open_connection(repository_.db_path(), database::Access::write);
    // BEGIN IMMEDIATE takes the write lock at once and changes nothing, so the ROLLBACK only frees
    // it.
    other.exec("BEGIN IMMEDIATE");
    auto snapshot = invoice("RE-1");
    EXPECT_THROW(repository_.save_document_snapshot(snapshot), StorageError);
    other.exec("ROLLBACK");
    EXPECT_FALSE(repository_.document_exists("INVOICE", "RE-1"));
    EXPECT_EQ(repository_.save_document_snapshot(snapshot).saved_to, "DB");
}

}
}
