/*
 * Reads what handed-over invoices took back of others, and writes such a list as JSON with the
 * same keys. An invoice can be absent from the result, present without a list, or present with
 * one, and callers must tell these apart.
 */
#include "exports/runs/handed_over.h"

#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::exports {

sales::BookedTakings read_booked_takings(const database::SQLiteStore& store)
{
    sales::BookedTakings booked;
    auto db = store.conn();
    // Whoever may only read finds a shared database as its writers' version has left it.
    if (!database::column_exists(db, "datev_export_items", "taken_back"))
        return booked;
    // Rows with a value come first, then the lower item_id: the first row of an invoice decides,
    // and later ones are skipped.
    SQLite::Statement items(
        db, "SELECT doc_id, taken_back FROM datev_export_items ORDER BY taken_back IS NULL, item_id");
    while (items.executeStep()) {
        const auto [invoice, is_first] = booked.try_emplace(items.getColumn(0).getString());
        // An invoice with nothing but nulls stays in the map without a list; "[]" gives it an
        // empty one.
        if (!is_first || items.isColumnNull(1))
            continue;
        auto& takings = invoice->second.emplace();
        const auto stored = parse_json(items.getColumn(1).getString()).value_or(Json::array());
        for (const auto& taking : stored) {
            const auto replaced = text_at(taking, "replaces");
            takings.push_back({text_or(text_at(taking, "from"), replaced),
                static_cast<long long>(number_at(taking, "gross_cents")), number_at(taking, "tax_rate"),
                !replaced.empty()});
        }
    }
    return booked;
}

Json to_json(const std::vector<sales::BookedTaking>& takings)
{
    auto list = Json::array();
    for (const auto& taking : takings)
        list.push_back({{taking.whole ? "replaces" : "from", taking.from}, {"gross_cents", taking.gross},
            {"tax_rate", taking.tax_rate}});
    return list;
}

}
