#pragma once

#include "foundation/settings/checkout_summary.h"

#include <stdexcept>
#include <vector>

namespace orvedo::team_checkout {

// What an action answers.
struct Outcome {
    bool ok = false;
    CheckoutCode code = CheckoutCode::none;
    std::string error; // German
    // What both sides have changed: the user decides.
    std::vector<std::string> conflicts;
    // German: what he must know beside.
    std::vector<std::string> notes;
    int missing_files = 0; // that his documents need on this PC
};

inline Outcome succeeded(CheckoutCode code)
{
    return {.ok = true, .code = code};
}

inline Outcome failed(CheckoutCode code, std::string error)
{
    return {.code = code, .error = std::move(error)};
}

// Why an action ends. The code is for programs, the German text for the user.
class CheckoutError : public std::runtime_error {
public:
    CheckoutError(CheckoutCode code, const std::string& text) : std::runtime_error(text), code_(code) { }
    CheckoutCode code() const { return code_; }

private:
    CheckoutCode code_;
};

}
