#include "sales/store/snapshot_store.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

namespace {

database::Values list_columns(const ArchiveRow& row, const Json& snapshot)
{
    return {row.customer, row.customer_number, row.date, row.due_date, row.currency,
        number_at(snapshot, "amounts.subtotal_net"), number_at(snapshot, "amounts.tax_total"), row.amount};
}

// In the order of LIST_SQL; the number is the id.
constexpr std::string ArchiveRow::*TEXT_COLUMNS[] = {&ArchiveRow::id, &ArchiveRow::status,
    &ArchiveRow::customer, &ArchiveRow::customer_number, &ArchiveRow::date, &ArchiveRow::due_date,
    &ArchiveRow::currency, &ArchiveRow::created_at, &ArchiveRow::updated_at};
constexpr int CURRENCY = 6; // set by every save: a row without it has never had its list columns filled
constexpr int AMOUNT = 9;
constexpr const char* LIST_SQL
    = "SELECT doc_id, status, customer_name, customer_number, date_issue, due_date, currency, created_at,"
      " updated_at, gross_total FROM snapshots WHERE doc_type = ? ORDER BY coalesce(updated_at, created_at) "
      "DESC";

void read_row(SQLite::Statement& row, const std::string& type, ArchiveRow& result)
{
    int index = 0;
    for (const auto member : TEXT_COLUMNS) {
        const auto column = row.getColumn(index++);
        const char* text = column.getText();
        (result.*member).assign(text, static_cast<size_t>(column.getBytes()));
    }
    result.number = result.id;
    result.doc_type = type;
    result.amount = row.getColumn(AMOUNT).getDouble();
}

// A document that cannot be read is listed all the same, or it would seem lost.
void read_unfilled(ArchiveRow& row, const std::string& payload)
{
    const auto snapshot = parse_json(payload);
    if (!snapshot || !snapshot->is_object()) {
        row.date = text_or(row.updated_at, row.created_at);
        row.status = DocumentStatus::DRAFT;
        row.currency = "EUR";
        return;
    }
    const auto id = row.id;
    const auto created = row.created_at;
    const auto updated = row.updated_at;
    row = extract_archive_row(*snapshot, row.doc_type);
    row.id = id;
    row.created_at = text_or(row.created_at, created);
    row.updated_at = text_or(row.updated_at, updated);
}

}

void write_snapshot_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot)
{
    const auto row = extract_archive_row(snapshot, type);
    const auto now = local_now_iso();
    database::Values values = {text_or(text_at(snapshot, "meta.snapshot_id"), random_uuid()), type, id,
        text_or(first_text(snapshot, {"doc.document_number", "doc.document_id", "invoice.number"}), id),
        row.status};
    for (auto& value : list_columns(row, snapshot))
        values.push_back(std::move(value));
    values.insert(values.end(),
        {to_compact_json(snapshot), text_or(text_at(snapshot, "meta.created_at"), now),
            text_or(text_at(snapshot, "meta.updated_at"), now)});
    database::execute(db,
        "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
        " customer_number, date_issue, due_date, currency, subtotal, tax_total, gross_total, payload_json,"
        " created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)"
        " ON CONFLICT (doc_type, doc_id) DO UPDATE SET snapshot_id = excluded.snapshot_id,"
        " document_number = excluded.document_number, status = excluded.status,"
        " customer_name = excluded.customer_name, customer_number = excluded.customer_number,"
        " date_issue = excluded.date_issue, due_date = excluded.due_date, currency = excluded.currency,"
        " subtotal = excluded.subtotal, tax_total = excluded.tax_total, gross_total = excluded.gross_total,"
        " payload_json = excluded.payload_json, updated_at = excluded.updated_at",
        values);
}

SnapshotList list_snapshot_rows(SQLite::Database& db, const std::string& type)
{
    std::vector<ArchiveRow> result;
    result.reserve(database::query_value(db, "SELECT count(*) FROM snapshots WHERE doc_type = ?", {type}));
    std::vector<size_t> unfilled;
    SQLite::Statement rows(db, LIST_SQL);
    rows.bind(1, type);
    while (rows.executeStep()) {
        read_row(rows, type, result.emplace_back());
        if (rows.isColumnNull(CURRENCY))
            unfilled.push_back(result.size() - 1);
    }
    SQLite::Statement payload(db, "SELECT payload_json FROM snapshots WHERE doc_type = ? AND doc_id = ?");
    for (const size_t index : unfilled) {
        payload.reset();
        database::bind_values(payload, {type, result[index].id});
        if (payload.executeStep())
            read_unfilled(result[index], payload.getColumn(0).getString());
    }
    return {std::move(result), unfilled.size()};
}

void fill_list_columns(SQLite::Database& db, int limit)
{
    for (const Json& row : database::query(db,
             "SELECT rowid AS id, doc_type, payload_json FROM snapshots WHERE currency IS NULL"
             " AND json_valid(payload_json) LIMIT ?",
             {limit})) {
        const auto snapshot = parse_json(text_at(row, "payload_json")).value_or(Json());
        auto values = list_columns(extract_archive_row(snapshot, text_at(row, "doc_type")), snapshot);
        values.push_back(row["id"]);
        database::execute(db,
            "UPDATE snapshots SET customer_name = ?, customer_number = ?, date_issue = ?, due_date = ?,"
            " currency = ?, subtotal = ?, tax_total = ?, gross_total = ? WHERE rowid = ?",
            values);
    }
}

std::vector<ArchiveRow> list_oldest_invoices(SQLite::Database& db)
{
    std::vector<ArchiveRow> result;
    if (!database::column_exists(db, "invoices", "invoice_date")
        || !database::column_exists(db, "invoices", "total"))
        return result;
    for (const Json& row :
        database::query(db,
            "SELECT i.*, c.name AS customer FROM invoices i"
            " LEFT JOIN customers c ON c.customer_number = i.customer_number ORDER BY i.invoice_date DESC")) {
        ArchiveRow& invoice = result.emplace_back();
        invoice.id = invoice.number = text_at(row, "invoice_number");
        invoice.doc_type = DocumentType::INVOICE;
        invoice.date = text_at(row, "invoice_date");
        invoice.customer = text_at(row, "customer");
        invoice.customer_number = text_at(row, "customer_number");
        invoice.amount = number_at(row, "total");
        invoice.status = DocumentStatus::DRAFT;
        invoice.due_date = text_at(row, "due_date");
        invoice.created_at = text_at(row, "created_at");
        invoice.updated_at = text_at(row, "updated_at");
    }
    return result;
}

}
