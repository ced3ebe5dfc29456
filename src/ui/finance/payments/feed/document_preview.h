#pragma once

#include "sales/store/sales_repository.h"

#include <string>
#include <vector>

namespace orvedo::ui {

class ArtifactPreviewPanel;

// Whose stored files a preview shows, best kind first. Without an id it shows none.
struct PreviewSource {
    std::string entity_id;
    std::vector<std::string> kinds;
};

// The stored version of an outgoing invoice.
PreviewSource invoice_preview(const sales::SalesRepository& repository, const std::string& invoice_id);
PreviewSource invoice_preview(const std::string& snapshot_id);
PreviewSource incoming_preview(const std::string& document_id);
// Of whatever a bank transaction is linked to.
PreviewSource target_preview(
    const sales::SalesRepository& repository, const std::string& target_type, const std::string& target_id);

void show_preview(ArtifactPreviewPanel& panel, const PreviewSource& source);

}
