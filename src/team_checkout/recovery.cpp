/*
 * Leads an interrupted checkout back to work or ends it. Resuming and taking over get the lock
 * first, then activate the checkout and open the working copy, and note the success in the state
 * last. Aborting notes the end first, then removes or sets aside the copy, and gives up the lock
 * at the end. Retrying a commit is left to the commit service. A takeover that somebody else has
 * won is answered as a failed Outcome, while a state that cannot be saved is thrown.
 */
#include "team_checkout/recovery.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "team_checkout/commit.h"
#include "team_checkout/merge/records.h"
#include "team_checkout/open_changes.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

// Both must match: the same user at another PC is somebody else here.
bool is_this_user(const Json& actor)
{
    return text_at(actor, "os_user") == platform::user_name()
        && text_at(actor, "host") == platform::host_name();
}

Json take_lock(const TeamCheckoutLockManager& lock)
{
    const auto info = lock.read_lock_info();
    // Three things together: a lock exists, it is not ours, and may_take_lock allows it. Only then
    // is the takeover used; in the other cases acquire decides.
    const bool left_behind = !info.empty() && !lock.is_lock_owned_by_self(info)
        && TeamCheckoutRecoveryService::may_take_lock(lock.get_lock_diagnostics(info));
    const auto [taken, record] = [&]() -> shared_db::LockAttempt {
        if (!left_behind)
            return lock.acquire();
        auto takeover = lock.force_takeover("Fortsetzung nach Programmende");
        return {takeover.acquired, std::move(takeover.record)};
    }();
    if (taken)
        return record;
    const auto reason = text_at(record, "error");
    throw CheckoutError(CheckoutCode::lock_not_owned,
        reason.empty() ? "Checkout-Lock gehört nicht dem aktuellen Prozess." : reason);
}

// Somebody may have got them already. A copy that cannot be read, or not be built, may hold some.
bool holds_issued_documents(const TeamCheckoutContext& context)
{
    const auto workspace = context.workspace();
    const auto paths = workspace.paths();
    try {
        // What waits for the user's decision stands beside a copy that has gone.
        TeamCheckoutCommitService(context).settle_interrupted_commit();
        if (!workspace.has_working_copy())
            return std::filesystem::exists(paths.working_db);
        // Removed rows do not count, only added or changed ones that are issued. One such row is
        // enough to keep the copy.
        return std::ranges::any_of(workspace.find_local_changes(), [](const RowChange& change) {
            return change.kind != RowChange::Kind::remove && is_issued(change.row);
        });
    } catch (const std::exception&) {
        return true;
    }
}

}

// An expired heartbeat alone is not enough. A lock of the same user on this machine whose process
// is gone may be taken; one of the same user on another PC may not.
bool TeamCheckoutRecoveryService::may_take_lock(const Json& lock_diagnostics)
{
    return !flag_at(lock_diagnostics, "exists")
        || (flag_at(lock_diagnostics, "process_missing") && is_this_user(get(lock_diagnostics, "actor")));
}

Outcome TeamCheckoutRecoveryService::resume_checkout() const
{
    const auto record = take_lock(context_.lock_manager());
    activate_checkout(context_, record);
    auto outcome = succeeded(CheckoutCode::resumed);
    outcome.missing_files = open_workspace(context_).missing_files;
    // Comes after the copy is open, so that the recovery mark is not cleared for a copy that could
    // not be opened.
    if (!context_.state_service().mark_resume(
            actor_display(get(record, "actor")), "", TeamCheckoutStateService::Recovery::clear))
        throw CheckoutError(
            CheckoutCode::state_update_failed, "Checkout-Status konnte nicht gespeichert werden.");
    return outcome;
}

Outcome TeamCheckoutRecoveryService::abort_checkout(const std::string& reason, Workspace workspace) const
{
    // Done before anything is deleted: if the state cannot be saved, copy, journal and lock are
    // still as they were.
    if (!context_.state_service().mark_abort(reason, current_actor()))
        throw CheckoutError(
            CheckoutCode::state_update_failed, "Checkout-Status konnte nicht gespeichert werden.");
    auto outcome = succeeded(CheckoutCode::aborted);
    // A wish to remove the copy is overruled when it holds issued documents. With Workspace::keep
    // the question is not asked at all.
    const bool is_kept = workspace == Workspace::keep || holds_issued_documents(context_);
    outcome.notes = unread_notes(context_);
    if (!is_kept) {
        // Needs the open entries of the journal, so it must run before these are reset.
        remove_changed_files();
        context_.journal().reset_uncommitted(checkout_id_of(context_));
        context_.workspace().remove_databases();
    } else {
        const auto kept = context_.workspace().set_aside();
        outcome.notes.push_back(
            "Ihre Arbeitskopie enthält ausgestellte Dokumente. Sie ist nicht gelöscht, sondern liegt in "
            + from_path(kept));
    }
    const auto lock = context_.lock_manager();
    const auto info = lock.read_lock_info();
    const bool is_held = lock.is_lock_owned_by_self(info);
    // Our own lock, a free one and one left behind may be released. A lock that belongs to
    // somebody else is left alone, and the abort still succeeds.
    const bool may_release = is_held || may_take_lock(lock.get_lock_diagnostics(info));
    if (may_release && !is_held && !info.empty())
        take_lock(lock); // left behind by an earlier run: only its holder can release it
    if (may_release && !lock.release())
        throw CheckoutError(CheckoutCode::release_failed, "Checkout-Lock konnte nicht freigegeben werden.");
    return outcome;
}

// The next checkout would take them for the team's.
void TeamCheckoutRecoveryService::remove_changed_files() const
{
    const auto root = context_.workspace().paths().root;
    for (const auto& file : context_.journal().list_open_dirty_files(checkout_id_of(context_)))
        if (const auto path
            = resolve_inside(root / to_path(safe_segment(file.domain)), file.local_rel_path)) {
            std::error_code ignored;
            // A file that cannot be deleted is passed over, so that it does not stop the abort.
            std::filesystem::remove(*path, ignored);
        }
}

Outcome TeamCheckoutRecoveryService::force_takeover_checkout(const std::string& reason) const
{
    const auto lock = context_.lock_manager();
    const auto taken = lock.force_takeover(reason);
    if (!taken.acquired) {
        const auto error = text_at(taken.record, "error");
        return failed(CheckoutCode::takeover_failed,
            text_or(error, "Ein anderer Arbeitsplatz hat den Checkout soeben übernommen."));
    }
    const Json& previous = get(taken.previous, "actor");
    auto outcome = succeeded(CheckoutCode::taken_over);
    try {
        activate_checkout(context_, taken.record);
        outcome.missing_files = open_workspace(context_).missing_files;
    } catch (...) {
        // Without a usable copy the lock must not stay here. It becomes free; it does not go back
        // to the former holder.
        context_.state_service().mark_lock_released();
        lock.release();
        throw;
    }
    if (!context_.state_service().mark_force_takeover(reason, current_actor(), actor_display(previous)))
        throw CheckoutError(
            CheckoutCode::state_update_failed, "Checkout-Status konnte nicht gespeichert werden.");
    return outcome;
}

Outcome TeamCheckoutRecoveryService::retry_last_commit() const
{
    const auto status = checkout_code_from(text_at(context_.state, "last_commit_status"));
    // These two codes mean that the last commit already ended with files outstanding. The retry
    // then lets missing files go; after any other status it reports them first.
    const bool told
        = status == CheckoutCode::file_commit_failed || status == CheckoutCode::data_committed_files_pending;
    return TeamCheckoutCommitService(context_).commit_data_delta(
        told ? MissingFiles::let_go : MissingFiles::report, Undecided::take_ours);
}

}
