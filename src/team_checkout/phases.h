#pragma once

#include "foundation/settings/checkout_summary.h"

#include <chrono>

// What a team checkout is called in each situation. Plain functions on the summary.
namespace orvedo::team_checkout {

// German, for the status display.
const char* status_label_for_phase(CheckoutPhase phase);

struct PhaseOfCheckout {
    CheckoutPhase phase = CheckoutPhase::context_pending;
    std::string state_reason;
    std::string blocking_reason; // empty when nothing keeps the user from working
};

PhaseOfCheckout derive_checkout_phase(const CheckoutSummary& summary);
// Turns a phase that contradicts the summary into a context error.
PhaseOfCheckout enforce_forbidden_phase_combinations(const CheckoutSummary& summary, PhaseOfCheckout derived);

const char* title_of(OperationState state); // German

// True when the stored operation was left behind by a crash.
bool is_operation_stuck(const Json& state, const std::string& app_instance_id,
    std::chrono::system_clock::time_point now = std::chrono::system_clock::now());

}
