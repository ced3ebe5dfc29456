/*
 * Puts an invoice's XML into a copy of a PDF and logs how it went. embed_attachment checks both
 * inputs, then write_hybrid opens the base, attaches the XML through make_file_spec and
 * add_associated_file, replaces the metadata and builds the whole result in memory before the
 * output is touched. A failure there is logged and passed on as a shortened PdfPostprocessorError,
 * except for system errors, which keep their type. The checks at the start throw before anything
 * is logged.
 */
#include "pdf/files/hybrid.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/files/hybrid_metadata.h"
#include "pdf/render/foreign_pdf.h"
#include "platform/file.h"

#include <algorithm>
#include <chrono>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFEFStreamObjectHelper.hh>
#include <qpdf/QPDFEmbeddedFileDocumentHelper.hh>
#include <qpdf/QPDFFileSpecObjectHelper.hh>
#include <qpdf/QPDFWriter.hh>
#include <qpdf/QUtil.hh>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

constexpr const char* BACKEND = "qpdf";
constexpr size_t LONGEST_ERROR = 180;
constexpr std::string_view RELATIONSHIPS[] = {"Data", "Source", "Supplement", "Alternative", "Unspecified"};

std::string shortened(const std::string& text)
{
    const auto whole = trimmed(text);
    // A text of 200 characters is cut to 180 and gets the 14 of the suffix, 194 in all.
    const auto start = first_characters(whole, LONGEST_ERROR);
    return start.size() < whole.size() ? start + "...(truncated)" : start;
}

std::string normalized_relationship(const std::string& text)
{
    auto name = trimmed(text);
    if (name.starts_with('/'))
        name.erase(0, 1);
    // Case matters: "/Data" gives "Data", but "data" is unknown and gives "Alternative".
    const bool known
        = std::find(std::begin(RELATIONSHIPS), std::end(RELATIONSHIPS), name) != std::end(RELATIONSHIPS);
    return known ? name : "Alternative";
}

void require_content(const fs::path& file, const char* missing, const char* empty)
{
    std::error_code error;
    if (!fs::is_regular_file(file, error))
        throw PdfPostprocessorError(missing);
    // A failing file_size answers the largest number, not 0, so only a file known to be empty is
    // refused here.
    if (fs::file_size(file, error) == 0)
        throw PdfPostprocessorError(empty);
}

QPDFObjectHandle make_file_spec(QPDF& pdf, const HybridPdfJob& job, const std::string& relationship)
{
    // Can still fail although require_content has looked: the file may have vanished or be locked
    // by now.
    const auto xml = platform::read_file(job.attachment_xml);
    if (!xml.ok())
        throw std::runtime_error(xml.error);
    const auto mime_type = to_lower(trimmed(job.mime_type));
    auto stream = QPDFEFStreamObjectHelper::createEFStream(pdf, xml.text);
    stream.setSubtype(mime_type.empty() ? "application/xml" : mime_type);
    stream.setModDate(QUtil::qpdf_time_to_pdf_time(QUtil::get_current_qpdf_time()));

    auto spec = QPDFFileSpecObjectHelper::createFileSpec(pdf, job.attachment_name, stream);
    if (!job.description.empty())
        spec.setDescription(job.description);
    auto object = spec.getObjectHandle();
    // newName needs the leading slash that normalized_relationship takes off.
    object.replaceKey("/AFRelationship", QPDFObjectHandle::newName("/" + relationship));
    return object;
}

// Attachments that the base already has keep their entries; one of the same name gives way.
void add_associated_file(QPDF& pdf, const std::string& name, QPDFObjectHandle spec)
{
    QPDFEmbeddedFileDocumentHelper files(pdf);
    // Looked up before the replacement, because afterwards the name leads to the new entry and the
    // old one could not be told from the rest of /AF.
    const auto former = files.getEmbeddedFile(name);
    files.replaceEmbeddedFile(name, QPDFFileSpecObjectHelper(spec));

    auto catalogue = pdf.getRoot();
    auto associated = QPDFObjectHandle::newArray();
    if (auto present = catalogue.getKey("/AF"); present.isArray())
        for (auto& item : present.getArrayAsVector())
            if (!former || item.getObjGen() != former->getObjectHandle().getObjGen())
                associated.appendItem(item);
    associated.appendItem(spec);
    catalogue.replaceKey("/AF", associated);
}

void write_hybrid(const HybridPdfJob& job, const std::string& relationship)
{
    ForeignPdf source(job.base_pdf, job.cancelled); // the user may have chosen it
    auto& pdf = source.document();
    add_associated_file(pdf, job.attachment_name, make_file_spec(pdf, job, relationship));

    auto metadata
        = QPDFObjectHandle::newStream(&pdf, hybrid_xmp_packet(job.profile_meta, job.attachment_name));
    metadata.getDict().replaceKey("/Type", QPDFObjectHandle::newName("/Metadata"));
    metadata.getDict().replaceKey("/Subtype", QPDFObjectHandle::newName("/XML"));
    // Takes the place of the base's whole metadata; nothing of it is merged.
    pdf.getRoot().replaceKey("/Metadata", metadata);

    QPDFWriter writer(pdf);
    // Nothing reaches the output until the PDF is complete. The writer still reads streams from
    // the source, so that has to stay open until write is done.
    writer.setOutputMemory();
    writer.setObjectStreamMode(qpdf_o_disable);
    // PDF/A asks for a line end before endstream.
    writer.setNewlineBeforeEndstream(true);
    writer.write();
    const auto content = writer.getBufferSharedPointer();
    if (content->getSize() == 0)
        throw PdfPostprocessorError("output_pdf_missing");
    pdf.closeInputSource(); // it may be the file that is replaced
    platform::write_file_atomic(
        job.output_pdf, {reinterpret_cast<const char*>(content->getBuffer()), content->getSize()});
}

const char* type_of(const std::exception& error)
{
    // A filesystem_error is a system_error too and is logged as such; anything not listed counts
    // as runtime_error.
    return dynamic_cast<const PdfPostprocessorError*>(&error) ? "PdfPostprocessorError"
        : dynamic_cast<const QPDFExc*>(&error)                ? "QPDFExc"
        : dynamic_cast<const std::system_error*>(&error)      ? "system_error"
                                                              : "runtime_error";
}

// The three events of a run share component and backend. They differ by event name and exit code:
// 0 for started and completed, 1 for failed.
void log_run(const char* event, int exit_code, double duration, Json extra)
{
    RunRecord record;
    record.event = event;
    record.command = {"pdf_postprocessor.embed_attachment"};
    record.versions = {
        {"component", "pdf_postprocessor"}, {"backend", BACKEND}, {"backend_version", QPDF::QPDFVersion()}};
    record.exit_code = exit_code;
    record.duration_sec = duration;
    record.extra = std::move(extra);
    log_run_metadata(record);
}

}

HybridPdfEmbedResult embed_attachment(const HybridPdfJob& job)
{
    require_content(job.base_pdf, "base_pdf_missing", "base_pdf_empty");
    require_content(job.attachment_xml, "cii_xml_missing", "cii_xml_empty");

    const auto relationship = normalized_relationship(job.af_relationship);
    const auto profile = text_at(job.profile_meta, "profile");
    const auto start = std::chrono::steady_clock::now();
    // Measures anew at each call, so the times in the log and in the result can differ slightly.
    const auto seconds
        = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
    try {
        log_run("zugferd_hybrid_pdf.embed.started", 0, 0.0,
            {{"profile", profile}, {"attachment_name", shortened(job.attachment_name)},
                {"mime_type", shortened(job.mime_type)}, {"af_relationship", relationship}});
        write_hybrid(job, relationship);
        // Still inside the try: file_size throws when the output is missing, and the run then
        // counts as failed.
        log_run("zugferd_hybrid_pdf.embed.completed", 0, seconds(),
            {{"profile", profile}, {"attachment_name", shortened(job.attachment_name)},
                {"af_relationship", relationship}, {"output_size_bytes", fs::file_size(job.output_pdf)}});
    } catch (const std::exception& error) {
        // A long folder would leave no room for the reason.
        const auto& base = job.base_pdf;
        const auto message
            = shortened(replace_all(error.what(), from_path(base), from_path(base.filename())));
        log_run("zugferd_hybrid_pdf.embed.failed", 1, seconds(),
            {{"profile", profile}, {"error_type", type_of(error)}, {"error_code", message}});
        if (dynamic_cast<const std::system_error*>(&error))
            throw; // it knows why a file cannot be written
        throw PdfPostprocessorError(message);
    }
    // The values follow the order of the fields in HybridPdfEmbedResult. The MIME type is given
    // back as the job had it, not in the trimmed lower case that the stream carries.
    return {true, job.output_pdf, job.attachment_name, job.mime_type, relationship, BACKEND,
        QPDF::QPDFVersion(), seconds()};
}

}
