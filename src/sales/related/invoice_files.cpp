/*
 * Leads from whatever record of an invoice a caller has to its PDF. The strict functions go step
 * by step from the record to the version and from there to the file, and stop at the first gap
 * with a reason. The preview function gives no reason and tries several ids and sources in turn.
 */
#include "sales/related/invoice_files.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"

namespace orvedo::sales {

std::pair<std::optional<std::string>, std::string> resolve_outgoing_invoice_snapshot_id_strict(
    const SalesRepository* sales_repo, const Json& invoice_entity)
{
    // A version named by the record itself wins, and the repository is not asked; `sales_repo` may
    // be null in that case.
    for (const char* key : {"snapshot_id", "_snapshot_id", "meta.snapshot_id"})
        if (const auto id = trimmed_at(invoice_entity, key); !id.empty())
            return {id, "ok"};
    // Anything but an object is taken as the id itself, so a plain text such as "R-7" will do.
    const auto invoice_id
        = trimmed(invoice_entity.is_object() ? first_text(invoice_entity,
                      {"id", "invoice_id", "doc_id", "document_id", "doc.id", "doc.document_id"})
                                             : as_text(invoice_entity));
    if (invoice_id.empty())
        return {std::nullopt, "missing_invoice_id"};
    if (!sales_repo)
        return {std::nullopt, "snapshot_lookup_unavailable"};
    const auto snapshot = sales_repo->get_document_snapshot(DocumentType::INVOICE, invoice_id);
    if (!snapshot)
        return {std::nullopt, "invoice_snapshot_not_found"};
    const auto id = trimmed_at(*snapshot, "meta.snapshot_id");
    if (id.empty())
        return {std::nullopt, "invoice_snapshot_id_missing"};
    return {id, "ok"};
}

std::pair<std::optional<std::filesystem::path>, std::string> resolve_outgoing_invoice_pdf_path_strict(
    const SalesRepository* sales_repo, const Json& invoice_entity)
{
    const auto [snapshot_id, reason]
        = resolve_outgoing_invoice_snapshot_id_strict(sales_repo, invoice_entity);
    if (!snapshot_id)
        return {std::nullopt, reason};
    // Two reasons are kept apart: no path is known for this version, or the known path leads to no
    // file.
    const auto path = resolve_artifact_path(*snapshot_id, KIND_PDF);
    if (!path)
        return {std::nullopt, "pdf_artifact_missing"};
    if (!is_file(*path))
        return {std::nullopt, "pdf_artifact_path_missing"};
    return {path, "ok"};
}

std::optional<std::filesystem::path> resolve_invoice_pdf_preview_path(
    const SalesRepository& sales_repo, const std::string& invoice_id, const std::string& invoice_number)
{
    // The ids as given are sought first, then those that the stored snapshot adds. The first
    // snapshot found is enough, so the number is looked up only if the id finds none.
    std::vector<std::string> owners = {invoice_id, invoice_number};
    for (const auto& id : {invoice_id, invoice_number}) {
        const auto snapshot = sales_repo.get_document_snapshot(DocumentType::INVOICE, trimmed(id));
        if (!snapshot)
            continue;
        owners.insert(owners.end(),
            {text_at(*snapshot, "meta.snapshot_id"), snapshot_primary_id(*snapshot),
                document_number(*snapshot)});
        break;
    }
    if (const auto path = resolve_first_existing_artifact_path(owners, KIND_PDF))
        return path;
    // The last resort is the path that the repository keeps for the invoice, again by id before
    // number.
    for (const auto& id : {invoice_id, invoice_number})
        if (!trimmed(id).empty())
            if (const auto path = sales_repo.get_invoice_pdf_path(trimmed(id)))
                return path;
    return std::nullopt;
}

}
