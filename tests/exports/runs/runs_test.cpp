/*
 * Checks what surrounds an export run: its period and file names, the traces it leaves, and how
 * past runs and stored documents are found again. ExportProtocolWriter writes a run to log files,
 * a local JSON history and, where writing is allowed, the database with its audit events.
 * ExportHistoryService goes the other way and merges database rows, the history and export folders
 * into one list. The fixture gives both the same database, and the history lies under the exports
 * root, so a test can write with one and read with the other.
 */
#include "database/schema_gate.h"
#include "database/write_permit.h"
#include "exports/runs/export_period.h"
#include "exports/runs/export_service.h"
#include "exports/runs/file_names.h"
#include "exports/runs/history.h"
#include "exports/runs/protocol.h"
#include "exports/runs/stored_files.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "sales/files/artifact_store.h"
#include "support/store_fixture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::exports {

using testing::ElementsAre;
using testing::HasSubstr;

namespace fs = std::filesystem;

TEST(ExportPeriod, ReadsBothWaysToWriteADateAndRefusesTheRest)
{
    // An empty last day is accepted, so a period may be open at one end.
    EXPECT_EQ(first_day(read_period("01.04.2026", "")), "2026-04-01");
    EXPECT_EQ(last_day(read_period("2026-04-01", " 30.04.2026 ")), "2026-04-30");
    // Refused are a day that April does not have, a word that is no date, and a first day after
    // the last; the last case also mixes both spellings.
    for (const auto& [first, last] :
        {std::pair("31.04.2026", ""), {"", "bald"}, {"2026-05-01", "30.04.2026"}})
        EXPECT_THROW(read_period(first, last), ExportError) << first << " " << last;
}

TEST(ExportPeriod, HoldsBothItsDaysWhateverTheHour)
{
    // Only the day counts: 23:59:59 on the last day is still inside, although as plain text it
    // sorts after 2026-04-30. A document without a date belongs to no period.
    const auto april = read_period("2026-04-01", "2026-04-30");
    const std::pair<const char*, bool> cases[] = {{"2026-04-01", true}, {"2026-04-30T23:59:59", true},
        {"30.04.2026", true}, {"2026-05-01", false}, {"2026-03-31T10:00", false}, {"", false}};
    for (const auto& [date, inside] : cases)
        EXPECT_EQ(is_in_period(april, date), inside) << date;
}

TEST(ExportNames, AreSafeForEveryFileSystem)
{
    // Colon, tab and slash become underscores, runs of spaces shrink to one, and spaces and dots
    // at the ends go. The last text has 130 characters and is shortened; the dot after the 119 x
    // must not remain at the end of the result.
    const std::pair<std::string, std::string> cases[] = {{" a:b\tc  d. ", "a_b_c d"}, {"...", ""},
        {"RE 2026/1", "RE 2026_1"}, {std::string(119, 'x') + ".yyyyyyyyyy", std::string(119, 'x')}};
    for (const auto& [text, name] : cases)
        EXPECT_EQ(safe_filename(text), name);
}

TEST(ExportNames, KeepDocumentsOfOneNumberApart)
{
    // One registry serves the whole test, so each expectation depends on the names taken before
    // it.
    NameRegistry names;
    EXPECT_EQ(choose_export_basename("RE-1", "a", "", names), "RE-1");
    const auto second = choose_export_basename("RE-1", "b", "", names);
    // The hash comes from the arguments and not from a counter, so the suffix does not depend on
    // how many documents were named before.
    EXPECT_EQ(second, "RE-1__" + short_hash("b||RE-1"));
    // Names that differ only in case count as taken, since some file systems treat them as one
    // file. The hash still uses the spelling given here.
    EXPECT_EQ(choose_export_basename("re-1", "b", "", names), "re-1__" + short_hash("b||re-1"));
    // The same document again finds its hashed name taken as well and falls back to a counter.
    EXPECT_EQ(choose_export_basename("RE-1", "b", "", names), second + "-2");
    EXPECT_EQ(choose_export_basename("", "", "", names), "document");
    EXPECT_EQ(names.take_file("Plan.pdf"), "Plan.pdf");
    // The counter goes before the extension, so the file keeps its type.
    EXPECT_EQ(names.take_file("Plan.pdf"), "Plan (2).pdf");
}

class ExportRunsTest : public database::StoreTest {
protected:
    ExportSource source(bool may_write = true)
    {
        // Opens a store of its own on the fixture's database file, so rows written through the
        // source show up in the fixture's queries.
        auto store = std::make_shared<database::SQLiteStore>(store_.db_path());
        auto documents
            = std::make_shared<sales::SalesRepository>(sales::SalesBinding{.db_path = store_.db_path()});
        return open_export_source(store, documents, may_write);
    }
    // A finished run without id or checksum. The target need not exist, because writing the
    // protocol only records its path.
    ExportReport idea_run() const
    {
        return {.export_type = "IDEA",
            .period = read_period("2026-04-01", "2026-04-30"),
            .records_count = 3,
            .target = "/x/IDEA"};
    }
    fs::path history_file() const { return get_exports_root() / "export_history.json"; }
};

TEST_F(ExportRunsTest, LeavesItsRunInFourPlaces)
{
    const auto files = ExportProtocolWriter(source()).write_protocol(idea_run());

    const auto protocol = read_json_file(files.json_path).value;
    EXPECT_EQ(text_at(protocol, "period.to"), "2026-04-30");
    const auto text = test::read_text(files.txt_path);
    EXPECT_THAT(text, HasSubstr("Zeitraum:      2026-04-01 bis 2026-04-30\n"));
    // The run has no checksum; the text protocol shows a dash instead of an empty field.
    EXPECT_THAT(text, HasSubstr("Prüfsumme:     -\n"));
    EXPECT_EQ(text_at(read_json_file(history_file()).value.at(0), "id"), files.export_id);
    EXPECT_EQ(select("SELECT target_path FROM export_runs").at(0)["target_path"], "/x/IDEA");
    // The newest audit event must belong to the run, so nothing else may be logged after
    // write_protocol.
    EXPECT_EQ(newest_audit()["details"], (Json{{"records", 3}, {"status", "SUCCESS"}, {"type", "IDEA"}}));

    // The database row and the history entry describe one run, so they must merge into a single
    // item whose source names both.
    const auto runs = ExportHistoryService(store_.db_path()).list_export_runs();
    ASSERT_EQ(runs.size(), 1U);
    EXPECT_EQ(runs[0].source, "database(export_runs) + history_json (local)");
    EXPECT_EQ(runs[0].export_log_json_path, files.json_path.string());
}

TEST_F(ExportRunsTest, CountsAFolderAsTheRunThatHasWrittenIt)
{
    const auto root = data_.scratch() / "exporte";
    for (const auto* name : {"IDEA_1", "IDEA_2"})
        test::write_text(root / name / "manifest.json", R"({"export_mode": "IDEA_PRUEFDATEN"})");
    auto run = idea_run();
    // Set by hand so the list can be compared with a known id; left empty, the writer finds one
    // itself and returns it in export_id.
    run.export_id = "run";
    run.target = root / "IDEA_1";
    ExportProtocolWriter(source()).write_protocol(run);
    // The trailing slash must not keep the folders found below this directory from matching the
    // target stored with the run.
    const ExportHistoryService history(store_.db_path(), {{"default_export_dir", root.string() + "/"}});
    std::vector<std::string> ids;
    for (const auto& each : history.list_export_runs())
        ids.push_back(each.export_id);
    // IDEA_1 is the target of the recorded run and is not listed a second time. IDEA_2 has no
    // record and appears under its folder name.
    EXPECT_THAT(ids, testing::UnorderedElementsAre("run", "IDEA_2"));
}

TEST_F(ExportRunsTest, WithoutTheRightToWriteLeavesTheDatabaseAlone)
{
    ExportProtocolWriter(source(false)).write_protocol(idea_run());
    // The local history is written all the same, so the run is not lost.
    EXPECT_EQ(read_json_file(history_file()).value.size(), 1U);
    EXPECT_TRUE(select("SELECT 1 FROM export_runs").empty());
    EXPECT_TRUE(select("SELECT 1 FROM audit_events WHERE action = 'export_run'").empty());
}

// An administrator may take the lock while a long export runs.
TEST_F(ExportRunsTest, LeavesNothingInATeamsDatabaseOnceTheRightIsGone)
{
    // The source was opened with the right to write and keeps saying so; only the permit set below
    // refuses. It therefore has to be asked at the time of writing, not just when the source is
    // opened.
    auto team = source();
    const auto path = data_.scratch() / "team.db";
    database::create_shared_database(path);
    team.store = std::make_shared<database::SQLiteStore>(path, database::StoreOptions{.shared_mode = true});
    const auto rows = [&](const char* table) {
        auto db = team.store->conn_readonly_fast();
        return database::query(db, std::string("SELECT 1 FROM ") + table).size();
    };
    // Counted beforehand, so the checks hold whatever events a newly created shared database
    // already contains.
    const auto events = rows("audit_events");
    bool allowed = false;
    // The permit reads a local variable by reference. It must be taken back before the test ends,
    // or later writes would call it with a dead reference.
    database::set_write_permit([&](const fs::path&) { return allowed; });
    ExportProtocolWriter(team).write_protocol(idea_run());
    // Neither the row nor its audit event may remain: one without the other would make the log
    // contradict the table.
    EXPECT_EQ(rows("export_runs"), 0U);
    EXPECT_EQ(rows("audit_events"), events);
    EXPECT_EQ(read_json_file(history_file()).value.size(), 1U);
    allowed = true;
    ExportProtocolWriter(team).write_protocol(idea_run());
    database::set_write_permit({});
    EXPECT_EQ(rows("export_runs"), 1U);
    EXPECT_EQ(rows("audit_events"), events + 1);
}

TEST_F(ExportRunsTest, KeepsTheNewestThousandRunsAndADamagedHistory)
{
    // The history is already full with 1000 entries. The new run goes to the front and one of the
    // old ones drops out, so the size stays the same.
    write_json_file(history_file(), Json(std::vector<Json>(1000, {{"id", "alt"}})));
    ExportProtocolWriter(source()).write_protocol(idea_run());
    const auto history = read_json_file(history_file()).value;
    EXPECT_EQ(history.size(), 1000U);
    EXPECT_EQ(text_at(history[0], "type"), "IDEA");

    // JSON cut off in the middle, as after an interrupted write. The next run starts a new history
    // with one entry, and the damaged file is kept beside it under a name with .damaged- in it.
    test::write_text(history_file(), "[{\"id\": \"abgeschn");
    ExportProtocolWriter(source()).write_protocol(idea_run());
    EXPECT_EQ(read_json_file(history_file()).value.size(), 1U);
    int kept = 0;
    for (const auto& entry : fs::directory_iterator(get_exports_root()))
        kept += entry.path().filename().string().find(".damaged-") != std::string::npos;
    EXPECT_EQ(kept, 1);
}

TEST_F(ExportRunsTest, FindsTheFilesOfADatevRunButNoForeignZip)
{
    // The stored report path leads to a folder that does not exist, as after a move. The file must
    // be found by its name in the run's own history folder.
    run("INSERT INTO datev_export_runs (export_id, batch_id, created_at, mode, status, csv_path, report_path)"
        " VALUES ('D1', 'B1', '2026-05-14T10:00:00', 'FULL', 'SUCCESS', ?, '/weg/April_export_report.json')",
        {(data_.scratch() / "April.csv").string()});
    // Lies right beside the CSV path of the run but does not share its name April, so it must not
    // be offered as the run's ZIP.
    test::write_text(data_.scratch() / "anderer Mandant.zip", "PK");
    const auto own = get_exports_root() / "datev_history" / "D1";
    test::write_text(own / "April_export_report.json", "{}");
    test::write_text(own / "April.zip", "PK");

    const auto runs = ExportHistoryService(store_.db_path()).list_export_runs();
    ASSERT_EQ(runs.size(), 1U);
    EXPECT_EQ(runs[0].export_type, "FULL");
    EXPECT_EQ(runs[0].report_path, (own / "April_export_report.json").string());
    EXPECT_EQ(runs[0].zip_path, (own / "April.zip").string());
    // A limit of 0 still returns the run, and the row count that the insert left out reads as 0.
    EXPECT_EQ(ExportHistoryService(store_.db_path()).list_datev_export_history(0).at(0).booking_row_count, 0);
    EXPECT_TRUE(ExportHistoryService(data_.scratch() / "fehlt.db").list_datev_export_history().empty());
}

TEST_F(ExportRunsTest, ReadsOnlyTheBeginningOfManifests)
{
    const auto root = data_.scratch() / "exporte";
    // The text breaks off inside files, so parsing it as a whole would fail. The fields needed
    // stand before that, with a nested object in between that has to be passed over.
    test::write_text(root / "IDEA_1/manifest.json",
        R"({"schema": "orvedo.export.idea_pruefdaten/v1", "created_at": "2026-02-01T08:00:00", "options": {"a": 1}, "files": [1, )");
    // An empty manifest is enough here: the type comes from the folder name.
    test::write_text(root / "AUDIT_EXPORT_1/manifest.json", "{}");
    test::write_text(root / "kaputt/manifest.json", "kein JSON");
    fs::create_directories(root / "ohne");

    // Without a database path the folders alone make up the list. The folder without a manifest
    // and the one whose manifest is not JSON are left out.
    const auto runs = ExportHistoryService({}, {{"default_export_dir", root.string()}}).list_export_runs();
    std::vector<std::string> types;
    for (const auto& run : runs)
        types.push_back(run.export_id + " " + run.export_type);
    EXPECT_THAT(types, ElementsAre("AUDIT_EXPORT_1 AUDIT_ZIP", "IDEA_1 IDEA"));
}

TEST_F(ExportRunsTest, AnswersOnlyFilesOfTheProgramThatAreWhatTheySay)
{
    const auto add = [&](const char* id, const char* kind, const std::string& path) {
        run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES (?, ?, ?, ?, '')",
            {std::string(id) + kind, id, kind, path});
    };
    const auto place = source().artifact_roots.front();
    test::write_text(place / "gut.pdf", "%PDF-1.7");
    // A byte order mark before the XML declaration must not make the file count as something else.
    test::write_text(place / "xml.xml", "\xEF\xBB\xBF<?xml version='1.0'?><Invoice/>");
    // Has the right extension and place, but its content does not begin like a PDF.
    test::write_text(place / "falsch.pdf", "MZ");
    test::write_text(data_.scratch() / "fremd.pdf", "%PDF-1.7");
    add("s1", sales::KIND_PDF, "gut.pdf");
    add("s2", sales::KIND_XR_XML, "xml.xml");
    add("s3", sales::KIND_PDF, "falsch.pdf");
    // A real PDF, but its absolute path leads out of the artifact root, so it must not be
    // answered.
    add("s4", sales::KIND_PDF, (data_.scratch() / "fremd.pdf").string());

    const auto from = source();
    const StoredFiles files(from);
    const std::pair<const char*, std::string> cases[]
        = {{"s1", "gut.pdf"}, {"s2", "xml.xml"}, {"s3", ""}, {"s4", ""}, {"", ""}};
    for (const auto& [snapshot, name] : cases) {
        sales::ArchiveRow row{.id = "RE-1", .snapshot_id = snapshot, .doc_type = "INVOICE"};
        // A missing file becomes an empty path, whose file name matches the empty name in the
        // cases.
        EXPECT_EQ(files.outgoing_file(row).value_or("").filename(), name) << snapshot;
    }
}

TEST_F(ExportRunsTest, ExportsWithoutAWindow)
{
    const auto service = create_export_service(
        std::make_shared<sales::SalesRepository>(sales::SalesBinding{.db_path = store_.db_path()}));
    EXPECT_EQ(service.store->db_path(), store_.db_path());
    // Called with documents alone, the service can read but gets no right to write.
    EXPECT_FALSE(service.may_write);
}

}
