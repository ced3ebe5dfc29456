#pragma once

#include "database/store.h"

#include <string>
#include <vector>

namespace orvedo::finance {

// What lists show of a bank transaction. The rest of it, its references above all, is read on selection.
struct TransactionRow {
    long long id = 0;
    std::string booking_date; // 2026-01-31
    std::string import_date;
    double amount = 0.0; // negative for money paid
    double allocated = 0.0; // linked to documents, never negative
    std::string currency;
    std::string counterparty_name;
    std::string counterparty_iban;
    std::string purpose;
    bool ignored = false;

    // What no document covers yet, in cents and without sign.
    long long open_cents() const;
};

enum class LinkState { unlinked, partial, linked, ignored };
// "Unzugeordnet", "Teilzugeordnet", "Zugeordnet" or "Ignoriert".
const char* link_state_text(LinkState state);
// A cent may be missing; a transaction of 0.00 needs no document.
LinkState link_state(const TransactionRow& row);
bool waits_for_document(const TransactionRow& row);

// Newest transaction first; of all accounts when the profile is 0. Meant for a worker.
std::vector<TransactionRow> list_transactions(const database::SQLiteStore& store, long long profile_id = 0);

}
