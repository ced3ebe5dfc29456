/*
 * Lets the audit exports read tables whose columns they do not know beforehand, by asking the
 * database for the names at run time.
 */
#include "exports/audit/audit_tables.h"

#include "foundation/hash.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::exports {

std::string first_existing_column(
    SQLite::Database& db, const char* table, std::initializer_list<const char*> names)
{
    const auto columns = database::column_names(db, table);
    for (const auto* name : names)
        if (std::ranges::find(columns, name) != columns.end())
            return name;
    return {};
}

void for_each_row(SQLite::Database& db, const std::string& sql, const database::Values& values,
    const std::function<void(const Json& row)>& use)
{
    SQLite::Statement rows(db, sql);
    database::bind_values(rows, values);
    while (rows.executeStep()) {
        auto row = Json::object();
        for (int i = 0; i < rows.getColumnCount(); ++i) {
            const auto column = rows.getColumn(i);
            // Bytes need not be valid UTF-8, which JSON text has to be, so they become hex digits.
            row[rows.getColumnName(i)]
                = column.isBlob() ? Json(to_hex(column.getString())) : database::column_value(rows, i);
        }
        // The row lives only for this call, so `use` must copy what it keeps. An exception from it
        // ends the reading.
        use(row);
    }
}

GobdAppInfo build_gobd_app_info(const ExportSource& source)
{
    GobdAppInfo info{EXPORT_TOOL_VERSION, {}};
    // A failed lookup leaves the id empty and does not stop the export.
    try {
        info.db_instance_id = trimmed(source.store->get_meta("db_instance_id").value_or(""));
    } catch (const std::exception&) {
        // The id names the database when there is one; nothing depends on it.
    }
    return info;
}

}
