/*
 * Packs the audit events of a period, the DATEV exports made in it and their technical logs into
 * one ZIP file with a manifest and checksums. AuditLog reads the events once and builds their
 * JSON, CSV and readable text side by side in memory; only then is the package opened, so a failed
 * query does not begin one. write_audit_zip returns the report and the outcome without recording
 * them. export_gobd_audit_zip adds the protocol entry and the log events around it.
 */
#include "exports/audit/audit_zip.h"

#include "exports/audit/audit_tables.h"
#include "exports/runs/export_period.h"
#include "exports/runs/package.h"
#include "foundation/event_log.h"
#include "foundation/files/csv.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <fmt/format.h>
#include <map>

namespace orvedo::exports {

namespace {

// Header and rows of the CSV both follow this list, so they stay aligned. The JSON is not bound to
// it and carries each column of the table.
constexpr const char* COLUMNS[]
    = {"ts_utc", "action", "entity", "entity_id", "host", "os_user", "user_id", "reason", "details_json"};

// The same events as list, table and text, written while they are read.
class AuditLog {
public:
    // Does all the reading; afterwards the object is complete and needs neither the job nor the
    // filter.
    AuditLog(const ExportJob& job, const AuditFilter& filter)
    {
        std::string sql = "SELECT * FROM audit_events WHERE " + in_period("ts_utc");
        // The two bounds must come first, as in_period refers to the second by its number. Values
        // of the filter follow as the third and fourth.
        database::Values values = {first_day(job.period), next_day(job.period)};
        for (const auto& [column, value] : {std::pair("user_id", filter.user_id), {"action", filter.action}})
            if (!value.empty()) {
                // The column is one of the two names written above; what the user entered is bound
                // as a value and does not become part of the SQL.
                sql += fmt::format(" AND {} = ?", column);
                values.emplace_back(value);
            }
        append_csv_row(csv_, {std::begin(COLUMNS), std::end(COLUMNS)});
        auto db = job.source.store->conn();
        // The id settles the order of events with the same time, so repeated exports list them
        // alike.
        for_each_row(db, sql + " ORDER BY ts_utc, id", values, [&](const Json& event) {
            job.check_cancelled();
            add(event);
        });
    }

    // By the day before which the period ends: times of any precision compare rightly.
    static std::string in_period(const char* column)
    {
        // SQLite gives a plain "?" the number after the highest one so far. Here it becomes 1 and
        // "?2" is used twice, so this condition has to stand before any other parameter of the
        // statement.
        return fmt::format("{0} >= ? AND (?2 = '' OR {0} < ?2)", column);
    }
    static std::string next_day(const Period& period)
    {
        // With 2025-06-30 as last day the bound is "2025-07-01", and "2025-06-30T23:59:59.5" still
        // sorts below it. An open period gives an empty text, which switches the upper bound off.
        return period.last ? to_iso(add_days(*period.last, 1)) : "";
    }

    size_t count() const { return count_; }
    // json_ holds just the elements with their commas; the brackets are added here, so the text is
    // a valid list at any count.
    std::string json() const { return count_ ? "[\n" + json_ + "\n]" : "[]"; }
    const std::string& csv() const { return csv_; }

    std::string report(const Period& period) const
    {
        auto text
            = fmt::format("# GoBD Audit Report (Human Readable)\n- Zeitraum: {} bis {}\n- Erstellt am: {}\n"
                          "- Anzahl Events: {}\n\n",
                first_day(period), last_day(period), local_now_iso(), count_);
        if (!count_)
            return text + "Keine Ereignisse im gewählten Zeitraum gefunden.";
        for (const auto& group : groups_)
            text += group;
        return text;
    }

private:
    void add(const Json& event)
    {
        // The count before the increment tells whether a comma is due: none for the first event.
        // Line breaks inside values are escaped in JSON, so the replacement only indents the
        // layout.
        json_ += (count_++ ? ",\n  " : "  ") + replace_all(to_pretty_json(event), "\n", "\n  ");
        std::vector<std::string> fields;
        for (const auto* column : COLUMNS)
            fields.push_back(text_at(event, column));
        append_csv_row(csv_, fields);

        // Gaps show as "N/A" in the readable report alone; the CSV row above keeps them empty.
        const auto text = [&](const char* column) { return text_or(text_at(event, column), "N/A"); };
        const auto subject = text("entity") + "/" + text("entity_id");
        // groups_.size() is the index that a new group is about to get, so the push must follow
        // before anything else is added. Events on invoice/1, invoice/2 and invoice/1 again go to
        // groups 0, 1 and 0.
        const auto [place, is_new] = places_.try_emplace(subject, groups_.size());
        if (is_new)
            groups_.push_back("## " + subject + "\n\n");
        // Taken after the push, which may move the groups in memory and would leave an earlier
        // reference dangling.
        auto& group = groups_[place->second];
        group += fmt::format("### [{}] {}\n- **User**: {} (UID: {})\n", text("ts_utc"), text("action"),
            text("os_user"), text("user_id"));
        if (const auto reason = text_at(event, "reason"); !reason.empty())
            group += "- **Grund**: " + reason + "\n";
        if (const auto details = text_at(event, "details_json"); !details.empty())
            group += "- **Details**: `" + details + "`\n";
        group += "\n";
    }

    size_t count_ = 0;
    std::string json_;
    std::string csv_;
    std::vector<std::string> groups_; // in the order of their first event
    std::map<std::string, size_t> places_;
};

std::vector<Json> read_datev_runs(const ExportJob& job)
{
    auto db = job.source.store->conn();
    return database::query(db,
        "SELECT * FROM datev_export_runs WHERE " + AuditLog::in_period("created_at") + " ORDER BY created_at",
        {first_day(job.period), AuditLog::next_day(job.period)});
}

// Adds the technical log of each run; answers how many there were, and names the others.
size_t collect_export_protocols(
    const Package& package, const std::vector<Json>& runs, std::vector<std::string>& missing)
{
    size_t found = 0;
    for (const auto& run : runs) {
        // A run without a path is passed over and counts neither as found nor as missing, so the
        // two may add up to less than the number of runs.
        const auto source = to_path(text_at(run, "export_log_json_path"));
        if (source.empty())
            continue;
        const auto id = first_text(run, {"run_id", "export_id"});
        // The id comes from the database and becomes part of a path in the package, hence
        // safe_segment.
        const auto name = fmt::format("export_protocols/export_log_{}.json", safe_segment(id));
        // A row may name any file; logs lie in the program's own folder.
        if (is_file(source) && is_inside(source, get_exports_root())) {
            package.add_file(name, source);
            ++found;
        } else {
            package.add_text(name + ".missing.txt", "Protocol missing for run_id=" + id);
            // The first ten characters of the time are its day: "2025-06-30T10:15:00" gives
            // "2025-06-30".
            missing.push_back("Protokoll des DATEV-Exports vom " + text_at(run, "created_at").substr(0, 10));
        }
    }
    return found;
}

}

ExportPart write_audit_zip(const ExportJob& job, const AuditFilter& filter)
{
    ExportReport report{.export_id = new_export_id("AUDIT"),
        .export_type = "AUDIT_ZIP",
        .period = job.period,
        .created_at = local_now_iso(),
        .filters = Json::object()};
    // Only filters that were set are recorded, so an empty object means that all events of the
    // period were asked for.
    if (!filter.user_id.empty())
        report.filters["user_id"] = filter.user_id;
    if (!filter.action.empty())
        report.filters["action"] = filter.action;

    const AuditLog log(job, filter);
    const auto runs = read_datev_runs(job);
    const Package package(Package::Form::zip, job.target, job);
    package.add_text("audit_log.json", log.json());
    package.add_text("audit_log.csv", log.csv());
    package.add_text("audit_report_human.md", log.report(job.period));
    package.add_text("export_history.json", to_pretty_json(Json(runs)));
    ExportOutcome outcome{.lines = {fmt::format("Ereignisse: {}", log.count())}};
    // Must run before the metadata is built, which states the number of logs, and it fills
    // outcome.missing on the way.
    const auto protocols = collect_export_protocols(package, runs, outcome.missing);

    const Json metadata = {{"export_type", "GOBD_AUDIT_ZIP"}, {"tool_version", EXPORT_TOOL_VERSION},
        {"period", {{"from", first_day(job.period)}, {"to", last_day(job.period)}}},
        {"counts",
            {{"audit_events", log.count()}, {"export_runs", runs.size()},
                {"collected_protocols", protocols}}}};
    package.add_listing("manifest.json", [metadata](const std::vector<PackedFile>& files) {
        Json manifest = {{"schema", "orvedo.gobd.audit_export/v1"}, {"created_at", local_now_iso()},
            {"metadata", metadata}, {"files", Json::array()}, {"checksums", Json::object()},
            {"compliance_note", "GoBD-08 Audit Export"}};
        // Each file is entered twice: with its size in a list, and with its hash in an object
        // keyed by path.
        for (const auto& file : files) {
            manifest["files"].push_back({{"path", file.path}, {"size", file.size}});
            manifest["checksums"][file.path] = file.sha256;
        }
        return to_pretty_json(manifest);
    });
    package.add_listing("checksums.sha256", render_checksums);

    report.target = package.finish();
    report.records_count = static_cast<int>(log.count());
    *report.checksum_sha256 = sha256_file(report.target).value_or("");
    return {std::move(report), std::move(outcome)};
}

ExportOutcome export_gobd_audit_zip(const ExportJob& job, const AuditFilter& filter)
{
    // If the export throws, this entry stays without its "export.done", and no protocol is
    // written.
    log_safe_event("export.start",
        {{"ok", true}, {"export_type", "gobd_audit_zip"}, {"date_from", first_day(job.period)},
            {"date_to", last_day(job.period)}});
    auto [report, outcome] = write_audit_zip(job, filter);
    ExportProtocolWriter(job.source).write_protocol(report);
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "gobd_audit_zip"}, {"target", from_path(report.target)}});
    // write_audit_zip gives the path only in its report, so it is copied over for the caller here.
    outcome.path = report.target;
    return outcome;
}

}
