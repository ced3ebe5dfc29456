/*
 * Runs the schema gate against database files in a temporary folder and checks what it creates,
 * completes, moves aside or refuses. A test starts with a missing file, a foreign one or an old
 * database written as plain SQL, calls ensure_schema, and then looks at the file through a
 * connection of its own. The result of the call names the created tables, the altered tables and
 * the warnings; some warnings carry a path or table name after a colon, which the tests use to
 * find the moved rows. The migration tests read the whole content before and after and compare the
 * two, so that a lost row or value shows up.
 */
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/safe_path.h"
#include "support/app_data.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::database {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

// GoogleTest builds a new fixture for each test, so the file of one test is not seen by the next.
class SchemaGate : public testing::Test {
protected:
    // A database as a former version has left it.
    void write_old_database(const std::string& sql)
    {
        // SQLite creates a missing file but not a missing folder, and path_ lies in a folder that
        // does not exist yet.
        std::filesystem::create_directories(path_.parent_path());
        SQLite::Database db(from_path(path_), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        db.exec(sql);
    }

    SQLite::Database open() { return open_connection(path_, Access::write); }

    // Must stay above path_, whose initializer already asks data_ for the folder.
    test::TemporaryAppData data_;
    // The umlaut in the folder name makes each test also check that paths survive the conversion
    // to text and back.
    std::filesystem::path path_ = data_.scratch() / "Büro" / "orvedo.db";
};

TEST_F(SchemaGate, CreatesEverythingOnceAndThenChangesNothing)
{
    // Neither the file nor its folder exists yet, so this call has to make both.
    const auto created = ensure_schema(path_);
    EXPECT_EQ(created.created_tables.size(), 34u);
    EXPECT_EQ(created.created_tables.front(), "schema_version");
    EXPECT_EQ(created.created_tables.back(), "einvoice_additions");
    // Even a new database passes through the later alterations: these seven tables are created
    // first and then changed in the same run.
    EXPECT_THAT(created.altered_tables,
        ElementsAre("schema_version", "app_meta", "datev_export_items", "snapshots", "offers",
            "order_confirmations", "series_runs"));
    EXPECT_THAT(created.warnings, IsEmpty());

    auto db = open();
    EXPECT_EQ(query_value(db, "SELECT version FROM schema_version WHERE id = 1"), "1");
    // SQLite appends an added column at the end, so the last name shows that the alteration of
    // series_runs has arrived.
    EXPECT_EQ(column_names(db, "series_runs").back(), "period_key");
    EXPECT_EQ(query_value(db, "PRAGMA foreign_key_check"), nullptr);
    const auto id = get_db_instance_id(path_);
    EXPECT_EQ(id.size(), 36u);

    // Another process has not seen the file yet and checks it in full.
    const auto copy = data_.scratch() / "copy.db";
    // The copy has a path that the gate has not met in this process, so an earlier result for
    // path_ cannot answer for it. The id travels inside the file and must stay the same.
    copy_database(path_, copy);
    const auto checked = ensure_schema(copy);
    EXPECT_THAT(checked.created_tables, IsEmpty());
    EXPECT_THAT(checked.altered_tables, IsEmpty());
    EXPECT_EQ(get_db_instance_id(copy), id);
}

TEST_F(SchemaGate, LooksAgainWhenTheSchemaOrTheFileHasChanged)
{
    ensure_schema(path_);
    // The table vanishes behind the back of the gate, through another connection. The next call
    // must not rely on its first check, and must report just the one table it had to replace.
    open().exec("DROP TABLE settings");
    EXPECT_THAT(ensure_schema(path_).created_tables, ElementsAre("settings"));

    std::filesystem::remove(path_);
    // A write-ahead log left behind would belong to the deleted database and not to the new one.
    // If SQLite has already cleared it away, remove returns false and does not throw.
    std::filesystem::remove(path_.string() + "-wal");
    EXPECT_EQ(ensure_schema(path_).created_tables.size(), 34u);
}

TEST_F(SchemaGate, NeverLowersTheVersionOfANewerProgram)
{
    ensure_schema(path_);
    // Version 12 is above the 1 that this program writes. The additional table changes the schema
    // too, which gives the gate a reason to look again instead of trusting its first check.
    open().exec("UPDATE schema_version SET version = '12'; CREATE TABLE of_the_newer_program (id)");
    ensure_schema(path_);
    auto db = open();
    EXPECT_EQ(query_value(db, "SELECT version FROM schema_version"), "12");
}

TEST_F(SchemaGate, KeepsSharedFilesOutOfTheWriteAheadLog)
{
    struct {
        Journal journal;
        const char* mode;
    } cases[] = {{Journal::local, "wal"}, {Journal::shared, "delete"}, {Journal::local, "wal"}};
    // One file goes through the three cases in turn, so the mode must change in both directions,
    // even when the schema is already complete and there is nothing to create.
    for (const auto& [journal, mode] : cases) {
        ensure_schema(path_, journal);
        auto db = open();
        EXPECT_EQ(query_value(db, "PRAGMA journal_mode"), mode);
    }
}

TEST_F(SchemaGate, CreatesNothingWhenOnlyAskedForTheId)
{
    // Asking for the id of a missing file fails and must not leave an empty database behind;
    // ensure_db_instance_id below is the call that may create one.
    EXPECT_THROW(get_db_instance_id(path_), SQLite::Exception);
    EXPECT_FALSE(std::filesystem::exists(path_));
    EXPECT_EQ(get_db_instance_id({}), "");
    const auto id = ensure_db_instance_id(path_);
    EXPECT_EQ(id, get_db_instance_id(path_));
}

TEST_F(SchemaGate, RefusesAFileThatIsNoDatabaseAndLeavesItAlone)
{
    const std::string foreign(5000, 'x');
    test::write_text(path_, foreign);
    // SQLite reads the header only on first use, not on opening, so the error comes from the first
    // access. The file must still be the same byte for byte afterwards.
    EXPECT_THROW(ensure_schema(path_), SQLite::Exception);
    EXPECT_EQ(test::read_text(path_), foreign);
}

TEST_F(SchemaGate, LetsNobodyChangeTheAuditTrail)
{
    ensure_schema(path_);
    auto db = open();
    db.exec("INSERT INTO audit_events (ts_utc, action, entity_id, host, os_user) VALUES ('t', 'a', '1', 'h', "
            "'u')");
    // The statements go straight to SQLite, so the refusal has to come from the database itself
    // and not from the program. Inserting stays possible, as the line before shows.
    EXPECT_THROW(db.exec("UPDATE audit_events SET action = 'b'"), SQLite::Exception);
    EXPECT_THROW(db.exec("DELETE FROM audit_events"), SQLite::Exception);
    EXPECT_EQ(query_value(db, "SELECT action FROM audit_events"), "a");
}

using Content = std::map<std::string, std::vector<Json>>;

Content content_of(const std::filesystem::path& path)
{
    // Reads every table except those with SQLite's own prefix into a map from table name to rows.
    // The names come from the file, which is why they are quoted before they go into the SELECT.
    auto db = open_connection(path, Access::read);
    Content content;
    for (const Json& table :
        query(db, "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"))
        content[table["name"]]
            = query(db, "SELECT * FROM " + database::quoted(table["name"].get<std::string>()));
    return content;
}

// Values may have been added where there was none, nothing else.
bool still_holds(const Json& row, const Json& former)
{
    // The later row comes first, the former one second. A former NULL or empty value accepts
    // whatever is there now; another value must be found unchanged under the same column. A column
    // that has disappeared reads as null and therefore fails if it had held something.
    return std::all_of(former.items().begin(), former.items().end(), [&](const auto& member) {
        return member.value().is_null() || member.value() == ""
            || row.value(member.key(), Json()) == member.value();
    });
}

void expect_no_row_lost(const Content& before, const Content& after)
{
    // Walks through the former tables, so new tables are ignored, while at() throws for one that
    // is gone. The order of the rows does not matter.
    for (const auto& [table, rows] : before) {
        const auto& now = after.at(table);
        // A failed ASSERT leaves just this function, not the calling test, and needs it to return
        // void.
        ASSERT_EQ(now.size(), rows.size()) << table;
        for (const Json& row : rows)
            EXPECT_TRUE(std::any_of(
                now.begin(), now.end(), [&](const Json& other) { return still_holds(other, row); }))
                << table << ": " << row;
    }
}

TEST_F(SchemaGate, MovesAHistoryOfVersionsAside)
{
    // The old schema_version has a row for each upgrade and no id, while the present one is read
    // with id = 1, so it cannot be completed in place.
    write_old_database(R"sql(
        CREATE TABLE schema_version (version TEXT, applied_date TEXT);
        INSERT INTO schema_version VALUES ('0.8', '2022-01-01'), ('0.9', '2023-01-01');
        CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT);
        INSERT INTO settings VALUES ('language', 'de');
    )sql");
    auto before = content_of(path_);
    const auto result = ensure_schema(path_);
    // The order matters below: the first warning names the backup, the second the table that
    // received the old rows. ASSERT stops the test before a missing entry is accessed.
    ASSERT_THAT(result.warnings,
        ElementsAre(StartsWith("db_backup_created:"), StartsWith("schema_version_migrated_from:")));

    // Cuts at the first colon only, so a path that contains further colons stays whole.
    const auto value = [](const std::string& warning) { return warning.substr(warning.find(':') + 1); };
    const auto backup = to_path(value(result.warnings[0]));
    EXPECT_THAT(from_path(backup), StartsWith(from_path(path_) + ".bak_schema_version_"));
    expect_no_row_lost(before, content_of(backup));

    auto after = content_of(path_);
    EXPECT_EQ(after.at("schema_version").size(), 1u);
    // The old rows now live under another name. Putting them back under the former name in the map
    // lets the comparison find 0.8 and 0.9 again.
    after["schema_version"] = after.at(value(result.warnings[1]));
    expect_no_row_lost(before, after);
}

TEST_F(SchemaGate, CompletesOldMasterDataAndLeavesOldInvoicesAsTheyAre)
{
    write_old_database(R"sql(
        CREATE TABLE customers (customer_id TEXT, name TEXT, zip TEXT);
        INSERT INTO customers VALUES ('K-1', 'Müller', '01067'), ('K-2', 'Özdemir', ''), (NULL, 'Ohne Nummer', '1');
        CREATE TABLE suppliers (id INTEGER PRIMARY KEY, name TEXT);
        INSERT INTO suppliers VALUES (7, 'Meine Firma');
        CREATE TABLE invoices (id INTEGER PRIMARY KEY, number TEXT, total REAL);
        INSERT INTO invoices VALUES (1, 'RE-1', 119.0), (2, 'RE-2', 11.9);
        CREATE TABLE incoming_documents (id TEXT PRIMARY KEY, invoice_number TEXT);
        INSERT INTO incoming_documents VALUES ('e1', '4711');
    )sql");
    const auto before = content_of(path_);
    EXPECT_THAT(ensure_schema(path_).warnings, IsEmpty());
    expect_no_row_lost(before, content_of(path_));

    auto db = open();
    // The old table had no id. The rows are numbered 1 to 3 in the order of their insertion, and
    // customer_id supplies customer_number; the missing number of the third stays NULL.
    const auto customers = query(db, "SELECT id, customer_number, is_deleted FROM customers ORDER BY id");
    EXPECT_EQ(customers[1], (Json{{"id", 2}, {"customer_number", "K-2"}, {"is_deleted", 0}}));
    EXPECT_EQ(customers[2]["customer_number"], nullptr);
    db.exec("INSERT INTO customers (name) VALUES ('Neu')");
    // The next id must follow the three given out by the migration, without the insert naming one.
    EXPECT_EQ(query_value(db, "SELECT id FROM customers WHERE name = 'Neu'"), 4);

    EXPECT_THAT(column_names(db, "invoices"), ElementsAre("id", "number", "total"));
    // With foreign keys switched on, a delete makes SQLite check the references to this table, and
    // one that did not fit its old columns would raise an error here.
    EXPECT_EQ(execute(db, "DELETE FROM invoices WHERE id = 2"), 1);
    // SQLite cannot add a column to a filled table with the current time as its default, so
    // created_at has to be filled in for old rows in a step of its own.
    const auto incoming = query_row(db, "SELECT source_type, status, created_at FROM incoming_documents");
    EXPECT_EQ(incoming["source_type"], "OTHER_FILE");
    EXPECT_EQ(incoming["status"], "CAPTURED");
    EXPECT_FALSE(incoming["created_at"].is_null());
}

TEST_F(SchemaGate, GivesOldDocumentsTheirNewKeys)
{
    // Both links join offer 43 to invoice 42 with the same type, so only one may stay. The active
    // link a is kept although b was updated later.
    write_old_database(R"sql(
        CREATE TABLE snapshots (id INTEGER PRIMARY KEY, doc_type TEXT, payload_json TEXT);
        INSERT INTO snapshots VALUES (42, 'INVOICE', '{}'), (43, 'OFFER', '{}');
        CREATE TABLE document_allowances (id INTEGER PRIMARY KEY, invoice_id INTEGER, amount REAL);
        INSERT INTO document_allowances VALUES (1, 42, 5.0);
        CREATE TABLE document_links (link_id TEXT PRIMARY KEY, source_doc_type TEXT, source_doc_id TEXT,
            target_doc_type TEXT, target_doc_id TEXT, link_type TEXT, is_active INTEGER, updated_at TEXT);
        INSERT INTO document_links VALUES ('a', 'OFFER', '43', 'INVOICE', '42', 'converted', 1, '2024-01-01'),
            ('b', 'OFFER', '43', 'INVOICE', '42', 'converted', 0, '2024-02-01');
    )sql");
    auto before = content_of(path_);
    const auto result = ensure_schema(path_);
    ASSERT_THAT(result.warnings, ElementsAre(StartsWith("document_links_duplicates_moved_to:")));

    auto after = content_of(path_);
    const auto& aside = after.at(result.warnings[0].substr(result.warnings[0].find(':') + 1));
    // Joins the kept and the moved links again, as the two together must give the former table.
    after["document_links"].insert(after["document_links"].end(), aside.begin(), aside.end());
    expect_no_row_lost(before, after);
    EXPECT_EQ(aside[0]["link_id"], "b");
    // Without a document number the running number 42 becomes the key, now as text. The allowance
    // follows from its invoice_id 42 to the same key.
    EXPECT_EQ(after["snapshots"][0]["snapshot_id"], "42");
    EXPECT_EQ(after["snapshots"][0]["doc_id"], "42");
    EXPECT_EQ(after["document_allowances"][0]["doc_type"], "INVOICE");
    EXPECT_EQ(after["document_allowances"][0]["doc_id"], "42");
}

TEST_F(SchemaGate, CallsOldDocumentsByTheirNumbers)
{
    // 57 was given twice: both keep their running numbers, and so does the one that is called like them.
    write_old_database(R"sql(
        CREATE TABLE snapshots (id INTEGER PRIMARY KEY, doc_type TEXT, document_number TEXT, payload_json TEXT);
        INSERT INTO snapshots VALUES (200, 'INVOICE', 'RE-7', '{}'), (7, 'OFFER', '200', '{}'),
            (57, 'INVOICE', '57', '{}'), (58, 'INVOICE', '57', '{}'), (59, 'INVOICE', '58', '{}'),
            (60, 'INVOICE', '61', '{}'), (61, 'INVOICE', '62', '{}'), (62, 'INVOICE', '', '{}');
        CREATE TABLE document_charges (id INTEGER PRIMARY KEY, invoice_id INTEGER, amount REAL);
        INSERT INTO document_charges VALUES (1, 200, 5.0), (2, 58, 5.0);
        CREATE TABLE dunning_cases (id INTEGER PRIMARY KEY, invoice_id INTEGER UNIQUE NOT NULL);
        INSERT INTO dunning_cases VALUES (1, 200), (2, 57);
    )sql");
    EXPECT_THAT(ensure_schema(path_).warnings, IsEmpty());
    auto db = open();
    // RE-7 is unique and replaces 200. The numbers 200, 58, 61 and 62 are also running numbers of
    // other rows, so the documents that bear them keep their own: 60 stays 60 and does not become
    // 61. The sorted subquery gives group_concat a fixed order.
    EXPECT_EQ(query_value(db,
                  "SELECT group_concat(id || '=' || doc_id, ' ') FROM (SELECT * FROM snapshots ORDER BY id)"),
        "7=200 57=57 58=58 59=59 60=60 61=61 62=62 200=RE-7");
    EXPECT_EQ(
        query_value(db, "SELECT group_concat(doc_id, ' ') FROM (SELECT * FROM document_charges ORDER BY id)"),
        "RE-7 58");
    // Here invoice_id itself takes the new key, as it must still point to the renamed invoice.
    // Joined as text, it does not matter whether 57 is stored as a number.
    EXPECT_EQ(query_value(
                  db, "SELECT group_concat(invoice_id, ' ') FROM (SELECT * FROM dunning_cases ORDER BY id)"),
        "RE-7 57");
}

TEST_F(SchemaGate, ReportsDocumentsWhoseKeysStayUnclear)
{
    // Two invoices share doc_id 1, which no unique index can accept, and the third has nothing to
    // derive a key from. The gate reports this and leaves the rows in place instead of failing.
    write_old_database(R"sql(
        CREATE TABLE snapshots (doc_type TEXT, document_number TEXT, doc_id TEXT, payload_json TEXT);
        INSERT INTO snapshots VALUES ('INVOICE', 'RE-1', '1', '{}'), ('INVOICE', 'RE-2', '1', '{}'), ('INVOICE', '', '', '{}');
    )sql");
    const auto before = content_of(path_);
    EXPECT_THAT(ensure_schema(path_).warnings,
        ElementsAre("snapshots_backfill_incomplete", "snapshots_unique_index_conflict",
            "snapshots_unique_index_conflict"));
    expect_no_row_lost(before, content_of(path_));
}

}
}
