/*
 * Turns the result of a run into what is kept about it: a JSON report, a JSON log and the log as
 * plain text. The text is drawn from the log's JSON, so a key renamed there must be renamed in the
 * table of text lines as well. Both JSON forms share the helpers for period, company, status
 * counts and readiness, and both pass their issues through a filter that drops the messages.
 * Nothing here writes a file or changes the result.
 */
#include "exports/datev/report.h"

#include "exports/datev/layouts.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::exports {

namespace {

Json path_or_null(const std::filesystem::path& path)
{
    return text_or_null(from_path(path));
}

Json period_of(const ExportResult& result)
{
    return {{"date_from", to_iso(result.date_from)}, {"date_to", to_iso(result.date_to)}};
}

Json mandant_of(const ExportResult& result)
{
    return {{"id", result.mandant_id}, {"label", result.mandant_label}};
}

Json status_counts(const ExportResult& result)
{
    return Json(result.xrechnung_status_counts);
}

// The report passes the number that its layout yields, the log passes 0. `zip_enabled` goes by the
// path alone, so it is also true when that path names the document package.
Json readiness(const ExportResult& result, int layout_n)
{
    return {{"ready", result.success && result.blockers.empty()}, {"mode", result.mode},
        {"layout_profile", result.layout_profile}, {"layout_n", layout_n},
        {"mandant_filter_active", !trimmed(result.mandant_id).empty()},
        {"zip_enabled", !result.zip_path.empty()}, {"warnings_count", result.warnings.size()},
        {"blockers_count", result.blockers.size()},
        {"skipped_by_mandant_count", result.skipped_by_mandant_count},
        {"xrechnung_status_counts", status_counts(result)}};
}

}

// `created_at` is the time of this call, whereas the log carries the time stored in the result.
// Debtor assignments shrink to their number: three of them become three equal entries with
// `persisted` set, without customer or account.
Json build_export_report_payload(const ExportResult& result)
{
    const int layout_n = find_booking_layout(result.layout_profile).layout_n();
    return {{"schema", "orvedo.datev.extf700.export_report/v1"}, {"created_at", local_now_iso()},
        {"success", result.success}, {"export_id", result.export_id}, {"batch_id", result.batch_id},
        {"mode", result.mode}, {"layout_profile", result.layout_profile}, {"mandant", mandant_of(result)},
        {"period", period_of(result)}, {"encoding_mode", result.encoding_mode}, {"layout_n", layout_n},
        {"counts", {{"invoices", result.invoice_count}, {"booking_rows", result.booking_row_count}}},
        {"xrechnung_status_counts", status_counts(result)},
        {"skipped_by_mandant_count", result.skipped_by_mandant_count},
        {"readiness", readiness(result, layout_n)}, {"blockers", sanitize_issue_list(result.blockers)},
        {"warnings", sanitize_issue_list(result.warnings)},
        {"normalizations", sanitize_issue_list(result.normalizations)},
        {"debtor_assignments",
            Json(std::vector<Json>(result.debtor_assignments.size(), {{"persisted", true}}))},
        {"output",
            {{"csv", path_or_null(result.csv_path)},
                {"stammdaten_csv", path_or_null(result.stammdaten_csv_path)},
                {"zip", path_or_null(result.zip_path)}, {"report", path_or_null(result.report_path)}}},
        {"settings_hash", settings_fingerprint(result.settings_block)}};
}

// Unlike the report, it names the document package on its own. In a run without a package for the
// tax adviser, `zip` and `belegpaket_zip` hold the same path.
Json build_export_log_payload(const ExportResult& result)
{
    return {{"schema", "orvedo.datev.extf700.export_log/v1"}, {"export_id", result.export_id},
        {"batch_id", result.batch_id}, {"created_at", result.created_at}, {"finished_at", result.finished_at},
        {"mode", result.mode}, {"layout_profile", result.layout_profile}, {"mandant", mandant_of(result)},
        {"status", result.status()}, {"period", period_of(result)}, {"records_count", result.invoice_count},
        {"booking_row_count", result.booking_row_count}, {"xrechnung_status_counts", status_counts(result)},
        {"skipped_by_mandant_count", result.skipped_by_mandant_count},
        {"warnings_count", result.warnings.size()}, {"blockers_count", result.blockers.size()},
        {"readiness", readiness(result, 0)},
        {"files",
            {{"csv", path_or_null(result.csv_path)},
                {"stammdaten_csv", path_or_null(result.stammdaten_csv_path)},
                {"zip", path_or_null(result.zip_path)},
                {"belegpaket_zip", path_or_null(result.belegpaket_zip_path)},
                {"report", path_or_null(result.report_path)}}},
        {"settings_hash", settings_fingerprint(result.settings_block)},
        {"warnings", sanitize_issue_list(result.warnings)},
        {"blockers", sanitize_issue_list(result.blockers)}};
}

std::string export_log_text(const ExportResult& result)
{
    const auto log = build_export_log_payload(result);
    constexpr std::pair<const char*, const char*> LINES[]
        = {{"Export-ID", "export_id"}, {"Batch-ID", "batch_id"}, {"Status", "status"}, {"Modus", "mode"},
            {"Layout-Profil", "layout_profile"}, {"Mandant", "mandant"}, {"Zeitraum", "period"},
            {"Erstellt", "created_at"}, {"Abgeschlossen", "finished_at"}, {"Rechnungen", "records_count"},
            {"Buchungszeilen", "booking_row_count"}, {"XRechnung-Status", "xrechnung_status_counts"},
            {"Skipped by Mandant", "skipped_by_mandant_count"}, {"Warnungen", "warnings_count"},
            {"Blocker", "blockers_count"}, {"Readiness", "readiness"}, {"CSV", "files.csv"},
            {"Stammdaten", "files.stammdaten_csv"}, {"ZIP", "files.zip"}, {"Report", "files.report"}};
    std::string text;
    for (const auto& [label, path] : LINES) {
        // A path with a dot, such as "files.csv", leads into the nested object of the log.
        const auto& value = get_path(log, path);
        // The company, the status counts and the readiness are objects and appear as JSON on a
        // single line; "-" is the fallback for a value without text, such as a file that was not
        // written.
        auto shown = value.is_object() ? to_json_line(value) : as_text(value, "-");
        // The string_view makes this compare characters; two bare pointers would be compared by
        // address. The line then reads, for example, "Zeitraum: 2024-01-01 bis 2024-01-31".
        if (path == std::string_view("period"))
            shown = text_at(value, "date_from") + " bis " + text_at(value, "date_to");
        text += fmt::format("{}: {}\n", label, shown);
    }
    return text;
}

// Messages can hold invoice numbers and company names, so they are not copied. An issue with
// neither code nor field is dropped, which can make the list shorter than the count given beside
// it.
Json sanitize_issue_list(const std::vector<DatevIssue>& issues)
{
    auto list = Json::array();
    for (const auto& issue : issues) {
        auto entry = Json::object();
        if (!issue.code.empty())
            entry["code"] = issue.code;
        if (!issue.field_path.empty())
            entry["field_path"] = issue.field_path;
        if (!entry.empty())
            list.push_back(std::move(entry));
    }
    return list;
}

// Settings stored as b=1, a=2 and as a=2, b=1 are both hashed as a=2, b=1. Arrays keep their
// order, so swapping two entries gives another hash, and so does writing 1 as 1.0.
std::string settings_fingerprint(const Json& settings_block)
{
    return sha256_hex(nlohmann::json(settings_block).dump()); // sorts the keys at every level
}

}
