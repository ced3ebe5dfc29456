#include "team_checkout/merge/put_back.h"

#include "database/audit.h"
#include "foundation/json_access.h"
#include "platform/identity.h"
#include "team_checkout/merge/same_rows.h"

#include <algorithm>

namespace orvedo::team_checkout {

using Kind = RowChange::Kind;

namespace {

// A customer has it: neither a draft nor nothing may take its place.
bool is_kept_invoice(const Json& stored, const RowChange& change)
{
    return text_at(stored, "doc_type") == INVOICE && is_issued(stored)
        && (change.kind == Kind::remove || !is_issued(change.row));
}

// False for what must not be.
bool put_back_rows(SQLite::Database& fresh_copy, const std::vector<RowChange>& changes)
{
    TableRows db(fresh_copy);
    for (const auto& change : changes) {
        const auto& info = db.info(change.table);
        // A document comes and goes as a whole, whichever version the firm has by now.
        const bool is_document = !document_in(change.row).is_null();
        const auto stored = is_document ? find_match(db, change.table, change.row) : Match();
        if (is_kept_invoice(stored.row, change))
            return false;
        if (change.kind == Kind::remove) {
            db.remove(change.table, stored ? stored.key : change.key);
            continue;
        }
        if (change.kind == Kind::update && !is_document && !db.find(change.table, change.key).is_null()) {
            db.write(change.table, change.key, change.after);
            continue;
        }
        Json row = change.row;
        if (const auto match = find_match(db, change.table, row)) { // another version of it
            db.write(change.table, match.key, in_place_of(match, info, change.table, row).after);
            continue;
        }
        if (!db.find(change.table, db.key_of(change.table, row)).is_null())
            row.erase(info.id_column);
        db.insert(change.table, row);
    }
    return true;
}

// All of them or none.
bool try_changes(SQLite::Database& fresh_copy, const std::vector<RowChange>& changes)
{
    fresh_copy.exec("PRAGMA defer_foreign_keys=ON; SAVEPOINT changes");
    bool fits = false;
    try {
        fits = put_back_rows(fresh_copy, changes) && !has_open_references(fresh_copy);
    } catch (const SQLite::Exception& error) {
        if (!is_misfit(error))
            throw;
    }
    fresh_copy.exec(fits ? "RELEASE changes" : "ROLLBACK TO changes; RELEASE changes");
    return fits;
}

}

bool put_back(SQLite::Database& fresh_copy, const Conflict& conflict)
{
    auto changes = conflict.changes;
    if (try_changes(fresh_copy, changes))
        return true;
    // The firm may have built on what was deleted here: that stays, and the user decides about the rest.
    std::erase_if(changes, [](const RowChange& change) { return change.kind == Kind::remove; });
    if (!std::ranges::all_of(changes, is_trace, &RowChange::table) && try_changes(fresh_copy, changes))
        return true;
    for (const auto& change : conflict.changes)
        keep_in_audit_trail(fresh_copy, conflict.name, change.row);
    return false;
}

void keep_in_audit_trail(SQLite::Database& db, const std::string& name, const Json& replaced)
{
    database::AuditEvent event;
    event.action = "team_checkout_version_replaced";
    event.entity = "team_checkout";
    event.entity_id = name;
    event.os_user = platform::user_name();
    event.details = replaced;
    database::append_audit_event(db, event);
}

}
