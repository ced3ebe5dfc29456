/*
 * Archives a produced invoice file and moves the version it displaces to the invoice's
 * attachments; it also exports the attachments that the XML does not contain. keep_sent_file
 * compares the SHA-256 of the new file with that of the stored one, lets attach save the old file
 * where the contents differ and the invoice is no draft, and then registers the new one. Failures
 * of archiving end as notes in the OutputResult, whose ok flag stays as it was.
 */
#include "einvoice/outgoing/sent_files.h"

#include "database/failure_text.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/render/attachment_files.h"
#include "pdf/render/pdf_merge.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/form/form_load.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("einvoice_output");

// A file that is sent back and forth between two states is kept once.
void attach(const OutputJob& job, const fs::path& file, const std::string& digest, const std::string& day)
{
    if (!job.repository)
        throw std::runtime_error("Es ist keine Datenbank geöffnet.");
    const auto number = sales::document_number(job.snapshot);
    const auto attachments = job.repository->list_document_attachments(sales::DocumentType::INVOICE, number);
    if (std::ranges::find(attachments, digest, &sales::DocumentAttachment::sha256) != attachments.end())
        return;
    // Number R-7, day D and an .xml file give "R-7 vom D.xml"; the extension brings its own dot.
    const auto name = fmt::format("{} vom {}{}", number, day, from_path(file.extension()));
    job.repository->add_document_attachment(
        sales::DocumentType::INVOICE, number, file, {.display_filename = name, .sha256 = digest});
}

}

void keep_sent_file(
    OutputResult& result, const OutputJob& job, std::string_view artifact_kind, const fs::path& file)
{
    if (job.snapshot_id.empty())
        return;
    try {
        const auto digest = sha256_file(file).value_or("");
        const auto former = sales::get_artifact(job.snapshot_id, artifact_kind);
        const auto former_file = sales::resolve_artifact_path(job.snapshot_id, artifact_kind);
        const bool has_former = former && former_file && is_file(*former_file);
        // Without a former file its digest is set equal to the new one, so is_new is false and
        // nothing is attached. A former file that cannot be read gives an empty digest and stops
        // here, before it could be replaced.
        const auto former_digest = has_former ? sha256_file(*former_file).value_or("") : digest;
        if (has_former && former_digest.empty())
            throw std::runtime_error("Die frühere Datei ist nicht lesbar: " + from_path(*former_file));
        const bool is_new = former_digest != digest;
        // attach comes before register_artifact: when it throws, the new file is not registered.
        // The former file of a draft is replaced without being attached.
        if (is_new && sales::document_status(job.snapshot) != sales::DocumentStatus::DRAFT) {
            attach(job, *former_file, former_digest, former->created_at.substr(0, 10));
            result.notes.push_back("Die früher erzeugte Datei liegt jetzt bei den Anhängen der Rechnung.");
        }
        const auto kept
            = sales::register_artifact(job.snapshot_id, artifact_kind, sales::DocumentType::INVOICE, file,
                {digest, fs::file_size(file)}, is_new ? sales::Former::replaced : sales::Former::kept);
        if (!kept.ok)
            throw std::runtime_error(text_or(kept.error, kept.error_code));
    } catch (const std::exception& error) {
        LOG.error("{} nicht archiviert: {}", artifact_kind, error.what());
        result.notes.push_back(
            "Die Datei konnte nicht im Archiv abgelegt werden: " + database::describe_failure(error));
    }
}

void copy_attachments(OutputResult& result, const Json& snapshot, const fs::path& target)
{
    // A copy, so the snapshot keeps its own items and mode.
    auto beside = object_at(snapshot, "attachments");
    auto items = Json::array();
    // Of a plain string, an object with a URI and an object with neither URI nor embedding flag,
    // the first and the third remain.
    for (const auto& item : list_at(beside, "items"))
        if (item.is_string() || (!flag_at(item, sales::EMBED_IN_XML) && trimmed_at(item, "uri").empty()))
            items.push_back(item);
    if (items.empty())
        return;
    beside["items"] = std::move(items);
    beside["mode"] = "SEPARATE";
    if (const auto missing = pdf::export_separate_attachments(beside, target); !missing.empty())
        result.notes.push_back("Diese Anhänge konnten nicht mitgegeben werden: " + join(missing, ", "));
}

}
