#pragma once

#include "foundation/time.h"

#include <array>
#include <optional>
#include <string>

// When a customer is reminded, and how firmly.
namespace orvedo::finance {

inline constexpr int LAST_STAGE = 4;
// "1. Zahlungserinnerung" to "Letzte Mahnung".
std::string dunning_stage_label(int stage);

// How long a customer has after a letter of the stages 1 to 3; the last stage has the days of the third.
struct DunningDays {
    std::array<int, 3> days{7, 7, 7};

    int after(int stage) const;
    // How long an invoice has to be overdue for a letter of that stage.
    int needed_for(int stage) const;
};

struct StageSuggestion {
    int stage = 0;
    std::string reason; // German, for the list
};
StageSuggestion suggest_stage(const std::string& due_date, int current_stage, const std::string& next_due_at,
    const DunningDays& days, Date today);

// 0 when the day has not come yet.
int days_overdue(Date due, Date today);

// "2026-01-31", "31.1.2026" and time stamps.
std::optional<Date> parse_any_date(std::string_view text);

// Why a letter must not go out; empty when it may.
std::string check_letter_dates(const std::string& due_date, Date dunning_date, const std::string& deadline);

}
