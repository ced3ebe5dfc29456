#include "sales/store/preceding_invoice.h"

#include "database/connection.h"
#include "database/rows.h"
#include "foundation/json_access.h"
#include "sales/document/invoice_finder.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/preceding.h"
#include "sales/store/document_table.h"
#include "sales/store/sales_repository.h"

namespace orvedo::sales {

namespace {

std::optional<Json> find(SQLite::Database& db, const std::string& typed)
{
    if (typed.empty())
        return std::nullopt;
    std::vector<std::string> ids;
    for (const Json& row :
        database::query(db, "SELECT doc_id, status FROM snapshots WHERE doc_type = 'INVOICE'"))
        if (is_issued(text_at(row, "status")))
            ids.push_back(text_at(row, "doc_id"));
    InvoiceFinder finder;
    for (const auto& id : ids)
        finder.add(id);
    const auto place = finder.find(typed);
    auto found = place ? read_document(db, DocumentType::INVOICE, ids[*place]) : std::nullopt;
    return found && found->snapshot.is_object() ? std::optional(std::move(found->snapshot)) : std::nullopt;
}

}

std::optional<Json> find_issued_invoice(const SalesRepository& repository, const std::string& typed)
{
    if (!repository.use_db())
        return repository.load_document(DocumentType::INVOICE, typed);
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
}

}
