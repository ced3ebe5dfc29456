/*
 * Gives a test a new shared database in a temporary folder and two helpers to read and change it
 * by SQL. Each helper opens its own connection, so it sees what the tested code has committed.
 */
#pragma once

#include "database/connection.h"
#include "database/schema_gate.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::shared_db {

// A shared database of its own for each test.
class SharedDatabase : public testing::Test {
protected:
    SharedDatabase() { database::create_shared_database(db_path_); }

    Json value(const std::string& sql, const database::Values& values = {}) const
    {
        auto db = database::open_connection(db_path_, database::Access::read);
        return database::query_value(db, sql, values);
    }
    void run(const std::string& sql, const database::Values& values = {}) const
    {
        auto db = database::open_connection(db_path_, database::Access::write_shared);
        database::execute(db, sql, values);
    }

    test::TemporaryAppData data_;
    // Declared after data_, which provides the folder; the constructor body then creates the
    // database there.
    const std::filesystem::path db_path_ = data_.scratch() / "team" / "orvedo.db";
};

}
