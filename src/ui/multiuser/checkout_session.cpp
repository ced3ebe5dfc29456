#include "ui/multiuser/checkout_session.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr const char* DONE[] = {"Checkout-Schreibrecht angefordert.", "Checkout-Schreibrecht freigegeben.",
    "Arbeitskopie synchronisiert.", "Änderungen wurden zurückgeschrieben.", "Checkout wurde fortgesetzt.",
    "Commit wurde erneut angestoßen.", "Checkout verworfen.", "Checkout wurde übernommen."};

// A commit does so too when the team's database has numbered rows anew.
bool replaces_working_copy(CheckoutAction action)
{
    return action != CheckoutAction::release;
}

std::string about_missing_files(const Json& result)
{
    const int count = as_int(get_path(result, "workspace.missing_files"));
    return count == 0
        ? std::string()
        : fmt::format(
            " Auf diesem PC {} zu Ihren Dokumenten. Ohne Verbindung zur Team-Datenbank lassen sie sich "
            "nicht öffnen.",
            count == 1 ? "fehlt 1 Datei" : fmt::format("fehlen {} Dateien", count));
}

// Times and the like change with every look; the window shows them nowhere.
std::vector<std::string> shown(const Json& summary)
{
    std::vector<std::string> texts;
    for (const char* field : {"checkout_phase", "context_ok", "dirty_count", "lock_exists", "lock_owner"})
        texts.push_back(text_at(summary, field));
    return texts;
}

}

TeamSession::Answer CheckoutSession::run(CheckoutAction action, const std::string& reason)
{
    const std::lock_guard one_at_a_time(mutex_);
    if (replaces_working_copy(action))
        set_transition(true);
    const auto result = carry_out(action, reason);
    if (replaces_working_copy(action))
        set_transition(false);
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now.summary, now.capabilities);
    backends_.reconnect();
    const bool partial = result.last_event_status == "partial";
    TeamSession::Answer answer{result.ok && !partial};
    answer.message = answer.ok ? DONE[static_cast<int>(action)] + about_missing_files(result.result)
                               : text_or(result.error,
                                   text_or(result.last_transition_reason,
                                       partial ? "Aktion ist nur teilweise abgeschlossen."
                                               : "Aktion konnte nicht ausgeführt werden."));
    for (const Json& note : list_at(result.result, "notes"))
        answer.notes.push_back(as_text(note));
    answer.asks = !list_at(result.result, "conflicts").empty();
    return answer;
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
    if (active)
        backends_.reconnect();
}

void CheckoutSession::publish(const Json& summary, const Json& capabilities)
{
    backends_.change([&](RuntimeMode& mode) {
        mode.team_checkout_summary = summary;
        mode.team_checkout_capabilities = capabilities;
    });
}

CheckoutSession::Look CheckoutSession::look()
{
    const std::unique_lock idle(mutex_, std::try_to_lock);
    const auto before = backends_.mode();
    if (!idle || !before->auth.logged_in() || current_operating_mode(*before) != TEAM_CHECKOUT_MODE)
        return Look::same;
    if (flag_at(before->team_checkout_summary, "lock_owned"))
        runtime_.refresh_checkout_lock();
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now.summary, now.capabilities);
    const Json& former = before->team_checkout_summary;
    if (flag_at(now.summary, "lock_owned") != flag_at(former, "lock_owned")
        || database::is_checkout_write_ready(now.summary) != database::is_checkout_write_ready(former)) {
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
    refresh();
}

void CheckoutSession::refresh()
{
    const std::lock_guard one_at_a_time(mutex_);
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now.summary, now.capabilities);
    backends_.reconnect();
}

}
