#pragma once

#include "exports/runs/booked_amounts.h"
#include "finance/dunning/dunning_rules.h"
#include "foundation/json.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::exports {

struct DatevPreflightResult {
    std::vector<DatevIssue> blockers; // any of them stops the export
    std::vector<DatevIssue> warnings;
};

// Whether the settings suffice for a booking batch. Takes the whole settings, never fails.
DatevPreflightResult preflight_datev_extf700_settings(const Json& settings);

// "Blocker:" and "Warnungen:" with a line for each issue.
std::string format_datev_issues(
    const std::vector<DatevIssue>& blockers, const std::vector<DatevIssue>& warnings);

// Where the user enters what they miss; empty when none of it lies in the settings.
std::string place_in_settings(const std::vector<DatevIssue>& issues);

// The block `datev.extf700`, read once. What is missing or unreadable has the value that the export falls
// back to.
struct DatevSettings {
    explicit DatevSettings(const Json& settings);

    Json block = Json::object(); // as stored
    std::string advisor_number;
    std::string client_number;
    int account_length = 0;
    std::string encoding_mode;
    long long debtor_start_number = 0;
    Json revenue_accounts_by_vat;
    Json vat_keys_by_vat;
    std::string booking_text_template;
    std::string belegdatum_format;
    int belegfeld1_maxlen = 0;
    std::string belegfeld1_strategy;
    int belegfeld2_maxlen = 0;
    bool export_dunning = false;
    std::string dunning_fee_account;
    std::array<Decimal, finance::OWN_STAGES> dunning_fees; // flat ones, by stage
};

// Today's name of an encoding; an unknown one in small letters.
std::string normalize_datev_encoding_mode(std::string_view mode);

// Digits alone: with zeros behind it, "8.400" would become another account.
bool is_account(std::string_view number);
// Customers' accounts are one digit longer than ledger accounts and begin with 1 to 6.
bool is_debtor_account(std::string_view number, int account_length);

}
