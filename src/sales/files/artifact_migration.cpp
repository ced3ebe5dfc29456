/*
 * Copies the files named in the artifacts table of the target database from one root folder to
 * another and brings their stored paths into one form. Migration goes through the rows:
 * canonical_rel_path cleans the path, copy moves the content over, rewrite updates the row, and
 * each step notes its outcome in the shared report. All row updates belong to one transaction that
 * is committed after the last row. At the end the report is written as JSON and CSV beside the
 * target database, even after a failed run.
 */
#include "sales/files/artifact_migration.h"

#include "database/connection.h"
#include "database/failure_text.h"
#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::sales {

namespace {

// Either path or problem is filled; migrate takes an empty path as the sign of failure.
struct RelPath {
    std::string path;
    std::string problem;
};

// Gives the path below the source root with forward slashes: "a\.\b//c.pdf" becomes "a/b/c.pdf". A
// ".." in a relative path is refused, even one that would stay inside, as in "a/../b".
RelPath canonical_rel_path(const std::string& stored, const std::filesystem::path& source_root)
{
    auto text = trimmed(stored);
    if (text.empty())
        return {"", "missing_rel_path"};
    if (const auto path = to_path(text); platform::is_absolute_path(path)) {
        if (!is_inside(path, source_root))
            return {"", "absolute_rel_path_outside_source_root"};
        // Both sides are made canonical, as two spellings of one folder would yield a path with
        // ".." and be refused below.
        text = from_path(
            platform::canonical_path(path).lexically_relative(platform::canonical_path(source_root)));
    }
    std::vector<std::string> segments;
    // Backslashes are turned first, so that a ".." between them is seen as a segment of its own.
    for (const auto& segment : split(replace_all(text, "\\", "/"), "/")) {
        if (segment == "..")
            return {"", "unsafe_rel_path"};
        if (!segment.empty() && segment != ".")
            segments.push_back(segment);
    }
    if (segments.empty())
        return {"", "missing_rel_path"};
    return {join(segments, "/"), ""};
}

// Holds the report by reference, so the report must outlive it. What was noted there before an
// exception is kept.
class Migration {
public:
    Migration(
        std::filesystem::path source_root, std::filesystem::path target_root, ArtifactMigrationReport& report)
        : source_root_(std::move(source_root)), target_root_(std::move(target_root)), report_(report)
    {
    }

    void run(const std::filesystem::path& target_db_path, const std::function<bool(size_t, size_t)>& go_on)
    {
        auto db
            = database::open_connection(target_db_path, database::Access::write, std::chrono::seconds(10));
        if (!database::table_exists(db, "artifacts")) {
            // A database without the table has nothing to copy; that is a warning and not a
            // failure.
            report_.warnings.emplace_back("artifacts_table_missing");
            return;
        }
        SQLite::Transaction transaction(db);
        // All rows are read before the first is changed, so the updates in migrate do not disturb
        // the reading.
        const auto rows = database::query(
            db, "SELECT id, snapshot_id, kind, rel_path FROM artifacts ORDER BY snapshot_id, kind");
        report_.total_found = static_cast<int>(rows.size());
        for (size_t i = 0; i < rows.size(); ++i) {
            // Leaving here without commit lets the destructor of the transaction roll back the new
            // paths of all rows so far. Files already copied stay.
            if (go_on && !go_on(i, rows.size()))
                return;
            migrate(db, rows[i]);
        }
        transaction.commit();
    }

private:
    // Adds exactly one entry per row, whatever becomes of the file. Rows whose path is refused or
    // whose source is missing keep their path.
    void migrate(SQLite::Database& db, const Json& row)
    {
        ArtifactMigrationEntry entry;
        entry.source_rel_or_abs = trimmed_at(row, "rel_path");
        entry.snapshot_id = text_at(row, "snapshot_id");
        entry.kind = text_at(row, "kind");
        const auto [target_rel, problem] = canonical_rel_path(entry.source_rel_or_abs, source_root_);
        entry.target_rel = target_rel;
        if (target_rel.empty())
            fail(entry, problem, {{"rel_path", entry.source_rel_or_abs}});
        else if (const auto source = source_root_ / to_path(target_rel);
                 !std::filesystem::is_regular_file(source))
            note_missing(entry, source);
        else {
            copy(entry, source);
            rewrite(db, row, entry);
        }
        report_.entries.push_back(std::move(entry));
    }

    // Overwrites an action set before: a file that was copied but whose row could not be updated
    // ends as "error", though it stays counted in migrated.
    void fail(ArtifactMigrationEntry& entry, const std::string& reason, Json where)
    {
        entry.action = "error";
        entry.message = reason;
        Json error = {{"snapshot_id", entry.snapshot_id}, {"kind", entry.kind}};
        error.update(where);
        error["reason"] = reason;
        report_.errors.push_back(std::move(error));
    }

    void note_missing(ArtifactMigrationEntry& entry, const std::filesystem::path& source)
    {
        entry.action = "missing";
        entry.message = "source_artifact_missing";
        report_.missing.push_back({{"snapshot_id", entry.snapshot_id}, {"kind", entry.kind},
            {"source_rel_or_abs", entry.source_rel_or_abs}, {"resolved_source_path", from_path(source)}});
    }

    void copy(ArtifactMigrationEntry& entry, const std::filesystem::path& source)
    {
        const auto target = target_root_ / to_path(entry.target_rel);
        const auto digest = sha256_file(source);
        if (!digest)
            return fail(entry, "source_unreadable", {{"target_rel", entry.target_rel}});
        entry.hash = *digest;
        // An existing target is never overwritten. One that cannot be read has no digest, which
        // also differs from the source and counts as a conflict.
        if (std::filesystem::is_regular_file(target)) {
            if (sha256_file(target) != digest)
                return fail(entry, "target_conflict_hash_mismatch",
                    {{"target_rel", entry.target_rel}, {"resolved_target_path", from_path(target)}});
            entry.action = "skipped";
            ++report_.skipped;
            return;
        }
        try {
            copy_file_atomic(source, target);
            entry.action = "migrated";
            ++report_.migrated;
        } catch (const std::exception& error) {
            fail(entry, error.what(), {{"target_rel", entry.target_rel}});
            // text_or keeps the words of the first failure; later ones are found in their entries.
            report_.failure = text_or(report_.failure, database::describe_failure(error));
        }
    }

    void rewrite(SQLite::Database& db, const Json& row, ArtifactMigrationEntry& entry)
    {
        // A path such as "a\b.pdf" differs from "a/b.pdf" and is rewritten; one that has the right
        // form already costs no write.
        if (entry.source_rel_or_abs == entry.target_rel)
            return;
        try {
            database::execute(
                db, "UPDATE artifacts SET rel_path = ? WHERE id = ?", {entry.target_rel, get(row, "id")});
        } catch (const std::exception& error) {
            fail(entry, std::string("rel_path_update_failed:") + error.what(),
                {{"target_rel", entry.target_rel}});
        }
    }

    std::filesystem::path source_root_;
    std::filesystem::path target_root_;
    ArtifactMigrationReport& report_;
};

// Both report formats are driven by this table: its order is that of the CSV columns and its names
// are also the JSON keys, so a field added here shows up in both.
constexpr std::pair<const char*, std::string ArtifactMigrationEntry::*> COLUMNS[] = {
    {"source_rel_or_abs", &ArtifactMigrationEntry::source_rel_or_abs},
    {"target_rel", &ArtifactMigrationEntry::target_rel},
    {"snapshot_id", &ArtifactMigrationEntry::snapshot_id},
    {"kind", &ArtifactMigrationEntry::kind},
    {"action", &ArtifactMigrationEntry::action},
    {"hash", &ArtifactMigrationEntry::hash},
    {"message", &ArtifactMigrationEntry::message},
};

std::string csv_field(const std::string& text)
{
    // A field with a comma, quote or line break is quoted and its quotes are doubled: 5" pipe,
    // long becomes "5"" pipe, long".
    return text.find_first_of(",\"\r\n") == text.npos ? text : "\"" + replace_all(text, "\"", "\"\"") + "\"";
}

std::string to_csv(const std::vector<ArtifactMigrationEntry>& entries)
{
    const auto line = [](auto field_of) {
        std::vector<std::string> fields;
        for (const auto& column : COLUMNS)
            fields.push_back(csv_field(field_of(column)));
        return join(fields, ",") + "\r\n";
    };
    auto text = line([](const auto& column) { return column.first; });
    for (const auto& entry : entries)
        text += line([&](const auto& column) { return entry.*column.second; });
    return text;
}

Json to_json(const ArtifactMigrationReport& report)
{
    Json entries = Json::array();
    for (const auto& entry : report.entries) {
        Json record;
        for (const auto& [name, member] : COLUMNS)
            record[name] = entry.*member;
        entries.push_back(std::move(record));
    }
    // The two report paths are null because this text is made before either file is written.
    return {{"timestamp", report.timestamp}, {"source_db_path", report.source_db_path},
        {"target_db_path", report.target_db_path}, {"source_root", report.source_root},
        {"target_root", report.target_root}, {"total_found", report.total_found},
        {"migrated", report.migrated}, {"skipped", report.skipped}, {"missing", report.missing},
        {"errors", report.errors}, {"warnings", report.warnings}, {"entries", entries},
        {"report_json_path", nullptr}, {"report_csv_path", nullptr}};
}

std::optional<std::filesystem::path> write_report(
    ArtifactMigrationReport& report, const std::string& ending, const std::string& text)
{
    const auto path = to_path(report.target_db_path).parent_path()
        / to_path("artifact_migration_report_" + report.timestamp + "." + ending);
    // A report that cannot be written becomes a warning, so the result of the copying still
    // reaches the caller.
    try {
        platform::write_file_atomic(path, text);
        return path;
    } catch (const std::exception& error) {
        report.warnings.push_back("report_" + ending + "_write_failed:" + error.what());
        return std::nullopt;
    }
}

}

ArtifactMigrationReport migrate_db_linked_artifacts_to_shared_root(
    const std::filesystem::path& source_db_path, const std::filesystem::path& target_db_path,
    const std::filesystem::path& source_artifacts_root, const std::filesystem::path& target_artifacts_root,
    const std::function<bool(size_t done, size_t all)>& go_on)
{
    ArtifactMigrationReport report;
    report.timestamp = file_stamp();
    report.source_db_path = from_path(source_db_path);
    report.target_db_path = from_path(target_db_path);
    report.source_root = from_path(source_artifacts_root);
    report.target_root = from_path(target_artifacts_root);
    // Whatever ends the run early by an exception, such as a database that cannot be opened, is
    // noted as critical and as an entry of its own.
    try {
        Migration(source_artifacts_root, target_artifacts_root, report).run(target_db_path, go_on);
    } catch (const std::exception& error) {
        report.errors.push_back({{"critical", error.what()}});
        report.entries.push_back({"", "", "", "", "error", "", error.what()});
        report.failure = text_or(report.failure, database::describe_failure(error));
    }
    report.report_json_path = write_report(report, "json", to_pretty_json(to_json(report)));
    report.report_csv_path = write_report(report, "csv", to_csv(report.entries));
    return report;
}

}
