/*
 * Keeps the runtime mode and the stores that belong to it, and swaps both while other threads
 * read. The usual order is load_mode, which derives a new mode from the settings, then reconnect,
 * which picks a database for that mode and opens the stores on it. When that fails, a local
 * database is tried again for reading only, and in other modes an empty substitute takes its
 * place. One mutex puts whole bindings in a row; the other guards just the short exchange of the
 * mode and the database description.
 */
#include "ui/shell/runtime_backends.h"

#include "database/audit.h"
#include "database/backups.h"
#include "database/connection.h"
#include "database/failure_text.h"
#include "database/schema_gate.h"
#include "database/store.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "sales/files/artifact_store.h"
#include "sales/files/picked_files.h"
#include "sales/files/team_checkout_journal.h"
#include "sales/files/unfinished_artifacts.h"
#include "sales/store/document_copies.h"
#include "sales/store/sales_repository.h"
#include "shared_db/writer_lock.h"
#include "ui/contracts/mode/mode_context.h"
#include "ui/shell/ask_share.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("runtime_binding");

constexpr std::chrono::seconds LONGEST_LOOK(5);

// Waits at most five seconds for the answer and then goes on with the substitute. The question may
// still be running by then, so it must hold copies of what it uses and no references to the
// caller's variables. The substitute's type follows from what the question returns.
template <class Ask>
auto ask_share_or(decltype(std::declval<Ask>()()) without_answer, Ask ask)
{
    auto answer = ask_share(std::move(ask));
    return answer.wait_for(LONGEST_LOOK) == std::future_status::ready ? answer.get() : without_answer;
}

// No look at the share: it has not answered a moment ago.
BindingContext blocked_binding(const RuntimeMode& mode, const std::filesystem::path& db_path)
{
    BindingContext binding;
    binding.operating_mode = current_operating_mode(mode);
    binding.db_path = db_path;
    // Both folders lie beside the database file: for x/a.db they are x/artifacts and
    // x/attachments.
    binding.artifacts_root = db_path.parent_path() / "artifacts";
    binding.attachments_root = db_path.parent_path() / "attachments";
    binding.read_only = true;
    binding.binding_origin = "startup_blocked";
    binding.binding_reason = mode.shared_db_startup_blocked_reason;
    return binding;
}

std::shared_ptr<const RuntimeMode> initial_mode()
{
    RuntimeMode mode;
    mode.app_instance_id = random_uuid(); // process ids are the same on several machines
    return std::make_shared<const RuntimeMode>(std::move(mode));
}

// Nobody but another program of this PC can hold the own database.
std::string reason_of(const std::exception& error)
{
    const auto* failure = dynamic_cast<const SQLite::Exception*>(&error);
    if (!failure)
        return error.what();
    return database::is_busy(*failure) ? "Ein anderes Programm benutzt sie."
                                       : database::describe_failure(*failure);
}

// Why the database takes no documents; the user reads it.
std::string storage_problem(const sales::SalesRepository& sales_repo)
{
    // An empty answer means that documents can be stored. Otherwise the recorded reason is used,
    // or the general text when none was recorded.
    if (sales_repo.use_db())
        return {};
    const auto reason = text_at(sales_repo.get_backend_status().last_db_error, "reason");
    return reason.empty() ? SHARED_DB_UNREACHABLE : reason;
}

// What is written to a working copy without it is lost when the team checkout is committed.
std::shared_ptr<sales::CheckoutJournal> journal_of(const BindingContext& binding)
{
    if (!binding.using_working_db)
        return nullptr;
    return std::make_shared<sales::TeamCheckoutJournal>(
        binding.state_path.empty() ? get_team_checkout_state_path(binding.db_id) : binding.state_path);
}

}

// Members are set up in the order of their declaration, so mode_ is filled before provider_
// receives this object as its host.
RuntimeBackends::RuntimeBackends() : mode_(initial_mode()), provider_(*this) { }

// The lock covers only the copying of the pointer. A reader keeps the state he got, even when
// `change` puts another in its place meanwhile.
std::shared_ptr<const RuntimeMode> RuntimeBackends::mode() const
{
    const std::lock_guard lock(mutex_);
    return mode_;
}

// Works on a copy and then exchanges the pointer, so readers never see a half-changed state. The
// callback runs under mutex_, which cannot be locked twice by one thread: calling mode(),
// database() or change() from inside it would deadlock.
void RuntimeBackends::change(const std::function<void(RuntimeMode&)>& change)
{
    {
        const std::lock_guard lock(mutex_);
        auto changed = std::make_shared<RuntimeMode>(*mode_);
        change(*changed);
        mode_ = std::move(changed);
    }
    // Who logs in or out has other rights from now on.
    const auto auth = mode()->auth;
    database::set_audit_user(parse_integer(auth.user_id));
    // Before the first binding there is no sales repository yet.
    if (const auto sales_repo = repositories_.sales_repo())
        sales_repo->set_auth_context(auth);
}

void RuntimeBackends::log_binding(const database::BindingDiagnostic& diagnostic)
{
    const auto context = build_mode_context(*mode());
    LOG.info(
        "team_checkout_callback_diag: stage={} callback={} mode={} phase={} op={} mode_state={} access={} "
        "details={}",
        diagnostic.stage, diagnostic.callback, context.resolved_runtime_mode, context.checkout_phase,
        context.operation_state, context.mode_context_state, context.access_state, diagnostic.details);
    if (!diagnostic.error.empty())
        LOG.error("team_checkout_callback_diag_exception: stage={} callback={} details={}", diagnostic.stage,
            diagnostic.callback, diagnostic.details);
}

void RuntimeBackends::load_mode(const SharedDbSettings& settings)
{
    struct Probe {
        database::ProbeResult result;
        bool is_damaged = false;
    };
    // load_runtime_mode receives only the probe's result, so the finding about damage is put aside
    // here and added to the mode afterwards.
    Probe probe;
    const SharedDbAccess access{
        .probe =
            [&](const std::string& path) {
                probe = ask_share_or(Probe{{false, "Die Team-Datenbank antwortet nicht."}}, [path] {
                    const auto result = database::probe_shared_db(path, database::Access::read);
                    // Damage is looked for only after a failed probe, and within the same time
                    // limit. A share that does not answer in time is therefore not reported as
                    // damaged.
                    return Probe{result, !result.ok && database::is_unreadable(expand_path(path))};
                });
                return probe.result;
            },
        .read_lock_info =
            [](const std::string& path) {
                return ask_share_or(Json::object(),
                    [path] { return shared_db::SharedDbLockManager(to_path(path)).read_lock_info(); });
            },
    };
    auto loaded = load_runtime_mode(settings, access);
    loaded.shared_db_is_damaged = probe.is_damaged;
    change([&](RuntimeMode& mode) {
        // The id must outlive a change of settings, so it is carried over; everything else in the
        // old state is replaced.
        loaded.app_instance_id = mode.app_instance_id;
        mode = std::move(loaded);
    });
}

void RuntimeBackends::reconnect()
{
    // Held for the whole binding, which may take long. mutex_ is taken only briefly inside it, so
    // mode() and database() stay usable from other threads. Keep this order of the two locks.
    const std::lock_guard one_at_a_time(binding_mutex_);
    const auto begin = std::chrono::steady_clock::now();
    open_database();
    constexpr std::chrono::duration<double, std::milli> SLOW(200);
    const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - begin;
    if (taken >= SLOW)
        LOG.warning("slow_path_warning: runtime_backend_reconnect duration_ms={:.1f} mode={} db_path={}",
            taken.count(), current_operating_mode(*mode()), from_path(database().db_path));
}

void RuntimeBackends::open_database()
{
    const auto mode = this->mode();
    if (is_startup_blocked(*mode)) {
        const auto empty = open_fail_closed(*mode, mode->shared_db_startup_blocked_reason);
        // Must come before open_stores, which takes the journal from the active context.
        publish_active_context(blocked_binding(*mode, empty.db_path));
        return open_stores(empty);
    }
    const auto binding = provider_.rebind("reconnect");
    auto chosen = choose_runtime_database(*mode, binding);
    if (chosen.fail_closed)
        chosen = open_fail_closed(*mode, chosen.reason);
    try {
        open_stores(chosen);
    } catch (const std::exception& e) {
        // The own database still has something to show, so it gets a second try without writing.
        // In the other modes the empty substitute is opened; if that fails too, the exception
        // reaches the caller of reconnect.
        if (current_operating_mode(*mode) == LOCAL_SINGLE) {
            open_to_read(chosen, reason_of(e));
            return;
        }
        LOG.warning("Shared-DB Reconnect fehlgeschlagen: {}", e.what());
        open_stores(open_fail_closed(*mode, database::describe_failure(e)));
    }
}

// Another program may hold the own database, the disk may be full or the file write-protected: what is stored
// can still be looked at.
void RuntimeBackends::open_to_read(RuntimeDatabase database, const std::string& reason)
{
    LOG.error("Lokale Datenbank nur zum Lesen geöffnet: {}", reason);
    database.read_only = true;
    database.reason = reason;
    try {
        open_stores(database);
    } catch (const std::exception& e) {
        throw std::runtime_error(fmt::format(
            "Die Datenbank kann nicht geöffnet werden.\n\nDatei: {}\nGrund: {}\n\nBitte schließen Sie andere "
            "Programme, die sie benutzen, und prüfen Sie Schreibrechte und freien Platz. Datensicherungen "
            "liegen in: {}",
            from_path(database.db_path), reason_of(e), from_path(get_db_backup_dir())));
    }
}

RuntimeDatabase RuntimeBackends::open_fail_closed(const RuntimeMode& mode, const std::string& reason)
{
    const auto path = get_failclosed_db_path(mode.team_checkout_summary.db_id);
    database::ensure_schema(path);
    LOG.warning("blocked_runtime_entry path={} reason={}", from_path(path), reason);
    // read_only and shared_mode keep their defaults, true and false, which is what makes the
    // substitute closed to writing.
    return {.db_path = path, .fail_closed = true, .reason = reason};
}

// Both stores are built as locals first: if a constructor throws, database_ and repositories_
// still describe the previous binding, and open_database can try another file.
void RuntimeBackends::open_stores(const RuntimeDatabase& database)
{
    const auto mode = this->mode();
    auto repo = std::make_shared<database::SQLiteStore>(database.db_path,
        database::StoreOptions{get_snapshots_dir(), database.read_only, database.shared_mode});
    // The artifact files and the sales repository share one journal; it is null unless a working
    // copy is bound.
    const auto journal = journal_of(get_active_context());
    sales::set_artifact_journal(journal);
    auto sales_repo = std::make_shared<sales::SalesRepository>(sales::SalesBinding{
        .db_path = database.db_path,
        .read_only = database.read_only,
        .shared_mode = database.shared_mode,
        .auth = mode->auth,
        .checkout_journal = journal,
    });
    // These steps tidy up what earlier work left behind. They are skipped when the database may
    // only be read.
    if (!database.read_only) {
        sales::settle_artifacts();
        sales::forget_unstored_receipts();
        sales::clear_picked_files();
        sales::settle_copies(*sales_repo);
    }
    const auto problem = storage_problem(*sales_repo);
    change([&](RuntimeMode& changed) {
        changed.repository_problem = problem;
        // Holds a text, not a flag: the reason when the local database is open for reading only,
        // otherwise empty. Each new binding thus also clears an old reason.
        changed.local_db_read_only
            = current_operating_mode(changed) == LOCAL_SINGLE && database.read_only ? database.reason : "";
    });
    {
        const std::lock_guard lock(mutex_);
        database_ = database;
    }
    repositories_.rebind(std::move(repo), std::move(sales_repo));
    LOG.info("runtime_binding: mode={} db_path={} shared_mode={} read_only={} reason={}",
        current_operating_mode(*mode), from_path(database.db_path), database.shared_mode, database.read_only,
        database.reason);
}

RuntimeDatabase RuntimeBackends::database() const
{
    const std::lock_guard lock(mutex_);
    return database_;
}

bool RuntimeBackends::answers(const std::filesystem::path& db_path) const
{
    const auto mode = this->mode();
    const auto bound = database();
    // Shared means the file in use in shared mode or the one named in the settings, even if that
    // one is not bound at present. For a different path the answer is true, without a look at the
    // disk.
    const bool is_shared = (bound.shared_mode && db_path == bound.db_path)
        || (mode->shared_db_enabled && db_path == to_path(mode->shared_db_path));
    return !is_shared || mode->shared_db_answers;
}

}
