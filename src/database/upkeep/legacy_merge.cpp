/*
 * Merges an older database into the present one, makes it the first one, or removes test records.
 * The merge works on a disarmed temporary copy, attached as `legacy`, in one transaction.
 * `Merge::run` goes from records to details, links and payments, and these steps copy through
 * `take`, which builds an insertion from the columns both sides share and runs it row by row. Two
 * temporary tables carry state between the steps: `taken` maps old ids to new ones, `left_out`
 * holds documents that stayed behind. Later selections read both, so the order of the steps
 * matters.
 */
#include "database/upkeep/legacy_merge.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <span>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("legacy_merge");

// A kind of record: `l` is its row in the older database, `m` one in the present database.
struct RecordTable {
    const char* name;
    const char* same; // the record is there already
    const char* telling; // columns that say whether it is another one, which the user may miss
    const char* label; // what the user knows it by
    // SQL expressions, like `label`. The default is an SQL empty text, which makes `note_taken`
    // and `note_left_out` skip the document part, as for customers and settings.
    const char* doc_type = "''";
    const char* doc_id = "''";
};

constexpr const char* DOCUMENT = "customer_name date_issue gross_total";

// NULL joined to text gives NULL in SQL, hence the coalesce in the labels: number K7 and name
// Meier give 'Kunde K7 Meier', without a number 'Kunde Meier'. A customer with a number is matched
// by it alone; one without is matched by name, street and city, where IS lets two missing streets
// or cities count as equal.
constexpr RecordTable RECORDS[] = {
    {"customers",
        "(l.customer_number <> '' AND m.customer_number = l.customer_number)"
        " OR (coalesce(l.customer_number, '') = ''"
        " AND m.name = l.name AND m.street IS l.street AND m.city IS l.city)",
        "name", "'Kunde ' || coalesce(l.customer_number || ' ', '') || coalesce(l.name, '')"},
    {"suppliers", "m.name = l.name", "street city address vat_id iban", "'Firma ' || coalesce(l.name, '')"},
    {"settings", "m.key = l.key", "", "'Einstellung ' || l.key"},
    {"offers", "m.offer_id = l.offer_id", DOCUMENT, "'Angebot ' || l.offer_id", "'OFFER'", "l.offer_id"},
    {"order_confirmations", "m.oc_id = l.oc_id", DOCUMENT, "'Auftragsbestätigung ' || l.oc_id", "'OC'",
        "l.oc_id"},
    {"snapshots", "m.doc_type = l.doc_type AND m.doc_id = l.doc_id", DOCUMENT,
        "CASE l.doc_type WHEN 'OFFER' THEN 'Angebot ' WHEN 'OC' THEN 'Auftragsbestätigung ' ELSE 'Rechnung '"
        " END || coalesce(nullif(l.document_number, ''), l.doc_id)",
        "l.doc_type", "l.doc_id"},
};
constexpr RecordTable INVOICES = {"invoices", "m.invoice_id = l.invoice_id", "",
    "'Rechnung ' || l.invoice_id", "'INVOICE'", "l.invoice_id"};
constexpr RecordTable FIRST_GENERATION_INVOICES = {"invoices", "m.invoice_number = l.invoice_number",
    "invoice_date total", "'Rechnung ' || l.invoice_number", "'INVOICE'", "l.invoice_number"};

// A column that names a row of another table by its running number.
struct Reference {
    std::string_view column;
    std::string_view owner;
};

// Rows that belong to the row of another table and come with it or not at all.
constexpr struct {
    const char* name;
    const char* owner;
    // Holds the owner's old id, which `insertion_into` replaces with the new one. Owners stand
    // before their details: `line_allowances` needs the `invoice_lines` that were just noted in
    // `taken`.
    const char* column;
} DETAILS[] = {
    {"invoice_lines", "invoices", "invoice_id"},
    {"line_allowances", "invoice_lines", "line_id"},
    {"line_charges", "invoice_lines", "line_id"},
    {"billing_references", "invoices", "invoice_id"},
    {"prepaid_amounts", "invoices", "invoice_id"},
    {"attachments", "invoices", "invoice_id"},
    {"delivery_locations", "invoices", "invoice_id"},
};

// Payments with their accounts, the statements that they came with, and the documents that they settle. What
// is there already is found by `same`.
constexpr struct {
    // In this order, since the condition for `bank_transactions` looks up the profile's new id in
    // `taken`. The same fingerprint under another profile is thus another payment.
    const char* name;
    const char* same;
    // An entry not in use has an empty `column`, which equals no column name, so the search in
    // `insertion_into` passes it by.
    std::array<Reference, 2> references;
} PAYMENTS[] = {
    {"bank_profiles", "m.profile_name = l.profile_name", {}},
    {"bank_import_runs", "m.file_hash_sha256 = l.file_hash_sha256", {}},
    {"bank_transactions",
        "m.tx_fingerprint = l.tx_fingerprint AND m.bank_profile_id IS (SELECT new_id FROM temp.taken"
        " WHERE kind = 'bank_profiles' AND old_id = l.bank_profile_id)",
        {{{"bank_profile_id", "bank_profiles"}, {"bank_import_run_id", "bank_import_runs"}}}},
};

// What stays behind when a database with data takes over another: `l` is a row that nobody has here.
constexpr struct {
    const char* table;
    // These rows are counted, not copied. An old dunning case at stage 2 counts when the one here
    // is at stage 1, but not when it is at stage 2 or 3.
    const char* missing;
    const char* one;
    const char* many;
} LEFT_BEHIND[] = {
    {"vendors",
        "coalesce(l.is_deleted, 0) = 0 AND NOT EXISTS (SELECT 1 FROM main.vendors m"
        " WHERE m.vendor_number IS l.vendor_number AND m.name = l.name)",
        "Lieferant", "Lieferanten"},
    {"dunning_cases",
        "l.stage > 0 AND NOT EXISTS (SELECT 1 FROM main.dunning_cases m WHERE m.invoice_id = l.invoice_id"
        " AND m.stage >= l.stage)",
        "gemahnte Rechnung (die Mahnstufe)", "gemahnte Rechnungen (die Mahnstufen)"},
    {"incoming_documents", "NOT EXISTS (SELECT 1 FROM main.incoming_documents m WHERE m.id = l.id)",
        "Eingangsbeleg", "Eingangsbelege"},
    {"series_templates",
        "NOT EXISTS (SELECT 1 FROM main.series_templates m WHERE m.source_doc_type = l.source_doc_type"
        " AND m.source_doc_id = l.source_doc_id)",
        "Serie", "Serien"},
    {"document_attachments",
        "coalesce(l.is_active, 1) = 1 AND NOT EXISTS (SELECT 1 FROM main.document_attachments m"
        " WHERE m.attachment_id = l.attachment_id)",
        "Anhang", "Anhänge"},
};

// A copy that runs nothing of its own. It goes with this object.
class DisarmedCopy {
public:
    // The private constructor completes first, so the object counts as built and its destructor
    // removes the file even when copying or disarming throws.
    DisarmedCopy(const fs::path& legacy_db, const fs::path& db_path) : DisarmedCopy(db_path)
    {
        copy_database(legacy_db, path_);
        disarm_database(path_);
    }
    ~DisarmedCopy()
    {
        std::error_code ignored;
        fs::remove(path_, ignored);
    }
    DisarmedCopy(const DisarmedCopy&) = delete;
    DisarmedCopy& operator=(const DisarmedCopy&) = delete;

    const fs::path& path() const { return path_; }

private:
    explicit DisarmedCopy(const fs::path& db_path) : path_(db_path) { path_ += ".legacy.tmp"; }

    fs::path path_;
};

// The stored name is lowered but `column` isn't, so it has to come in lower case. The schema
// argument keeps `main` and `legacy` apart, which have tables of the same names. A missing table
// has no columns and gives false.
bool has_column(SQLite::Database& db, const char* schema, const std::string& table, const std::string& column)
{
    return !query_value(
        db, "SELECT 1 FROM pragma_table_info(?, ?) WHERE lower(name) = ?", {table, schema, column})
                .is_null();
}

class Merge {
public:
    explicit Merge(SQLite::Database& db) : db_(db)
    {
        db_.exec("CREATE TEMP TABLE taken (kind TEXT, old_id, new_id, PRIMARY KEY (kind, old_id));"
                 "CREATE TEMP TABLE left_out (doc_type TEXT, doc_id TEXT)");
    }

    void run()
    {
        const bool is_first_generation = has_first_generation("legacy");
        if (is_first_generation)
            make_room_for_first_generation();
        for (const auto& records : RECORDS)
            take_records(records);
        // `main` is asked here, after making room may have changed its layout. If the two layouts
        // still differ, no invoice enters `taken`, and the selections for DETAILS find nothing to
        // join.
        if (is_first_generation == has_first_generation("main"))
            take_records(is_first_generation ? FIRST_GENERATION_INVOICES : INVOICES);
        // The join with `taken` limits this to details of rows copied in this run; an invoice that
        // was here already gets no second set of lines.
        for (const auto& [name, owner, column] : DETAILS)
            take(name,
                fmt::format("SELECT l.rowid AS row FROM legacy.{} l JOIN temp.taken t ON t.kind = '{}'"
                            " AND t.old_id = l.{}",
                    name, owner, column),
                std::array{Reference{column, owner}});
        // The kind in `taken` is a document type here, such as OFFER, not a table. A snapshot that
        // came over notes its document too, even if the offer itself was here before, so documents
        // that have such rows already must be excluded.
        for (const char* name : {"document_allowances", "document_charges"})
            take(name,
                fmt::format("SELECT l.rowid AS row FROM legacy.{0} l JOIN temp.taken t ON t.kind = l.doc_type"
                            " AND t.old_id = l.doc_id WHERE NOT EXISTS (SELECT 1 FROM main.{0} m"
                            " WHERE m.doc_type = l.doc_type AND m.doc_id = l.doc_id)",
                    name));
        // A link that touches a document in `left_out` stays behind: the same number may stand for
        // a different document here.
        take("document_links",
            "SELECT l.rowid AS row FROM legacy.document_links l"
            " WHERE NOT EXISTS (SELECT 1 FROM main.document_links m WHERE m.link_id = l.link_id"
            " OR (m.source_doc_type = l.source_doc_type AND m.source_doc_id = l.source_doc_id"
            " AND m.target_doc_type = l.target_doc_type AND m.target_doc_id = l.target_doc_id"
            " AND m.link_type = l.link_type))"
            " AND NOT EXISTS (SELECT 1 FROM temp.left_out o"
            " WHERE (o.doc_type = l.source_doc_type AND o.doc_id = l.source_doc_id)"
            " OR (o.doc_type = l.target_doc_type AND o.doc_id = l.target_doc_id))");
        take_payments();
        count_left_behind();
    }

    const Json& tables() const { return tables_; }
    const std::vector<std::string>& not_taken() const { return not_taken_; }

private:
    bool has_first_generation(const char* schema) const
    {
        return has_column(db_, schema, "invoices", "id")
            && has_column(db_, schema, "invoices", "invoice_date");
    }

    // Its invoices live in a table of another layout. The present one has served nobody while it is empty.
    void make_room_for_first_generation()
    {
        // One invoice here is enough to keep the present tables, since dropping them would lose
        // it.
        if (has_first_generation("main") || !query_value(db_, "SELECT 1 FROM main.invoices").is_null())
            return;
        db_.exec("DROP TABLE main.invoice_lines; DROP TABLE main.invoices");
        std::vector<std::string> names{"invoices"};
        for (const auto& details : DETAILS)
            names.emplace_back(details.name);
        // Covers the two tables just dropped and others without the running `id`; those that have
        // it stay. An index needs its table, and type DESC puts 'table' before 'index'. Indexes
        // that SQLite makes itself have no sql and come with the table.
        for (const auto& name : names)
            if (!has_column(db_, "main", name, "id"))
                for (const Json& object : query(db_,
                         "SELECT sql FROM legacy.sqlite_master WHERE tbl_name = ? AND sql IS NOT NULL"
                         " AND type IN ('table', 'index') ORDER BY type DESC",
                         {name}))
                    execute(db_, object["sql"].get<std::string>()); // one statement, whatever follows it
    }

    void take_payments()
    {
        for (const auto& [name, same, references] : PAYMENTS) {
            take(name,
                fmt::format("SELECT l.rowid AS row, EXISTS (SELECT 1 FROM main.{0} m WHERE {1}) AS is_there"
                            " FROM legacy.{0} l",
                    name, same),
                references);
            // Adds those that were here already, so that transactions and links find the present
            // id. If profile 1 there and profile 4 here share a name, a transaction with profile 1
            // arrives with 4. Rows just copied are in `taken` already and are ignored.
            db_.exec(fmt::format("INSERT OR IGNORE INTO temp.taken SELECT '{0}', l.id, m.id"
                                 " FROM legacy.{0} l JOIN main.{0} m ON {1}",
                name, same));
        }
        // A payment that settles something here already keeps to it, and none settles what isn't here.
        constexpr Reference PAYMENT{"bank_transaction_id", "bank_transactions"};
        take("bank_tx_links",
            "SELECT l.rowid AS row FROM legacy.bank_tx_links l"
            " JOIN temp.taken t ON t.kind = 'bank_transactions' AND t.old_id = l.bank_transaction_id"
            " WHERE NOT EXISTS (SELECT 1 FROM main.bank_tx_links m WHERE m.bank_transaction_id = t.new_id)"
            " AND l.target_type IN ('OUTGOING_INVOICE', 'INVOICE')"
            " AND NOT EXISTS (SELECT 1 FROM temp.left_out o WHERE o.doc_type = 'INVOICE'"
            " AND o.doc_id = l.target_id)"
            " AND EXISTS (SELECT 1 FROM main.snapshots s WHERE s.doc_type = 'INVOICE'"
            " AND s.doc_id = l.target_id)",
            {&PAYMENT, 1});
    }

    // First, since a long list is cut for display.
    void count_left_behind()
    {
        std::vector<std::string> counts;
        for (const auto& [table, missing, one, many] : LEFT_BEHIND) {
            const int rows
                = query_value(db_, fmt::format("SELECT count(*) FROM legacy.{} l WHERE {}", table, missing));
            if (rows > 0)
                counts.push_back(fmt::format("{} {}", rows, rows == 1 ? one : many));
        }
        not_taken_.insert(not_taken_.begin(), counts.begin(), counts.end());
    }

    // Selects each row of the older table, with `is_there` and `differs` worked out in SQL. An
    // offer with a total of 100 here and 120 there has both set: the one here stays, and the
    // other's label goes into `not_taken`.
    void take_records(const RecordTable& records)
    {
        const auto exists = [&](const std::string& condition) {
            return fmt::format("EXISTS (SELECT 1 FROM main.{} m WHERE {})", records.name, condition);
        };
        take(records.name,
            fmt::format("SELECT l.rowid AS row, {} AS is_there, {} AS differs, {} AS label, {} AS doc_type,"
                        " {} AS doc_id FROM legacy.{} l",
                exists(records.same), exists(fmt::format("({}) AND ({})", records.same, differs(records))),
                records.label, records.doc_type, records.doc_id, records.name));
    }

    std::string differs(const RecordTable& records) const
    {
        // Starting with 0 keeps the condition valid when no column is added; then nothing counts
        // as different, as for settings. IS NOT also compares NULL: NULL against 5 differs, NULL
        // against NULL doesn't.
        std::string condition = "0";
        for (const auto& column : split(records.telling, " "))
            if (has_column(db_, "main", records.name, column)
                && has_column(db_, "legacy", records.name, column))
                condition += fmt::format(" OR m.{0} IS NOT l.{0}", column);
        return condition;
    }

    // Copies the rows that the selection names. What they refer to may have a new id here.
    void take(
        const std::string& table, const std::string& selection, std::span<const Reference> references = {})
    {
        const auto insertion = insertion_into(table, references);
        // `marker` is 0 when the databases share no column of the table, which is also so when one
        // of them lacks it; the return then comes before a selection that would fail on a missing
        // table.
        tables_[table] = {{"attempted", true}, {"status", "ok"}, {"marker", int(!insertion.empty())}};
        if (insertion.empty())
            return;
        const bool has_id = has_column(db_, "main", table, "id") && has_column(db_, "legacy", table, "id");
        for (const Json& row : query(db_, selection)) {
            // A row is copied and noted, or left out because a constraint refused it, or left out
            // because the one here has other content. A row that is there and doesn't differ
            // passes in silence.
            const bool is_there = get(row, "is_there") == 1;
            if (!is_there && insert(insertion, row["row"]))
                note_taken(table, has_id, row);
            else if (!is_there || get(row, "differs") == 1)
                note_left_out(table, row);
        }
    }

    // Reads the names from both sides, so a column that only one database has is dropped. Answers
    // an empty text when none is left; otherwise the statement copies one row, chosen by its
    // rowid.
    std::string insertion_into(const std::string& table, std::span<const Reference> references) const
    {
        std::vector<std::string> columns;
        std::vector<std::string> values;
        for (const Json& row : query(db_,
                 "SELECT name FROM pragma_table_info(?1, 'main') WHERE lower(name) IN"
                 " (SELECT lower(name) FROM pragma_table_info(?1, 'legacy')) ORDER BY name",
                 {table})) {
            const auto name = row["name"].get<std::string>();
            columns.push_back(database::quoted(name));
            const auto reference = std::ranges::find(references, name, &Reference::column);
            // An owner that isn't in `taken` gives NULL, not the old number, which could belong to
            // a stranger here.
            values.push_back(reference != references.end()
                    ? fmt::format("(SELECT new_id FROM temp.taken WHERE kind = '{}' AND old_id = l.{})",
                        reference->owner, name)
                    : value_of(table, name));
        }
        return columns.empty() ? std::string()
                               : fmt::format("INSERT INTO main.{0} ({1}) SELECT {2} FROM legacy.{0} l"
                                             " WHERE l.rowid = ?",
                                   table, join(columns, ", "), join(values, ", "));
    }

    // Running ids count from 1 in every database: a row whose id is taken gets a new one.
    static std::string value_of(const std::string& table, const std::string& column)
    {
        const auto free_or = [&](const char* replacement) {
            return fmt::format(
                "CASE WHEN EXISTS (SELECT 1 FROM main.{0} WHERE {1} = l.{1}) THEN {2} ELSE l.{1} END", table,
                column, replacement);
        };
        // If 7 is free here, it stays 7. If it is in use, NULL lets SQLite assign a new number,
        // say 12, and `note_taken` maps 7 to 12 for the rows that refer to it.
        if (column == "id")
            return free_or("NULL");
        // NULL would not produce a new text key, so a clash gets 16 random bytes, written as 32
        // hex digits.
        if (table == "snapshots" && column == "snapshot_id")
            return free_or("lower(hex(randomblob(16)))");
        if (table == "customers" && column == "customer_number")
            return "nullif(l.customer_number, '')"; // only one customer may have an empty one
        // Evaluated for each row: a default here wins, and otherwise the first one copied keeps
        // later ones from being default too.
        if (table == "bank_profiles" && column == "is_default")
            return "l.is_default AND NOT EXISTS (SELECT 1 FROM main.bank_profiles WHERE is_default)";
        return "l." + database::quoted(column);
    }

    bool insert(const std::string& insertion, const Json& row) const
    {
        try {
            return execute(db_, insertion, {row}) > 0;
        } catch (const SQLite::Exception& error) {
            // A broken constraint undoes just this statement, so the merge can go on without the
            // row. Other errors leave `run`, and the transaction is rolled back.
            if (error.getErrorCode() != SQLITE_CONSTRAINT)
                throw;
            LOG.warning("A row of the older database does not fit: {}", error.what());
            return false;
        }
    }

    void note_taken(const std::string& table, bool has_id, const Json& row)
    {
        // Has to be read before `remember`, whose own insertion changes the last rowid.
        const auto new_row = db_.getLastInsertRowid();
        const auto remember = [&](const std::string& kind, const Json& old_id, const Json& new_id) {
            execute(db_, "INSERT OR IGNORE INTO temp.taken VALUES (?, ?, ?)", {kind, old_id, new_id});
        };
        // The ids are looked up on both sides, since the new one may differ. Invoices without `id`
        // are known by their `invoice_id`, which stays the same.
        if (has_id)
            remember(table,
                query_value(
                    db_, fmt::format("SELECT id FROM legacy.{} WHERE rowid = ?", table), {row["row"]}),
                query_value(db_, fmt::format("SELECT id FROM main.{} WHERE rowid = ?", table), {new_row}));
        else if (table == INVOICES.name)
            remember(table, row["doc_id"], row["doc_id"]);
        if (const auto type = text_at(row, "doc_type"); !type.empty())
            remember(type, row["doc_id"], row["doc_id"]);
    }

    void note_left_out(const std::string& table, const Json& row)
    {
        const auto label = text_at(row, "label");
        // A document and its snapshot can have the same label, which is listed once.
        if (!label.empty() && std::ranges::find(not_taken_, label) == not_taken_.end())
            not_taken_.push_back(label);
        else if (label.empty())
            LOG.warning("{}: row {} of the older database was left out", table, as_text(row["row"]));
        if (const auto type = text_at(row, "doc_type"); !type.empty())
            execute(db_, "INSERT INTO temp.left_out VALUES (?, ?)", {type, row["doc_id"]});
    }

    SQLite::Database& db_;
    Json tables_ = Json::object();
    std::vector<std::string> not_taken_;
};

int delete_test_records(SQLite::Database& db, const std::string& table, const std::string& id_column)
{
    // Without one of these columns the statement would fail, so such a table is left as it is.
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
    // Declared before `db`, so the connection closes first and the copy is deleted when it is no
    // longer attached.
    const DisarmedCopy legacy(legacy_db, db_path);
    // Its rows get the keys and flags that the current tables require. No side files.
    ensure_schema(legacy.path(), Journal::shared);
    auto db = open_connection(db_path, Access::write, std::chrono::seconds(5));
    execute(db, "ATTACH ? AS legacy", {from_path(legacy.path())});

    // An exception before `commit` rolls everything back through the destructor, the tables
    // dropped to make room included.
    SQLite::Transaction transaction(db);
    Merge merge(db);
    merge.run();
    transaction.commit();
    return {{"legacy_db", from_path(legacy_db)}, {"appdata_db", from_path(db_path)},
        {"tables", merge.tables()}, {"not_taken", merge.not_taken()}};
}

void adopt_legacy_database(const fs::path& legacy_db, const fs::path& db_path)
{
    // What is copied to `db_path` is disarmed already, instead of being changed once it lies
    // there.
    const DisarmedCopy copy(legacy_db, db_path);
    copy_database(copy.path(), db_path);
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
        // Snapshots without a `doc_id` column are matched by `document_number`.
        const bool has_doc_id = column_exists(db, "snapshots", "doc_id");
        const int snapshots = delete_test_records(db, "snapshots", has_doc_id ? "doc_id" : "document_number");
        transaction.commit();
        // Set after the commit: when something throws before it, both counts stay 0 beside
        // `error`, which agrees with the rollback.
        report["offers_deleted"] = offers;
        report["snapshots_deleted"] = snapshots;
    } catch (const std::exception& error) {
        report["error"] = error.what();
    }
    return report;
}

}
