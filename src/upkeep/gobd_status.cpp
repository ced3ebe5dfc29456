/*
 * Gathers the key figures of the GoBD report and writes them as CSV or PDF. compute_kpis fills a
 * GobdStatus from the database, the export history and the settings; the exports only format that
 * value and never read the database again, so both reports agree when given the same one. The PDF
 * takes a detour over gobd_status_page, whose HTML is then printed. Figures that cannot be read do
 * not stop the report, but a report that cannot be written throws.
 */
#include "upkeep/gobd_status.h"

#include "database/connection.h"
#include "exports/runs/export_job.h"
#include "exports/runs/history.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/render/html_printer.h"
#include "platform/file.h"

#include <algorithm>

namespace orvedo::upkeep {

namespace {

using database::Access;

const Logger LOG("gobd_status");

// Goes into the page as an argument of fmt::format, not as part of the format string; there its
// braces would be taken for placeholders.
constexpr const char* STYLE = R"(
body { font-family: Arial, sans-serif; color: #333; line-height: 1.6; padding: 40px }
h1 { color: #111; border-bottom: 2px solid #EEE; padding-bottom: 10px }
h2 { color: #444; margin-top: 30px }
table { width: 100%; border-collapse: collapse; margin-top: 10px }
th, td { border: 1px solid #DDD; padding: 12px; text-align: left }
th { font-weight: bold; background: #F9F9F9 }
.badge { display: inline-block; padding: 2px 10px; border-radius: 4px; color: white; font-weight: bold }
.footer { margin-top: 50px; text-align: center; font-size: 10px; color: #888 }
)";

// Times in the database are UTC, written with a "T" or a blank in the middle.
std::string database_time(std::chrono::system_clock::time_point time)
{
    // The first 19 characters end with the seconds: `2026-01-31T17:30:00` and whatever follows
    // becomes `2026-01-31 17:30:00`, the form that count_since compares with.
    return replace_all(to_utc_iso(time).substr(0, 19), "T", " ");
}

// UNION ALL matters: a plain UNION would merge equal statuses, and each would count once. Statuses
// are trimmed and put in upper case before grouping, so ` final` and `FINAL` are one row. Offers
// and order confirmations marked as deleted are left out; a missing mark counts as not deleted.
GobdStatus::Documents count_documents(SQLite::Database& db)
{
    GobdStatus::Documents documents;
    for (const Json& row :
        database::query(db,
            "SELECT upper(trim(coalesce(status, ''))) AS status, count(*) AS count FROM"
            " (SELECT status FROM snapshots UNION ALL SELECT status FROM offers"
            " WHERE NOT coalesce(deleted, 0)"
            " UNION ALL SELECT status FROM order_confirmations WHERE NOT coalesce(deleted, 0)) GROUP BY 1")) {
        const auto status = text_at(row, "status");
        const auto count = as_int(get(row, "count"));
        // Added before the status is looked at, so a status unknown here still counts. The total
        // can therefore be higher than the other three together.
        documents.TOTAL += count;
        if (status.empty() || status == "DRAFT")
            documents.DRAFT += count;
        else if (status == "FINAL")
            documents.FINAL += count;
        else if (status == "ARCHIVED")
            documents.ARCHIVED += count;
    }
    return documents;
}

// `times` is a SELECT with a column named `time`; it becomes part of the SQL and must be fixed
// text from the code, while the limit is bound as a parameter. Both sides are cut to 19 characters
// with a blank in the middle, so comparing them as text orders them by time. A time exactly at the
// limit counts.
int count_since(SQLite::Database& db, const std::string& times, std::chrono::system_clock::time_point since)
{
    return as_int(database::query_value(db,
        "SELECT count(*) FROM (" + times + ") WHERE replace(substr(time, 1, 19), 'T', ' ') >= ?",
        {database_time(since)}));
}

// A dash keeps "no readable confirmation" apart from 0, which means confirmed within the last day.
std::string days_since(const BackupState& backup)
{
    return backup.days_since ? std::to_string(*backup.days_since) : "-";
}

const char* badge_colour(const std::string& status)
{
    return status == "GREEN" ? "#10B981"
        : status == "YELLOW" ? "#F59E0B"
        : status == "RED"    ? "#EF4444"
                             : "#6B7280";
}

// Escapes both cells, because values such as the last confirmation are free text from the
// settings. Callers must pass plain text: markup would show up as characters.
std::string table_row(const std::string& name, const std::string& value)
{
    return "<tr><td>" + escape_html(name) + "</td><td>" + escape_html(value) + "</td></tr>\n";
}

}

// Those that only this PC or their folders know of, too.
int GobdStatusService::count_exports(std::chrono::system_clock::time_point since) const
{
    constexpr size_t MOST = 500;
    const exports::ExportHistoryService history(db_path_, settings_ ? settings_->get_all_settings() : Json());
    const auto runs = history.list_export_runs(MOST);
    return static_cast<int>(std::ranges::count_if(runs, [&](const exports::ExportRun& run) {
        // A run whose creation time cannot be parsed belongs to no period and is not counted.
        const auto time = parse_iso_time(run.created_at);
        return time && *time >= since;
    }));
}

GobdStatus GobdStatusService::compute_kpis(std::chrono::system_clock::time_point now) const
{
    using std::chrono::days;
    // db_status starts as "ERROR" and keeps it when the file is missing or is_failclosed_db holds;
    // the database figures are then 0 without having been read.
    GobdStatus kpis;
    kpis.timestamp = local_now_iso();
    if (is_file(db_path_) && !is_failclosed_db(db_path_)) {
        kpis.db_status = "OK";
        // What one step cannot read keeps its zeros, and the report says that the database is to blame.
        const auto try_step = [&](const char* name, auto step) {
            // A result is assigned only after its step has succeeded, so a failure leaves the
            // default in place. "ERROR" sticks: a later step that succeeds does not set "OK"
            // again.
            try {
                step();
            } catch (const std::exception& error) {
                LOG.error("Error computing {}: {}", name, error.what());
                kpis.db_status = "ERROR";
            }
        };
        // Each count opens its own read connection, which closes on return, so one failed step
        // leaves no connection behind for the next.
        const auto read = [&](auto count) {
            auto db = database::open_connection(db_path_, Access::read);
            return count(db);
        };
        try_step("document counts", [&] { kpis.documents = read(count_documents); });
        try_step("audit counts", [&] {
            kpis.audit_events_30d = read([&](auto& db) {
                return count_since(db, "SELECT ts_utc AS time FROM audit_events", now - days(30));
            });
        });
        try_step("export counts", [&] { kpis.exports_90d = count_exports(now - days(90)); });
    }
    // Stands outside the database check, so the backup is judged even when the database is
    // missing. Without settings it keeps its default, RED.
    if (settings_)
        kpis.backup
            = backup_state(settings_->get_gobd_backup_path(), settings_->get_last_backup_confirmed(), now);
    return kpis;
}

std::filesystem::path GobdStatusService::export_csv(
    const GobdStatus& kpis, const std::filesystem::path& target_path) const
{
    // Binds by position, not by name: the order must match the fields DRAFT, FINAL, ARCHIVED,
    // TOTAL. Reordering the struct would still compile and swap the figures, here and in
    // gobd_status_page.
    const auto& [drafts, final, archived, total] = kpis.documents;
    const std::vector<std::string> rows[] = {
        {"GoBD Statusbericht", kpis.timestamp},
        {},
        {"Bereich", "Metrik", "Wert"},
        {"Dokumente", "Entwürfe (DRAFT)", std::to_string(drafts)},
        {"Dokumente", "Finalisiert (FINAL)", std::to_string(final)},
        {"Dokumente", "Archiviert (ARCHIVED)", std::to_string(archived)},
        {"Dokumente", "Gesamt", std::to_string(total)},
        {"Compliance", "Audit-Events (30 Tage)", std::to_string(kpis.audit_events_30d)},
        {"Compliance", "Exporte (90 Tage)", std::to_string(kpis.exports_90d)},
        {"Backup", "Pfad konfiguriert", kpis.backup.path_configured ? "Ja" : "Nein"},
        {"Backup", "Letzte Bestätigung", text_or(kpis.backup.last_confirmed, "Nie")},
        {"Backup", "Tage seit Backup", days_since(kpis.backup)},
        {"System", "Status", kpis.db_status},
    };
    std::string csv;
    for (const auto& row : rows)
        append_csv_row(csv, row);
    // The byte order mark lets spreadsheet programs recognise UTF-8; without it the umlauts may
    // come out garbled.
    platform::write_file_atomic(target_path, with_byte_order_mark(csv));
    return target_path;
}

std::string gobd_status_page(const GobdStatus& kpis)
{
    const auto& [drafts, final, archived, total] = kpis.documents;
    const auto& backup = kpis.backup;
    // The arguments fill the placeholders in order, so a new row or value has to be added at the
    // same place in both. table_row escapes its own cells; timestamp and backup status are escaped
    // here.
    return fmt::format(R"(<!DOCTYPE html>
<html lang="de"><head><meta charset="utf-8"><title>GoBD Statusbericht</title><style>{}</style></head><body>
<h1>🛡️ GoBD Statusbericht</h1>
<p>Erstellt am: {}</p>
<h2>📦 Bestand (Dokumente)</h2>
<table><tr><th>Status</th><th>Anzahl</th></tr>
{}<tr><td><b>Gesamt</b></td><td><b>{}</b></td></tr></table>
<h2>🛡️ Compliance &amp; Audit</h2>
<table>{}</table>
<h2>💾 Datensicherung (Backup)</h2>
<table><tr><td>Status</td><td><span class="badge" style="background: {}">{}</span></td></tr>
{}</table>
<div class="footer">{} - Interner GoBD-Compliance Report</div>
</body></html>
)",
        STYLE, escape_html(kpis.timestamp),
        table_row("🟡 Entwürfe (DRAFT)", std::to_string(drafts))
            + table_row("🟢 Finalisiert (FINAL)", std::to_string(final))
            + table_row("🔒 Archiviert (ARCHIVED)", std::to_string(archived)),
        total,
        table_row("Audit-Events (letzte 30 Tage)", std::to_string(kpis.audit_events_30d))
            + table_row("Exporte (letzte 90 Tage)", std::to_string(kpis.exports_90d)),
        badge_colour(backup.status), escape_html(backup.status),
        table_row("Pfad konfiguriert", backup.path_configured ? "Ja" : "Nein")
            + table_row("Letzte Bestätigung", text_or(backup.last_confirmed, "Nie"))
            + table_row("Tage seit Sicherung", days_since(backup)),
        exports::EXPORT_TOOL_VERSION);
}

std::filesystem::path GobdStatusService::export_pdf(
    const GobdStatus& kpis, const std::filesystem::path& target_path) const
{
    try {
        pdf::print_html({gobd_status_page(kpis)}, target_path);
    } catch (const std::exception& error) {
        LOG.error("PDF Export failed: {}", error.what());
        // Rethrows the same exception, so the caller learns of the failure and not just the log.
        throw;
    }
    return target_path;
}

}
