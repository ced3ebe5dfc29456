#include "database/upkeep/legacy_merge.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("legacy_merge");

// Tables that others refer to come first.
constexpr const char* TABLES[] = {"customers", "suppliers", "settings", "invoices", "invoice_lines", "offers",
    "order_confirmations", "snapshots", "document_links", "document_allowances", "document_charges"};

// A copy that can be upgraded, so that its rows have the keys and flags that the current tables require.
class UpgradedCopy {
public:
    UpgradedCopy(const fs::path& legacy_db, const fs::path& db_path) : path_(db_path)
    {
        path_ += ".legacy.tmp";
        copy_database(legacy_db, path_);
        try {
            ensure_schema(path_, Journal::shared); // no side files
        } catch (...) {
            remove();
            throw;
        }
    }
    ~UpgradedCopy() { remove(); }
    UpgradedCopy(const UpgradedCopy&) = delete;
    UpgradedCopy& operator=(const UpgradedCopy&) = delete;

    const fs::path& path() const { return path_; }

private:
    void remove() const
    {
        std::error_code ignored;
        fs::remove(path_, ignored);
    }

    fs::path path_;
};

std::vector<std::string> common_columns(SQLite::Database& db, const std::string& table)
{
    std::vector<std::string> columns;
    for (const Json& row : query(db,
             "SELECT name FROM pragma_table_info(?1, 'main') WHERE lower(name) IN"
             " (SELECT lower(name) FROM pragma_table_info(?1, 'legacy')) ORDER BY name",
             {table}))
        columns.push_back(database::quoted(row["name"].get<std::string>()));
    return columns;
}

// One row that breaks a rule, such as a line without its invoice, makes the engine refuse the whole
// statement; the others need not stay behind for it.
void copy_row_by_row(SQLite::Database& db, const std::string& table, const std::string& insertion)
{
    SQLite::Statement insert(db, insertion + " WHERE rowid = ?");
    int refused = 0;
    for (const Json& row : query(db, fmt::format("SELECT rowid AS id FROM legacy.{}", table))) {
        insert.reset();
        insert.bind(1, row["id"].get<int64_t>());
        try {
            insert.exec();
        } catch (const SQLite::Exception& error) {
            if (error.getErrorCode() != SQLITE_CONSTRAINT)
                throw;
            ++refused;
        }
    }
    LOG.warning("{}: {} rows of the older database do not fit and were left out", table, refused);
}

Json merge_table(SQLite::Database& db, const std::string& table)
{
    const auto columns = join(common_columns(db, table), ", ");
    if (columns.empty())
        return {{"attempted", true}, {"status", "ok"}, {"marker", 0}};
    const auto insertion
        = fmt::format("INSERT OR IGNORE INTO main.{0} ({1}) SELECT {1} FROM legacy.{0}", table, columns);
    try {
        db.exec(insertion);
    } catch (const SQLite::Exception& error) {
        if (error.getErrorCode() != SQLITE_CONSTRAINT)
            throw;
        copy_row_by_row(db, table, insertion);
    }
    return {{"attempted", true}, {"status", "ok"}, {"marker", 1}};
}

int delete_test_records(SQLite::Database& db, const std::string& table, const std::string& id_column)
{
    for (const auto& column : {id_column, std::string("customer_name"), std::string("gross_total")})
        if (!column_exists(db, table, column))
            return 0;
    return execute(db,
        fmt::format("DELETE FROM {} WHERE {} LIKE 'SANITY-OFFER-%' AND customer_name = 'Sanity Customer GmbH'"
                    " AND (gross_total IS NULL OR gross_total = 0)",
            table, id_column));
}

}

Json merge_legacy_database(const fs::path& legacy_db, const fs::path& db_path)
{
    const UpgradedCopy legacy(legacy_db, db_path);
    auto db = open_connection(db_path, Access::write, std::chrono::seconds(5));
    execute(db, "ATTACH ? AS legacy", {from_path(legacy.path())});

    Json tables = Json::object();
    SQLite::Transaction transaction(db);
    for (const char* table : TABLES)
        tables[table] = merge_table(db, table);
    transaction.commit();
    db.exec("DETACH legacy");
    return {{"legacy_db", from_path(legacy_db)}, {"appdata_db", from_path(db_path)}, {"tables", tables}};
}

Json cleanup_dev_fingerprints(const fs::path& db_path)
{
    Json report = {{"db_path", from_path(db_path)}, {"offers_deleted", 0}, {"snapshots_deleted", 0}};
    if (!fs::exists(db_path))
        return report;
    try {
        auto db = open_connection(db_path, Access::write, std::chrono::seconds(5));
        SQLite::Transaction transaction(db);
        const int offers = delete_test_records(db, "offers", "offer_id");
        const bool has_doc_id = column_exists(db, "snapshots", "doc_id");
        const int snapshots = delete_test_records(db, "snapshots", has_doc_id ? "doc_id" : "document_number");
        transaction.commit();
        report["offers_deleted"] = offers;
        report["snapshots_deleted"] = snapshots;
    } catch (const std::exception& error) {
        report["error"] = error.what();
    }
    return report;
}

}
