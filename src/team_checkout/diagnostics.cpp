#include "team_checkout/diagnostics.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "team_checkout/phases.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

std::string text_or_none(const Json& summary, const char* field)
{
    const auto text = text_at(summary, field);
    return text.empty() ? "n/a" : text;
}

const char* yes_or_no(const Json& summary, const char* field)
{
    return flag_at(summary, field) ? "True" : "False";
}

std::string details(const Json& summary)
{
    return fmt::format("checkout_phase={} operation_state={} dirty_count={} dirty_status={} lock_owned={}"
                       " local_session_available={} local_session_writable={}",
        text_or_none(summary, "checkout_phase"), text_at(summary, "operation_state", "idle"),
        as_int(get(summary, "dirty_count")), text_or_none(summary, "dirty_status"),
        yes_or_no(summary, "lock_owned"), yes_or_no(summary, "local_session_available"),
        yes_or_no(summary, "local_session_writable"));
}

}

void MarkerLog::log(const std::string& marker, const Json& summary, const std::string& extra,
    std::chrono::milliseconds interval)
{
    const auto line = marker + ": " + details(summary) + " " + extra;
    {
        const std::lock_guard lock(mutex_);
        const auto now = std::chrono::steady_clock::now();
        std::erase_if(
            written_, [&](const auto& entry) { return now - entry.second > std::chrono::minutes(1); });
        const auto [last, is_new] = written_.try_emplace(line, now);
        if (!is_new && now - last->second < interval)
            return;
        last->second = now;
    }
    LOG.info("{}", line);
}

void MarkerLog::log_capabilities(const Json& summary, const Json& capabilities)
{
    constexpr std::chrono::milliseconds INTERVAL{800};
    if (!flag_at(summary, "active"))
        return;
    if (is_dirty(summary))
        log("dirty_state_visible_to_ui", summary,
            std::string("can_commit=") + yes_or_no(capabilities, "can_commit"), INTERVAL);
    if (flag_at(capabilities, "can_commit"))
        log("commit_action_enabled", summary, "enabled=True", INTERVAL);
    if (flag_at(capabilities, "can_release_checkout"))
        log("release_allowed_clean_state", summary, "enabled=True", INTERVAL);
}

database::BindingDiagnostic describe_stage(
    const char* stage, const char* scope, const Json& summary, const std::string& error)
{
    auto text = fmt::format("db_id={} session_scope={} db_path={} working_db_path={} operation_state={}"
                            " checkout_phase={} local_session_available={} local_session_writable={}",
        text_or_none(summary, "db_id"), scope, text_or_none(summary, "db_path"),
        text_or_none(summary, "working_db_path"), text_at(summary, "operation_state", "idle"),
        text_or_none(summary, "checkout_phase"), yes_or_no(summary, "local_session_available"),
        yes_or_no(summary, "local_session_writable"));
    if (!error.empty())
        text += " error=" + error;
    return {.stage = stage,
        .callback = "team_checkout_runtime_service",
        .details = std::move(text),
        .force = true,
        .min_interval_sec = 0.2};
}

}
