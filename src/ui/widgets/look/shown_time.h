#pragma once

#include <QString>
#include <string_view>

namespace orvedo::ui {

// A stored time as the user's clock showed it: "31.12.2026 21:15". "-" for none; other texts stay as they
// are.
QString shown_time(std::string_view stored);

}
