#include "exports/runs/handed_over.h"

#include "database/rows.h"
#include "foundation/json_access.h"

namespace orvedo::exports {

sales::BookedTakings read_booked_takings(const database::SQLiteStore& store)
{
    sales::BookedTakings booked;
    auto db = store.conn();
    // Whoever may only read finds a shared database as its writers' version has left it.
    if (!database::column_exists(db, "datev_export_items", "taken_back"))
        return booked;
    for (const Json& item : database::query(db,
             "SELECT doc_id, taken_back FROM datev_export_items WHERE taken_back IS NOT NULL"
             " ORDER BY item_id")) {
        const auto [takings, is_first] = booked.try_emplace(text_at(item, "doc_id"));
        if (!is_first)
            continue;
        const auto stored = parse_json(text_at(item, "taken_back")).value_or(Json::array());
        for (const auto& taking : stored)
            takings->second.push_back({text_at(taking, "from"),
                static_cast<long long>(number_at(taking, "gross_cents")), number_at(taking, "tax_rate")});
    }
    return booked;
}

Json to_json(const std::vector<sales::BookedTaking>& takings)
{
    auto list = Json::array();
    for (const auto& taking : takings)
        list.push_back({{"from", taking.from}, {"gross_cents", taking.gross}, {"tax_rate", taking.tax_rate}});
    return list;
}

}
