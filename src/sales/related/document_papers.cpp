/*
 * Gathers the paths of the files that belong to one stored document. The version is settled first,
 * then each kind of file is looked up under it; the dunning letter hangs on the invoice id instead
 * and is found without a version.
 */
#include "sales/related/document_papers.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

std::filesystem::path stored_file(const std::string& version, const char* kind)
{
    // A recorded path counts only while the file is there; otherwise the wider search is tried.
    const auto path = resolve_artifact_path(version, kind);
    return path && is_file(*path) ? *path : find_artifact_elsewhere(version, kind).value_or("");
}

std::string stored_version(
    const SalesRepository& repository, const std::string& doc_type, const std::string& doc_id)
{
    const auto document = repository.load_document(doc_type, doc_id);
    return document ? text_at(*document, "meta.snapshot_id") : std::string();
}

}

const std::filesystem::path& DocumentPapers::first() const
{
    const auto* found = std::ranges::find_if(files_, [](const auto& file) { return !file.empty(); });
    // The array has a fixed size, so front() exists. When nothing was found it is itself empty and
    // can be returned by reference.
    return found == files_.end() ? files_.front() : *found;
}

DocumentPapers find_papers(const SalesRepository& repository, const std::string& doc_type,
    const std::string& doc_id, const std::string& snapshot_id)
{
    constexpr std::pair<Paper, const char*> KINDS[]
        = {{Paper::pdf, KIND_PDF}, {Paper::xrechnung, KIND_XR_XML}, {Paper::zugferd_xml, KIND_ZUGFERD_XML},
            {Paper::hybrid_pdf, KIND_ZUGFERD_HYBRID_PDF}};
    // If the document cannot be loaded either, the version stays empty and those papers are left
    // empty.
    const auto version = snapshot_id.empty() ? stored_version(repository, doc_type, doc_id) : snapshot_id;
    DocumentPapers papers;
    if (!version.empty())
        for (const auto& [paper, kind] : KINDS)
            papers[paper] = stored_file(version, kind);
    if (doc_type == DocumentType::INVOICE)
        papers[Paper::dunning] = repository.get_latest_dunning_pdf_path(doc_id).value_or("");
    return papers;
}

}
