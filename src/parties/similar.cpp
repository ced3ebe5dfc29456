/*
 * Looks for other, undeleted records with the same name and postcode, e-mail or VAT id, all in one
 * query. The shared subquery `others` leaves out the record being edited.
 */
#include "parties/similar.h"

#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::parties {

Similar find_similar(SQLite::Database& db, const SimilarColumns& columns, const SimilarQuery& query)
{
    // ?1 name, ?2 postcode, ?3 e-mail, ?4 VAT id, ?5 and ?6 the record being edited
    const auto others = fmt::format("SELECT 1 FROM {0} WHERE COALESCE(is_deleted, 0) = 0"
                                    " AND (?5 = '' OR COALESCE({1}, '') <> ?5) AND id <> ?6",
        columns.table, columns.number);
    // Each check starts with a test for empty text, so a blank search value never matches records
    // whose column is blank too.
    const auto sql
        = fmt::format("SELECT ?1 <> '' AND ?2 <> '' AND EXISTS ({0} AND lower(COALESCE(name, '')) = lower(?1)"
                      " AND (postcode = ?2 OR {1} = ?2)) AS name_zip,"
                      " ?3 <> '' AND EXISTS ({0} AND lower({2}) = lower(?3)) AS email,"
                      " ?4 <> '' AND EXISTS ({0} AND upper(vat_id) = upper(?4)) AS vat_id",
            others, columns.second_zip, columns.email);
    // The order of these values must follow ?1 to ?6.
    const auto found = database::query_row(db, sql,
        {trimmed(query.name), trimmed(query.zip_code), trimmed(query.email), trimmed(query.vat_id),
            trimmed(query.exclude_number), query.exclude_id});
    return {flag_at(found, "name_zip"), flag_at(found, "email"), flag_at(found, "vat_id")};
}

}
