/*
 * Turns the id of an invoice, a received document or the target of a bank link into a
 * PreviewSource, which show_preview() hands to the panel.
 */
#include "ui/finance/payments/feed/document_preview.h"

#include "finance/bank/bank_terms.h"
#include "sales/files/artifact_store.h"
#include "sales/related/invoice_files.h"
#include "ui/widgets/previews/artifact_preview_panel.h"

namespace orvedo::ui {

PreviewSource invoice_preview(const sales::SalesRepository& repository, const std::string& invoice_id)
{
    // An invoice without a resolved snapshot becomes the empty id, for which show_preview() clears
    // the panel.
    return invoice_preview(
        sales::resolve_outgoing_invoice_snapshot_id_strict(&repository, invoice_id).first.value_or(""));
}

PreviewSource invoice_preview(const std::string& snapshot_id)
{
    return {snapshot_id, {sales::KIND_ZUGFERD_HYBRID_PDF, sales::KIND_XR_XML, sales::KIND_PDF}};
}

PreviewSource incoming_preview(const std::string& document_id)
{
    return {document_id,
        {sales::KIND_INCOMING_VIS_PDF, sales::KIND_INCOMING_PDF_RAW,
            sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED, sales::KIND_XR_XML, sales::KIND_INCOMING_IMAGE_RAW}};
}

PreviewSource target_preview(
    const sales::SalesRepository& repository, const std::string& target_type, const std::string& target_id)
{
    // Ids of incoming documents are used as they are; every other target type is taken for an
    // outgoing invoice and goes through the snapshot lookup.
    return finance::is_incoming_bank_link_target_type(target_type) ? incoming_preview(target_id)
                                                                   : invoice_preview(repository, target_id);
}

void show_preview(ArtifactPreviewPanel& panel, const PreviewSource& source)
{
    // Clearing keeps the document shown before from staying on.
    if (source.entity_id.empty())
        panel.clear();
    else
        panel.load_artifact(source.entity_id, source.kinds);
}

}
