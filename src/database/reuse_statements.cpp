/*
 * Keeps prepared statements by SQL text for one connection, for as long as a `ReuseStatements`
 * lives on the thread.
 */
#include "database/reuse_statements.h"

namespace orvedo::database {

namespace {

thread_local ReuseStatements* active = nullptr;

}

ReuseStatements::ReuseStatements(SQLite::Database& db) : db_(db)
{
    active = this;
}

ReuseStatements::~ReuseStatements()
{
    active = nullptr;
}

SQLite::Statement* ReuseStatements::find(const SQLite::Database& db, const std::string& sql)
{
    if (!active || &active->db_ != &db)
        return nullptr;
    // A known text keeps its statement, so it is prepared only once.
    auto& statement = active->statements_.try_emplace(sql, active->db_, sql).first->second;
    statement.tryReset();
    statement.clearBindings();
    return &statement;
}

}
