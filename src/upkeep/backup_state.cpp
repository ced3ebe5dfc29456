/*
 * Turns the backup folder and the confirmation text from the settings into a traffic light: the
 * text is parsed to a time, the time becomes whole days, and folder and days together give the
 * colour.
 */
#include "upkeep/backup_state.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

namespace orvedo::upkeep {

namespace {

// Local time as 31.01.2026 18:30.
std::optional<std::chrono::system_clock::time_point> parse_confirmation(const std::string& text)
{
    const auto parts = split(trimmed(text), " ");
    const auto date = parts.size() == 2 ? parse_date(parts[0]) : std::nullopt;
    // The text is rebuilt in ISO form, so `31.01.2026 18:30` becomes `2026-01-31T18:30:00`. An
    // unreadable text leaves days_since unset, which ends as RED.
    return date ? parse_iso_time(to_iso(*date) + "T" + parts[1] + ":00") : std::nullopt;
}

std::string status_of(const BackupState& state)
{
    if (!state.path_configured || !state.days_since || *state.days_since >= 30)
        return "RED";
    return *state.days_since < 7 ? "GREEN" : "YELLOW";
}

}

BackupState backup_state(
    const std::string& folder, const std::string& confirmed, std::chrono::system_clock::time_point now)
{
    std::error_code ignored;
    BackupState state{
        folder, !folder.empty() && std::filesystem::is_directory(expand_path(folder), ignored), confirmed};
    // A confirmation from tomorrow was given while the clock was ahead; an hour is the change to winter time.
    if (const auto time = parse_confirmation(confirmed); time && *time <= now + std::chrono::hours(1))
        state.days_since = std::max<int>(0, std::chrono::floor<std::chrono::days>(now - *time).count());
    // Reads path_configured and days_since, so it has to come last. With an existing folder, 6
    // days and 23 hours count as 6 and give GREEN.
    state.status = status_of(state);
    return state;
}

}
