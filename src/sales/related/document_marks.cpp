/*
 * Collects for all stored documents at once which files, links, attachments and series stand
 * beside them. Each query is paired with a function that sets its own mark, and
 * read_document_marks merges the rows of all queries by document type and id. Every query must
 * therefore name its columns `type` and `id`; further columns are read by its function alone.
 */
#include "sales/related/document_marks.h"

#include "database/connection.h"
#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_table.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("document_marks");

struct MarkQuery {
    std::string sql; // gives `type` and `id` of the document
    void (*mark)(DocumentMarks& marks, const Json& row);
};

// Pointers to members let one loop set the right flag. A kind that is not in this table sets none.
constexpr std::pair<const char*, bool ArtifactFlags::*> FILE_KINDS[] = {
    {KIND_PDF, &ArtifactFlags::pdf},
    {KIND_XR_XML, &ArtifactFlags::xml},
    {KIND_ZUGFERD_XML, &ArtifactFlags::zugferd_xml},
    {KIND_ZUGFERD_HYBRID_PDF, &ArtifactFlags::zugferd_hybrid_pdf},
};

void mark_file(DocumentMarks& marks, const Json& row)
{
    const auto kind = normalize_artifact_kind(text_at(row, "kind"));
    for (const auto& [name, flag] : FILE_KINDS)
        if (kind == name)
            marks.files.*flag = true;
}

// Written as the index on it is. The index serves only a comparison without a column's type, hence the plus
// in the join; without it every file would search every document.
constexpr const char* VERSION
    = "CASE WHEN json_valid(d.snapshot_json) THEN json_extract(d.snapshot_json, '$.meta.snapshot_id') END";

std::string files_sql(const char* type, const char* table, const char* key)
{
    // Table and column names cannot be bound as parameters, so they are formatted in: pass only
    // constants of the program. VERSION relies on the alias `d`.
    return fmt::format("SELECT '{}' AS type, d.{} AS id, a.kind FROM artifacts a CROSS JOIN {} d"
                       " WHERE d.deleted = 0 AND {} = +a.snapshot_id",
        type, key, table, VERSION);
}

const std::vector<MarkQuery>& mark_queries()
{
    // Files hang on a version, not on a document. The first query finds the version in
    // `snapshots`; offers and confirmations also have tables of their own, where its id lies
    // inside the JSON. The UNION marks both ends of a link.
    static const std::vector<MarkQuery> QUERIES = {
        {"SELECT d.doc_type AS type, d.doc_id AS id, a.kind FROM artifacts a CROSS JOIN snapshots d"
         " WHERE d.snapshot_id = a.snapshot_id",
            mark_file},
        {files_sql(DocumentType::OFFER, "offers", "offer_id"), mark_file},
        {files_sql(DocumentType::OC, "order_confirmations", "oc_id"), mark_file},
        {"SELECT source_doc_type AS type, source_doc_id AS id FROM document_links WHERE is_active = 1"
         " UNION SELECT target_doc_type, target_doc_id FROM document_links WHERE is_active = 1",
            [](DocumentMarks& marks, const Json&) { marks.has_links = true; }},
        {"SELECT owner_doc_type AS type, owner_doc_id AS id, count(*) AS count FROM document_attachments"
         " WHERE is_active = 1 GROUP BY owner_doc_type, owner_doc_id",
            [](DocumentMarks& marks, const Json& row) { marks.attachments = as_int(get(row, "count")); }},
        {"SELECT source_doc_type AS type, source_doc_id AS id FROM series_templates",
            [](DocumentMarks& marks, const Json&) { marks.has_series = true; }},
    };
    return QUERIES;
}

}

DocumentMarksIndex read_document_marks(const SalesRepository& repository)
{
    DocumentMarksIndex index;
    if (!repository.use_db())
        return index;
    // An error ends the reading, but the marks gathered until then are returned.
    try {
        auto db = database::open_connection(repository.db_path(), database::Access::read);
        for (const auto& [sql, mark] : mark_queries())
            for (const Json& row : database::query(db, sql))
                mark(index[{text_at(row, "type"), text_at(row, "id")}], row);
    } catch (const std::exception& error) {
        LOG.warning("Kennzeichen der Dokumente nicht vollständig gelesen: {}", error.what());
    }
    return index;
}

}
