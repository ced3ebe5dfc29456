#pragma once

#include "ui/contracts/mode/operating_mode.h"

#include <filesystem>

namespace orvedo::ui {

// Which file the stores are opened on, and how.
struct RuntimeDatabase {
    std::filesystem::path db_path; // empty with `fail_closed`
    bool read_only = true;
    bool shared_mode = false;
    // The binding cannot be trusted: an empty read-only database takes the place of the unknown one.
    bool fail_closed = false;
    std::string reason;
};

RuntimeDatabase choose_runtime_database(const RuntimeMode& state, const BindingContext& binding);

// What the user reads after changed settings were applied, and whether the login comes next.
struct AppliedMode {
    std::string transition_reason;
    std::string message;
    bool ok = true;
    bool start_login = false;
};
AppliedMode describe_applied_mode(const RuntimeMode& state, const std::filesystem::path& db_path);

}
