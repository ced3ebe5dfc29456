#pragma once

#include "foundation/json.h"

class QWidget;

// Tells support how windows behave when one view hands over to another. Written only while the environment
// variable ORVEDO_DIAG_FULLSCREEN is "1"; no failure ever reaches the caller. Any thread may log.
namespace orvedo::ui::window_log {

bool is_enabled();

// One line in `fullscreen_diag.log` of the logs folder, with the members in their order.
//
//     window_log::log_event("tab_changed", {{"tab", label}, {"window", window_log::window_state(window)}});
void log_event(std::string_view event, const Json& members = Json::object());

// The same for what happens to a window: the source first, the state of the window last.
void log_window_event(
    std::string_view event, std::string_view source, const Json& members, const QWidget* window);

// State, full screen and geometry of a window; defaults without one.
Json window_state(const QWidget* window);
// Enough of an id to find a document again, and no more.
std::string short_id(std::string_view id, size_t keep = 8);
// How many lines of a document have allowances and charges, and what the first of them name.
Json summarize_line_ac(const Json& snapshot, size_t max_lines = 20);

}
