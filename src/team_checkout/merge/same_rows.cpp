/*
 * Decides which stored row is the counterpart of a given row, and whether a failed write or a
 * dangling reference is a clash between rows. find_same asks find_match for a shared unique key
 * first, then looks for the same content, and last for the same number. The Match carries the key
 * that found the row, from which in_place_of makes an update.
 */
#include "team_checkout/merge/same_rows.h"

#include "foundation/json_access.h"

#include <algorithm>
#include <sqlite3.h>

namespace orvedo::team_checkout {

bool has_null(const Json& record)
{
    return std::ranges::any_of(record, [](const Json& value) { return value.is_null(); });
}

Match find_match(TableRows& db, std::string_view table, const Json& row)
{
    // Lookups compare with IS, where null equals null, while a unique index lets many rows hold
    // null. A key with a null in it therefore proves nothing and is skipped.
    for (const auto& columns : db.info(table).unique_keys)
        if (auto key = part_of(row, columns); !has_null(key))
            if (auto stored = db.find(table, key); !stored.is_null())
                return {std::move(key), std::move(stored)};
    return {};
}

Match find_same(TableRows& db, std::string_view table, const Json& row)
{
    const auto& info = db.info(table);
    if (auto match = find_match(db, table, row))
        return match;
    // Where a row has no key of its own, or none yet, it is known by what it says; of twins, by its number
    // too.
    if (std::ranges::none_of(
            info.unique_keys, [&](const auto& columns) { return !has_null(part_of(row, columns)); }))
        for (Json said = row; const auto& column : {std::string("updated_at"), info.id_column}) {
            // The first round drops only updated_at, so the number still picks the right one of
            // two identical rows; the second round drops the number as well.
            said.erase(column);
            if (auto stored = db.find(table, said); !stored.is_null())
                return {std::move(said), std::move(stored)};
        }
    auto number = part_of(row, {info.id_column});
    auto stored = db.find(table, number);
    const auto came = text_at(row, "created_at");
    return !came.empty() && came == text_at(stored, "created_at")
        ? Match{std::move(number), std::move(stored)}
        : Match();
}

RowChange in_place_of(const Match& match, const TableInfo& info, std::string_view table, const Json& row)
{
    RowChange change{std::string(table), RowChange::Kind::update, match.key, match.row, row, row};
    change.after.erase(info.id_column);
    // These columns are equal in both rows already. After a match by content only updated_at is
    // left to write.
    for (const auto& [column, value] : match.key.items())
        change.after.erase(column);
    return change;
}

bool is_misfit(const SQLite::Exception& error)
{
    const int code = error.getExtendedErrorCode();
    return code == SQLITE_CONSTRAINT_UNIQUE || code == SQLITE_CONSTRAINT_PRIMARYKEY
        || code == SQLITE_CONSTRAINT_FOREIGNKEY;
}

bool has_open_references(SQLite::Database& db)
{
    int open = 0;
    int highest = 0;
    sqlite3_db_status(db.getHandle(), SQLITE_DBSTATUS_DEFERRED_FKS, &open, &highest, 0);
    return open > 0;
}

}
