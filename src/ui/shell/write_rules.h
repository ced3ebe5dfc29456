#pragma once

#include "ui/contracts/mode/multi_user_actions.h"
#include "ui/contracts/mode/operating_mode.h"

#include <optional>

namespace orvedo::ui {

// Why an action may not write now, in words for the user.
struct WriteRefusal {
    std::string title;
    std::string text;

    struct WayOut {
        MultiUserAction action;
        const char* label;
    };
    std::optional<WayOut> way_out; // what this user can do at once to write all the same
};

// Decides from the state, and refuses while a restore waits for the next start. The label names the action:
// "Dokument speichern". Nothing when it may write.
std::optional<WriteRefusal> refuse_write(const RuntimeMode& state, const std::string& action_label);

}
