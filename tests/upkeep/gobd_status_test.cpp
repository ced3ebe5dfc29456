/*
 * Checks the figures of the status report from the database rows to the written file and the page.
 * backup_state is tested on its own with a fixed time. GobdStatusService then counts rows that
 * were inserted directly, and its result is passed on to the CSV export and to the page.
 */
#include "upkeep/gobd_status.h"

#include "foundation/settings/settings_store.h"
#include "foundation/time.h"
#include "support/store_fixture.h"

namespace orvedo::upkeep {

using database::StoreTest;
using std::chrono::days;
using testing::HasSubstr;

TEST(BackupState, IsATrafficLightOfDaysAndFolder)
{
    const test::TemporaryAppData data;
    const auto folder = data.scratch().string();
    // A fixed time, so the number of days does not depend on when the test runs.
    const auto now = *parse_iso_time("2026-03-31T18:00:00");
    // Only full days count: from 24 March 18:01 to 31 March 18:00 is one minute short of seven, so
    // 6 and GREEN, while 18:00 gives 7 and YELLOW. A missing folder is RED even after 3 days. Text
    // that is no date, an empty one and a date in the future give no number of days and are RED.
    struct {
        std::string folder;
        const char* confirmed;
        std::optional<int> days;
        const char* status;
    } const cases[] = {
        {folder, "28.03.2026 18:00", 3, "GREEN"},
        {folder, "24.03.2026 18:01", 6, "GREEN"},
        {folder, "24.03.2026 18:00", 7, "YELLOW"},
        {folder, "28.02.2026 09:00", 31, "RED"},
        {folder + "/weg", "28.03.2026 18:00", 3, "RED"},
        {folder, "gestern", std::nullopt, "RED"},
        {folder, "28.03.2027 18:00", std::nullopt, "RED"},
        {folder, "", std::nullopt, "RED"},
    };
    for (const auto& item : cases) {
        const auto state = backup_state(item.folder, item.confirmed, now);
        EXPECT_EQ(state.days_since, item.days) << item.confirmed;
        EXPECT_EQ(state.status, item.status) << item.confirmed;
    }
}

TEST_F(StoreTest, TheStatusReportCountsEveryDocument)
{
    run("INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, payload_json) VALUES"
        " ('S', 'INVOICE', 'RE-1', 'SENT', '{}')");
    run("INSERT INTO audit_events (ts_utc, action, entity_id, host, os_user) VALUES (?, 'SAVE', 'RE-1', 'h', "
        "'u')",
        {utc_now_iso()});
    // The offer without a status counts as a draft, which makes two with A-2.
    run("INSERT INTO offers (offer_id, status, snapshot_json) VALUES ('A-1', NULL, '{}'), ('A-2', 'DRAFT', "
        "'{}')");
    run("INSERT INTO order_confirmations (oc_id, status, snapshot_json) VALUES ('AB-1', 'FINAL', '{}')");
    const auto now = std::chrono::system_clock::now();
    // The ages lie on either side of the 90 days, so 1 and 89 count and 91 does not.
    for (const int age : {1, 89, 91})
        run("INSERT INTO export_runs (export_id, export_type, created_at, status) VALUES (?, 'GOBD', ?, "
            "'SUCCESS')",
            {std::to_string(age), to_utc_iso(now - days(age))});
    // Export 1 is listed in both tables and counts once. With 89 and D that makes three.
    run("INSERT INTO datev_export_runs (export_id, batch_id, created_at, mode, status) VALUES"
        " ('1', 'a', ?1, 'FULL', 'SUCCESS'), ('D', 'b', ?1, 'FULL', 'SUCCESS')",
        {to_utc_iso(now)});

    SettingsStore settings(data_.scratch() / "settings.json");
    const GobdStatusService service(store_.db_path(), &settings);
    const auto kpis = service.compute_kpis();
    EXPECT_EQ(kpis.documents.DRAFT, 2);
    EXPECT_EQ(kpis.documents.FINAL, 1);
    // One invoice, two offers and one order confirmation. The invoice is SENT, so it is part of
    // the total but of neither figure above.
    EXPECT_EQ(kpis.documents.TOTAL, 4);
    EXPECT_EQ(kpis.audit_events_30d, 1);
    EXPECT_EQ(kpis.exports_90d, 3);

    const auto report = test::read_text(service.export_csv(kpis, data_.scratch() / "Bericht.csv"));
    // The file starts with the UTF-8 byte order mark, and its lines end in CR and LF.
    EXPECT_THAT(report, HasSubstr("\xEF\xBB\xBFGoBD Statusbericht;"));
    EXPECT_THAT(report, HasSubstr("Dokumente;Gesamt;4\r\n"));
    EXPECT_THAT(report,
        HasSubstr("Backup;Letzte Bestätigung;Nie\r\nBackup;Tage seit Backup;-\r\nSystem;Status;OK\r\n"));
    // A missing file and one that is no database both end in a status of ERROR and not in an
    // exception.
    EXPECT_EQ(GobdStatusService(data_.scratch() / "keine.db").compute_kpis().db_status, "ERROR");
    test::write_text(data_.scratch() / "damaged.db", std::string(5000, 'x'));
    EXPECT_EQ(GobdStatusService(data_.scratch() / "damaged.db").compute_kpis().db_status, "ERROR");

    auto hostile = kpis;
    hostile.backup.last_confirmed = "<script>";
    // The tag must not reach the page as it stands. Not is found through the namespace of its
    // argument and needs no using line.
    EXPECT_THAT(gobd_status_page(hostile), Not(HasSubstr("<script>")));
}

}
