#pragma once

#include "database/store.h"

#include <string>
#include <unordered_map>

namespace orvedo::finance {

// How far an invoice has been dunned.
struct DunningState {
    int stage = 0; // 0: never, or only recorded as an event
    bool blocked = false;
    std::string last_date; // of the last letter, 2026-01-31; empty when there is none
    std::string next_due_at; // the last day without a further reminder; empty when there was none
};

// By the invoice's document id; invoices without any reminder are missing. One query, however many there are.
std::unordered_map<std::string, DunningState> read_dunning_states(const database::SQLiteStore& store);

}
