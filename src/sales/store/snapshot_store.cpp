/*
 * Writes a snapshot as the one row that its type and id have in `snapshots`, inserting it or
 * overwriting the former version. The list columns come from the same snapshot as the payload, so
 * both change in one statement.
 */
#include "sales/store/snapshot_store.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_list.h"

#include <fmt/format.h>

namespace orvedo::sales {

void write_snapshot_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot)
{
    const auto now = local_now_iso();
    // A missing snapshot id or time is made up for the column only; the payload keeps the gap.
    std::vector<ListColumn> columns = {
        {"snapshot_id", text_or(text_at(snapshot, "meta.snapshot_id"), random_uuid())},
        {"document_number", text_or(document_number(snapshot), id)},
        {"status", normalize_status(document_status(snapshot))},
        {"payload_json", to_compact_json(snapshot)},
        {"updated_at", text_or(text_at(snapshot, "meta.updated_at"), now)},
    };
    for (auto& column : list_columns(type, snapshot))
        columns.push_back(std::move(column));

    std::string names = "doc_type, doc_id, created_at";
    std::string marks = "?, ?, ?";
    std::vector<std::string> updates;
    // `created_at` stays out of `columns` and so out of the update list: saving again keeps the
    // first value.
    database::Values values = {type, id, text_or(text_at(snapshot, "meta.created_at"), now)};
    // Names, marks and values must grow in the same order, since values are bound by position.
    // Names become part of the SQL text itself.
    for (auto& [name, value] : columns) {
        names += fmt::format(", {}", name);
        marks += ", ?";
        updates.push_back(fmt::format("{0} = excluded.{0}", name));
        values.push_back(std::move(value));
    }
    database::execute(db,
        fmt::format("INSERT INTO snapshots ({}) VALUES ({}) ON CONFLICT (doc_type, doc_id) DO UPDATE SET {}",
            names, marks, join(updates, ", ")),
        values);
}

}
