#pragma once

#include "database/multi_user_state.h"

#include <mutex>

namespace orvedo::database {

struct BindingDiagnostic {
    std::string stage;
    std::string callback; // who asked for the binding
    std::string details;
    bool force = false;
    double min_interval_sec = 2.0;
    std::string once_key;
    std::string error;
};

// What the provider asks of the program. It is called while the provider is locked and from any thread:
// answer from a guarded record, never from a widget and never by waiting for the window.
class BindingHost : public MultiUserStateSource {
public:
    // Called when a team checkout is on and no summary is known: read it anew and publish it in the state.
    virtual void refresh_team_checkout_summary() { }
    virtual void log_binding(const BindingDiagnostic&) { }
};

// Decides which database, artifacts and attachments the program works on, and whether it may write there.
class RepositoryProvider {
public:
    // Binds at once. The host must outlive the provider.
    explicit RepositoryProvider(BindingHost& host);

    BindingContext compute_context(const std::string& callback_name = {}) const;
    // Computes the binding, keeps it and publishes it for the whole process. When it throws, the former
    // binding stays in force.
    BindingContext rebind(const std::string& callback_name = {});

    // Called by nothing yet: `rebind` answers it.
    BindingContext get_context() const;

private:
    BindingHost& host_;
    mutable std::recursive_mutex mutex_;
    BindingContext context_;
};

enum class Readiness { any, writable };

// Called by nothing yet: the program asks `get_active_context` of `foundation/settings/binding_context.h`.
// The binding in force as the record that saving and storing artifacts look at. With `writable`, a team
// checkout that cannot be written has `ok` false and the reason in `error`.
Json get_active_runtime_context(Readiness required = Readiness::any);

}
