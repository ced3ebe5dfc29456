#pragma once

#include "foundation/json.h"
#include "sales/document/document_records.h"

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// Many documents at once, for exports: one query, however many there are. Unlike the repository's own reading
// these throw when the database cannot be asked.
namespace orvedo::sales {

class SalesRepository;

// In the order of the ids; only one document is held at a time. The snapshot is null when the stored text is
// damaged; ids without a document are left out.
void read_documents(const SalesRepository& repository, const std::string& doc_type,
    const std::vector<std::string>& ids,
    const std::function<void(const std::string& id, Json& snapshot)>& use);

// By invoice, the row of the company that has written it; empty when that is none of the stored ones.
std::unordered_map<std::string, std::string> read_invoice_companies(const SalesRepository& repository);

// Those that were final until after that day, such as 2026-01-31. Of invoices that older versions have
// archived nobody knows the day.
std::unordered_set<std::string> read_invoices_archived_after(
    const SalesRepository& repository, const std::string& day);

// By document id, oldest first. The root is the folder in which attachments lay when the work began.
std::map<std::string, std::vector<DocumentAttachment>> read_attachments(
    const SalesRepository& repository, const std::string& doc_type, const std::filesystem::path& root);

// Those that were added in the editor: they stand in the document itself, and have no id. A file outside the
// program's folders counts as missing, whatever lies there.
std::vector<DocumentAttachment> attachments_in_document(
    const Json& snapshot, const std::filesystem::path& root);

}
