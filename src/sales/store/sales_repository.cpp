/*
 * Holds what the repository's operations share: whether the database can be used, who may write,
 * the connections, the last errors, and the handover of changes that waited in files. The
 * constructor tries the database at once; if it works and may be written, take_over_pending stores
 * the waiting changes. Trouble with opening is noted for get_backend_status rather than thrown,
 * while a forbidden write is both noted and thrown. mutex_ guards the role and the notes.
 */
#include "sales/store/sales_repository.h"

#include "database/failure_text.h"
#include "database/schema_gate.h"
#include "database/write_permit.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_copies.h"
#include "sales/store/document_table.h"
#include "shared_db/roles.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_repository");

SalesBinding with_path(SalesBinding binding)
{
    if (binding.db_path.empty())
        binding.db_path = get_db_path();
    return binding;
}

}

// files_, read_only_ and auth_ are read from binding_, so the class has to declare binding_ before
// them: members are initialised in the order of declaration.
SalesRepository::SalesRepository(SalesBinding binding)
    : binding_(with_path(std::move(binding))), files_(binding_.db_path), read_only_(binding_.read_only),
      auth_(binding_.auth)
{
    check_backend_availability();
}

bool SalesRepository::check_backend_availability()
{
    use_db_ = binding_.use_db && open_database();
    if (use_db_ && !read_only_ && files_.can_stand_in())
        take_over_pending();
    return use_db_;
}

void SalesRepository::set_auth_context(std::optional<database::AuthContext> auth)
{
    const std::lock_guard lock(mutex_);
    auth_ = std::move(auth);
}

BackendStatus SalesRepository::get_backend_status() const
{
    const std::lock_guard lock(mutex_);
    return {binding_.db_path, use_db_, true, last_db_error_, not_taken_over_};
}

// Any one of the three tables is enough. A read-only repository leaves the schema as it finds it.
bool SalesRepository::open_database()
{
    try {
        if (!read_only_)
            database::ensure_schema(binding_.db_path,
                binding_.shared_mode ? database::Journal::shared : database::Journal::local);
        auto db = connect(database::Access::read);
        for (const char* table : {"offers", "order_confirmations", "snapshots"})
            if (database::table_exists(db, table))
                return true;
        note_db_error("ensure_schema", "Die Datenbank enthält keine Tabellen für Verkaufsdokumente.");
    } catch (const std::exception& error) {
        note_db_error("ensure_schema", "ensure_schema failed: " + database::describe_failure(error));
    }
    return false;
}

SQLite::Database SalesRepository::connect(database::Access access) const
{
    // In shared mode each write connection becomes write_shared and must have a write permit
    // before the caller gets it.
    if (access == database::Access::write && binding_.shared_mode)
        access = database::Access::write_shared;
    auto db = database::open_connection(binding_.db_path, access, std::chrono::seconds(5));
    if (access == database::Access::write_shared)
        database::require_write_permit(db);
    return db;
}

// Needs at least the role editor and a repository that is not read-only. An empty role gives the
// text about signing in, even if read_only_ is set too.
void SalesRepository::ensure_write_allowed(const std::string& operation)
{
    const auto role = effective_role();
    if (!read_only_ && shared_db::meets_role(role, "editor"))
        return;
    const auto reason
        = (role.empty() ? "Anmeldung erforderlich: " : "Nur Lesen - Shared-DB-Schreibzugriff nicht erlaubt: ")
        + operation;
    note_db_error("read_only_guard", reason);
    throw PermissionError(reason);
}

void SalesRepository::note_db_error(const std::string& stage, const std::string& reason)
{
    LOG.warning("{}: {}", stage, reason);
    const std::lock_guard lock(mutex_);
    last_db_error_ = {{"stage", stage}, {"reason", reason}, {"timestamp", local_now_iso()}};
}

std::string SalesRepository::effective_role() const
{
    const std::lock_guard lock(mutex_);
    return shared_db::get_effective_role(
        binding_.shared_mode || binding_.checkout_journal, auth_.value_or(database::AuthContext()));
}

std::string SalesRepository::prepare_journal() const
{
    return binding_.checkout_journal ? binding_.checkout_journal->prepare() : std::string();
}

SaveIssue SalesRepository::journal_error() const
{
    const std::lock_guard lock(mutex_);
    return journal_error_;
}

void SalesRepository::clear_journal_error()
{
    const std::lock_guard lock(mutex_);
    journal_error_ = {};
}

std::string SalesRepository::journal(const std::vector<DirtyEntity>& entities)
{
    const auto reason
        = binding_.checkout_journal ? binding_.checkout_journal->journal_entities(entities) : std::string();
    // Empty means written, or that there is no journal. A failure is answered as text, not thrown,
    // since the local save has already taken place.
    if (reason.empty())
        return {};
    std::vector<std::string> names;
    for (const auto& entity : entities)
        names.push_back(entity.domain + ":" + entity.entity_id);
    return note_journal_error("team_checkout_dirty_journal_write_failed",
        fmt::format("Dirty Journal konnte nach lokalem Save nicht geschrieben werden ({}). {}",
            join(names, ", "), reason));
}

std::string SalesRepository::note_journal_error(const char* code, const std::string& error)
{
    LOG.warning("{}", code);
    // Needs a checkout journal. journal() comes here only with one, since its reason is empty
    // without.
    binding_.checkout_journal->mark_journal_inconsistency(error);
    const std::lock_guard lock(mutex_);
    journal_error_ = {code, error};
    return error;
}

// Somebody may have stored another version since: that one stays. Clocks say nothing about it. The version
// itself is there when the program died after storing it.
bool SalesRepository::changed_since(const PendingChange& change) const
{
    try {
        auto db = connect(database::Access::read);
        const auto stored = read_document(db, change.doc_type, change.doc_id);
        const auto version = stored ? text_at(stored->snapshot, "meta.snapshot_id") : std::string();
        // With based_on A and own version C, a stored B is a change by somebody else, while A or C
        // is none. A document that is not stored counts as an empty version.
        return version != change.based_on && version != text_at(change.snapshot, "meta.snapshot_id");
    } catch (const SQLite::Exception& error) {
        // As StorageError it makes take_over_pending stop and keep the file; as another exception
        // it would count as a refusal.
        throw StorageError(database::describe_failure(error));
    }
}

void SalesRepository::take_over_pending()
{
    const auto lock = lock_file_changes(files_.folder(DocumentType::INVOICE));
    for (auto& change : files_.pending()) {
        try {
            // A link goes its own way without the version check. For a document, a null snapshot
            // stands for a deletion.
            if (change.doc_type == PENDING_LINK)
                take_over_link(change.snapshot);
            else if (changed_since(change))
                throw SaveConflict("inzwischen ist eine andere Fassung gespeichert");
            else if (change.snapshot.is_null())
                remove_stored(change.doc_type, change.doc_id);
            else
                save(change.snapshot, {change.doc_type, std::nullopt});
        } catch (const StorageError&) {
            return; // stays for the next time
        } catch (const std::exception& refusal) {
            const auto kept = files_.keep_recovery_copy(change.doc_type, change.doc_id, change.snapshot);
            LOG.warning("Nicht in die Datenbank übernommen: {} ({})", from_path(kept), refusal.what());
            const std::lock_guard guard(mutex_);
            not_taken_over_.push_back({change.doc_type, change.doc_id, refusal.what(), kept});
            // Without a recovery copy the pending file stays, as nothing else here holds the
            // refused change.
            if (kept.empty())
                continue;
            if (change.doc_type != PENDING_LINK)
                take_back_copy(binding_.db_path, change.doc_type, change.doc_id);
        }
        // Only reached when the change is in the database or in a recovery copy. If the program
        // dies before this, the file is met again, and changed_since knows the stored version by
        // its snapshot_id.
        std::error_code ignored;
        std::filesystem::remove(change.file, ignored);
    }
}

}
