/*
 * Builds the archive lists and finds the PDF files that belong to their entries. Documents come
 * from the database; if it is not in use or gives no rows, the copies in files_ may stand in and
 * pass through the same filter. Dunning lists and letters need the database. The public lists log
 * a failed read and return what they have, whereas list_documents_strict lets the error through to
 * its caller.
 */
#include "sales/store/sales_repository.h"

#include "finance/bank/dunned_invoice.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/files/dunning_files.h"
#include "sales/store/document_list.h"
#include "sales/store/document_table.h"
#include "sales/store/offer_store.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("sales_repository");

std::vector<ArchiveRow> keep_matching(std::vector<ArchiveRow> rows, const ArchiveFilter& filter)
{
    std::erase_if(rows, [&](const ArchiveRow& row) { return !archive_filter_matches(row, filter); });
    return rows;
}

std::vector<ArchiveRow> rows_of(
    const std::vector<Json>& snapshots, const std::string& doc_type, const ArchiveFilter& filter)
{
    std::vector<ArchiveRow> rows;
    for (const Json& snapshot : snapshots)
        rows.push_back(extract_archive_row(snapshot, doc_type));
    // Newest first. The sort is stable, so documents of the same day keep the order in which they
    // were read.
    std::ranges::stable_sort(rows, std::greater{}, &ArchiveRow::date);
    return keep_matching(std::move(rows), filter);
}

// One place where a PDF may lie: a folder below the base folder, and what stands before the
// document id in the file name.
struct PdfCandidate {
    const char* doc_type;
    const char* folder;
    const char* prefix;
};

// The order counts, because resolve_pdf_path takes the first file that exists. For an invoice
// whose file name is 7.pdf it tries pdf/invoices/7.pdf, pdf/7.pdf, pdf/invoices/RE-7.pdf and then
// pdf/Rechnung_7.pdf.
constexpr PdfCandidate PDF_CANDIDATES[] = {
    {DocumentType::INVOICE, "pdf/invoices", ""},
    {DocumentType::INVOICE, "pdf", ""},
    {DocumentType::INVOICE, "pdf/invoices", "RE-"},
    {DocumentType::INVOICE, "pdf", "Rechnung_"},
    {DocumentType::OFFER, "pdf/offers", ""},
    {DocumentType::OFFER, "pdf", ""},
    {DocumentType::OFFER, "pdf/offers", "ANG-"},
    {DocumentType::OFFER, "pdf", "Angebot_"},
    {DocumentType::OC, "pdf/ocs", ""},
    {DocumentType::OC, "pdf/order_confirmations", ""},
    {DocumentType::OC, "pdf", ""},
    {DocumentType::OC, "pdf/ocs", "AB-"},
    {DocumentType::OC, "pdf", "Auftragsbestaetigung_"},
};

std::optional<std::filesystem::path> dunning_letter(const std::string& stored_path)
{
    auto path = find_dunning_letter(stored_path);
    return path.empty() ? std::nullopt : std::optional(std::move(path));
}

// Turns one record of the query in list_dunnings_for_archive into a row, so the names read here
// must match the columns selected there. The number reads like "Stufe 2 zu RE-7", with the invoice
// id in place of a missing document number.
DunningArchiveRow dunning_row(const Json& record)
{
    DunningArchiveRow row;
    row.doc_id = text_at(record, "id");
    const auto number = text_at(record, "document_number");
    row.number = fmt::format(
        "Stufe {} zu {}", text_at(record, "stage"), number.empty() ? text_at(record, "invoice_id") : number);
    // The first ten characters of the timestamp are the day: "2026-03-01T09:30:00" gives
    // "2026-03-01".
    row.date = text_at(record, "created_at").substr(0, 10);
    row.customer = text_at(record, "customer_name");
    row.gross = number_at(record, "gross_total");
    // The query sends the whole document only if its list columns are not filled yet. Customer and
    // total then come from the document and replace the values of those columns.
    if (const auto snapshot = parse_json(text_at(record, "unfilled"))) {
        const auto invoice = extract_archive_row(*snapshot, DocumentType::INVOICE);
        row.customer = invoice.customer;
        row.gross = invoice.gross;
    }
    if (row.customer.empty())
        row.customer = "Unbekannt";
    row.pdf_path = text_at(record, "artifact_ref_pdf");
    return row;
}

}

std::vector<ArchiveRow> SalesRepository::list_documents(
    const std::string& doc_type, const ArchiveFilter& filter) const
{
    const auto type = normalize_doc_type(doc_type);
    // A type that is unknown even after normalizing never reaches the database or the files.
    if (std::ranges::count(get_all_document_types(), type) == 0) {
        LOG.warning("list_documents: unbekannter Dokumenttyp {}", doc_type);
        return {};
    }
    try {
        if (!use_db_)
            return files_.can_stand_in() ? rows_of(files_.read_all(type), type, filter)
                                         : std::vector<ArchiveRow>();
        auto rows = list_documents_strict(type, filter);
        // No rows may also mean that the filter matched nothing. Going on to the files is still
        // right, as documents_only_in_files drops each document that the database knows, so one
        // that was filtered out can't come back this way.
        if (!rows.empty() || !files_.can_stand_in())
            return rows;
        auto db = connect(database::Access::read);
        return rows_of(documents_only_in_files(db, type), type, filter);
    } catch (const std::exception& error) {
        LOG.warning("{}-Liste nicht gelesen: {}", type, error.what());
        return {};
    }
}

std::vector<ArchiveRow> SalesRepository::list_documents_strict(
    const std::string& type, const ArchiveFilter& filter) const
{
    // Throws instead of returning an empty list, so that the caller can tell a missing database
    // from an archive without documents.
    if (!use_db_)
        throw StorageError("Snapshots SoT not available (No DB or DB disabled)");
    auto db = connect(database::Access::read);
    auto list = list_document_rows(db, type);
    // The rows for this call have been read already; filling the columns only helps later calls. A
    // repository opened read-only must not write, so it skips this.
    if (list.unfilled > 0 && !read_only_)
        fill_older_rows(type);
    // This looks at the list before the filter is applied. A filter that matches nothing therefore
    // doesn't lead to the older invoices.
    if (list.rows.empty() && type == DocumentType::INVOICE)
        list.rows = list_oldest_invoices(db);
    return keep_matching(std::move(list.rows), filter);
}

// Some at a time: the list is wanted now, and the next one is faster already.
void SalesRepository::fill_older_rows(const std::string& type) const
{
    try {
        auto db = connect(database::Access::write);
        // Waits a tenth of a second at most for another writer, since someone is waiting for the
        // list. IMMEDIATE asks for the write lock at the start, so a busy database shows before
        // any work is done. The failure is only logged, and a later listing tries again.
        db.setBusyTimeout(100);
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        fill_list_columns(db, type, 10'000);
        transaction.commit();
    } catch (const SQLite::Exception& error) {
        LOG.debug("Listenspalten nicht ergänzt: {}", error.what());
    }
}

// After the loss of the database its copies are all that is left. Those it knows as deleted stay so.
std::vector<Json> SalesRepository::documents_only_in_files(
    SQLite::Database& db, const std::string& doc_type) const
{
    auto documents = files_.read_all(doc_type);
    std::erase_if(documents,
        [&](const Json& snapshot) { return is_document_known(db, doc_type, snapshot_primary_id(snapshot)); });
    return documents;
}

std::vector<SalesListRow> SalesRepository::list_sales(
    const std::string& doc_type, const SalesListFilter& filter) const
{
    std::vector<Json> documents;
    try {
        if (use_db_) {
            auto db = connect(database::Access::read);
            auto rows = list_offer_rows(db, doc_type, filter);
            // As in list_documents, the copies are asked only when the database has no row to
            // show, and documents known to it are left out.
            if (!rows.empty() || !files_.can_stand_in())
                return rows;
            documents = documents_only_in_files(db, doc_type);
        } else if (files_.can_stand_in())
            documents = files_.read_all(doc_type);
    } catch (const std::exception& error) {
        // documents is still empty after a failure, so the caller gets an empty list.
        LOG.warning("{}-Liste nicht gelesen: {}", doc_type, error.what());
    }
    std::vector<SalesListRow> rows;
    for (const Json& snapshot : documents)
        if (auto row = offer_row_from(snapshot, doc_type); offer_filter_matches(row, filter))
            rows.push_back(std::move(row));
    // Newest issue date first; of two documents issued on the same day, the one created later
    // comes first.
    std::ranges::stable_sort(rows, std::greater{},
        [](const SalesListRow& row) { return std::pair(row.date_issue, row.created_at); });
    return rows;
}

std::vector<DunningArchiveRow> SalesRepository::list_dunnings_for_archive(const ArchiveFilter& filter) const
{
    std::vector<DunningArchiveRow> rows;
    if (!use_db_) {
        LOG.warning("DB-Archiv für Mahnungen erfordert DB.");
        return rows;
    }
    try {
        auto db = connect(database::Access::read);
        // Only fixed SQL goes into this text. What the user typed is bound through values, which
        // must be filled in the order of the question marks.
        std::string where;
        database::Values values;
        // The year is compared with the start of the timestamp, over its own length, hence bound
        // twice. "2026" compares four characters; "2026-03" would compare seven and so pick one
        // month.
        if (const auto year = trimmed(filter.year); !year.empty()) {
            where += " AND substr(e.created_at, 1, length(?)) = ?";
            values.insert(values.end(), {year, year});
        }
        // Looks in the whole stored document and in its number. A dunning whose invoice has no
        // snapshot gives NULL in both and drops out of a search.
        if (const auto search = trimmed(filter.search); !search.empty()) {
            where += " AND (instr(lower(s.payload_json), lower(?)) > 0"
                     " OR instr(lower(s.document_number), lower(?)) > 0)";
            values.insert(values.end(), {search, search});
        }
        // The LEFT JOIN keeps dunnings whose invoice has no snapshot. The CASE spares the list
        // from loading each whole document: a missing currency marks the rows whose list columns
        // are still to be filled.
        const auto sql
            = "SELECT e.id, e.invoice_id, e.stage, e.created_at, e.artifact_ref_pdf, s.document_number,"
              " s.customer_name, s.gross_total,"
              " CASE WHEN s.currency IS NULL THEN s.payload_json END AS unfilled"
              " FROM dunning_events e LEFT JOIN snapshots s ON s.doc_type = 'INVOICE' AND s.doc_id = "
            + finance::dunned_invoice_sql("e.invoice_id") + " WHERE e.action = 'GENERATED'" + where
            + " ORDER BY e.created_at DESC";
        for (const Json& record : database::query(db, sql, values))
            rows.push_back(dunning_row(record));
    } catch (const std::exception& error) {
        LOG.warning("DB-Listing für Mahnungsarchiv fehlgeschlagen: {}", error.what());
    }
    return rows;
}

std::optional<std::filesystem::path> SalesRepository::get_dunning_pdf_path(
    const std::string& dunning_id) const
{
    if (!use_db_)
        return std::nullopt;
    try {
        auto db = connect(database::Access::read);
        return dunning_letter(as_text(database::query_value(
            db, "SELECT artifact_ref_pdf FROM dunning_events WHERE id = ?", {dunning_id})));
    } catch (const std::exception& error) {
        LOG.error("Mahnungs-PDF {}: {}", dunning_id, error.what());
        return std::nullopt;
    }
}

std::optional<std::filesystem::path> SalesRepository::get_latest_dunning_pdf_path(
    const std::string& invoice_id) const
{
    if (!use_db_)
        return std::nullopt;
    try {
        auto db = connect(database::Access::read);
        // Events without a stored path are passed over, so a newer one can't hide an older letter:
        // if stage 1 has a PDF and stage 2 has none, the letter of stage 1 is found. Equal
        // timestamps are decided by the higher id.
        const auto path = database::query_value(db,
            "SELECT artifact_ref_pdf FROM dunning_events WHERE action = 'GENERATED'"
            " AND trim(coalesce(artifact_ref_pdf, '')) <> '' AND "
                + finance::dunned_invoice_sql("invoice_id")
                + " = ?"
                  " ORDER BY created_at DESC, id DESC LIMIT 1",
            {invoice_id});
        return dunning_letter(trimmed(as_text(path)));
    } catch (const std::exception& error) {
        LOG.error("Mahnungs-PDF zu Rechnung: {}", error.what());
        return std::nullopt;
    }
}

std::optional<std::filesystem::path> SalesRepository::resolve_pdf_path(
    const std::string& doc_type, const std::string& doc_id) const
{
    // Two levels up from the database file: for data/db/app.db the base is data, and the PDF
    // folders are looked for below it.
    const auto base = binding_.db_path.parent_path().parent_path();
    const auto name = sanitize_doc_id(doc_id) + ".pdf";
    const auto type = to_upper(doc_type);
    bool known = false;
    for (const auto& candidate : PDF_CANDIDATES) {
        if (type != candidate.doc_type)
            continue;
        known = true;
        const auto path = base / candidate.folder / to_path(candidate.prefix + name);
        if (is_file(path))
            return path;
    }
    // Only a type without an entry in PDF_CANDIDATES gets this last try. For a listed type the
    // table is the final word.
    const auto path = base / "pdf" / to_path(name);
    return !known && is_file(path) ? std::optional(path) : std::nullopt;
}

std::optional<std::filesystem::path> SalesRepository::get_invoice_pdf_path(const std::string& doc_id) const
{
    return resolve_pdf_path(DocumentType::INVOICE, doc_id);
}

}
