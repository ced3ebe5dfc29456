#pragma once

#include "pdf/export/pdf_bridge.h"
#include "sales/document/lifecycle.h"
#include "sales/store/save_coordinator.h"

#include <filesystem>
#include <string>

namespace orvedo::pdf {

struct BasePdfRequest {
    std::string snapshot_id;
    std::string doc_type = sales::DocumentType::INVOICE;
    std::string doc_id;
    std::string file_stem = "document";
    bool force_refresh = false;
    // While a team database is checked out, the snapshot and its files live in the working copy.
    sales::CheckoutWorkspace workspace;
    database::WriteGuard* guard = nullptr;
};

struct BasePdfResult {
    bool ok = false;
    sales::SaveIssue issue; // why there is none
    std::filesystem::path file = {}; // the artifact that has passed the check
};

// Makes sure that a stored snapshot has a PDF/A-3b file that can carry an e-invoice: an earlier one that
// passes the check is kept, otherwise the snapshot is rendered, checked and registered as artifact. The
// hybrid road takes the artifact of the kind PDFA_BASE first, then PDF. Blocks its thread while it renders.
BasePdfResult ensure_base_pdf(const BasePdfRequest& request, const sales::SalesRepository& repository,
    const PDFGeneratorBridge& bridge);

}
