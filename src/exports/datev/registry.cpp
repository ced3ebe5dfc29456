/*
 * Keeps the record of DATEV runs in two tables and answers from them what earlier runs have handed
 * over. Writing is one transaction: first the row of the run, then an item for each document, with
 * an audit event where the document has a snapshot. Both queries go by the items, so a run
 * registered without documents does not change their answers. The source's store must be set, as
 * the connections come from it.
 */
#include "exports/datev/registry.h"

#include "database/audit.h"
#include "exports/runs/handed_over.h"
#include "foundation/safe_path.h"
#include "platform/identity.h"

namespace orvedo::exports {

namespace {

Json path_text(const std::filesystem::path& path)
{
    return path.empty() ? Json() : Json(from_path(path));
}

// Values are bound by position, so their order must match the column list: a new column needs its
// name, its question mark and its value at the same place. The counts of warnings and blockers are
// those of this moment.
void insert_run(SQLite::Database& db, const ExportResult& result)
{
    const Json filters = {{"date_from", to_iso(result.date_from)}, {"date_to", to_iso(result.date_to)},
        {"mandant_id", result.mandant_id}, {"mandant_label", result.mandant_label}, {"mode", result.mode}};
    database::execute(db,
        "INSERT INTO datev_export_runs (export_id, batch_id, created_at, finished_at, mode, status,"
        " user_name, period_from, period_to, records_count, booking_row_count, csv_path, stammdaten_csv_path,"
        " zip_path, report_path, export_log_json_path, export_log_txt_path, settings_hash, filters_json,"
        " warnings_count, blockers_count)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {result.export_id, result.batch_id, result.created_at, result.finished_at, result.mode,
            result.status(), platform::user_name(), to_iso(result.date_from), to_iso(result.date_to),
            result.invoice_count, result.booking_row_count, path_text(result.csv_path),
            path_text(result.stammdaten_csv_path), path_text(result.zip_path), path_text(result.report_path),
            path_text(result.export_log_json_path), path_text(result.export_log_txt_path),
            settings_fingerprint(result.settings_block), to_json_line(filters), result.warnings.size(),
            result.blockers.size()});
}

}

std::unordered_set<std::string> read_exported_documents(const ExportSource& source)
{
    auto db = source.store->conn();
    // DISTINCT, because a full run may hand over a document that an earlier run already has.
    SQLite::Statement rows(db, "SELECT DISTINCT doc_id FROM datev_export_items");
    std::unordered_set<std::string> ids;
    while (rows.executeStep())
        ids.insert(rows.getColumn(0).getString());
    return ids;
}

std::optional<Date> first_exported_day(const ExportSource& source)
{
    auto db = source.store->conn();
    // ISO dates sort as text, so the smallest text is the earliest day. Runs without items, such
    // as blocked ones, do not count; when none is left, min yields NULL and there is no date.
    return parse_date(as_text(database::query_value(db,
        "SELECT min(period_from) FROM datev_export_runs"
        " WHERE export_id IN (SELECT export_id FROM datev_export_items)")));
}

void register_datev_export(
    const ExportSource& source, const ExportResult& result, const std::vector<ExportedDocument>& documents)
{
    auto db = source.store->conn(5);
    database::in_transaction(db, [&](SQLite::Database& open) {
        insert_run(open, result);
        SQLite::Statement item(open,
            "INSERT OR IGNORE INTO datev_export_items (export_id, batch_id, doc_id, invoice_number,"
            " snapshot_id, exported_at, taken_back) VALUES (?, ?, ?, nullif(?, ''), nullif(?, ''), ?, ?)");
        database::AuditEvent event;
        event.action = "invoice_exported";
        event.entity = "invoice";
        event.os_user = platform::user_name();
        event.details = {{"entity", "invoice"}, {"export_id", result.export_id},
            {"batch_id", result.batch_id}, {"exported_at", result.finished_at}};
        for (const auto& document : documents) {
            // One statement serves all documents, and SQLite accepts new bindings only after a
            // reset.
            item.reset();
            database::bind_values(item,
                {result.export_id, result.batch_id, document.doc_id, document.invoice_number,
                    document.snapshot_id, result.finished_at,
                    document.taken_back ? Json(to_json_line(to_json(*document.taken_back))) : Json()});
            item.exec();
            event.entity_id = document.doc_id;
            // Dunning fees come without a snapshot: they get an item but no audit event.
            if (!document.snapshot_id.empty())
                database::append_audit_event(open, event);
        }
    });
}

}
