/*
 * Lists the dunning letters recorded as events, each with the figures of the invoice it reminds
 * of. One query joins the events to the invoice snapshots, and list_stored_letters fills the gaps
 * in each row. list_letter_rows reshapes that result for lists that show documents of several
 * kinds, and so keeps its order.
 */
#include "finance/dunning/stored_letters.h"

#include "database/rows.h"
#include "finance/bank/dunned_invoice.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::finance {

std::string StoredLetter::title() const
{
    return fmt::format("Stufe {} zu {}", stage, invoice_number);
}

std::vector<StoredLetter> list_stored_letters(const database::SQLiteStore& store)
{
    // The same expression finds the invoice for the column and for the join, so change both
    // together. The LEFT JOIN keeps a letter whose invoice has no snapshot: it then shows the
    // invoice's id as its number, "Unbekannt" and EUR. The event id settles the order of letters
    // with the same time.
    const auto sql = "SELECT e.id, e.stage, substr(e.created_at, 1, 10) AS day, e.note, e.artifact_ref_pdf, "
        + dunned_invoice_sql("e.invoice_id")
        + " AS invoice, s.document_number, s.customer_name, s.gross_total, s.currency FROM dunning_events e"
          " LEFT JOIN snapshots s ON s.doc_type = 'INVOICE' AND s.doc_id = "
        + dunned_invoice_sql("e.invoice_id")
        + " WHERE e.action = 'GENERATED' ORDER BY e.created_at DESC, e.id DESC";
    auto db = store.conn();
    std::vector<StoredLetter> letters;
    for (const Json& row : database::query(db, sql)) {
        // The fee is in the event's JSON note. A note that cannot be parsed becomes an empty
        // value, which leaves the fee unset instead of failing the whole list.
        const auto note = parse_json(text_at(row, "note")).value_or(Json());
        const Json& fee = get(note, "fee_amount");
        letters.push_back({.id = text_at(row, "id"),
            .invoice_id = text_at(row, "invoice"),
            .invoice_number = text_or(text_at(row, "document_number"), text_at(row, "invoice")),
            .stage = as_int(get(row, "stage"), 1),
            .date = text_at(row, "day"),
            .customer = text_or(text_at(row, "customer_name"), "Unbekannt"),
            .invoice_gross = number_at(row, "gross_total"),
            .currency = text_or(text_at(row, "currency"), "EUR"),
            .fee = is_empty(fee) ? std::nullopt : std::optional(as_number(fee)),
            .pdf_path = text_at(row, "artifact_ref_pdf")});
    }
    return letters;
}

std::vector<sales::ArchiveRow> list_letter_rows(const database::SQLiteStore& store)
{
    std::vector<sales::ArchiveRow> rows;
    // The id is that of the event, not of the invoice, while the amount is the invoice's gross
    // total without the letter's fee.
    for (const auto& letter : list_stored_letters(store))
        rows.push_back({.id = letter.id,
            .doc_type = "DUNNING",
            .number = letter.title(),
            .date = letter.date,
            .customer = letter.customer,
            .gross = letter.invoice_gross,
            .status = "Erstellt",
            .currency = letter.currency});
    return rows;
}

}
