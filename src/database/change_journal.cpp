/*
 * Appends entries to the change journal and reads its highest sequence number as a revision,
 * treating a database without that table as one with no changes.
 */
#include "database/change_journal.h"

#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"

namespace orvedo::database {

void append_change_journal_entry(SQLite::Database& db, std::string_view domain, std::string_view entity_id,
    std::string_view operation, std::string_view changed_by)
{
    if (!table_exists(db, "change_journal"))
        return;
    const auto user = trimmed(changed_by);
    // Spelling is unified before storing: " Customers " and "upsert" become "customers" and
    // "UPSERT", so readers can compare exactly.
    execute(db,
        "INSERT INTO change_journal (domain, entity_id, operation, changed_at_utc, changed_by)"
        " VALUES (?, ?, ?, ?, ?)",
        {to_lower(trimmed(domain)), trimmed(entity_id), to_upper(trimmed(operation)), utc_now_iso(),
            text_or_null(user)});
}

long long change_journal_revision(SQLite::Database& db)
{
    if (!table_exists(db, "change_journal"))
        return 0;
    const auto highest = query_value(db, "SELECT max(seq) FROM change_journal");
    // max() over an empty table gives null, which counts as 0 too.
    return highest.is_null() ? 0 : highest.get<long long>();
}

}
