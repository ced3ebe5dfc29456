/*
 * Carries out the checkout actions on the team's database and keeps the shared RuntimeMode in step
 * with what the runtime reports. run() marks a transition where the working copy may be replaced,
 * calls the runtime, publishes a new snapshot, reconnects and puts the outcome into words. look()
 * compares a new snapshot with the one published before and answers how much has changed. run(),
 * look() and refresh() share mutex_, so that their steps do not mix.
 */
#include "ui/multiuser/checkout_session.h"

#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/store/document_copies.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// Indexed by the value of CheckoutAction, so the order must be that of its enumerators.
constexpr const char* DONE[] = {"Checkout-Schreibrecht angefordert.", "Checkout-Schreibrecht freigegeben.",
    "Arbeitskopie synchronisiert.", "Änderungen wurden zurückgeschrieben.", "Checkout wurde fortgesetzt.",
    "Commit wurde erneut angestoßen.", "Checkout verworfen.", "Checkout wurde übernommen."};

// A commit does so too when the team's database has numbered rows anew.
bool replaces_working_copy(CheckoutAction action)
{
    return action != CheckoutAction::release;
}

std::string about_missing_files(int count)
{
    // The text begins with a blank, as it is appended to a message. The verb goes with the number:
    // 1 gives "fehlt 1 Datei", 3 gives "fehlen 3 Dateien".
    return count == 0
        ? std::string()
        : fmt::format(
            " Auf diesem PC {} zu Ihren Dokumenten. Ohne Verbindung zur Team-Datenbank lassen sie sich "
            "nicht öffnen.",
            count == 1 ? "fehlt 1 Datei" : fmt::format("fehlen {} Dateien", count));
}

constexpr Setting<std::string> TOLD_COPY{"team_checkout.told_age_of_copy"};

// Times and the like change with every look; the window shows them nowhere.
auto shown(const CheckoutSummary& summary)
{
    // The tuple holds references, so the summary must outlive the comparison.
    return std::tie(summary.checkout_phase, summary.context_ok, summary.dirty_count, summary.lock_exists,
        summary.lock_owner);
}

}

TeamSession::Answer CheckoutSession::run(CheckoutAction action, const std::string& reason)
{
    const std::lock_guard one_at_a_time(mutex_);
    if (replaces_working_copy(action))
        set_transition(true);
    const auto result = carry_out(action, reason);
    if (result.ok) // each time: the program may have ended right after a commit
        sales::hand_over_copies(result.summary.working_db_path, to_path(backends_.mode()->shared_db_path));
    if (replaces_working_copy(action))
        set_transition(false);
    // Published before reconnecting, so that new connections meet the new state, and before
    // take_age_note(), which reads the time of the last sync from it.
    publish(runtime_.get_runtime_snapshot(std::chrono::milliseconds(0)));
    backends_.reconnect();
    // A partial result counts as not done in the answer, although its copies have been handed over
    // above.
    TeamSession::Answer answer{result.ok && !result.is_partial};
    answer.message = answer.ok ? DONE[static_cast<int>(action)] + about_missing_files(result.missing_files)
                               : text_or(result.error, "Aktion konnte nicht ausgeführt werden.");
    answer.notes = result.notes;
    if (answer.ok && (action == CheckoutAction::acquire || action == CheckoutAction::resume))
        if (auto note = take_age_note(); !note.empty())
            answer.notes.push_back(std::move(note));
    // What else has gone wrong is said first; conflicts of earlier commits can wait.
    answer.asks = !result.conflicts.empty() && (result.ok || result.code == CheckoutCode::commit_conflict);
    return answer;
}

// With changes in it a copy goes on as it is.
std::string CheckoutSession::take_age_note() const
{
    constexpr std::chrono::days WEEK(7);
    const auto taken_at = backends_.mode()->team_checkout_summary.workspace_last_sync_at;
    const auto taken = parse_utc_iso(taken_at);
    SettingsStore settings(get_config_path());
    // A copy synced 6 days ago gives no note, one synced 8 days ago does. The time of that sync is
    // then stored, so the same copy is not mentioned twice, while a later sync has a new time and
    // can be mentioned again.
    if (!taken || std::chrono::system_clock::now() - *taken < WEEK || settings.get(TOLD_COPY) == taken_at)
        return {};
    settings.set(TOLD_COPY, taken_at);
    return fmt::format("Ihre Arbeitskopie ist vom {}. Zahlungen und Rechnungen, die in der Firma seitdem "
                       "dazukamen, fehlen darin, bis Sie Ihre Änderungen zurückschreiben. Bitte mahnen Sie "
                       "erst danach.",
        to_german(std::chrono::floor<std::chrono::days>(*taken)));
}

team_checkout::TeamCheckoutActionResult CheckoutSession::carry_out(
    CheckoutAction action, const std::string& reason)
{
    switch (action) {
    case CheckoutAction::acquire:
        return runtime_.acquire_checkout();
    case CheckoutAction::release:
        return runtime_.release_checkout();
    case CheckoutAction::sync:
        return runtime_.sync_workspace();
    case CheckoutAction::commit:
        return runtime_.commit_pending();
    case CheckoutAction::resume:
        return runtime_.resume_checkout();
    case CheckoutAction::retry_commit:
        return runtime_.retry_last_commit();
    case CheckoutAction::abort:
        return runtime_.abort_checkout("User abort via toolbar");
    case CheckoutAction::force_takeover:
        return runtime_.force_takeover_checkout(reason);
    }
    return {};
}

// Nobody holds the working copy open while it is replaced.
void CheckoutSession::set_transition(bool active)
{
    backends_.change([&](RuntimeMode& mode) {
        mode.local_session_transition_active = active;
        mode.local_session_transition_scope = active ? "reacquire_prepare" : "";
    });
    // Only at the start, and after the flag is set, so that the connections are renewed within the
    // transition. At the end run() reconnects by itself, once the new snapshot is published.
    if (active)
        backends_.reconnect();
}

void CheckoutSession::publish(const team_checkout::TeamCheckoutRuntimeSnapshot& now)
{
    backends_.change([&](RuntimeMode& mode) {
        mode.team_checkout_summary = now.summary;
        mode.team_checkout_capabilities = now.capabilities;
    });
}

CheckoutSession::Look CheckoutSession::look()
{
    // While an action runs, this gives up at once instead of waiting for it as refresh() does.
    const std::unique_lock idle(mutex_, std::try_to_lock);
    // Taken ahead of publish(), since the comparisons below need the former state.
    const auto before = backends_.mode();
    if (!idle || !before->auth.logged_in() || current_operating_mode(*before) != TEAM_CHECKOUT_MODE)
        return Look::same;
    // Renewed before the snapshot is taken, so that the snapshot comes after the outcome.
    if (before->team_checkout_summary.lock_owned)
        runtime_.refresh_checkout_lock();
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now);
    const auto& former = before->team_checkout_summary;
    // Gaining or losing the lock or the write access calls for new connections; other differences
    // are at most Look::changed.
    if (now.summary.lock_owned != former.lock_owned
        || now.summary.is_write_ready() != former.is_write_ready()) {
        backends_.reconnect();
        return Look::rebound;
    }
    return now.capabilities == before->team_checkout_capabilities && shown(now.summary) == shown(former)
        ? Look::same
        : Look::changed;
}

void CheckoutSession::continue_offline()
{
    const auto result = runtime_.continue_offline();
    if (!result.ok)
        throw std::runtime_error(result.error);
    // refresh() takes the mutex itself, so it is not held here.
    refresh();
}

void CheckoutSession::refresh()
{
    const std::lock_guard one_at_a_time(mutex_);
    publish(runtime_.get_runtime_snapshot(std::chrono::milliseconds(0)));
    backends_.reconnect();
}

}
