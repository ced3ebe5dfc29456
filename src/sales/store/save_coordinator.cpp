/*
 * Runs one save through the checks that come before it and reports the outcome as a SaveResult.
 * `user_save` chooses the repository: that of an active checkout, or otherwise the program's own
 * once the guard has agreed. `save_in` then prepares the journal, runs the caller's callback and
 * asks afterwards whether the journal took the change. The reason for a refusal stays in
 * `last_error_` until the next `user_save` clears it.
 */
#include "sales/store/save_coordinator.h"

#include "database/failure_text.h"
#include "foundation/log.h"

namespace orvedo::sales {

namespace {

const Logger LOG("save_coordinator");

constexpr const char* OPERATION = "Dokument speichern";

}

SaveCoordinator::SaveCoordinator(
    const database::Repositories& repositories, database::WriteGuard* guard, WorkspaceSource workspace)
    : repositories_(repositories), guard_(guard), workspace_(std::move(workspace))
{
}

SaveResult SaveCoordinator::fail(const std::string& code, const std::string& message)
{
    LOG.warning("{}: {}", code, message);
    last_error_ = {code, message, Json::object()};
    SaveResult result;
    result.error = message;
    return result;
}

SaveResult SaveCoordinator::user_save(const Save& save)
{
    last_error_ = {};
    const auto workspace = workspace_ ? workspace_() : CheckoutWorkspace();
    if (workspace.active && (!workspace.error.empty() || !workspace.repository))
        return fail("team_checkout_not_ready",
            workspace.error.empty() ? "TEAM_CHECKOUT_MODE ist nicht schreibbereit." : workspace.error);
    // Asked only outside a checkout, because a checkout writes to its own working copy and not to
    // the shared database.
    if (!workspace.active && guard_ && !guard_->ensure_shared_db_write_allowed(OPERATION))
        return fail("shared_db_write_denied",
            std::string(OPERATION) + " wurde durch die Shared-DB-Schreibprüfung abgelehnt.");
    return save_in(workspace.active ? workspace.repository : repositories_.sales_repo(), save);
}

SaveResult SaveCoordinator::save_in(const std::shared_ptr<SalesRepository>& repository, const Save& save)
{
    if (!repository)
        return fail("save_failed", "Es ist keine Datenbank geöffnet.");
    if (const auto error = repository->prepare_journal(); !error.empty())
        return fail("team_checkout_dirty_journal_not_ready", error);
    // An issue left over from an earlier save would otherwise be found below and mark this one as
    // inconsistent.
    repository->clear_journal_error();
    SaveResult result;
    try {
        // Without a receipt the result stays not ok with an empty error, and `last_error_` stays
        // empty too.
        if (const auto receipt = save(*repository)) {
            result.ok = true;
            result.doc_id = receipt->doc_id;
            result.snapshot_id = receipt->snapshot_id;
        }
    } catch (const std::exception& error) {
        return fail("save_failed", database::describe_failure(error));
    }
    // Stored in the working copy, but the commit would not carry it over.
    if (const auto issue = repository->journal_error(); result.ok && !issue.code.empty()) {
        // The ids remain in the result although `ok` turns false, because the document itself is
        // stored.
        last_error_ = issue;
        result.ok = false;
        result.team_checkout_inconsistent = true;
        result.error = issue.message;
    }
    return result;
}

}
