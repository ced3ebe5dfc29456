/*
 * Reads many stored documents in one pass, or has SQLite pick single facts out of the invoices'
 * JSON. Each function opens a read connection of its own, which closes when it returns, and steps
 * through the rows of a single statement. Exceptions reach the caller, also those thrown by the
 * callback of read_documents, which ends the reading there.
 */
#include "sales/store/document_reader.h"

#include "database/connection.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string documents_sql(const std::string& type)
{
    // CROSS JOIN makes SQLite go through the wanted ids first and look up a row for each. The key
    // is the position in the JSON array: for ["B","A"] B has 0 and A has 1, so B comes first. An
    // id given twice is returned twice.
    constexpr const char* SQL = "SELECT d.{0}, d.{1} FROM json_each(?) wanted CROSS JOIN {2} d"
                                " WHERE d.{0} = wanted.value AND {3} ORDER BY wanted.key";
    if (type == DocumentType::OFFER)
        return fmt::format(SQL, "offer_id", "snapshot_json", "offers", "d.deleted = 0");
    if (type == DocumentType::OC)
        return fmt::format(SQL, "oc_id", "snapshot_json", "order_confirmations", "d.deleted = 0");
    // Types other than offer and order confirmation end up here and read invoices.
    return fmt::format(SQL, "doc_id", "payload_json", "snapshots", "d.doc_type = 'INVOICE'");
}

}

void read_documents(const SalesRepository& repository, const std::string& doc_type,
    const std::vector<std::string>& ids,
    const std::function<void(const std::string& id, Json& snapshot)>& use)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    SQLite::Statement rows(db, documents_sql(normalize_doc_type(doc_type)));
    rows.bind(1, Json(ids).dump());
    while (rows.executeStep()) {
        // The text belongs to the statement and is gone after the next step, so it is parsed right
        // away.
        const auto column = rows.getColumn(1);
        auto snapshot
            = parse_json({column.getText(), static_cast<size_t>(column.getBytes())}).value_or(Json());
        use(rows.getColumn(0).getString(), snapshot);
    }
}

std::unordered_map<std::string, std::string> read_invoice_companies(const SalesRepository& repository)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    const auto companies = parties::read_companies(db);
    // An empty id or name falls back to the second field, as a missing one does. The json_valid
    // check turns damaged text into null; without it, one such row would end the whole query with
    // an error.
    SQLite::Statement rows(db,
        "SELECT doc_id, coalesce(nullif(payload ->> '$.doc.mandant_id', ''),"
        " payload ->> '$.seller.company_profile_id'),"
        " coalesce(nullif(payload ->> '$.seller.name', ''), payload ->> '$.seller.company_name')"
        " FROM (SELECT doc_id, CASE WHEN json_valid(payload_json) THEN payload_json END AS payload"
        " FROM snapshots WHERE doc_type = 'INVOICE')");
    std::unordered_map<std::string, std::string> ids;
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        const auto* company = parties::find_company(companies, {.id = trimmed(text(1)), .name = text(2)});
        // An invoice without a matching company keeps its entry, with an empty text.
        ids.emplace(text(0), company ? company->company_profile_id : "");
    }
    return ids;
}

std::unordered_set<std::string> read_invoices_archived_after(
    const SalesRepository& repository, const std::string& day)
{
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    // What was a draft until then has the same time twice.
    SQLite::Statement rows(db,
        "SELECT doc_id FROM (SELECT doc_id, CASE WHEN json_valid(payload_json) THEN payload_json END"
        " AS payload FROM snapshots WHERE doc_type = 'INVOICE' AND status = 'ARCHIVED')"
        " WHERE substr(payload ->> '$.meta.status_updated_at', 1, 10) > ?"
        " AND payload ->> '$.meta.status_updated_at' IS NOT payload ->> '$.meta.issued_at'");
    // Compared as text, which for year-month-day is the order of time: with 2026-01-31 bound,
    // 2026-02-01 counts and 2026-01-31 does not. Without a status time the row is left out.
    rows.bind(1, day);
    std::unordered_set<std::string> ids;
    while (rows.executeStep())
        ids.insert(rows.getColumn(0).getString());
    return ids;
}

}
