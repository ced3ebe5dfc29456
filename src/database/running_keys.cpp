/*
 * Renames documents from the running number of their row to their business number, by way of the
 * temporary table `renamed_documents`. The table is first filled with the renames that are
 * possible, then thinned out until no new name meets a number that stays in use, and only then
 * applied to `snapshots` and to the tables that refer to documents. This order matters, since the
 * later steps trust what is left in the table. No transaction is opened here, so a caller that
 * wants all or nothing has to hold one.
 */
#include "database/running_keys.h"

#include "database/rows.h"

#include <fmt/format.h>

namespace orvedo::database {

namespace {

// Tells whether there is anything to rename. The missing `id` column also rules out a file whose
// `snapshots` table was made by the current schema, which has `snapshot_id` instead.
bool has_unnamed_documents(SQLite::Database& db)
{
    // Comes before the queries because those name `snapshots` and would throw in a file without
    // that table.
    if (!column_exists(db, "snapshots", "id") || !column_exists(db, "snapshots", "document_number"))
        return false;
    // Two questions, since one for both would read every row.
    return !query_value(db, "SELECT 1 FROM snapshots WHERE doc_id IS NULL LIMIT 1").is_null()
        || !query_value(db, "SELECT 1 FROM snapshots WHERE doc_id = '' LIMIT 1").is_null();
}

// Each place where a document is referred to, with its table, the type and the id.
// `document_links` stands here twice, once for each end of the link. An entry whose table or id
// column a file lacks is passed over by `rename_references`.
constexpr struct {
    const char* table;
    // An SQL expression, not just a column name: it is put into the statement as it stands. Hence
    // the quotes within `'INVOICE'` for tables that hold nothing but invoices, and the CASE that
    // brings the type used by `bank_tx_links` to the one in `renamed_documents`.
    const char* doc_type;
    const char* doc_id;
} REFERENCES[] = {
    {"dunning_cases", "'INVOICE'", "invoice_id"},
    {"dunning_events", "'INVOICE'", "invoice_id"},
    {"bank_tx_links", "CASE target_type WHEN 'OUTGOING_INVOICE' THEN 'INVOICE' ELSE target_type END",
        "target_id"},
    {"document_links", "source_doc_type", "source_doc_id"},
    {"document_links", "target_doc_type", "target_doc_id"},
    {"document_attachments", "owner_doc_type", "owner_doc_id"},
    {"series_templates", "source_doc_type", "source_doc_id"},
};

// In two steps: the new name of one document may be the running number of another.
void rename_references(SQLite::Database& db)
{
    // Say 7 becomes 12 and 12 becomes 30. Renamed directly, the first could meet the second while
    // that is still 12, and break a UNIQUE constraint such as that of `dunning_cases`. So they
    // first become `new:12` and `new:30`, and the second UPDATE cuts the prefix: `substr` counts
    // from 1, so 5 is the first character after the four of `new:`. The CAST is needed because
    // `former` is text while an id may be stored as a number.
    for (const auto& [table, doc_type, doc_id] : REFERENCES)
        if (column_exists(db, table, doc_id))
            db.exec(fmt::format("UPDATE {0} SET {2} = 'new:' || r.doc_id FROM temp.renamed_documents r"
                                " WHERE r.doc_type = {1} AND r.former = CAST({0}.{2} AS TEXT);"
                                "UPDATE {0} SET {2} = substr({2}, 5) WHERE {2} LIKE 'new:%'",
                table, doc_type, doc_id));
}

// A document that keeps its running number must not meet one whose business number is the same.
void give_way_to_running_numbers(SQLite::Database& db)
{
    // Each dropped rename leaves one more document with its running number, which may be in the
    // way of another, hence the loop. If row 12 keeps its number, 7 to 12 is dropped; row 7 then
    // stays 7, so 3 to 7 falls in a later pass. It ends because each further pass needs at least
    // one deleted row. Comparing the id as text as well keeps `012` from being taken for 12.
    while (execute(db,
               "DELETE FROM temp.renamed_documents AS r WHERE EXISTS (SELECT 1 FROM snapshots s"
               " WHERE s.id = CAST(r.doc_id AS INTEGER) AND CAST(s.id AS TEXT) = r.doc_id"
               " AND s.doc_type = r.doc_type AND (s.doc_id IS NULL OR s.doc_id = '') AND NOT EXISTS"
               " (SELECT 1 FROM temp.renamed_documents o WHERE o.doc_type = s.doc_type"
               " AND o.former = r.doc_id))")
        > 0) { }
}

// Handles documents without a `doc_id`; one that has a name keeps it. A document that cannot be
// renamed also keeps its empty `doc_id` here.
void rename_snapshots(SQLite::Database& db)
{
    // Takes a business number that occurs once within its type and is not yet the `doc_id` of
    // another document there. Two invoices numbered 2024-5 thus both stay as they are, while an
    // invoice and an offer may share it. The final `doc_id <> ''` also keeps out NULL, which would
    // make NOT IN answer NULL and lose the rows of that type.
    db.exec("INSERT OR REPLACE INTO temp.renamed_documents"
            " SELECT doc_type, CAST(id AS TEXT), document_number FROM snapshots"
            " WHERE (doc_id IS NULL OR doc_id = '') AND document_number <> '' AND id IS NOT NULL"
            " AND (doc_type, document_number) IN"
            " (SELECT doc_type, document_number FROM snapshots GROUP BY 1, 2 HAVING count(*) = 1)"
            " AND (doc_type, document_number) NOT IN"
            " (SELECT doc_type, doc_id FROM snapshots WHERE doc_id <> '')");
    // Has to run before the UPDATE below: it recognizes documents that keep their running number
    // by their empty `doc_id`, and nothing may be renamed while colliding entries are still in the
    // table.
    give_way_to_running_numbers(db);
    // Asks for the empty `doc_id` again, so a document that already has a name is not touched even
    // if its running number stands in `renamed_documents`.
    db.exec("UPDATE snapshots SET doc_id = r.doc_id FROM temp.renamed_documents r"
            " WHERE (snapshots.doc_id IS NULL OR snapshots.doc_id = '') AND r.doc_type = snapshots.doc_type"
            " AND r.former = CAST(snapshots.id AS TEXT)");
    rename_references(db);
}

}

// The invoices of the old `invoices` table are entered last, after `rename_references` has run, so
// here they are recorded but not applied. OR IGNORE lets an entry from `snapshots` win over one
// from `invoices` for the same running number. The current schema calls the key `invoice_id`, so
// without an `id` column that step is skipped.
void name_documents_by_number(SQLite::Database& db)
{
    // Created even when there is nothing to rename, so that later queries on this connection find
    // the table, if empty. The primary key allows one new name for each type and running number.
    db.exec("CREATE TEMP TABLE IF NOT EXISTS renamed_documents"
            " (doc_type TEXT, former TEXT, doc_id TEXT, PRIMARY KEY (doc_type, former))");
    if (has_unnamed_documents(db))
        rename_snapshots(db);
    // Invoices of the first program generation have had their numbers all along; what hangs on them has not.
    if (column_exists(db, "invoices", "id") && column_exists(db, "invoices", "invoice_number"))
        db.exec(
            "INSERT OR IGNORE INTO temp.renamed_documents"
            " SELECT 'INVOICE', CAST(id AS TEXT), invoice_number FROM invoices WHERE invoice_number <> ''");
}

}
