/*
 * Follows a team database from recognising a file, through filling a new one from the local data,
 * to putting it in place. A new database is first filled by copy_local or create_empty and
 * replaces the file at the path only in take_place, so giving up midway changes nothing for
 * colleagues. Locks held by others stop it at construction. Further cases cover a full disk and a
 * document that the local database does not know.
 */
#include "upkeep/team_database.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/paths.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "shared_db/users.h"
#include "shared_db/writer_lock.h"
#include "support/app_data.h"
#include "support/small_disk.h"
#include "team_checkout/state/checkout_lock.h"

#include <gmock/gmock.h>

namespace orvedo::upkeep {

using State = TeamDatabaseState;

TEST(TeamDatabase, IsToldFromOtherFiles)
{
    const test::TemporaryAppData data;
    const auto share = data.scratch() / "Büro";
    const auto path = share / "team.db";
    // A missing folder counts as unreachable, a missing file in an existing folder as missing; the
    // directory is created between the two checks to tell them apart.
    EXPECT_EQ(look_at_team_database(path), State::unreachable) << "the folder is missing as well";
    std::filesystem::create_directories(share);
    EXPECT_EQ(look_at_team_database(path), State::missing);
    const auto id = prepare_team_database(path);
    EXPECT_EQ(id.size(), 36u);
    // Preparing a database again is harmless and returns the id it already has.
    EXPECT_EQ(prepare_team_database(path), id);
    EXPECT_EQ(look_at_team_database(path), State::prepared);

    // A valid SQLite file with someone else's table. The temporary connection closes at the end of
    // the statement, before the file is looked at.
    SQLite::Database((share / "songs.db").string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE)
        .exec("CREATE TABLE songs (id)");
    EXPECT_EQ(look_at_team_database(share / "songs.db"), State::foreign);
    EXPECT_THROW(prepare_team_database(share / "songs.db"), TeamDatabaseError);

    database::ensure_schema(get_db_path());
    EXPECT_THROW(prepare_team_database(get_db_path()), TeamDatabaseError) << "this PC's own";
}

TEST(TeamDatabase, TakesTheLocalDocumentsAndKeepsWhatWasThere)
{
    const test::TemporaryAppData data;
    database::ensure_schema(get_db_path());
    {
        auto db = database::open_connection(get_db_path(), database::Access::write);
        database::execute(db, "INSERT INTO customers (customer_number, name) VALUES ('1', 'Anna')");
    }
    const auto former = shared_db::UserService(get_db_path()).create_first_admin("petra", "", "vergessen");
    const auto share = data.scratch() / "share";
    const auto path = share / "team.db";
    // Stands for the file colleagues use so far. Its text makes it easy to see below whether it
    // was touched, and where it went.
    test::write_text(path, "older");
    shared_db::SharedDbLockManager colleague(path);
    ASSERT_TRUE(colleague.acquire().acquired);
    EXPECT_THROW(NewTeamDatabase{path}, TeamDatabaseError);
    colleague.release();
    // A checkout by a laptop is a separate lock from the writer's, and it has to block the move
    // just the same. Both are released, or the constructions below would throw too.
    const team_checkout::TeamCheckoutLockManager laptop(path);
    ASSERT_TRUE(laptop.acquire().acquired);
    EXPECT_THROW(NewTeamDatabase{path}, TeamDatabaseError);
    laptop.release();

    {
        NewTeamDatabase given_up(path);
        int steps = 0;
        // The callback is asked for permission to go on: it returns true for steps 1 and 2 and
        // false at step 3, which ends the copy with an exception.
        EXPECT_THROW(
            given_up.copy_local([&](const auto&, double) { return ++steps < 3; }), TeamDatabaseError);
        EXPECT_EQ(test::read_text(path), "older") << "colleagues may open it at any time";
    }
    EXPECT_EQ(test::read_text(path), "older");
    NewTeamDatabase moved(path);
    EXPECT_EQ(moved.copy_local([](const auto&, double) { return true; }).failures(), 0u);
    EXPECT_EQ(test::read_text(path), "older");
    const auto id = moved.take_place();
    // A first admin can be created here, so the local users did not come along with the documents.
    // The new number must still lie above the local one, or old audit entries would point to the
    // wrong person.
    const auto first = shared_db::UserService(path).create_first_admin("petra", "", "geheim-genug");
    EXPECT_GT(first, former) << "the audit trail names people by these numbers";
    EXPECT_EQ(shared_db::UserService(get_db_path()).count_users(), 1) << "the local database stays as it is";
    auto db = database::open_connection(path, database::Access::read);
    EXPECT_EQ(database::query_value(db, "SELECT name FROM customers"), "Anna");
    // SQLite's write-ahead log needs shared memory and does not work across a network share, hence
    // the rollback journal.
    EXPECT_EQ(database::query_value(db, "PRAGMA journal_mode"), "delete");
    bool kept = false;
    // The replaced file has to survive somewhere in the share; its new name is left open.
    // Subfolders are skipped before anything is read.
    for (const auto& file : std::filesystem::directory_iterator(share))
        kept |= file.is_regular_file() && test::read_text(file) == "older";
    EXPECT_TRUE(kept);
    EXPECT_THROW(NewTeamDatabase{get_db_path()}, TeamDatabaseError);

    // Made while moved is still in scope and db still open for reading; neither may hinder a
    // second replacement. It starts empty, with an id of its own and without Anna.
    NewTeamDatabase other(path);
    other.create_empty();
    EXPECT_NE(other.take_place(), id);
    auto empty = database::open_connection(path, database::Access::read);
    EXPECT_EQ(database::query_value(empty, "SELECT count(*) FROM customers"), 0);
}

TEST(TeamDatabase, SaysWhyFilesStayBehind)
{
    const test::TemporaryAppData data;
    // 3 << 20 is 3145728 bytes, enough that the photo finds no room on the small disk.
    test::write_text(data.scratch() / "foto.jpg", std::string(3 << 20, 'x'));
    sales::SalesRepository local;
    const auto share = data.scratch() / "share";
    const auto expect_no_room_for = [&](size_t files) {
        test::on_small_disk(share, 3, [&] {
            NewTeamDatabase moved(share / "team.db");
            const auto report = moved.copy_local([](const auto&, double) { return true; });
            // Files that do not fit are counted and explained in the report; the copy itself does
            // not throw.
            EXPECT_EQ(report.failures(), files);
            EXPECT_THAT(report.first_reason(), testing::StartsWith("Auf dem Laufwerk ist kein Platz mehr."));
        });
    };
    sales::register_artifact("v", sales::KIND_PDF, "INVOICE", data.scratch() / "foto.jpg");
    expect_no_room_for(1);
    // The same photo, now also an attachment, counts a second time: artifacts and attachments are
    // both copied.
    local.add_document_attachment("INVOICE", "RE-1", data.scratch() / "foto.jpg");
    expect_no_room_for(2);
}

// A restored backup lacks it, and nobody has decided yet what becomes of it.
TEST(TeamDatabase, GivesNoNumberAgainThatACustomerHas)
{
    const test::TemporaryAppData data;
    const sales::SalesRepository local;
    const Json issued{{"doc_id", "RE-2"}, {"meta", {{"status", "FINAL"}}}};
    // Written through DocumentFiles alone, so the document exists as a file without being saved
    // through the repository. The team database must still report RE-2 as existing, or its number
    // could be issued twice.
    sales::DocumentFiles(local.db_path()).write("INVOICE", "RE-2", issued);
    const auto path = data.scratch() / "team.db";
    NewTeamDatabase moved(path);
    moved.copy_local([](const auto&, double) { return true; });
    moved.take_place();
    EXPECT_TRUE(
        sales::SalesRepository({.db_path = path, .read_only = true}).document_exists("INVOICE", "RE-2"));
}

}
