#pragma once

#include "foundation/time.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <string>

// When a customer is reminded, and how firmly.
namespace orvedo::finance {

// Stages with days, a fee and texts of their own. The last letter has those of the last of them.
inline constexpr int OWN_STAGES = 3;
inline constexpr const char* STAGE_LABELS[]
    = {"1. Zahlungserinnerung", "1. Mahnung", "2. Mahnung", "Letzte Mahnung"};
inline constexpr int LAST_STAGE = std::size(STAGE_LABELS);
static_assert(LAST_STAGE == OWN_STAGES + 1);

// The stage whose days, fee and texts a letter of this stage has: 1 to OWN_STAGES.
constexpr int own_stage(int stage)
{
    return std::clamp(stage, 1, OWN_STAGES);
}

// "1. Zahlungserinnerung" to "Letzte Mahnung".
std::string dunning_stage_label(int stage);

// How long a customer has after a letter.
struct DunningDays {
    std::array<int, OWN_STAGES> days{7, 7, 7};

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
