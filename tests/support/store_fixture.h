/*
 * Gives each test a store in a temporary folder, with shortcuts that open a connection per call
 * and run SQL on it. Tests can so check the tables directly, beside the store's own methods.
 */
#pragma once

#include "database/rows.h"
#include "database/store.h"
#include "foundation/json_access.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::database {

// A new database of its own.
class StoreTest : public testing::Test {
protected:
    // Must stand before store_, whose path is taken from it; it is also destroyed after the store.
    test::TemporaryAppData data_;
    SQLiteStore store_{data_.scratch() / "sqlite" / "orvedo.db"};

    Records select(const std::string& sql, const Values& values = {}) const
    {
        auto db = store_.conn();
        return query(db, sql, values);
    }
    void run(const std::string& sql, const Values& values = {}) const
    {
        auto db = store_.conn();
        execute(db, sql, values);
    }
    Json newest_audit() const
    {
        // Throws when there is no audit row yet. Details that do not parse become null.
        auto row = select("SELECT * FROM audit_events ORDER BY id DESC LIMIT 1").at(0);
        row["details"] = parse_json(text_at(row, "details_json")).value_or(Json());
        return row;
    }
};

inline std::vector<std::string> texts(const Records& records, std::string_view path)
{
    std::vector<std::string> result;
    for (const auto& record : records)
        result.push_back(text_at(record, path));
    return result;
}

}
