#include "team_checkout/commit.h"

#include "database/change_journal.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "team_checkout/merge/attachments.h"
#include "team_checkout/open_changes.h"

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

const Logger LOG("checkout_commit");

// In the team database: which commit of a workstation was the last to arrive. In the copy that is being
// committed: its own id.
constexpr const char* MARK = "team_checkout_commit";
constexpr std::string_view RENUMBERED = " renumbered";

std::string read_mark(const fs::path& path, const std::string& name)
{
    auto db = database::open_connection(path, database::Access::read);
    return as_text(database::query_value(db, "SELECT value FROM app_meta WHERE key = ?", {name}));
}

void write_mark(SQLite::Database& db, const std::string& name, const std::string& value)
{
    database::execute(db, "INSERT OR REPLACE INTO app_meta (key, value) VALUES (?, ?)", {name, value});
}

std::string conflict_text(const MergeResult& result)
{
    auto text
        = "In der Team-Datenbank wurde inzwischen dasselbe geändert:\n- " + join(result.conflicts, "\n- ");
    return text
        + (result.can_be_forced
                ? "\nEin erneuter Versuch übernimmt Ihre Fassung; die andere bleibt im Protokoll erhalten."
                : "\nBitte den Checkout fortsetzen, die genannten Datensätze unter einer anderen Nummer neu "
                  "anlegen und erneut zurückschreiben.");
}

}

struct TeamCheckoutCommitService::Report {
    bool rows_carried = false;
    int files_carried = 0;
    std::string file_error;
    bool is_in_doubt = false; // the end of the transaction has not been confirmed
    long long revision_before = 0;
    long long revision_after = 0;
};

TeamCheckoutCommitService::TeamCheckoutCommitService(const TeamCheckoutContext& context)
    : context_(context), checkout_id_(checkout_id_of(context)), paths_(context.workspace().paths())
{
}

Json TeamCheckoutCommitService::commit_data_delta(OnConflict on_conflict)
{
    if (context_.lock_manager().held() != shared_db::Held::yes)
        return {{"ok", false}, {"code", "lock_not_owned"},
            {"error", "Checkout-Lock gehört nicht dem aktuellen Prozess."}};
    Report report;
    try {
        settle_interrupted_commit();
        carry_rows(report, on_conflict);
    } catch (const CheckoutError& error) {
        return finish(report, error.code(), reason_of(error, context_));
    } catch (const std::exception& error) {
        clear_doubt(report);
        return finish(report, "commit_failed",
            "Änderungen konnten nicht zurückgeschrieben werden: " + reason_of(error, context_));
    }
    carry_files(report, on_conflict);
    if (!report.file_error.empty())
        return finish(report, report.rows_carried ? "data_committed_files_pending" : "file_commit_failed",
            report.file_error);
    return finish(report,
        report.rows_carried             ? "success"
            : report.files_carried != 0 ? "files_committed"
                                        : "nothing_to_commit",
        "");
}

// Rows

void TeamCheckoutCommitService::carry_rows(Report& report, OnConflict on_conflict)
{
    database::copy_database(paths_.working_db, paths_.committing_db);
    const auto changes = find_changes(paths_.committing_db, paths_.pristine_db);
    if (changes.empty()) {
        fs::remove(paths_.committing_db);
        context_.journal().mark_entities_committed(
            checkout_id_, context_.journal().list_open_dirty_entities(checkout_id_));
        return;
    }
    journal_changes(context_, changes);
    merge_into_team(changes, report, on_conflict);
}

void TeamCheckoutCommitService::merge_into_team(
    const std::vector<RowChange>& changes, Report& report, OnConflict on_conflict)
{
    const auto commit_id = random_uuid();
    {
        auto copy = database::open_connection(paths_.committing_db, database::Access::write);
        write_mark(copy, MARK, commit_id);
    }
    database::ensure_schema(context_.db_path, database::Journal::shared);
    auto team = database::open_connection(context_.db_path, database::Access::write_shared);
    SQLite::Transaction transaction(team, SQLite::TransactionBehavior::IMMEDIATE);
    report.revision_before = database::change_journal_revision(team);
    add_missing_definitions(team, paths_.committing_db);
    const auto result = merge_changes(team, changes, on_conflict);
    if (!result.conflicts.empty())
        throw CheckoutError("commit_conflict", conflict_text(result));
    write_mark(team, std::string(MARK) + ":" + checkout_id_,
        commit_id + std::string(result.renumbered ? RENUMBERED : ""));
    report.revision_after = database::change_journal_revision(team);
    if (context_.lock_manager().held() != shared_db::Held::yes)
        throw CheckoutError("lock_not_owned", "Checkout-Lock gehört nicht mehr dem aktuellen Prozess.");
    report.is_in_doubt = true;
    transaction.commit();
    report.rows_carried = true;
    settle(result.renumbered);
    report.is_in_doubt = false;
}

// Once it is known whether the rows have arrived, work on the copy can go on.
void TeamCheckoutCommitService::clear_doubt(Report& report)
{
    if (!report.is_in_doubt)
        return;
    try {
        settle_interrupted_commit();
        report.is_in_doubt = false;
    } catch (const std::exception& error) {
        LOG.warning("Nobody knows yet whether the commit has arrived: {}", error.what());
    }
}

// From here on the committed copy is what later changes are compared with.
void TeamCheckoutCommitService::settle(bool renumbered)
{
    platform::replace_file(paths_.committing_db, paths_.pristine_db);
    const auto journal = context_.journal();
    journal.mark_entities_committed(checkout_id_, journal.list_open_dirty_entities(checkout_id_));
    if (!renumbered)
        return;
    // The next change of such a row would meet another one in the team database.
    context_.state_service().set_workspace_state({{"workspace_ready", false}});
    try {
        take_fresh_copy(context_);
    } catch (const std::exception& error) {
        throw CheckoutError("data_committed_state_sync_failed",
            std::string("Die Änderungen sind zurückgeschrieben, aber die Arbeitskopie konnte nicht erneuert "
                        "werden: ")
                + error.what());
    }
}

void TeamCheckoutCommitService::settle_interrupted_commit()
{
    if (!is_file(paths_.committing_db))
        return;
    const auto commit_id = read_mark(paths_.committing_db, MARK);
    const auto arrived = read_mark(context_.db_path, std::string(MARK) + ":" + checkout_id_);
    if (commit_id.empty() || !arrived.starts_with(commit_id)) {
        fs::remove(paths_.committing_db);
        return;
    }
    LOG.info("An interrupted commit had reached the team database");
    settle(arrived.ends_with(RENUMBERED));
}

// Files

void TeamCheckoutCommitService::carry_files(Report& report, OnConflict on_conflict)
{
    const auto journal = context_.journal();
    std::vector<DirtyFileEntry> carried;
    for (const auto& file : journal.list_open_dirty_files(checkout_id_))
        try {
            carry_file(file, on_conflict);
            carried.push_back(file);
        } catch (const std::exception& error) {
            LOG.warning("{}: {}", file.local_rel_path, error.what());
            if (report.file_error.empty())
                report.file_error = std::string("Dateien konnten nicht übertragen werden: ") + error.what();
        }
    journal.mark_files_committed(checkout_id_, carried);
    report.files_carried = static_cast<int>(carried.size());
}

void TeamCheckoutCommitService::carry_file(const DirtyFileEntry& file, OnConflict on_conflict) const
{
    const auto folder = to_path(safe_segment(file.domain));
    const auto team_root = context_.db_path.parent_path() / folder;
    const auto source = resolve_inside(paths_.root / folder, file.local_rel_path);
    const auto target = resolve_inside(team_root, file.target_rel_path);
    if (!source || !target)
        throw std::runtime_error("Unsicherer Pfad: " + file.target_rel_path);
    if (file.op == "delete") {
        if (!is_file(*source))
            fs::remove(*target);
        return;
    }
    if (!is_file(*source) && on_conflict == OnConflict::keep_ours) {
        LOG.warning("A changed file is no longer there: {}", from_path(*source));
        return;
    }
    // What belongs to a draft and logos are replaced in their place; two attachments of one name both stay.
    const bool is_replaced
        = file.domain == "artifacts" || file.domain == "assets" || file.domain == "doc_assets";
    const auto existing = is_replaced ? Existing::replace : Existing::keep;
    auto result = transfer_attachment_copy_first(*source, team_root, file.target_rel_path, {}, existing);
    if (!result.ok() && is_file(*source))
        result = transfer_attachment_copy_first(
            *source, team_root, with_digest(file.target_rel_path, sha256_file(*source).value_or("")));
    if (!result.ok())
        throw std::runtime_error(result.error);
}

// The outcome

Json TeamCheckoutCommitService::finish(Report& report, std::string status, const std::string& error)
{
    const bool success = error.empty() || !report.file_error.empty();
    const auto open = context_.journal().get_open_status(checkout_id_).value_or(DirtyJournalStatus());
    const auto now = utc_now_iso();
    const bool unchanged = status == "commit_failed" || status == "journal_write_failed";
    Json result{
        {"success", success},
        {"status", status},
        {"last_commit_at", now},
        {"last_commit_error", error},
        {"last_error", error},
        {"last_file_transfer_error", report.file_error},
        {"last_commit_scope", report.rows_carried ? "data_and_files" : "files"},
        {"recovery_required", !success && (!unchanged || report.is_in_doubt)},
        {"data_dirty_count", open.data_dirty_count},
        {"dirty_files_count", open.dirty_files_count},
    };
    if (report.files_carried > 0)
        result["last_file_transfer_at"] = now;
    if (report.rows_carried) {
        result["last_commit_revision_before"] = report.revision_before;
        result["last_commit_revision_after"] = report.revision_after;
    }
    const bool noted = status == "lock_not_owned" || context_.state_service().mark_commit_result(result);
    if (success && !noted)
        status = "data_committed_state_sync_failed";
    return {{"ok", success}, {"status", status}, {"code", status}, {"error", error},
        {"rows_committed", report.rows_carried}, {"files_committed", report.files_carried}};
}

}
