/*
 * Tells which record a changed row belongs to, or names the row by table and key when it stands
 * alone. The constructor gathers the records deleted in the copy first, because record_of asks for
 * them before anything else.
 */
#include "team_checkout/merge/owners.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::team_checkout {

using Kind = RowChange::Kind;

Owners::Owners(TableRows& copy, TableRows& basis, const std::vector<RowChange>& changes)
    : copy_(copy), basis_(basis)
{
    for (const auto& change : changes)
        if (is_main_table(change.table) && (change.kind == Kind::remove || flag_at(change.after, "deleted")))
            if (const auto record = team_checkout::record_of(basis_, change.table, change.row))
                deleted_.insert(*record);
}

std::optional<Record> Owners::record_of(const RowChange& change)
{
    if (const auto source = source_of(change.table, change.row); source && deleted_.contains(*source))
        return source;
    // A removed row is missing from the copy, so its record is looked up in the basis.
    auto record
        = team_checkout::record_of(change.kind == Kind::remove ? basis_ : copy_, change.table, change.row);
    // Companies have running numbers: two new ones of one number are two.
    // Known customers who got another number here are who they were.
    const bool may_be_another
        = record && (record->kind == COMPANY || (is_party(*record) && change.kind == Kind::update));
    // Without rows in the basis, the number alone does not prove which one is meant, so the row is
    // treated as standing alone.
    if (may_be_another && rows_of(basis_, *record).empty())
        record.reset();
    return record;
}

Record Owners::thing_of(const RowChange& change)
{
    if (auto record = record_of(change))
        return std::move(*record);
    // A party renumbered here is still found by its former row.
    if (auto record = team_checkout::record_of(basis_, change.table, change.former_row());
        record && is_party(*record))
        return std::move(*record);
    std::vector<std::string> key;
    for (const Json& value : copy_.key_of(change.table, change.row))
        key.push_back(as_text(value));
    return {change.table, join(key, "|")};
}

}
