/*
 * Carries values between JSON and SQLite in both directions. On the way in, `bind_values` hands
 * each value to `bind_value`, which picks the SQLite type; on the way out, `record` collects what
 * `column_value` reads from the current row. `query` and `query_row` prepare a statement for each
 * call, while `query_value` and `execute` go through `Prepared`, which borrows one from
 * `ReuseStatements` where that has one to lend. The questions about tables and columns are built
 * on these, so inside such a loop `table_exists` and `column_exists` can reuse their statements
 * too.
 */
#include "database/rows.h"

#include "database/reuse_statements.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

// The kind of JSON value decides the storage class. What has no counterpart in SQLite comes back
// changed: `true` is bound as 1 and read by `column_value` as the integer 1.
void bind_value(SQLite::Statement& statement, int index, const Json& value)
{
    switch (value.type()) {
    case Json::value_t::null:
        // A bind with an index and no value binds NULL.
        return statement.bind(index);
    case Json::value_t::boolean:
        return statement.bind(index, value.get<bool>() ? 1 : 0);
    case Json::value_t::number_integer:
    case Json::value_t::number_unsigned:
        return statement.bind(index, value.get<int64_t>());
    case Json::value_t::number_float:
        return statement.bind(index, value.get<double>());
    case Json::value_t::string:
        return statement.bind(index, value.get_ref<const std::string&>());
    case Json::value_t::binary:
        return statement.bind(index, value.get_binary().data(), static_cast<int>(value.get_binary().size()));
    default:
        // Lists and objects end here and become text, so `{"a":1}` is stored as a string and has
        // to be parsed again by whoever reads it.
        return statement.bind(index, to_compact_json(value));
    }
}

// Members are appended without looking for their name, so a join's second column of one name must go.
std::vector<std::pair<int, std::string>> distinct_columns(SQLite::Statement& statement)
{
    // Keeps the index beside the name, since positions no longer match once a column is dropped.
    // `SELECT a.id, b.name, b.id` gives (0, id) and (1, name): the first column of a name wins.
    // Names are compared exactly, so `ID` and `id` remain two members.
    std::vector<std::pair<int, std::string>> result;
    for (int index = 0; index < statement.getColumnCount(); ++index) {
        std::string name = statement.getColumnName(index);
        const bool known = std::any_of(
            result.begin(), result.end(), [&](const auto& column) { return column.second == name; });
        if (!known)
            result.emplace_back(index, std::move(name));
    }
    return result;
}

// Needs a statement that stands on a row, after `executeStep` has answered true. `columns` must
// come from the same statement, as its indexes are used unchecked against the names.
Json record(SQLite::Statement& statement, const std::vector<std::pair<int, std::string>>& columns)
{
    // Has to be an object before `get_ref` is called: on a null value that would throw.
    Json result = Json::object();
    auto& members = result.get_ref<Json::object_t&>();
    // The number of members is known, so the storage is taken once for each row instead of growing
    // with it.
    members.reserve(columns.size());
    for (const auto& [index, name] : columns)
        members.Container::emplace_back(name, column_value(statement, index));
    return result;
}

// A statement of its own, or one that is reused. A reused one ends with its use: an open one would hold its
// transaction.
class Prepared {
public:
    // `find` answers null when nothing is reused on this connection; the body then prepares a
    // statement that lives in `own_`. Either way `statement_` is set once construction has
    // succeeded, so the operators need no check.
    Prepared(SQLite::Database& db, const std::string& sql) : statement_(ReuseStatements::find(db, sql))
    {
        if (!statement_)
            statement_ = &own_.emplace(db, sql);
    }
    // A statement of its own is finalized along with `own_`. A borrowed one is reset, with
    // `tryReset` because that returns an error code where `reset` would throw: this may run while
    // an exception is on its way, and a second one would end the program.
    ~Prepared()
    {
        if (!own_)
            statement_->tryReset();
    }
    // `statement_` may point into this object's own `own_`. A copy would point into the original,
    // and a copy of a borrowed one would reset the same statement twice.
    Prepared(const Prepared&) = delete;
    Prepared& operator=(const Prepared&) = delete;

    SQLite::Statement& operator*() const { return *statement_; }
    SQLite::Statement* operator->() const { return statement_; }

private:
    // Empty means that the statement is borrowed, which is what the destructor goes by.
    std::optional<SQLite::Statement> own_;
    SQLite::Statement* statement_;
};

}

// Reads every row into memory before it returns, so the statement is finalized by then and the
// caller may write to the same tables while walking through the result.
std::vector<Json> query(SQLite::Database& db, const std::string& sql, const Values& values)
{
    SQLite::Statement statement(db, sql);
    bind_values(statement, values);
    // Names are the same for all rows, so they are sorted out once, before the first step.
    const auto columns = distinct_columns(statement);
    std::vector<Json> rows;
    while (statement.executeStep())
        rows.push_back(record(statement, columns));
    return rows;
}

Json query_row(SQLite::Database& db, const std::string& sql, const Values& values)
{
    SQLite::Statement statement(db, sql);
    bind_values(statement, values);
    // Steps once and leaves further rows unread. The columns are looked at just when there is a
    // row; without one the answer is a null value, not an empty object.
    return statement.executeStep() ? record(statement, distinct_columns(statement)) : Json();
}

// A stored NULL and a missing row both answer null. Callers that ask whether something exists
// therefore select the constant 1, as `table_exists` does.
Json query_value(SQLite::Database& db, const std::string& sql, const Values& values)
{
    const Prepared statement(db, sql);
    bind_values(*statement, values);
    // The value is taken out of the row before `statement` is destroyed, and thus before a reused
    // statement is reset and its row is gone.
    return statement->executeStep() ? column_value(*statement, 0) : Json();
}

// The count covers rows changed by the statement itself; changes made by its triggers move the
// total but are not in `getChanges`.
int execute(SQLite::Database& db, const std::string& sql, const Values& values)
{
    const Prepared statement(db, sql);
    bind_values(*statement, values);
    // `getChanges` keeps the count of the last INSERT, UPDATE or DELETE, so after a CREATE TABLE
    // it would still tell the old number. The total shows whether anything happened: if it is 40
    // before and after, the answer is 0; if it goes from 40 to 43 without triggers, the answer is
    // 3.
    const int before = db.getTotalChanges();
    // Steps to the end, so that a statement which also yields rows, such as one with RETURNING, is
    // run to completion. Those rows are dropped.
    while (statement->executeStep()) { }
    return db.getTotalChanges() == before ? 0 : db.getChanges();
}

// SQLite counts parameters from 1, so `values[0]` belongs to the first `?`. More values than
// parameters make the bind throw; with fewer, the remaining parameters are not touched, which in a
// fresh statement leaves them NULL.
void bind_values(SQLite::Statement& statement, const Values& values)
{
    for (size_t i = 0; i < values.size(); ++i)
        bind_value(statement, static_cast<int>(i) + 1, values[i]);
}

// Goes by the type of the stored value, not by the declared type of the column, so one column can
// give a number in one row and a string in the next.
Json column_value(SQLite::Statement& statement, int index)
{
    const auto column = statement.getColumn(index);
    switch (column.getType()) {
    case SQLITE_INTEGER:
        return column.getInt64();
    case SQLITE_FLOAT:
        return column.getDouble();
    case SQLITE_NULL:
        return nullptr;
    // Texts and blobs share this case: bytes bound from a binary value come back as a string.
    default:
        return column.getString();
    }
}

// Doubles each quote inside the name, so that it cannot end the identifier early: `a"b` becomes
// `"a""b"`. For names only; values belong into `bind_values`.
std::string quoted(std::string_view identifier)
{
    std::string result = "\"";
    for (const char letter : identifier) {
        result += letter;
        if (letter == '"')
            result += letter;
    }
    return result + "\"";
}

// Views do not count, nor do temporary tables, which `sqlite_master` does not list. NOCASE folds
// ASCII letters only, as SQLite does for its table names.
bool table_exists(SQLite::Database& db, std::string_view table)
{
    return !query_value(
        db, "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE", {table})
                .is_null();
}

std::vector<std::string> column_names(SQLite::Database& db, std::string_view table)
{
    SQLite::Statement statement(db, "SELECT name FROM pragma_table_info(?)");
    statement.bind(1, std::string(table));
    std::vector<std::string> names;
    while (statement.executeStep())
        names.push_back(statement.getColumn(0).getString());
    return names;
}

// Reads the present columns once, before the loop, so the names in `columns` must differ from each
// other: a second ADD COLUMN of the same name would throw. Each column is its own ALTER TABLE; to
// get all or none, the caller holds a transaction.
void add_lacking_columns(SQLite::Database& db, std::string_view table, const std::vector<Json>& columns)
{
    const auto present = column_names(db, table);
    for (const Json& column : columns) {
        const std::string name = column["name"];
        const std::string type = column["type"];
        // SQLite treats `Note` and `note` as the same column, so an exact comparison would try to
        // add a column that is already there.
        const bool known = std::any_of(present.begin(), present.end(),
            [&](const auto& other) { return equals_ignoring_case(other, name); });
        // With `offers` and a column `note` of type `TEXT` this runs `ALTER TABLE "offers" ADD
        // COLUMN "note" "TEXT"`. An empty type is left out altogether, which declares a column
        // without a type.
        if (!known)
            db.exec(fmt::format("ALTER TABLE {} ADD COLUMN {} {}", database::quoted(table),
                database::quoted(name), type.empty() ? "" : database::quoted(type)));
    }
}

// A table that does not exist has no columns, so this answers false for it as well; callers need
// not ask for the table first.
bool column_exists(SQLite::Database& db, std::string_view table, std::string_view column)
{
    return !query_value(
        db, "SELECT 1 FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE", {table, column})
                .is_null();
}

}
