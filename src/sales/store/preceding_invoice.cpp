/*
 * Finds the issued invoice that a typed number means, and writes into a cancellation or correction
 * what it does to that invoice. note_preceding_effect first determines the effect, then
 * note_settled_before reads it back and adds the amounts paid and credited so far. Both notes are
 * set to null when they are left from before and no longer apply.
 */
#include "sales/store/preceding_invoice.h"

#include "database/connection.h"
#include "database/rows.h"
#include "foundation/json_access.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_list.h"
#include "sales/store/document_table.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/invoice_finder.h"
#include "sales/worth/preceding.h"

namespace orvedo::sales {

namespace {

// The condition is pasted after the WHERE, so it has to begin with " AND"; its values are bound in
// order. Whether a status counts as issued is decided here in code, not in SQL.
std::vector<std::string> issued_numbers(
    SQLite::Database& db, const std::string& condition = {}, const database::Values& values = {})
{
    SQLite::Statement rows(db, "SELECT doc_id, status FROM snapshots WHERE doc_type = 'INVOICE'" + condition);
    database::bind_values(rows, values);
    std::vector<std::string> numbers;
    while (rows.executeStep())
        if (is_issued(rows.getColumn(1).getString()))
            numbers.push_back(rows.getColumn(0).getString());
    return numbers;
}

std::optional<Json> find(SQLite::Database& db, const std::string& typed)
{
    if (typed.empty())
        return std::nullopt;
    // The exact number is tried first, which spares reading all issued numbers.
    auto numbers = issued_numbers(db, " AND doc_id = ?", {typed});
    if (numbers.empty()) // not written exactly so
        numbers = issued_numbers(db);
    InvoiceFinder finder;
    // The place is the index in `numbers` that the finder hands back, so both must work on the
    // same list.
    for (size_t place = 0; place < numbers.size(); ++place)
        finder.add(numbers[place], place);
    const auto place = finder.find(typed);
    auto found = place ? read_document(db, DocumentType::INVOICE, numbers[*place]) : std::nullopt;
    return found && found->snapshot.is_object() ? std::optional(std::move(found->snapshot)) : std::nullopt;
}

void note_settled_before(SQLite::Database& db, Json& invoice)
{
    SettledBefore before;
    const auto own = extract_archive_row(invoice, DocumentType::INVOICE);
    // With any other effect `before` stays empty, and an older note is cleared below.
    if (own.preceding_effect == PrecedingEffect::REPLACES
        || own.preceding_effect == PrecedingEffect::RESTORES)
        before = read_settled_before(db, list_document_rows(db, DocumentType::INVOICE).rows, own);
    const auto written = [&](const Decimal& amount) { return signed_amount(own, amount.to_double()); };
    if (!before.paid.is_zero() || !before.credited.is_zero())
        set_path(invoice, SettledBefore::PATH,
            {{"paid", written(before.paid)}, {"credited", written(before.credited)}});
    else if (flag_at(invoice, SettledBefore::PATH))
        set_path(invoice, SettledBefore::PATH, nullptr);
}

}

std::optional<Json> find_issued_invoice(const SalesRepository& repository, const std::string& typed)
{
    if (!repository.use_db())
        return repository.load_document(DocumentType::INVOICE, typed);
    // A connection of its own, while note_preceding_effect reads through the caller's and so sees
    // what that transaction has written already.
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    return find(db, typed);
}

void note_preceding_effect(SQLite::Database& db, Json& invoice)
{
    std::string effect;
    if (const auto variant = resolve_invoice_kind(invoice).variant;
        variant == "CANCELLATION_INVOICE" || variant == "CORRECTION_INVOICE")
        if (const auto named = find(db, trimmed_at(invoice, "invoice.preceding_number")))
            effect = preceding_effect(invoice, extract_archive_row(*named, DocumentType::INVOICE));
    if (!effect.empty())
        set_path(invoice, PrecedingEffect::PATH, effect);
    else if (flag_at(invoice, PrecedingEffect::PATH))
        set_path(invoice, PrecedingEffect::PATH, nullptr);
    // Last, because it takes preceding_effect from the invoice as changed above.
    note_settled_before(db, invoice);
}

}
