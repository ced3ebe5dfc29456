#pragma once

#include "ui/contracts/mode/mode_context.h"
#include "ui/contracts/mode/multi_user_actions.h"

#include <functional>
#include <memory>

namespace orvedo::ui {

// The operating mode as tabs see it: what is in force, and the ways to change it.
class ModeAccess {
public:
    using Done = std::function<void(bool ok, const QString& message)>;

    virtual ~ModeAccess() = default;

    virtual std::shared_ptr<const RuntimeMode> mode() const = 0;
    // The mode that is asked for beside the one in force, and why the user may not do more.
    virtual const RuntimeModeContext& context() const = 0;
    // Login, right to write and checkout; none while nobody carries them out.
    virtual MultiUserActions* actions() const = 0;

    // The settings of the shared database were stored: log out, switch, tell the outcome.
    virtual void apply_shared_db_runtime_settings(Done done) = 0;
    // A set-up assistant has stored new settings.
    virtual void on_runtime_assistant_completed() = 0;
    // Opens the bound database anew, after a restore for instance. Every tab then reads again.
    virtual void reconnect() = 0;
};

}
