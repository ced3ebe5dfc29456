#pragma once

#include "database/store.h"
#include "finance/dunning/dunning_rules.h"
#include "foundation/decimal.h"

#include <filesystem>

namespace orvedo::finance {

// What has happened to an invoice: a letter, usually.
struct DunningEvent {
    std::string created_at; // 2026-01-31 10:15:00, UTC
    int stage = 0;
    std::string action; // "GENERATED"
    std::optional<Decimal> total_due;
    std::string deadline; // as the letter says it
    std::filesystem::path pdf; // empty when the file is gone
};

// A letter that has gone out, with its own figures.
struct SentLetter {
    std::string invoice_id;
    int stage = 1;
    Decimal fee;
    Decimal interest;
    Decimal total_due;
    Date deadline;
    std::filesystem::path pdf; // the copy that the program keeps
};

// The letters of each invoice, and the case that they make.
class DunningEvents {
public:
    explicit DunningEvents(const database::SQLiteStore& store) : store_(store) { }

    // The next reminder waits for the days of its stage, and for the deadline that the customer has been
    // given.
    void log_letter(const SentLetter& letter, const DunningDays& days, Date today = orvedo::today());
    // Newest first.
    std::vector<DunningEvent> get_history(const std::string& invoice_id) const;
    // "M2-RE-7"; a second letter of that stage ends in "-R2".
    std::string next_letter_number(
        const std::string& invoice_id, const std::string& invoice_number, int stage) const;

private:
    const database::SQLiteStore& store_;
};

}
