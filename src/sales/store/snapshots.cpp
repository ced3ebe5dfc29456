/*
 * Keeps snapshots as rows of one table and gives them back as JSON. `insert_snapshot` replaces the
 * row with the same type and document id, so an earlier version is gone afterwards. Both readers
 * pass their rows through `snapshot_of`, so callers get the payload completed from the columns and
 * not the raw row.
 */
#include "sales/store/snapshots.h"

#include "database/store_sql.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"

#include <algorithm>

namespace orvedo::sales {

using namespace database;

namespace {

// The snapshot as it was stored, completed from the columns where it says nothing itself.
Json snapshot_of(const Json& row)
{
    // A payload that cannot be parsed becomes an empty object, so the row still yields what its
    // columns know.
    auto snapshot = parse_json(text_at(row, "payload_json")).value_or(Json::object());
    auto& meta = ensure_object(snapshot, "meta");
    // What the payload says wins over the column, and an unset column adds no key.
    const auto complete = [&](Json& block, const char* key, const Json& value) {
        if (!is_unset(value))
            set_if_missing(block, key, value);
    };
    for (const auto* column : {"snapshot_id", "doc_id", "doc_type", "status", "created_at", "updated_at"})
        complete(meta, column, get(row, column));
    if (const auto& number = get(row, "document_number"); !is_unset(number)) {
        auto& doc = ensure_object(snapshot, "doc");
        complete(doc, "document_id", number);
        complete(doc, "document_number", number);
    }
    return snapshot;
}

}

std::string Snapshots::insert_snapshot(const Json& snapshot)
{
    if (!snapshot.is_object() || snapshot.empty())
        throw StoreError("snapshot must be dict");
    const auto snapshot_id = first_text(snapshot, {"meta.snapshot_id", "meta.id"});
    if (snapshot_id.empty())
        throw StoreError("snapshot.meta.snapshot_id is required");
    // Half of the key that decides between insert and replace. With neither a document id nor a
    // primary id, the snapshot id stands in, and a new snapshot id then makes a new row.
    const auto doc_id
        = text_or(text_or(text_at(snapshot, "meta.doc_id"), snapshot_primary_id(snapshot)), snapshot_id);

    auto db = store_.conn();
    // `created_at` is missing from the update list, so a replaced row keeps the time of its first
    // insert.
    execute(db,
        "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, payload_json,"
        " created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, datetime('now'), datetime('now'))"
        " ON CONFLICT(doc_type, doc_id) DO UPDATE SET snapshot_id = excluded.snapshot_id,"
        " status = excluded.status, document_number = excluded.document_number,"
        " payload_json = excluded.payload_json, updated_at = excluded.updated_at,"
        " currency = NULL", // the list columns belong to the former version
        {snapshot_id, document_type(snapshot), doc_id, text_or(document_number(snapshot), doc_id),
            text_or(document_status(snapshot), "DRAFT"), to_compact_json(snapshot)});
    return snapshot_id;
}

std::optional<Json> Snapshots::get_snapshot(const std::string& snapshot_id) const
{
    if (snapshot_id.empty())
        return std::nullopt;
    auto db = store_.conn();
    // The id may match either column. The comparison in ORDER BY yields 1 for a matching snapshot
    // id, so that row comes before one that only has the document id.
    const auto row = query_row(db,
        "SELECT * FROM snapshots WHERE snapshot_id = ?1 OR doc_id = ?1 ORDER BY snapshot_id = ?1 DESC"
        " LIMIT 1",
        {snapshot_id});
    return row.is_null() ? std::nullopt : std::optional(snapshot_of(row));
}

Records Snapshots::list_snapshots(const SnapshotFilter& filter) const
{
    auto db = store_.conn();
    // An empty type or status, or the status "all", does not filter. Times written by
    // `insert_snapshot` are exact only to the second, so the snapshot id settles ties and keeps
    // the pages of LIMIT and OFFSET from overlapping.
    auto snapshots = query(db,
        "SELECT * FROM snapshots WHERE (?1 = '' OR doc_type = ?1) AND (?2 IN ('', 'all') OR status = ?2)"
        " ORDER BY datetime(created_at) DESC, snapshot_id DESC LIMIT ?3 OFFSET ?4",
        {filter.doc_type, filter.status, filter.limit, filter.offset});
    std::ranges::transform(snapshots, snapshots.begin(), snapshot_of);
    return snapshots;
}

}
