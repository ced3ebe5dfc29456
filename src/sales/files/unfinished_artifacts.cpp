/*
 * Brings artifact files and their database rows back into step after an interruption or a restored
 * backup. An UnfinishedArtifact leaves a note that finished removes; settle_artifacts registers
 * the files whose notes remain. register_issued_files needs no note, as it derives the paths from
 * the document. forget_unstored_receipts works the other way and deletes rows together with their
 * files.
 */
#include "sales/files/unfinished_artifacts.h"

#include "database/connection.h"
#include "database/write_permit.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/files/artifact_journal.h"

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("artifact_store");

fs::path notes_folder()
{
    return get_sales_root() / "unfinished_artifacts";
}

}

UnfinishedArtifact::UnfinishedArtifact(const ArtifactRecord& record)
    : note_(notes_folder() / to_path(random_uuid() + ".json"))
{
    // The note holds what register_stored_file needs later, and the database it belongs to, since
    // one folder serves several databases. The random name keeps notes of simultaneous writes
    // apart.
    write_json_file(note_,
        {{"database", from_path(get_artifact_db_path())}, {"snapshot_id", record.snapshot_id},
            {"kind", record.kind}, {"doc_type", record.doc_type}});
}

void UnfinishedArtifact::finished() const
{
    std::error_code ignored; // then the next start finds nothing to mend
    fs::remove(note_, ignored);
}

void settle_artifacts()
{
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(notes_folder(), error)) {
        const auto note = read_json_file(entry.path()).value;
        // A note of another database stays until that one is active.
        if (text_at(note, "database") != from_path(get_artifact_db_path()))
            continue;
        try {
            // The note is removed only after the row is registered. If that throws, it stays for
            // the next start and the loop goes on with the other notes.
            register_stored_file(
                text_at(note, "snapshot_id"), text_at(note, "kind"), text_at(note, "doc_type"));
            fs::remove(entry.path(), error);
        } catch (const std::exception& failure) {
            LOG.warning("{} stays unsettled: {}", text_at(note, "kind"), failure.what());
        }
    }
}

void register_issued_files(const Json& document)
{
    const auto version = text_at(document, "meta.snapshot_id");
    const auto type = document_type(document);
    const auto issued = parse_iso_time(text_at(document, "meta.issued_at"));
    for (const auto* kind :
        {KIND_PDF, KIND_XR_XML, KIND_ZUGFERD_XML, KIND_ZUGFERD_HYBRID_PDF, KIND_PDFA_BASE})
        try {
            const auto file = active_artifacts_root() / to_path(artifact_rel_path(version, kind, type));
            std::error_code missing;
            const auto written = platform::write_time(file, missing);
            // With an issue time of 10:00 a file written at 09:58 belongs to the draft and is
            // skipped, one of 10:01 is registered. Without an issue time no file counts as a
            // draft's.
            const bool is_of_draft = issued && std::chrono::file_clock::to_sys(written) < *issued;
            if (missing || is_of_draft)
                continue;
            const auto known = get_artifact(version, kind);
            // A row that already has the file's hash is left untouched, so repeated calls change
            // nothing.
            if (!known || known->sha256 != sha256_file(file))
                register_stored_file(version, kind, type);
        } catch (const std::exception& error) {
            LOG.warning("{} not registered: {}", kind, error.what());
        }
}

void forget_unstored_receipts()
{
    try {
        const bool shared = get_active_context().shared_mode;
        auto db = database::open_connection(
            get_artifact_db_path(), shared ? database::Access::write_shared : database::Access::write);
        if (shared)
            database::require_write_permit(db);
        // One of today may be on its way.
        constexpr const char* LOST = "FROM artifacts WHERE doc_type = 'INCOMING' AND created_at < ?"
                                     " AND snapshot_id NOT IN (SELECT id FROM incoming_documents)";
        // Query and deletion share a transaction, so the paths returned are those of the deleted
        // rows. The files go only after it has succeeded: if it fails, rows and files both stay.
        const auto files = database::in_transaction(db, [](SQLite::Database& inside) {
            // On 10 March the bound is 9 March, so only rows from before the 9th are deleted.
            const database::Values before{to_iso(add_days(today(), -1))};
            auto rows = database::query(inside, std::string("SELECT rel_path ") + LOST, before);
            if (!rows.empty())
                database::execute(inside, std::string("DELETE ") + LOST, before);
            return rows;
        });
        // The path comes from a database row; one that doesn't resolve inside the artifacts root
        // is passed over.
        for (const auto& file : files)
            if (const auto path = resolve_inside(get_artifacts_root(), text_at(file, "rel_path")))
                fs::remove(*path);
    } catch (const std::exception& error) {
        LOG.warning("Unstored receipts stay: {}", error.what());
    }
}

}
