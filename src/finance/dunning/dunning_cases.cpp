/*
 * Reads the dunning state of all invoices into a map by invoice id, combining the cases with the
 * logged events.
 */
#include "finance/dunning/dunning_cases.h"

#include "database/rows.h"
#include "finance/bank/dunned_invoice.h"
#include "foundation/json_access.h"

namespace orvedo::finance {

std::unordered_map<std::string, DunningState> read_dunning_states(const database::SQLiteStore& store)
{
    auto db = store.conn();
    std::unordered_map<std::string, DunningState> states;
    // Events enter with stage 0 and no due day, so they can only move the date: a case of stage 2
    // from 2026-01-10 and an event from 2026-01-31 give stage 2 and 2026-01-31.
    for (const Json& row : database::query(db,
             "SELECT " + dunned_invoice_sql("invoice_id")
                 + " AS id, max(stage) AS stage, max(blocked) AS blocked, max(substr(day, 1, 10)) AS day,"
                   " max(next_due_at) AS next_due"
                   " FROM (SELECT invoice_id, stage, blocked, last_generated_at AS day, next_due_at"
                   " FROM dunning_cases"
                   " UNION ALL SELECT invoice_id, 0, 0, max(created_at), NULL FROM dunning_events"
                   " GROUP BY invoice_id) GROUP BY 1"))
        states[text_at(row, "id")] = {as_int(get(row, "stage")), flag_at(row, "blocked"), text_at(row, "day"),
            text_at(row, "next_due")};
    return states;
}

}
