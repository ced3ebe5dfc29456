#include "einvoice/outgoing/output_run.h"

#include "einvoice/mapping/document_mapping.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/render/attachment_files.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("einvoice_output");

// The same file may be sent again: it is kept once.
void attach(const OutputJob& job, const fs::path& file, const std::string& digest)
{
    if (!job.repository)
        throw std::runtime_error("Es ist keine Datenbank geöffnet.");
    const auto number = document_number(job.snapshot);
    const auto attachments = job.repository->list_document_attachments("INVOICE", number);
    if (std::ranges::find(attachments, digest, &sales::DocumentAttachment::sha256) == attachments.end())
        job.repository->add_document_attachment("INVOICE", number, file, {.sha256 = digest});
}

}

std::string document_number(const Json& snapshot)
{
    return trimmed(first_text(snapshot, {"invoice.number", "doc.document_number", "document_number"}));
}

EInvoice invoice_of(const OutputJob& job)
{
    const auto default_dir = text_at(job.snapshot, "attachments.default_dir");
    auto invoice = map_document(job.snapshot, [&](const Json& item) {
        const auto files
            = pdf::attachment_files({{"items", Json::array({item})}, {"default_dir", default_dir}});
        return files.empty() ? fs::path() : files.front().path;
    });
    if (!job.specification.empty())
        invoice.specification = job.specification;
    return invoice;
}

void keep_sent_file(
    OutputResult& result, const OutputJob& job, std::string_view artifact_kind, const fs::path& file)
{
    if (job.snapshot_id.empty())
        return;
    try {
        const auto digest = sha256_file(file).value_or("");
        const auto kept = sales::register_artifact(
            job.snapshot_id, artifact_kind, "INVOICE", file, {digest, fs::file_size(file)});
        if (!kept.ok)
            throw std::runtime_error(text_or(kept.error, kept.error_code));
        const auto stored = sales::get_artifact(job.snapshot_id, artifact_kind);
        if (kept.stored || (stored && stored->sha256 == digest))
            return;
        attach(job, file, digest);
        result.notes.push_back(
            "Zu dieser Rechnung gibt es schon eine ältere Datei, die im Archiv bleibt. Die "
            "neue liegt bei den Anhängen der Rechnung.");
    } catch (const std::exception& error) {
        LOG.error("{} nicht archiviert: {}", artifact_kind, error.what());
        result.notes.push_back(
            fmt::format("Die Datei konnte nicht im Archiv abgelegt werden: {}", error.what()));
    }
}

}
