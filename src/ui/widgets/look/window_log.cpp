/*
 * Appends diagnostic events as JSON lines to a log file while a switch in the environment is on.
 * Window events get their source and the state of the window and then take the same way through
 * `log_event`, which shortens the values and writes under a lock. The switch is read anew at each
 * call, so nothing is remembered between them. The summary of allowances and charges writes
 * nothing; it builds a value that can be logged as a member.
 */
#include "ui/widgets/look/window_log.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "platform/identity.h"

#include <QDateTime>
#include <QWidget>
#include <fstream>
#include <mutex>

namespace orvedo::ui::window_log {

namespace {

// Both limits hold at each level of nesting, not for the line as a whole.
constexpr size_t MOST_MEMBERS = 40;
constexpr size_t MOST_ELEMENTS = 60;

// Whatever a caller passes, a line stays readable.
Json shortened(const Json& value)
{
    if (value.is_object()) {
        Json result = Json::object();
        for (const auto& [key, member] : value.items()) {
            if (result.size() == MOST_MEMBERS)
                break;
            result[key] = shortened(member);
        }
        return result;
    }
    // Texts and numbers pass unchanged, whatever their length. Of an array with 100 elements the
    // first 60 stay.
    if (!value.is_array())
        return value;
    Json result = Json::array();
    for (size_t i = 0; i < std::min(value.size(), MOST_ELEMENTS); ++i)
        result.push_back(shortened(value[i]));
    return result;
}

// The first of these members that says something, in any of the items.
Json first_member(const std::vector<const Json*>& items, std::initializer_list<std::string_view> names)
{
    // The items are the outer loop, so the first item wins under any of the names before the
    // second is asked. A 0 counts as a value, so a rate of 0 is found.
    for (const auto* item : items)
        for (const auto name : names)
            if (const auto& value = get(*item, name); !value.is_null() && value != "")
                return value;
    return nullptr;
}

// Allowances are collected before charges, so the tax of an allowance is named first. The counts
// take in every element, while the other members look at objects only.
Json line_marker(size_t number, const Json& allowances, const Json& charges)
{
    std::vector<const Json*> items;
    for (const auto* list : {&allowances, &charges})
        for (const auto& item : *list)
            if (item.is_object())
                items.push_back(&item);
    return {{"line", number}, {"allowance_count", allowances.size()}, {"charge_count", charges.size()},
        {"has_reason", !first_member(items, {"reason", "reason_text"}).is_null()},
        {"has_reason_code", !first_member(items, {"reason_code", "reasonCode", "reasoncode"}).is_null()},
        {"tax_category_code",
            trimmed(as_text(first_member(items, {"tax_category_code", "tax_category", "taxCategory"})))},
        {"tax_rate", first_member(items, {"tax_rate", "tax_percent", "taxRate", "taxPercent"})}};
}

}

bool is_enabled()
{
    return trimmed(platform::environment("ORVEDO_DIAG_FULLSCREEN")) == "1";
}

void log_event(std::string_view event, const Json& members)
{
    if (!is_enabled() || trimmed(platform::environment(APPDATA_ENV)).empty())
        return;
    try {
        const auto now = QDateTime::currentDateTime().toString("yyyy-MM-ddTHH:mm:ss.zzz");
        // A member of the same name replaces the time or the event set here.
        Json line{{"ts", now.toStdString()}, {"event", trimmed(event)}};
        for (const auto& [key, value] : members.items())
            line[key] = shortened(value);
        // Keeps the lines of several threads apart, within this process only.
        static std::mutex writing;
        const std::lock_guard lock(writing);
        // Creating the folder each time lets logging go on after somebody has deleted it. The
        // stream is a temporary, so the line is written out and the file closed before the lock is
        // released.
        std::filesystem::create_directories(get_logs_root());
        std::ofstream(get_logs_root() / "fullscreen_diag.log", std::ios::app) << to_json_line(line) << '\n';
    } catch (const std::exception&) {
        // The line is lost; whoever logged goes on.
    }
}

void log_window_event(
    std::string_view event, std::string_view source, const Json& members, const QWidget* window)
{
    // `log_event` checks this again; asked here too, it saves looking at the window for nothing.
    if (!is_enabled())
        return;
    Json line{{"source", source}};
    line.update(members);
    // Set after the update, so it wins over a member called `window`, whereas a `source` among the
    // members replaces the argument.
    line["window"] = window_state(window);
    log_event(event, line);
}

Json window_state(const QWidget* window)
{
    Json state{{"state", ""}, {"fullscreen", false}, {"geometry", ""}};
    if (!window)
        return state;
    const auto* top = window->window();
    // A minimized window can be maximized as well, so that is asked first.
    state["state"] = top->isMinimized() ? "iconic" : top->isMaximized() ? "zoomed" : "normal";
    state["fullscreen"] = top->isFullScreen();
    const auto area = top->geometry();
    // The signs belong to the position: 1280x720 at x -8 and y 0 gives "1280x720-8+0".
    state["geometry"]
        = QString::asprintf("%dx%d%+d%+d", area.width(), area.height(), area.x(), area.y()).toStdString();
    return state;
}

// Counts bytes after trimming; a shorter id comes back whole.
std::string short_id(std::string_view id, size_t keep)
{
    return trimmed(id).substr(0, keep);
}

Json summarize_line_ac(const Json& snapshot, size_t max_lines)
{
    const auto& lines = list_at(snapshot, "lines");
    size_t with_adjustments = 0;
    size_t allowance_count = 0;
    size_t charge_count = 0;
    Json markers = Json::array();
    for (size_t i = 0; i < lines.size(); ++i) {
        const auto& allowances = list_at(lines[i], "line_allowances");
        const auto& charges = list_at(lines[i], "line_charges");
        if (allowances.empty() && charges.empty())
            continue;
        ++with_adjustments;
        allowance_count += allowances.size();
        charge_count += charges.size();
        // Only the markers are limited. With 25 adjusted lines and a limit of 20 the counts still
        // cover all 25. Markers number the lines from 1.
        if (markers.size() < max_lines)
            markers.push_back(line_marker(i + 1, allowances, charges));
    }
    return {{"line_count", lines.size()}, {"line_with_ac_count", with_adjustments},
        {"allowance_count", allowance_count}, {"charge_count", charge_count}, {"line_markers", markers}};
}

}
