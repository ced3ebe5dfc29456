/*
 * Turns a checkout summary into lines of key=value pairs for the log and holds back repeats.
 * MarkerLog::log uses the whole line as the key to the time it was last written, and
 * log_capabilities picks the markers that fit and sends them through it. describe_stage logs
 * nothing itself but hands its text back as a diagnostic.
 */
#include "team_checkout/diagnostics.h"

#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

const char* yes_or_no(bool flag)
{
    return flag ? "True" : "False";
}

std::string text_or_none(const std::string& text)
{
    return text_or(text, "n/a");
}

std::string details(const CheckoutSummary& summary)
{
    return fmt::format("checkout_phase={} operation_state={} dirty_count={} dirty_status={} lock_owned={}"
                       " local_session_available={} local_session_writable={}",
        name_of(summary.checkout_phase), name_of(summary.operation_state), summary.dirty_count,
        name_of(summary.dirty_status), yes_or_no(summary.lock_owned),
        yes_or_no(summary.local_session_available), yes_or_no(summary.local_session_writable));
}

}

void MarkerLog::log(const std::string& marker, const CheckoutSummary& summary, const std::string& extra,
    std::chrono::milliseconds interval)
{
    const auto line = marker + ": " + details(summary) + " " + extra;
    {
        // Guards the map alone; the block ends before the line is written, so threads do not wait
        // for the logger.
        const std::lock_guard lock(mutex_);
        const auto now = std::chrono::steady_clock::now();
        // Each differing line adds an entry, so old ones must go or the map would keep growing. An
        // interval above one minute therefore acts like one minute.
        std::erase_if(
            written_, [&](const auto& entry) { return now - entry.second > std::chrono::minutes(1); });
        // With 250 ms, the same line at 0, 100 and 300 ms is written at 0 and 300: a line held
        // back does not move the stored time.
        const auto [last, is_new] = written_.try_emplace(line, now);
        if (!is_new && now - last->second < interval)
            return;
        last->second = now;
    }
    LOG.info("{}", line);
}

void MarkerLog::log_capabilities(const CheckoutSummary& summary, const CheckoutCapabilities& capabilities)
{
    constexpr std::chrono::milliseconds INTERVAL{800};
    if (!summary.active)
        return;
    if (summary.is_dirty())
        log("dirty_state_visible_to_ui", summary,
            std::string("can_commit=") + yes_or_no(capabilities.can_commit), INTERVAL);
    if (capabilities.can_commit)
        log("commit_action_enabled", summary, "enabled=True", INTERVAL);
    if (capabilities.can_release_checkout)
        log("release_allowed_clean_state", summary, "enabled=True", INTERVAL);
}

database::BindingDiagnostic describe_stage(
    const char* stage, const char* scope, const CheckoutSummary& summary, const std::string& error)
{
    auto text = fmt::format("db_id={} session_scope={} db_path={} working_db_path={} operation_state={}"
                            " checkout_phase={} local_session_available={} local_session_writable={}",
        text_or_none(summary.db_id), scope, text_or_none(from_path(summary.db_path)),
        text_or_none(from_path(summary.working_db_path)), name_of(summary.operation_state),
        name_of(summary.checkout_phase), yes_or_no(summary.local_session_available),
        yes_or_no(summary.local_session_writable));
    // The key is left out when there is no error, while blank ids and paths above appear as n/a.
    if (!error.empty())
        text += " error=" + error;
    return {.stage = stage,
        .callback = "team_checkout_runtime_service",
        .details = std::move(text),
        .force = true,
        .min_interval_sec = 0.2};
}

}
