/*
 * Copies attachment files into a checkout or beside a target database and checks their SHA-256
 * before they get their final name. Staging and transfer share copy_checked; staging builds the
 * path itself, transfer is given one and keeps it inside the target root. The migration rests on
 * the transfer: it copies the files that attachment rows point to, then rewrites those rows, then
 * copies the files of the named folders. A failure with one file goes into the report and the run
 * goes on. The sources stay in place.
 */
#include "team_checkout/merge/attachments.h"

#include "database/connection.h"
#include "database/failure_text.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "team_checkout/merge/named_files.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

const Logger LOG("attachment_migration");

// Throws for an unreadable file, so that it is not taken for one with different content.
std::string hash_of(const fs::path& path)
{
    const auto hash = sha256_file(path);
    if (!hash)
        throw fs::filesystem_error("Datei ist nicht lesbar", path, std::make_error_code(std::errc::io_error));
    return *hash;
}

std::string safe_file_name(std::string_view name)
{
    // Backslashes are turned first so that Windows paths split too: "C:\scans\beleg.pdf" leaves
    // "beleg.pdf". Without a slash the search gives npos, and npos + 1 is 0, which keeps the whole
    // name.
    const auto text = replace_all(trimmed(name), "\\", "/");
    return safe_segment(std::string_view(text).substr(text.find_last_of('/') + 1), "attachment.bin");
}

// The target appears whole, with the expected content, or not at all.
void copy_checked(const fs::path& source, const fs::path& target, const std::string& expected_sha256,
    const char* prefix, const char* mismatch)
{
    fs::create_directories(target.parent_path());
    // Lies in the target's own folder, so that replacing does not have to cross file systems. The
    // random part keeps copies running at the same time apart.
    const auto part = target.parent_path() / (prefix + random_uuid() + ".tmp");
    try {
        platform::copy_file_with_time(source, part);
        // Hashes the copy rather than the source, which catches a damaged write as well as a
        // source that has changed since its hash was taken.
        if (hash_of(part) != expected_sha256)
            throw std::runtime_error(mismatch);
        platform::replace_file(part, target);
    } catch (...) {
        // With the error code, a failed cleanup does not throw and hide the error that is passed
        // on.
        std::error_code ignored;
        fs::remove(part, ignored);
        throw;
    }
}

TransferResult refused(const std::string& reason)
{
    return {.error = reason};
}

// Files that the documents of a copied database refer to

struct ExternalFile {
    std::string id;
    std::string invoice_id;
    std::string filename;
    std::string uri;
};

std::vector<ExternalFile> read_external_files(SQLite::Database& db)
{
    if (!database::table_exists(db, "attachments")) {
        LOG.info("Keine attachments Tabelle in der Datenbank gefunden.");
        return {};
    }
    std::vector<ExternalFile> files;
    for (const Json& row : database::query(db,
             "SELECT id, invoice_id, filename, external_uri FROM attachments"
             " WHERE external_uri IS NOT NULL AND external_uri <> '' ORDER BY id"))
        files.push_back({text_at(row, "id"), text_at(row, "invoice_id"), trimmed_at(row, "filename"),
            text_at(row, "external_uri")});
    return files;
}

// Counts what became of one file; its new place, or nothing when it stays where it is.
std::optional<fs::path> migrate_file(const fs::path& source, const fs::path& root,
    const std::string& rel_path, AttachmentMigrationReport& report)
{
    const auto result = transfer_attachment_copy_first(source, root, rel_path);
    if (!result.ok())
        throw std::runtime_error(result.error);
    // Reached only on success: a copy made now counts as migrated, a target that already had the
    // same content as skipped.
    ++(result.copied ? report.migrated : report.skipped);
    return result.target_path;
}

// Gives each file its own try, so that one failure becomes an entry in the report and the next
// file still has its turn.
template <class Work>
void noting_errors(
    AttachmentMigrationReport& report, const std::string& id, const std::string& filename, Work work)
{
    try {
        work();
    } catch (const std::exception& error) {
        LOG.error("Fehler bei Migration von {}: {}", id, error.what());
        report.errors.push_back({id, filename, database::describe_failure(error)});
    }
}

void migrate_external(SQLite::Database& db, const fs::path& target_dir, AttachmentMigrationReport& report)
{
    // New places are collected first and written together at the end, so the write transaction is
    // not held open during slow copying. If it fails, the rows still name their old files, and a
    // second run finds the finished copies by their hash.
    std::vector<std::pair<std::string, std::string>> moved;
    for (const auto& file : read_external_files(db)) {
        ++report.total_found;
        noting_errors(report, file.id, file.filename, [&] {
            const auto source = resolve_source_path(file.uri);
            if (!source || !is_file(*source)) {
                // A missing source is reported apart from the errors, and its row keeps the old
                // URI. The path is empty when the URI held nothing beyond its scheme.
                report.missing.push_back(
                    {file.id, file.invoice_id, file.filename, source ? from_path(*source) : ""});
                return;
            }
            // An attachment with id 17 and no file name becomes attachment_17.
            const auto name = file.filename.empty() ? "attachment_" + file.id : file.filename;
            const auto target = migrate_file(
                *source, target_dir / "attachments", build_target_rel_path(file.invoice_id, name), report);
            moved.emplace_back(file.id, from_path(*target));
        });
    }
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    for (const auto& [id, uri] : moved)
        database::execute(db, "UPDATE attachments SET external_uri = ? WHERE id = ?", {uri, id});
    transaction.commit();
}

void migrate_named(SQLite::Database& db, const NamedFiles& files, const fs::path& source_dir,
    const fs::path& target_dir, AttachmentMigrationReport& report)
{
    for (const Json& row : database::query(db, files.sql)) {
        // The path stays the same below the new folder, so unlike the external files these need no
        // change to their rows.
        const auto rel_path = replace_all(trimmed_at(row, "rel_path"), "\\", "/");
        ++report.total_found;
        noting_errors(report, rel_path, rel_path, [&] {
            // A path that would leave the folder gives nothing and is listed as missing under its
            // relative path.
            const auto source = resolve_inside(source_dir / files.folder, rel_path);
            if (source && is_file(*source))
                migrate_file(*source, target_dir / files.folder, rel_path, report);
            else
                report.missing.push_back({rel_path, "", rel_path, source ? from_path(*source) : rel_path});
        });
    }
}

void write_report(AttachmentMigrationReport& report, const fs::path& target_db_path, const std::string& stamp)
{
    const std::string rule(65, '=');
    const std::string lines[] = {
        rule,
        "   ATTACHMENT MIGRATION REPORT",
        rule,
        "Datum: " + local_now_iso(),
        "Target DB: " + from_path(target_db_path),
        fmt::format("Total gefunden (external_uri): {}", report.total_found),
        fmt::format("Migriert: {}", report.migrated),
        fmt::format("Übersprungen (bereits vorhanden & Hash match): {}", report.skipped),
        fmt::format("Fehlende Quell-Dateien: {}", report.missing.size()),
        fmt::format("Fehler: {}", report.errors.size()),
        "",
    };
    std::string text;
    for (const auto& line : lines)
        text += line + "\n";
    try {
        const auto path = get_data_dir() / "outbox" / ("attachment_migration_report_" + stamp + ".txt");
        platform::write_file_atomic(path, text);
        // Set only after the file is written. A failure to write is logged and does not undo or
        // fail the migration.
        report.report_path = path;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Schreiben des Migration-Reports: {}", error.what());
    }
}

}

std::string build_target_rel_path(std::string_view invoice_ref, std::string_view filename)
{
    return "INVOICE/" + safe_segment(invoice_ref) + "/" + safe_file_name(filename);
}

// Gives other content of the same name a place of its own: "INVOICE/7/scan.pdf" with a hash
// starting ab12cd34 becomes "INVOICE/7/scan_ab12cd34.pdf".
std::string with_digest(const std::string& rel_path, std::string_view sha256)
{
    auto path = to_path(rel_path);
    const auto name = from_path(path.stem()) + "_" + std::string(sha256.substr(0, 8));
    path.replace_filename(to_path(name + from_path(path.extension())));
    return replace_all(from_path(path), "\\", "/");
}

std::optional<fs::path> resolve_source_path(std::string_view uri)
{
    constexpr std::string_view SCHEME = "file://";
    auto text = trimmed(uri);
    if (equals_ignoring_case(text.substr(0, SCHEME.size()), SCHEME))
        text.erase(0, SCHEME.size());
    if (text.size() > 2 && text[0] == '/' && text[2] == ':') // a drive
        text.erase(0, 1);
    if (text.empty())
        return std::nullopt;
    return expand_path(text);
}

StagedAttachment stage_checkout_attachment(const fs::path& source_path,
    const fs::path& checkout_attachments_root, const std::string& invoice_ref, const std::string& filename)
{
    if (!is_file(source_path))
        return {.error = "Attachment-Quelle fehlt: " + from_path(source_path)};
    StagedAttachment staged;
    staged.local_rel_path = build_target_rel_path(invoice_ref, filename);
    staged.abs_path = platform::absolute_path(checkout_attachments_root) / to_path(staged.local_rel_path);
    staged.sha256 = hash_of(source_path);
    // Staging the same file twice is harmless: equal content is reused. Different content under
    // that name is refused, not overwritten.
    if (!is_file(staged.abs_path))
        copy_checked(source_path, staged.abs_path, staged.sha256, "att_stage_",
            "Hash-Prüfung nach lokalem Attachment-Staging fehlgeschlagen.");
    else if (hash_of(staged.abs_path) != staged.sha256)
        return {.error = "Lokales Checkout-Attachment existiert bereits mit anderem Hash: "
                + from_path(staged.abs_path)};
    staged.size_bytes = static_cast<int64_t>(fs::file_size(staged.abs_path));
    return staged;
}

TransferResult transfer_attachment_copy_first(const fs::path& source_path, const fs::path& target_root,
    const std::string& target_rel_path, const std::string& expected_sha256, Existing existing)
{
    auto rel_path = trimmed(replace_all(target_rel_path, "\\", "/"));
    // Leading slashes go, so "/INVOICE/7/a.pdf" is taken relative to the root. If there is nothing
    // but slashes the search gives npos, and min limits the erase to the length of the text.
    rel_path.erase(0, std::min(rel_path.find_first_not_of('/'), rel_path.size()));
    const auto target = resolve_inside(platform::absolute_path(target_root), rel_path);
    // Decided before anything is read or created, so a refused path leaves no trace on disk.
    if (!target)
        return refused("Unsicherer target_rel_path: " + target_rel_path);
    if (!is_file(source_path))
        return refused("Attachment-Quelle fehlt: " + from_path(source_path));

    TransferResult result;
    result.target_path = *target;
    // A hash given by the caller is trusted over the source: if the source differs, copy_checked
    // throws and the target stays as it was. If the target already matches, the source must exist
    // but is not read.
    result.sha256 = expected_sha256.empty() ? hash_of(source_path) : expected_sha256;
    const bool taken = is_file(*target);
    const bool same = taken && hash_of(*target) == result.sha256;
    // Only Existing::keep refuses here; otherwise the differing file is replaced, and only once
    // the new copy has passed its check.
    if (taken && !same && existing == Existing::keep)
        return refused("Ziel-Datei existiert bereits mit anderem Hash: " + from_path(*target));
    if (!same)
        copy_checked(source_path, *target, result.sha256, "att_copy_",
            "Hash-Prüfung nach Attachment-Transfer fehlgeschlagen.");
    result.copied = !same;
    result.size_bytes = static_cast<int64_t>(fs::file_size(*target));
    return result;
}

AttachmentMigrationReport migrate_external_attachments(
    const fs::path& source_db_path, const fs::path& target_db_path, const fs::path& target_db_dir)
{
    AttachmentMigrationReport report;
    // Taken at the start, so the report's file name carries the beginning of the run, while the
    // date inside it is that of the writing.
    const auto stamp = file_stamp();
    try {
        // The local database lies in a folder of its own, a shared one beside its files.
        const bool local = expand_path(from_path(source_db_path)) == expand_path(from_path(get_db_path()));
        const auto source_dir = local ? get_data_dir() : source_db_path.parent_path();
        auto db = database::open_connection(target_db_path, database::Access::write_shared);
        migrate_external(db, target_db_dir, report);
        for (const auto& files : std::span(NAMED_FILES).subspan(1)) // the artifacts have a run of their own
            migrate_named(db, files, source_dir, target_db_dir, report);
    } catch (const std::exception& error) {
        // Failures outside a single file land here, such as a database that does not open or a
        // failed transaction. They end the run, but the caller still gets the report with what was
        // counted so far.
        LOG.error("Kritischer Fehler bei Attachment Migration: {}", error.what());
        report.errors.push_back({"", "", database::describe_failure(error)});
    }
    // When no file was found no report is written, and an error then shows only in the returned
    // report and the log.
    if (report.total_found > 0)
        write_report(report, target_db_path, stamp);
    return report;
}

}
