#pragma once

#include "database/rows.h"
#include "exports/runs/export_job.h"

#include <functional>
#include <string>
#include <vector>

// What auditors read comes from the tables themselves, whatever version has made them.
namespace orvedo::exports {

// The first of the names that the table has as a column; empty when it has none.
std::string first_existing_column(
    SQLite::Database& db, const char* table, std::initializer_list<const char*> names);

// Each row as a record in the order of its columns, one at a time; bytes as hex digits.
void for_each_row(SQLite::Database& db, const std::string& sql, const database::Values& values,
    const std::function<void(const Json& row)>& use);

struct GobdAppInfo {
    std::string app_version;
    std::string db_instance_id;
};
GobdAppInfo build_gobd_app_info(const ExportSource& source);

}
