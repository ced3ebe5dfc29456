/*
 * Keeps the record of dunning letters: an event for each letter and one case per invoice with its
 * latest state. log_letter writes both in one transaction, get_history reads the events back,
 * newest first, and next_letter_number counts them to number a repeated letter. As an id can be
 * stored as text or as bytes, lookups by invoice go through of_invoice and do not compare the
 * column directly.
 */
#include "finance/dunning/dunning_events.h"

#include "database/store_sql.h"
#include "finance/bank/dunned_invoice.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "sales/files/dunning_files.h"

#include <charconv>
#include <fmt/format.h>

namespace orvedo::finance {

using namespace database;

namespace {

// Brings one placeholder with it; the id must be bound at the place where the condition stands in
// the query.
std::string of_invoice()
{
    return dunned_invoice_sql("invoice_id") + " = ?";
}

// However large: SQLite reads "2026E305" as infinite.
bool reads_as_number(const std::string& text)
{
    // The whole text has to be consumed: "2026-10" stops at the dash and is no number.
    double number = 0.0;
    const auto* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    return result.ptr == end && result.ec != std::errc::invalid_argument;
}

// The column holds numbers: of "0014" it would keep 14, and 2026.1 of "2026.10". Bytes it leaves as they are.
Json stored_id(const std::string& invoice_id)
{
    // "14" survives the way through a number unchanged and stays text, as does "RE-7", which is
    // none. "0014" would come back as "14" and is therefore stored as bytes.
    const auto whole = parse_integer(invoice_id);
    if ((whole && std::to_string(*whole) == invoice_id) || !reads_as_number(invoice_id))
        return invoice_id;
    return Json::binary({invoice_id.begin(), invoice_id.end()});
}

}

void DunningEvents::log_letter(const SentLetter& letter, const DunningDays& days, Date today)
{
    const Json note = {{"artifact_ref_pdf", from_path(letter.pdf)}, {"deadline", to_german(letter.deadline)},
        {"fee_amount", letter.fee.to_double()}, {"interest_amount", letter.interest.to_double()},
        {"total_due", letter.total_due.to_double()}};
    // The later day wins: a letter of 2026-01-10 with 14 days to the next stage but a deadline of
    // 2026-01-31 is not followed up before the deadline.
    const auto next = std::max(add_days(today, days.after(letter.stage)), letter.deadline);
    const auto id = stored_id(letter.invoice_id);
    in_transaction(store_, [&](SQLite::Database& db) {
        // Has to come before the insert below: a case still stored as a number would not conflict
        // with the bytes, and the invoice would get a second case.
        if (id.is_binary()) // an older case has the number
            execute(
                db, "UPDATE dunning_cases SET invoice_id = ? WHERE " + of_invoice(), {id, letter.invoice_id});
        insert_row(db, "dunning_events",
            {{"invoice_id", id}, {"stage", letter.stage}, {"action", "GENERATED"},
                {"artifact_ref_pdf", from_path(letter.pdf)}, {"note", to_compact_json(note)},
                // The day on the letter: its fee is booked on it.
                {"created_at", to_iso(today) + " " + local_now_iso().substr(11, 8)}});
        // An existing case keeps its created_at and its block, which the update does not name. The
        // stage becomes that of this letter, even if it was higher before.
        execute(db,
            "INSERT INTO dunning_cases (invoice_id, stage, last_generated_at, next_due_at, created_at,"
            " updated_at) VALUES (?1, ?2, ?3, ?4, ?3, ?3) ON CONFLICT (invoice_id) DO UPDATE SET"
            " stage = excluded.stage, last_generated_at = excluded.last_generated_at,"
            " next_due_at = excluded.next_due_at, updated_at = excluded.updated_at",
            {id, letter.stage, to_iso(today), to_iso(next)});
    });
}

std::vector<DunningEvent> DunningEvents::get_history(const std::string& invoice_id) const
{
    auto db = store_.conn();
    std::vector<DunningEvent> events;
    for (const Json& row :
        query(db, "SELECT * FROM dunning_events WHERE " + of_invoice() + " ORDER BY created_at DESC, id DESC",
            {invoice_id})) {
        // A note that cannot be parsed counts as empty: the event is still listed, with no total
        // and an empty deadline.
        const auto note = parse_json(text_at(row, "note")).value_or(Json::object());
        const auto& total = get(note, "total_due");
        events.push_back({text_at(row, "created_at"), as_int(get(row, "stage")), text_at(row, "action"),
            total.is_number() ? std::optional(Decimal::from_double(total.get<double>())) : std::nullopt,
            text_at(note, "deadline"), sales::find_dunning_letter(trimmed_at(row, "artifact_ref_pdf"))});
    }
    return events;
}

std::string DunningEvents::next_letter_number(
    const std::string& invoice_id, const std::string& invoice_number, int stage) const
{
    const auto number
        = invoice_number.empty() ? fmt::format("M{}", stage) : fmt::format("M{}-{}", stage, invoice_number);
    auto db = store_.conn();
    // Counts within the stage only, so each stage starts without a suffix: the first letter is
    // M2-2026-10, the next of that stage M2-2026-10-R2. Ask before log_letter records the letter,
    // or it counts itself.
    const auto sent = as_int(query_value(db,
        "SELECT count(*) FROM dunning_events WHERE action = 'GENERATED' AND " + of_invoice()
            + " AND stage = ?",
        {invoice_id, stage}));
    return sent ? fmt::format("{}-R{}", number, sent + 1) : number;
}

}
