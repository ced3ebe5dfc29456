/*
 * Reads the audit rows of payment links back from `audit_events`: for one document, for a period,
 * or as a CSV file of a period. Each way goes through `read_events`, which fixes the two actions
 * and the order and parses the details; the callers add just a condition. The database is only
 * read here.
 */
#include "finance/bank/payment_audit.h"

#include "finance/bank/bank_terms.h"
#include "foundation/files/csv.h"
#include "foundation/json_access.h"
#include "platform/file.h"

#include <fmt/format.h>

namespace orvedo::finance {

namespace {

// `condition` becomes part of the SQL text, so it has to be fixed text; what a caller passes in
// belongs in `values`, which are bound.
std::vector<Json> read_events(
    const database::SQLiteStore& store, const std::string& condition, const database::Values& values)
{
    auto db = store.conn();
    auto events = database::query(db,
        fmt::format("SELECT id, ts_utc, action, entity_id, os_user, host, details_json FROM audit_events"
                    " WHERE action IN ('payment_link_created', 'payment_link_removed') AND {}"
                    " ORDER BY ts_utc DESC, id DESC",
            condition),
        values);
    for (auto& event : events)
        event["details"] = parse_json(text_at(event, "details_json")).value_or(Json::object());
    return events;
}

}

std::vector<Json> PaymentAuditService::get_payment_audit_for_target(
    const std::string& target_type, const std::string& target_id) const
{
    const auto names = get_bank_link_target_type_aliases(target_type);
    // json_extract fails on malformed JSON, hence the json_valid. The CAST lets a target_id that
    // stands in the details as the number 12 match the text "12".
    auto events = read_events(store_,
        "json_valid(details_json) AND CAST(json_extract(details_json, '$.target_id') AS TEXT) = ?"
        " AND upper(trim(json_extract(details_json, '$.target_type'))) IN (?, ?)",
        {target_id, names.front(), names.back()});
    // Rows may carry either alias; callers see just the first.
    for (auto& event : events)
        event["details"]["target_type"] = names.front();
    return events;
}

std::vector<Json> PaymentAuditService::get_audit_for_period(
    const std::string& start_iso, const std::string& end_iso) const
{
    return read_events(store_, "ts_utc BETWEEN ? AND ?", {start_iso, end_iso});
}

void PaymentAuditService::export_csv_report(
    const std::string& start_iso, const std::string& end_iso, const std::filesystem::path& output_path) const
{
    constexpr std::pair<const char*, const char*> COLUMNS[]
        = {{"Zeitstempel (UTC)", "ts_utc"}, {"Aktion", "action"}, {"Bank-Transaktion-ID", "entity_id"},
            {"Ziel-Beleg-Typ", "details.target_type"}, {"Ziel-Beleg-ID", "details.target_id"},
            {"Betrag (Matched)", "details.amount"}, {"OS-User", "os_user"}, {"Host", "host"}};
    std::string csv;
    std::vector<std::string> fields;
    for (const auto& [header, path] : COLUMNS)
        fields.emplace_back(header);
    append_csv_row(csv, fields);
    for (const Json& event : get_audit_for_period(start_iso, end_iso)) {
        fields.clear();
        for (const auto& [header, path] : COLUMNS) {
            const auto& value = get_path(event, path);
            fields.push_back(value.is_number() ? value.dump() : as_text(value));
        }
        append_csv_row(csv, fields);
    }
    // Written once all rows are in `csv`, so an error while reading them leaves an existing file
    // as it was.
    platform::write_file_atomic(output_path, csv);
}

}
