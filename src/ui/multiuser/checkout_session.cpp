#include "ui/multiuser/checkout_session.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::ui {

namespace {

constexpr const char* DONE[] = {"Checkout-Schreibrecht angefordert.", "Checkout-Schreibrecht freigegeben.",
    "Arbeitskopie synchronisiert.", "Änderungen wurden zurückgeschrieben.", "Checkout wurde fortgesetzt.",
    "Commit wurde erneut angestoßen.", "Checkout verworfen.", "Checkout wurde übernommen."};

bool replaces_working_copy(CheckoutAction action)
{
    return action == CheckoutAction::acquire || action == CheckoutAction::sync
        || action == CheckoutAction::force_takeover;
}

}

TeamSession::Answer CheckoutSession::run(CheckoutAction action, const std::string& reason)
{
    if (replaces_working_copy(action))
        set_transition(true);
    const auto result = carry_out(action, reason);
    if (replaces_working_copy(action))
        set_transition(false);
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now.summary, now.capabilities);
    backends_.reconnect();
    if (result.ok && result.last_event_status != "partial")
        return {true, DONE[static_cast<int>(action)]};
    return {false,
        text_or(result.error, text_or(result.last_transition_reason, "Der Checkout ist unvollständig."))};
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

bool CheckoutSession::look()
{
    const auto before = backends_.mode();
    if (flag_at(before->team_checkout_summary, "lock_owned"))
        runtime_.refresh_checkout_lock();
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    if (now.summary == before->team_checkout_summary
        && now.capabilities == before->team_checkout_capabilities)
        return false;
    publish(now.summary, now.capabilities);
    return true;
}

void CheckoutSession::refresh()
{
    const auto now = runtime_.get_runtime_snapshot(std::chrono::milliseconds(0));
    publish(now.summary, now.capabilities);
    backends_.reconnect();
}

}
