/*
 * Turns a finished run into one JSON record and puts it in several places. write_protocol
 * completes the report, builds the record and hands it to two files, the history list and, with
 * the right to write, the database; a failed step does not stop the next. add_protocol puts the
 * record into a package before that stands and gives the report the id and time that a later
 * write_protocol then uses.
 */
#include "exports/runs/protocol.h"

#include "database/audit.h"
#include "database/connection.h"
#include "database/meta_lock.h"
#include "exports/runs/export_period.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <fmt/format.h>
#include <optional>

namespace orvedo::exports {

namespace {

const Logger LOG("export_protocol");

constexpr size_t HISTORY_LENGTH = 1000;
constexpr int LOCK_WAIT = 10; // seconds

// Fills in just what is empty, so a second call changes nothing: the id from add_protocol is still
// there when write_protocol gets the report.
void complete(ExportReport& report)
{
    if (report.export_id.empty())
        report.export_id = new_export_id();
    if (report.created_at.empty())
        report.created_at = local_now_iso();
}

// User, host and finish time are taken at the moment of the call, so two records of one report may
// differ in finished_at. The checksum pointer must not be null.
Json protocol_of(const ExportReport& report)
{
    return {{"schema", "orvedo.export.protocol/v1"}, {"export_id", report.export_id},
        {"export_type", report.export_type}, {"status", to_upper(report.status)},
        {"user_name", platform::user_name()}, {"host", platform::host_name()},
        {"created_at", report.created_at}, {"finished_at", local_now_iso()},
        {"period", {{"from", first_day(report.period)}, {"to", last_day(report.period)}}},
        {"records_count", report.records_count}, {"filters", report.filters},
        {"checksum_sha256", *report.checksum_sha256}, {"error_details", report.error_details}};
}

std::string text_of(const Json& protocol)
{
    const auto line = std::string(50, '=');
    const auto value = [&](std::string_view path) { return text_at(protocol, path); };
    auto text = fmt::format("Orvedo Export-Protokoll (GoBD)\n{}\n"
                            "Export-ID:     {}\n"
                            "Export-Typ:    {}\n"
                            "Status:        {}\n"
                            "Benutzer:      {}@{}\n"
                            "Zeitraum:      {} bis {}\n"
                            "Datensätze:    {}\n"
                            "Angelegt am:   {}\n"
                            "Beendet am:    {}\n"
                            "Prüfsumme:     {}\n"
                            "{}\n",
        line, value("export_id"), value("export_type"), value("status"), value("user_name"), value("host"),
        value("period.from"), value("period.to"), value("records_count"), value("created_at"),
        value("finished_at"), text_or(value("checksum_sha256"), "-"), line);
    if (const auto details = value("error_details"); !details.empty())
        text += "Details/Fehler:\n" + details + "\n";
    return text;
}

std::string file_name(const std::string& export_id, const char* extension)
{
    return "export_log_" + safe_segment(export_id) + extension;
}

database::AuditEvent audit_event(const Json& protocol)
{
    database::AuditEvent event;
    event.action = "export_run";
    event.entity_id = text_at(protocol, "export_id");
    event.os_user = platform::user_name();
    event.details = {{"type", protocol["export_type"]}, {"status", protocol["status"]},
        {"records", protocol["records_count"]}};
    return event;
}

// Logs a std::exception under the step's name and goes on; anything else that is thrown passes
// through.
template <class Step>
void attempt(const char* name, Step step)
{
    try {
        step();
    } catch (const std::exception& error) {
        LOG.warning("{}: {}", name, error.what());
    }
}

}

std::string new_export_id(const std::string& prefix, size_t randomness)
{
    // Each random byte gives two hex digits: 3 bytes make six, such as "3fa2c1".
    return fmt::format(
        "{}-{}-{}", prefix, replace_all(file_stamp(), "_", ""), to_hex(random_bytes(randomness)));
}

ProtocolFiles ExportProtocolWriter::write_protocol(ExportReport report, std::filesystem::path folder) const
{
    complete(report);
    // Built once, so that both files, the history and the database show the same finish time.
    const auto protocol = protocol_of(report);
    if (folder.empty())
        folder = get_exports_root() / "history" / to_path(safe_segment(report.export_id));
    // These paths are returned even when writing them fails below.
    const ProtocolFiles files{report.export_id, folder / to_path(file_name(report.export_id, ".json")),
        folder / to_path(file_name(report.export_id, ".txt"))};

    // One step for both files: when the JSON cannot be written, the text is not tried.
    attempt("Exportprotokoll", [&] {
        write_json_file(files.json_path, protocol);
        platform::write_file_atomic(files.txt_path, text_of(protocol));
    });
    attempt("Export-Historie", [&] { add_to_history(protocol, files.json_path); });
    // By the store, which asks for the right once more: a long export may have lost it.
    if (may_write_ && store_) {
        attempt("Exportlauf in der Datenbank", [&] { register_run(protocol, report.target, files); });
        attempt("Exportlauf im Audit-Protokoll", [&] {
            auto db = store_->conn(LOCK_WAIT);
            append_audit_event(db, audit_event(protocol));
        });
    }
    return files;
}

void ExportProtocolWriter::add_to_history(const Json& protocol, const std::filesystem::path& json_path) const
{
    const auto path = get_exports_root() / "export_history.json";
    const auto own_lock = lock_file_changes(path);
    // When emplace throws, attempt logs it and this stays empty; the entry is then written under
    // the file lock alone. Both locks last until the return, as they must cover reading and
    // writing.
    std::optional<database::MetaLock> lock;
    if (store_) // without it the entry is written all the same
        attempt("Sperre der Export-Historie",
            [&] { lock.emplace(store_->db_path(), std::chrono::seconds(LOCK_WAIT)); });
    auto history = read_json_file(path);
    // An unreadable history may still be whole, so it must not be replaced by a list of one. The
    // throw ends in write_protocol's attempt.
    if (history.status == JsonFile::Status::unreadable)
        throw ExportError(history.error);
    if (history.status == JsonFile::Status::damaged || (history.ok() && !history.value.is_array()))
        keep_damaged_aside(path);

    Json entries = Json::array(
        {{{"ts", protocol["finished_at"]}, {"id", protocol["export_id"]}, {"type", protocol["export_type"]},
            {"status", protocol["status"]}, {"count", protocol["records_count"]},
            {"period", text_at(protocol, "period.from") + ".." + text_at(protocol, "period.to")},
            {"path", from_path(json_path)}}});
    // The new entry stands first and counts towards the limit: of 1000 older ones the first 999
    // stay and the oldest falls out.
    if (history.value.is_array())
        for (const auto& entry : history.value)
            if (entries.size() < HISTORY_LENGTH)
                entries.push_back(entry);
    write_json_file(path, entries);
}

// The values follow the order of the columns in the statement: a new column needs its name, its
// question mark and its value at the same position.
void ExportProtocolWriter::register_run(
    const Json& protocol, const std::filesystem::path& target, const ProtocolFiles& files) const
{
    const auto value = [&](std::string_view path) { return text_at(protocol, path); };
    auto db = store_->conn(LOCK_WAIT);
    database::execute(db,
        "INSERT INTO export_runs (export_id, export_type, created_at, finished_at, status, user_name,"
        " period_from, period_to, records_count, target_path, protocol_json_path, protocol_txt_path,"
        " checksum_sha256, filters_json, error_details)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {value("export_id"), value("export_type"), value("created_at"), value("finished_at"), value("status"),
            value("user_name"), value("period.from"), value("period.to"), protocol["records_count"],
            from_path(target), from_path(files.json_path), from_path(files.txt_path),
            value("checksum_sha256"), to_json_line(protocol["filters"]), value("error_details")});
}

void add_protocol(const Package& package, ExportReport& report, const std::string& checksums)
{
    // Must come before the lambdas, which copy the report, and before the file names, which need
    // the id.
    complete(report);
    package.add_listing(file_name(report.export_id, ".json"), [=](const std::vector<PackedFile>& files) {
        // Runs when the package makes this file. The hash of the checksum list goes through the
        // shared pointer, so the text added next and the caller's report see it too. When no path
        // matches, the checksum stays as it was.
        for (const auto& file : files)
            if (file.path == checksums)
                *report.checksum_sha256 = file.sha256;
        return to_pretty_json(protocol_of(report));
    });
    package.add_text(file_name(report.export_id, ".txt"), [=] { return text_of(protocol_of(report)); });
}

}
