/*
 * Collects what the generated reminders of an invoice asked for, and tells whether a payment is
 * exactly one of these sums. The sums come from the JSON notes of the dunning events and are
 * grouped by the id that `dunned_invoice_sql` yields.
 */
#include "finance/bank/reminder_sums.h"

#include "database/rows.h"
#include "finance/bank/dunned_invoice.h"
#include "finance/bank/negligible.h"
#include "foundation/json_access.h"

#include <algorithm>
#include <cmath>

namespace orvedo::finance {

ReminderSums read_reminder_sums(SQLite::Database& db, const std::string& invoice_id)
{
    const auto invoice = dunned_invoice_sql("invoice_id");
    auto sql = "SELECT " + invoice + " AS invoice, note FROM dunning_events WHERE action = 'GENERATED'";
    if (!invoice_id.empty())
        sql += " AND " + invoice + " = ?";
    ReminderSums sums;
    for (const Json& event :
        database::query(db, sql, invoice_id.empty() ? database::Values() : database::Values{invoice_id})) {
        const auto note = parse_json(text_at(event, "note")).value_or(Json());
        const auto cents = [&](const char* key) { return std::llround(number_at(note, key) * 100); };
        // Events whose note has no total above zero are left out.
        if (const auto total = cents("total_due"); total > 0)
            sums[text_at(event, "invoice")].push_back(
                {total, cents("fee_amount") + cents("interest_amount")});
    }
    return sums;
}

bool pays_reminder(std::span<const ReminderSum> sums, long long payment, long long open_of_invoice)
{
    return std::ranges::any_of(sums, [&](const ReminderSum& sum) {
        // A total of 10500 with 500 of charges fits while 10000 are open. With 5000 open it no
        // longer does, as the reminder's own part is then 5000 too much.
        return sum.total == payment && is_negligible(sum.total - sum.charges - open_of_invoice);
    });
}

}
