#pragma once

#include <SQLiteCpp/Database.h>
#include <SQLiteCpp/Statement.h>
#include <string>
#include <unordered_map>

namespace orvedo::database {

// While it lives, `execute` and `query_value` prepare each statement for that connection only once. For loops
// that store thousands of records through functions made for one; it belongs to its thread.
class ReuseStatements {
public:
    explicit ReuseStatements(SQLite::Database& db);
    ~ReuseStatements();
    ReuseStatements(const ReuseStatements&) = delete;
    ReuseStatements& operator=(const ReuseStatements&) = delete;

    // The prepared statement, ready to be bound; none when nothing is reused on that connection.
    static SQLite::Statement* find(const SQLite::Database& db, const std::string& sql);

private:
    SQLite::Database& db_;
    std::unordered_map<std::string, SQLite::Statement> statements_;
};

}
