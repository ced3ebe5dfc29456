#pragma once

#include "database/repository_provider.h"
#include "foundation/settings/checkout_summary.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>

// Lines for support: why the window offers what it offers, and what happens to the working copy.
namespace orvedo::team_checkout {

// Writes a line when its details have changed, and otherwise once in that time.
class MarkerLog {
public:
    void log(const std::string& marker, const CheckoutSummary& summary, const std::string& extra,
        std::chrono::milliseconds interval = std::chrono::milliseconds(250));
    // What the capabilities of a dirty or a clean checkout have come to.
    void log_capabilities(const CheckoutSummary& summary, const CheckoutCapabilities& capabilities);

private:
    std::mutex mutex_;
    std::map<std::string, std::chrono::steady_clock::time_point> written_;
};

// A stage in the life of the working copy, for the log of the binding.
database::BindingDiagnostic describe_stage(
    const char* stage, const char* scope, const CheckoutSummary& summary, const std::string& error = {});

}
