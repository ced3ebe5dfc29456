/*
 * Rewrites the rows of one offer in `offer_lines` from its snapshot: the old ones go, then every
 * entry of `lines` becomes a row.
 */
#include "sales/store/offer_lines.h"

#include "foundation/json_access.h"
#include "foundation/log.h"

#include <SQLiteCpp/Savepoint.h>

namespace orvedo::sales {

namespace {

const Logger LOG("offer_lines");

// Same order as in the INSERT after offer_id, since values are bound by position.
const std::pair<const char*, Json> COLUMNS[] = {{"line_id", 1}, {"description", ""}, {"quantity", 1.0},
    {"unit", "Stk"}, {"unit_price", 0.0}, {"line_total", 0.0}, {"product_code", ""}, {"notes", ""}};

void insert_line(SQLite::Database& db, int64_t offer_row, const Json& line)
{
    database::Values values = {offer_row};
    for (const auto& [name, fallback] : COLUMNS) {
        const Json& value = get(line, name);
        // A line with null for unit and quantity is stored with "Stk" and 1.0.
        values.push_back(value.is_null() ? fallback : value);
    }
    database::execute(db,
        "INSERT INTO offer_lines (offer_id, line_id, description, quantity, unit, unit_price, line_total,"
        " product_code, notes) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
        values);
}

}

void write_offer_lines(SQLite::Database& db, int64_t offer_row, const Json& snapshot)
{
    if (!database::table_exists(db, "offer_lines"))
        return;
    try {
        // Rolls back when destroyed before release(), so a failing line brings the deleted rows
        // back and undoes nothing that the caller did before.
        SQLite::Savepoint all_or_none(db, "offer_lines");
        database::execute(db, "DELETE FROM offer_lines WHERE offer_id = ?", {offer_row});
        for (const auto& line : list_at(snapshot, "lines"))
            insert_line(db, offer_row, line);
        all_or_none.release();
    } catch (const std::exception& error) {
        LOG.debug("Angebotspositionen nicht geschrieben: {}", error.what());
    }
}

}
