#pragma once

#include "ui/contracts/mode/operating_mode.h"

#include <optional>

namespace orvedo::ui {

// Why an action may not write now, in words for the user.
struct WriteRefusal {
    std::string title;
    std::string text;
};

// Decides from the state, and refuses while a restore waits for the next start. The label names the action:
// "Dokument speichern". Nothing when it may write.
std::optional<WriteRefusal> refuse_write(const RuntimeMode& state, const std::string& action_label);

}
