#pragma once

#include <chrono>
#include <optional>
#include <string>

namespace orvedo::upkeep {

// Whether the user has copied his data away lately.
struct BackupState {
    std::string path;
    bool path_configured = false; // set, and it exists
    std::string last_confirmed; // 31.01.2026 18:30, as the settings keep it
    std::optional<int> days_since;
    std::string status = "RED"; // "GREEN" below 7 days, "YELLOW" below 30
};

BackupState backup_state(
    const std::string& folder, const std::string& confirmed, std::chrono::system_clock::time_point now);

}
