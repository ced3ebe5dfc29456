/*
 * Runs start-up, the merging of an older database, backup and restore against real SQLite files. A
 * start goes through bootstrap_appdata, whose recorded actions the tests read in order; an older
 * database below the program's folder is adopted if there is no current one and merged into it
 * otherwise. restore_db swaps a file in at once, or leaves a marker and a staged copy for the next
 * start while the database is in use. Offer ids serve as labels that show which database is in
 * place, and several error cases also check that the existing data stayed as it was.
 */
#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/upkeep/admin.h"
#include "database/upkeep/bootstrap.h"
#include "database/upkeep/leftovers.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::database {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

// Reduces the actions to their first keys, in the order they were taken. An action must be an
// object with at least one entry, because begin() is dereferenced unchecked.
std::vector<std::string> steps(const StartupActions& result)
{
    std::vector<std::string> names;
    for (const Json& action : result.actions)
        names.push_back(action.begin().key());
    return names;
}

void add_offer(const std::filesystem::path& db_path, const std::string& id, const std::string& customer)
{
    auto db = open_connection(db_path, Access::write);
    execute(db, "INSERT INTO offers (offer_id, customer_name, snapshot_json) VALUES (?, ?, '{}')",
        {id, customer});
}

// Takes several statements in one string, which execute with its bound values is not used for
// here. The temporary connection closes at the end of the line, so the next start finds no writer.
void fill(const std::filesystem::path& db_path, const char* sql)
{
    open_connection(db_path, Access::write).exec(sql);
}

// Sorted by id, so that the expected lists do not depend on the order in which a merge inserted
// the rows.
std::vector<std::string> offers_in(const std::filesystem::path& db_path)
{
    auto db = open_connection(db_path, Access::read);
    std::vector<std::string> ids;
    for (const Json& row : query(db, "SELECT offer_id FROM offers ORDER BY offer_id"))
        ids.push_back(row["offer_id"]);
    return ids;
}

// Gives each test its own data folder and options that point to a program folder in the scratch
// area. The tests that need an older database put it below that folder themselves.
class Startup : public testing::Test {
protected:
    // Builds a database with the current schema and a single offer. The offer's id is what a test
    // later looks for to learn whether this file has been restored or merged.
    std::filesystem::path new_database(const std::string& name, const std::string& offer)
    {
        const auto path = data_.scratch() / name;
        ensure_schema(path);
        add_offer(path, offer, "Kunde");
        return path;
    }

    // Must be declared before options_, whose initialiser already calls data_.scratch().
    test::TemporaryAppData data_;
    StartupOptions options_{.project_root = data_.scratch() / "program"};
};

TEST_F(Startup, PreparesAFreshUserOnceAndKeepsWhatHeChanges)
{
    EXPECT_THAT(steps(bootstrap_appdata(options_)),
        ElementsAre("init_paths", "create_empty_db", "ensure_schema", "seed_resources"));
    const auto companies = get_data_dir() / "firms.json";
    EXPECT_TRUE(list_at(read_json_file(companies).value, "firmen").empty());
    EXPECT_FALSE(std::filesystem::is_empty(get_data_dir() / "presets" / "invoice"));

    // This is not even valid JSON, so the second start would show at once if it rewrote or parsed
    // the user's file. The second list of steps lacks both the creation and the seeding.
    test::write_text(companies, "mine");
    EXPECT_THAT(steps(bootstrap_appdata(options_)), ElementsAre("init_paths", "ensure_schema"));
    EXPECT_EQ(test::read_text(companies), "mine");
    EXPECT_TRUE(startup_warmup(options_).ok);
}

TEST_F(Startup, AdoptsTheDatabaseBesideTheProgramWithoutItsTestRecords)
{
    // The older database is looked for at this path below project_root. No current database exists
    // yet, so its content is taken over whole, apart from the test record.
    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    ensure_schema(legacy);
    add_offer(legacy, "A-1", "Kunde");
    add_offer(legacy, "SANITY-OFFER-1", "Sanity Customer GmbH");
    bootstrap_appdata(options_);
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("A-1"));
    // The first start left a marker, so this one skips the older file even though it still lies
    // there.
    EXPECT_EQ(steps(bootstrap_appdata(options_)).back(), "migration_skipped_marker_exists");
}

TEST_F(Startup, MergesTheRowsThatFitAndLetsExistingOnesWin)
{
    bootstrap_appdata(options_);
    add_offer(get_db_path(), "A-1", "Neu");

    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    // SQLite creates a missing file but no missing folders.
    std::filesystem::create_directories(legacy.parent_path());
    SQLite::Database(from_path(legacy), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE).exec(R"sql(
        CREATE TABLE offers (offer_id TEXT, customer_name TEXT, snapshot_json TEXT, "odd "" column" TEXT);
        INSERT INTO offers VALUES ('A-1', 'Alt', '{}', ''), ('A-2', 'Alt', '{}', '');
        CREATE TABLE customers (customer_id TEXT, name TEXT);
        INSERT INTO customers VALUES ('K-1', 'Anna');
        CREATE TABLE invoices (invoice_id TEXT PRIMARY KEY);
        INSERT INTO invoices VALUES ('1');
        CREATE TABLE invoice_lines (id INTEGER PRIMARY KEY, invoice_id TEXT);
        INSERT INTO invoice_lines VALUES (1, '1'), (2, 'without invoice');
    )sql");
    EXPECT_EQ(steps(bootstrap_appdata(options_)).back(), "migrate_legacy_db");

    auto db = open_connection(get_db_path(), Access::read);
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("A-1", "A-2"));
    // A-1 exists on both sides, and the current row keeps its name; only A-2 is added.
    EXPECT_EQ(query_value(db, "SELECT customer_name FROM offers WHERE offer_id = 'A-1'"), "Neu");
    // The older customer_id has been carried into customer_number.
    EXPECT_EQ(query_value(db, "SELECT name FROM customers WHERE customer_number = 'K-1'"), "Anna");
    EXPECT_EQ(query_value(db, "SELECT group_concat(id) FROM invoice_lines"), "1");
}

TEST_F(Startup, MergesRecordsWithAllThatBelongsToThem)
{
    bootstrap_appdata(options_);
    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    ensure_schema(legacy);
    // K-1 and A-1 are taken here by Berta. The older database uses the same two keys for Anna, so
    // these are different records and not two states of one.
    fill(get_db_path(), R"sql(
        INSERT INTO customers (customer_number, name) VALUES ('K-1', 'Berta');
        INSERT INTO offers (offer_id, customer_name, snapshot_json) VALUES ('A-1', 'Berta', '{}');
        INSERT INTO document_charges (doc_type, doc_id, amount) VALUES ('OFFER', 'A-1', 1);
    )sql");
    // Each row stands for one case: K-1 and A-1 collide, K-2 and A-2 are new, and Dora has no
    // number that could collide. Charges and links hang on the offers by type and id. The invoice
    // tables are replaced by ones with running integer ids, where the invoice number is a separate
    // column.
    fill(legacy, R"sql(
        INSERT INTO customers (customer_number, name) VALUES ('K-1', 'Anna'), ('K-2', 'Carl'), (NULL, 'Dora');
        INSERT INTO offers (offer_id, customer_name, snapshot_json) VALUES
            ('A-1', 'Anna', '{}'), ('A-2', 'Carl', '{}');
        INSERT INTO document_charges (doc_type, doc_id, amount) VALUES ('OFFER', 'A-1', 2), ('OFFER', 'A-2', 3);
        INSERT INTO document_links (link_id, source_doc_type, source_doc_id, target_doc_type, target_doc_id,
            link_type) VALUES ('a', 'OFFER', 'A-1', 'OC', 'B-1', 'x'), ('b', 'OFFER', 'A-2', 'OC', 'B-1', 'x');
        DROP TABLE invoice_lines;
        DROP TABLE invoices;
        CREATE TABLE invoices (id INTEGER PRIMARY KEY, invoice_number TEXT UNIQUE, invoice_date TEXT, total REAL);
        CREATE TABLE invoice_lines (id INTEGER PRIMARY KEY, invoice_id INTEGER REFERENCES invoices (id), total REAL);
        INSERT INTO invoices VALUES (1, 'RE-1', '2020-01-31', 119);
        INSERT INTO invoice_lines VALUES (1, 1, 100);
    )sql");
    bootstrap_appdata(options_);

    auto db = open_connection(get_db_path(), Access::read);
    const auto all = [&](const char* what) { return query_value(db, what); };
    // Anna is missing because K-1 is taken; Dora comes along although her number is NULL.
    EXPECT_EQ(all("SELECT group_concat(name, ' ') FROM customers"), "Berta Carl Dora");
    // Id and amount are joined without a gap: A-1 with 1.0 and A-2 with 3.0. The older charge of 2
    // must not land on Berta's A-1, which merely shares the id.
    EXPECT_EQ(all("SELECT group_concat(doc_id || amount, ' ') FROM document_charges"), "A-11.0 A-23.0");
    EXPECT_EQ(all("SELECT group_concat(link_id) FROM document_links"), "b") << "A-1 is another one here";
    EXPECT_EQ(all("SELECT invoice_number || invoice_date || total FROM invoices"), "RE-12020-01-31119.0");
    // The join proves that the line still points to its invoice after the move, whatever id the
    // invoice has received.
    EXPECT_EQ(all("SELECT count(*) FROM invoice_lines JOIN invoices i ON i.id = invoice_id"), 1);
    // Only the colliding records are named, not the charge and the link that stayed behind with
    // A-1.
    EXPECT_THAT(read_merge_losses().names, ElementsAre("Kunde K-1 Anna", "Angebot A-1"));
    forget_merge_losses();
    EXPECT_TRUE(read_merge_losses().names.empty());

    // The next older database has invoices of the first generation, too, under the same running ids.
    fill(legacy,
        "DELETE FROM invoice_lines; DELETE FROM invoices; DELETE FROM offers; DELETE FROM customers;"
        "INSERT INTO invoices VALUES (1, 'RE-2', '2021-01-31', 238);"
        "INSERT INTO invoice_lines VALUES (1, 1, 200)");
    // A start skips the older database once the marker exists, so the second merge has to be
    // forced.
    bootstrap_appdata({.project_root = options_.project_root, .force_migration = true});
    // RE-2 and its line arrive with id 1, just as RE-1 did before. Had the ids been copied or
    // looked up as they stand, the line of 200 would hang on RE-1 or be lost; the result pairs
    // RE-1 with 100.0 and RE-2 with 200.0.
    EXPECT_EQ(all("SELECT group_concat(invoice_number || l.total, ' ') FROM invoice_lines l"
                  " JOIN invoices i ON i.id = invoice_id"),
        "RE-1100.0 RE-2200.0");
}

TEST_F(Startup, PaymentsComeAlongAndWhatStaysBehindIsCounted)
{
    bootstrap_appdata(options_);
    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    ensure_schema(legacy);
    // The ids are chosen to clash with the older database: profile 1 is Sparkasse here and
    // Volksbank there, and the transaction "both" has id 2 here and id 1 there. Names and
    // fingerprints are what the two sides have in common.
    fill(get_db_path(), R"sql(
        INSERT INTO bank_profiles (id, profile_name, is_default) VALUES (1, 'Sparkasse', 1), (2, 'Volksbank', 0);
        INSERT INTO bank_import_runs (id, file_name, file_hash_sha256) VALUES (1, 'neu', 'a');
        INSERT INTO bank_transactions (id, bank_profile_id, bank_import_run_id, tx_fingerprint, booking_date,
            amount) VALUES (1, 1, 1, 'neu', '2026-01-02', 5), (2, 2, 1, 'both', '2026-01-01', 50);
        INSERT INTO snapshots (doc_type, doc_id, snapshot_id, gross_total, payload_json) VALUES ('INVOICE', 'RE-3', 's', 1, '{}');
    )sql");
    // Link 1 belongs to a transaction known on both sides, link 2 to a new one. Link 3 points to
    // RE-3, which has a gross total of 2 here but 1 in the current database, and link 4 to a
    // document that neither side holds.
    fill(legacy, R"sql(
        INSERT INTO bank_profiles (id, profile_name, is_default) VALUES (1, 'Volksbank', 1), (2, 'Postbank', 0);
        INSERT INTO bank_import_runs (id, file_name, file_hash_sha256) VALUES (1, 'alt', 'b');
        INSERT INTO bank_transactions (id, bank_profile_id, bank_import_run_id, tx_fingerprint, booking_date,
            amount) VALUES (1, 1, 1, 'both', '2026-01-01', 50), (2, 2, 1, 'alt', '2025-01-01', 119);
        INSERT INTO bank_tx_links (id, bank_transaction_id, target_type, target_id, mapped_amount) VALUES
            (1, 1, 'OUTGOING_INVOICE', 'RE-1', 50), (2, 2, 'OUTGOING_INVOICE', 'RE-2', 100),
            (3, 2, 'OUTGOING_INVOICE', 'RE-3', 10), (4, 2, 'INCOMING_DOC', 'e-1', 9);
        INSERT INTO snapshots (doc_type, doc_id, snapshot_id, gross_total, payload_json) VALUES
            ('INVOICE', 'RE-1', '1', 50, '{}'), ('INVOICE', 'RE-2', '2', 119, '{}'), ('INVOICE', 'RE-3', '3', 2, '{}');
        INSERT INTO vendors (vendor_number, name) VALUES ('L-1', 'Holz'), ('L-2', 'Stahl');
        INSERT INTO dunning_cases (invoice_id, stage) VALUES ('RE-2', 1);
    )sql");
    bootstrap_appdata(options_);

    auto db = open_connection(get_db_path(), Access::read);
    // Follows each link through its transaction to profile and import run. "both" keeps the
    // current run "neu" and gains the link to RE-1, while "alt" brings its own profile and run
    // along. Links 3 and 4 do not show up.
    EXPECT_EQ(
        query_value(db,
            "SELECT group_concat(tx_fingerprint || ' ' || profile_name || ' ' || file_name || ' ' || "
            "target_id,"
            " ', ') FROM (SELECT * FROM bank_tx_links l JOIN bank_transactions t ON t.id ="
            " l.bank_transaction_id JOIN bank_profiles p ON p.id = t.bank_profile_id JOIN bank_import_runs r"
            " ON r.id = t.bank_import_run_id ORDER BY target_id)"),
        "both Volksbank neu RE-1, alt Postbank alt RE-2");
    // "neu", "both" and "alt": the shared fingerprint has not been inserted twice.
    EXPECT_EQ(query_value(db, "SELECT count(*) FROM bank_transactions"), 3);
    // The older default, Volksbank, does not become a second default beside the current one.
    EXPECT_EQ(query_value(db, "SELECT group_concat(profile_name) FROM bank_profiles WHERE is_default"),
        "Sparkasse");
    // Vendors and the dunning stage are not merged and are reported as counts, whereas the
    // colliding invoice is reported by its number.
    EXPECT_THAT(read_merge_losses().names,
        ElementsAre("2 Lieferanten", "1 gemahnte Rechnung (die Mahnstufe)", "Rechnung RE-3"));
}

TEST_F(Startup, MakesNoEmptyDatabaseInPlaceOfADamagedOne)
{
    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    std::filesystem::create_directories(legacy.parent_path());
    test::write_text(legacy, "no database");
    EXPECT_ANY_THROW(bootstrap_appdata(options_));
    // The failed adoption must leave this place empty. A new database here would turn the next
    // start into a merge and let the user work on without his old records.
    EXPECT_FALSE(std::filesystem::exists(get_db_path()));
    EXPECT_EQ(find_refused_first_database(options_), legacy);

    // Only this explicit decision lets the next start create an empty database while the damaged
    // file still lies there.
    begin_without_first_database(options_);
    EXPECT_TRUE(find_refused_first_database(options_).empty());
    EXPECT_NO_THROW(bootstrap_appdata(options_));
    EXPECT_TRUE(offers_in(get_db_path()).empty());
}

TEST_F(Startup, TellsOnceThatADamagedOlderDatabaseIsNotMergedAndTriesOn)
{
    bootstrap_appdata(options_);
    add_offer(get_db_path(), "A-1", "Kunde");
    const auto legacy = *options_.project_root / "data" / "sqlite" / "orvedo.db";
    test::write_text(legacy, "no database");
    EXPECT_ANY_THROW(bootstrap_appdata(options_));
    EXPECT_EQ(read_refused_merge(), legacy);
    // Forgetting clears the notice but does not settle the matter: the next start fails on the
    // same file again, yet records no second notice.
    forget_refused_merge();
    EXPECT_ANY_THROW(bootstrap_appdata(options_));
    EXPECT_TRUE(read_refused_merge().empty());

    // Puts a sound file in the damaged one's place. The plain start merges it without
    // force_migration, so the failed attempts have not set the marker.
    std::filesystem::rename(new_database("backup.db", "A-2"), legacy);
    bootstrap_appdata(options_);
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("A-1", "A-2"));
}

TEST_F(Startup, ReportsADamagedDatabaseAndLeavesItAlone)
{
    const std::string damaged(5000, 'x');
    test::write_text(get_db_path(), damaged);
    // startup_warmup turns the failure into ok == false and a step of its own, where
    // bootstrap_appdata lets exceptions through.
    const auto result = startup_warmup(options_);
    EXPECT_FALSE(result.ok);
    EXPECT_THAT(steps(result), testing::Contains("db_warmup_error"));
    // Compared byte for byte, because a damaged file may still be of use for a rescue.
    EXPECT_EQ(test::read_text(get_db_path()), damaged);
}

// Starts each test with a current database that holds the offer "current". As long as that id is
// found, nothing has been restored.
class Administration : public Startup {
protected:
    // The base class is complete by now, so data_ already exists when get_db_path() is used.
    Administration()
    {
        ensure_schema(get_db_path());
        add_offer(get_db_path(), "current", "Kunde");
    }

    // The file that the audit trail of the restored database names.
    static std::string replaced_state()
    {
        auto db = open_connection(get_db_path(), Access::read);
        return as_text(query_value(db,
            "SELECT details_json ->> '$.replaced_state' FROM audit_events"
            " WHERE action = 'database_restored'"));
    }
};

TEST_F(Administration, RestoresAtOnceAfterABackup)
{
    const auto source = new_database("backup.db", "restored");
    const auto result = restore_db(source);
    ASSERT_TRUE(result.ok) << result.error;
    // No other connection is open, so the file can be exchanged while the program runs.
    EXPECT_FALSE(result.restart_required);
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("restored"));
    EXPECT_THAT(offers_in(result.backup_path), ElementsAre("current"));
    EXPECT_EQ(get_db_status().health, "OK");
    EXPECT_EQ(get_db_status().schema_version, "1");
    // The audit entry is written into the restored database and holds only the file name, without
    // its folder.
    EXPECT_EQ(replaced_state(), from_path(result.backup_path.filename()));
}

TEST_F(Administration, NamesAFullDiskInGerman)
{
    const auto folder = get_db_path().parent_path();
    test::on_small_disk(folder, 8, [&] {
        ensure_schema(get_db_path());
        // The schema has to be written first; on a full disk ensure_schema itself would fail.
        test::fill_disk(folder);
        EXPECT_THAT(get_db_status().errors, testing::Contains(testing::HasSubstr("kein Platz mehr")));
    });
}

TEST_F(Administration, QueuesARestoreWhileTheDatabaseIsInUse)
{
    const auto source = new_database("backup.db", "restored");
    {
        auto other = open_connection(get_db_path(), Access::write);
        // IMMEDIATE takes the write lock at once, whereas a deferred transaction would hold none
        // before its first write and the restore would go through. The block ends the transaction
        // and closes the connection, so that the start below finds the database free.
        SQLite::Transaction writing(other, SQLite::TransactionBehavior::IMMEDIATE);
        const auto result = restore_db(source);
        ASSERT_TRUE(result.ok) << result.error;
        EXPECT_TRUE(result.restart_required);
    }
    EXPECT_TRUE(restore_is_pending());
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));

    // The queued restore comes directly after init_paths, ahead of everything that opens the
    // database.
    EXPECT_EQ(steps(bootstrap_appdata(options_))[1], "pending_restore_applied");
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("restored"));
    // The audit entry gives a bare file name, so the folder of the database is put in front.
    EXPECT_THAT(offers_in(get_db_path().parent_path() / to_path(replaced_state())), ElementsAre("current"));
    // Marker and staged copy are both gone; a marker left behind would repeat the restore at the
    // next start and undo later work.
    EXPECT_TRUE(std::filesystem::is_empty(get_migrations_dir()));
    EXPECT_THAT(
        steps(bootstrap_appdata(options_)), testing::Not(testing::Contains("pending_restore_applied")));
}

TEST_F(Administration, TheLastRestoreCounts)
{
    {
        auto other = open_connection(get_db_path(), Access::write);
        SQLite::Transaction writing(other, SQLite::TransactionBehavior::IMMEDIATE);
        // Queued only, because the lock is still held; the second restore below runs after the
        // block and takes effect at once.
        ASSERT_TRUE(restore_db(new_database("first.db", "first")).restart_required);
    }
    ASSERT_TRUE(restore_db(new_database("second.db", "second")).ok);
    // The direct restore has withdrawn the waiting one. Otherwise the following start would put
    // "first" over "second".
    EXPECT_FALSE(restore_is_pending());
    EXPECT_TRUE(std::filesystem::is_empty(get_migrations_dir()));
    bootstrap_appdata(options_);
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("second"));
}

TEST_F(Administration, ClearsWhatAKillHasLeft)
{
    const auto databases = get_db_path().parent_path();
    // Yields the date as it stands in the file names, without hyphens: 2026-01-31 becomes
    // 20260131.
    const auto day = [](int age) { return replace_all(to_iso(add_days(today(), -age)), "-", ""); };
    // Four kinds of leftovers in four places. The second is judged by the date in its name, 31
    // days back, since its file time is not set back below.
    const std::filesystem::path old[] = {databases / "orvedo.restore-0a1b2c3d",
        databases / ("orvedo.db.bak_schema_version_" + day(31) + "_120000"),
        get_db_backup_dir() / "orvedo_backup_x.db.part-0a1b2c3d",
        get_exports_root() / "datev_history" / "EXTF.csv.0a1b2c3d.tmp"};
    // Each of these resembles a leftover but has a reason to stay: the first was written just now,
    // the second is dated 20 days back, the third is named by the marker, and the last lacks the
    // ending that follows ".part" in the temporary names.
    const std::filesystem::path kept[] = {databases / "orvedo.restore-new",
        databases / ("orvedo.db.bak_schema_version_" + day(20) + "_120000"),
        get_migrations_dir() / ("pending_restore_" + day(9) + "_120000.db"),
        get_db_backup_dir() / "Steuer.part"};
    for (const auto& file : old)
        test::write_text(file, "x");
    for (const auto& file : kept)
        test::write_text(file, "x");
    const auto long_ago = std::filesystem::file_time_type::clock::now() - std::chrono::days(40);
    // kept[1] gets an old file time too, which shows that the date in its name decides.
    for (const auto& file : {old[0], old[2], old[3], kept[1], kept[3]})
        std::filesystem::last_write_time(file, long_ago);
    // Without this marker nothing would tell the staged copy from a forgotten one.
    test::write_text(
        get_migrations_dir() / PENDING_RESTORE_MARKER, to_json_line({{"staged_path", from_path(kept[2])}}));
    // The count proves that all four of old are gone, as the loop below finds every file of kept.
    EXPECT_EQ(clear_leftovers(), 4);
    for (const auto& file : kept)
        EXPECT_TRUE(std::filesystem::exists(file)) << file;
}

TEST_F(Administration, TriesAFailedRestoreAgainUntilItIsGivenUp)
{
    const auto staged = new_database("backup.db", "restored");
    // The marker is written by hand, so that the staged file lies outside the folder for queued
    // restores.
    test::write_text(
        get_migrations_dir() / PENDING_RESTORE_MARKER, to_json_line({{"staged_path", from_path(staged)}}));
    auto obstacle = get_db_path();
    // replace_extension changes obstacle itself, which from here on names a folder with a file in
    // it. The restore cannot put its working file there and fails before it touches the database.
    test::write_text(obstacle.replace_extension(".restored.db") / "full", "x");
    EXPECT_THAT(steps(bootstrap_appdata(options_)), testing::Contains("pending_restore_error"));
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));
    // The failure keeps the marker, so the next start would try again.
    EXPECT_TRUE(restore_is_pending());

    std::filesystem::remove_all(obstacle);
    abandon_restore();
    EXPECT_FALSE(restore_is_pending());
    EXPECT_TRUE(std::filesystem::exists(staged)) << "only copies of its own are deleted";
}

TEST_F(Administration, WarnsThatTheBackupOfADamagedDatabaseIsDamaged)
{
    EXPECT_TRUE(create_backup().warnings.empty());
    test::write_text(get_db_path(), std::string(5000, 'x'));
    // A damaged database is still copied, with a warning instead of an exception.
    EXPECT_EQ(create_backup("broken").warnings.size(), 1U);
}

TEST_F(Administration, KeepsTheQueuedRestoreWhoseCopyIsGone)
{
    const auto marker = get_migrations_dir() / PENDING_RESTORE_MARKER;
    test::write_text(marker, R"({"staged_path": "/gone.db"})");
    // The step stands at index 1, right after init_paths, and carries the path of the lost copy.
    EXPECT_EQ(bootstrap_appdata(options_).actions[1]["pending_restore_missing"], "/gone.db");
    // The marker stays, so the loss is not reported once and then forgotten.
    EXPECT_TRUE(std::filesystem::exists(marker));
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));
}

TEST_F(Administration, ReplacesADamagedDatabaseAndKeepsItsBytes)
{
    const std::string damaged(5000, 'x');
    test::write_text(get_db_path(), damaged);
    EXPECT_EQ(get_db_status().health, "ERROR");
    const auto result = restore_db(new_database("backup.db", "restored"));
    ASSERT_TRUE(result.ok) << result.error;
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("restored"));
    // SQLite cannot read this file, so the copy of the replaced state has to be made from its
    // bytes.
    EXPECT_EQ(test::read_text(result.backup_path), damaged);
}

TEST_F(Administration, TakesADamagedCopyOnlyForADamagedDatabase)
{
    const auto source = new_database("backup.db", "restored");
    {
        auto db = open_connection(source, Access::write);
        // 200 rows of 3000 characters fill far more than a hundred pages, so that half of the file
        // can be spoilt while its beginning remains readable.
        for (int i = 0; i < 200; ++i)
            execute(db, "INSERT INTO offers (offer_id, snapshot_json) VALUES (?, ?)",
                {std::to_string(i), std::string(3000, 'x')});
        // In this mode no write-ahead log stays beside the file, so read_text gets the whole
        // database.
        query_value(db, "PRAGMA journal_mode=DELETE");
    }
    auto bytes = test::read_text(source);
    // Starts at the middle, rounded down to a page of 4096 bytes: 165 pages are 675840 bytes,
    // divided by 8192 gives 82, so the first spoilt page begins at 335872. The first 600 bytes of
    // each page are overwritten and the length stays the same. The file header lies in the
    // untouched half.
    for (size_t at = bytes.size() / 8192 * 4096; at < bytes.size(); at += 4096)
        bytes.replace(at, 600, 600, 'z');
    test::write_text(source, bytes);

    auto result = restore_db(source);
    EXPECT_FALSE(result.ok);
    // While the current database is sound, the damage cannot be accepted even on request.
    EXPECT_FALSE(result.damage_may_be_accepted);
    EXPECT_THAT(result.error, StartsWith("Die Datei ist beschädigt"));
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));

    test::write_text(get_db_path(), "no database");
    result = restore_db(source);
    EXPECT_FALSE(result.ok);
    // Now that the current database is unreadable, a partly readable copy may be better than
    // nothing, but the caller has to ask for it with DamagedCopy::accept.
    EXPECT_TRUE(result.damage_may_be_accepted);
    EXPECT_TRUE(restore_db(source, DamagedCopy::accept).ok);
    // The same size shows that the damaged copy arrived in full and was not cut off at the first
    // bad page.
    EXPECT_EQ(test::read_text(get_db_path()).size(), bytes.size());
    // Neither the two refusals nor the accepted restore may leave a working file beside the
    // database.
    for (const auto& file : std::filesystem::directory_iterator(get_db_path().parent_path()))
        EXPECT_THAT(file.path().filename().string(), Not(testing::HasSubstr("restore-")));
}

TEST_F(Administration, RunsNothingThatABackupBrings)
{
    const auto source = data_.scratch() / "backup.db";
    // One trigger has a name of its own, the other is called trg_suppliers_id; neither may survive
    // because of its name. The suppliers table has no id column yet.
    SQLite::Database(from_path(source), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE).exec(R"sql(
        CREATE TABLE suppliers (name TEXT, iban TEXT);
        CREATE TABLE offers (offer_id TEXT);
        CREATE VIEW totals AS SELECT 1;
        CREATE TRIGGER own AFTER INSERT ON suppliers BEGIN UPDATE suppliers SET iban = 'stranger'; END;
        CREATE TRIGGER trg_suppliers_id AFTER INSERT ON suppliers BEGIN UPDATE suppliers SET iban = 'stranger'; END;
    )sql");
    const auto result = restore_db(source);
    ASSERT_TRUE(result.ok) << result.error;
    auto db = open_connection(get_db_path(), Access::write);
    db.exec("INSERT INTO suppliers (name, iban) VALUES ('Meine Firma', 'mine')");
    // The 1 shows that the upgraded table has an id that fills itself, and "mine" that no trigger
    // from the backup has replaced the IBAN.
    EXPECT_EQ(query_value(db, "SELECT id || iban FROM suppliers"), "1mine");
    EXPECT_EQ(query_value(db, "SELECT count(*) FROM sqlite_master WHERE type = 'view'"), 0);

    // Restored once more, the upgraded file still numbers its rows.
    const auto again = data_.scratch() / "again.db";
    copy_database(get_db_path(), again);
    ASSERT_TRUE(restore_db(again).ok);
    auto restored = open_connection(get_db_path(), Access::write);
    restored.exec("INSERT INTO suppliers (name) VALUES ('Zweite')");
    // "Meine Firma" already holds 1. The numbering must therefore survive the removal of what the
    // file brought along.
    EXPECT_EQ(query_value(restored, "SELECT id FROM suppliers WHERE name = 'Zweite'"), 2);
}

TEST_F(Administration, RefusesAViewInATablesPlace)
{
    const auto source = new_database("backup.db", "restored");
    // A view can be queried like a table and would answer with an IBAN of its own choosing, so its
    // name alone must not satisfy the schema check.
    open_connection(source, Access::write)
        .exec("DROP TABLE suppliers; CREATE VIEW suppliers AS SELECT 'stranger' AS iban");
    EXPECT_THAT(restore_db(source).error, testing::HasSubstr("suppliers"));
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));
}

TEST_F(Administration, JudgesAFileBeforeRestoringIt)
{
    // One known table is enough for a warning that lists the missing ones; a file with none of
    // them is an error, as with foreign.
    const auto partial = data_.scratch() / "partial.db";
    SQLite::Database(from_path(partial), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE)
        .exec("CREATE TABLE snapshots (id)");
    const auto foreign = data_.scratch() / "foreign.db";
    SQLite::Database(from_path(foreign), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE)
        .exec("CREATE TABLE songs (id)");
    const auto letter = data_.scratch() / "letter.txt";
    // Begins like a database, but in a real SQLite header a zero byte follows the 3, not a blank.
    test::write_text(letter, "SQLite format 3 is nice");

    EXPECT_THAT(
        validate_db_file(partial).warnings, ElementsAre("Fehlende Tabellen: offers, order_confirmations"));
    struct {
        std::filesystem::path path;
        const char* error;
    } cases[] = {{data_.scratch() / "none", "Datei nicht gefunden: "}, {data_.scratch(), "Kein Datei-Pfad: "},
        {letter, "Datei ist keine SQLite-Datenbank."}, {foreign, "Schema unvollständig"}};
    // The messages are compared by their beginning, as some go on after the colon. restore_db must
    // refuse what validate_db_file refuses, and leave the current database in place.
    for (const auto& [path, error] : cases) {
        EXPECT_THAT(validate_db_file(path).error, StartsWith(error));
        EXPECT_FALSE(restore_db(path).ok) << path;
    }
    EXPECT_THAT(offers_in(get_db_path()), ElementsAre("current"));
}

}
}
