/*
 * Logs what happens to a received PDF as events of engine runs. A PdfStep object spans one step:
 * its constructor records the start, and a public end() turns the outcome into facts for the
 * private one, which adds step name and duration. An object destroyed before that is logged as
 * failed. Two files already kept are logged by a separate function without a step.
 */
#include "einvoice/incoming/pdf_steps.h"

#include "einvoice/zugferd/profiles.h"
#include "foundation/event_log.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/process.h"

namespace orvedo::einvoice {

namespace {

const Logger LOG("zugferd_incoming_pdf");

constexpr const char* SERVICE = "zugferd_incoming_pdf_service";
constexpr size_t SHORT_DIGEST = 12;

// A log that cannot be written costs a warning, not the step. The destructor also gets here, and
// an exception leaving a destructor would end the program.
void record(const std::string& event, Json facts, int exit_code = 0, double seconds = 0.0)
{
    try {
        log_run_metadata({.event = event,
            .command = {SERVICE},
            .versions = {{"component", SERVICE}},
            .exit_code = exit_code,
            .duration_sec = seconds,
            .extra = std::move(facts)});
    } catch (const std::exception& error) {
        LOG.warning("Event not recorded: {}", error.what());
    }
}

const char* name_of(PdfStep::Kind kind)
{
    return kind == PdfStep::Kind::extract ? "extract" : "validate";
}

std::string failure_of(PdfStep::Kind kind)
{
    return std::string("incoming_pdf_") + name_of(kind) + "_failed";
}

// The log gets a digest instead of the id. An empty id stays empty, so a file that is not kept
// cannot look like a document.
std::string short_id(const std::string& document_id)
{
    return document_id.empty() ? std::string() : short_digest(document_id);
}

// Empty when no pack is active, the guideline is unknown to it or the pack cannot be read. The
// extraction is then still logged, only without a profile.
std::string profile_name(const std::string& guideline_id)
{
    try {
        const auto pack = ZugferdPackManager().get_active_pack();
        const auto profile = pack ? profile_of_guideline(*pack, guideline_id) : std::nullopt;
        return profile ? profile->name : std::string();
    } catch (const std::exception& error) {
        LOG.warning("Pack not readable: {}", error.what());
        return {};
    }
}

}

PdfStep::PdfStep(Kind kind, const std::filesystem::path& file) : kind_(kind)
{
    record("zugferd_incoming_pdf.started", {{"step", name_of(kind)}, {"file", from_path(file.filename())}});
}

PdfStep::~PdfStep()
{
    if (!has_ended_)
        end(false, {{"error_code", failure_of(kind_)}});
}

// Finding an attachment decides between completed and failed. A given error code is kept; without
// one, a failure gets "incoming_pdf_extract_failed" and a success stays empty.
void PdfStep::end(const Extraction& extraction)
{
    const bool is_found = !extraction.attachment.empty();
    end(is_found,
        {{"snapshot_id_short", short_id(extraction.document_id)}, {"xml_found", is_found},
            {"guideline_id", extraction.guideline_id},
            {"profile_autodetect", profile_name(extraction.guideline_id)},
            {"attachment_name", extraction.attachment},
            {"error_code", text_or(extraction.error_code, is_found ? "" : failure_of(kind_))}});
}

// YELLOW still counts as completed; RED and a missing verdict are logged as failed. A PDF/A result
// that is not known appears as false.
void PdfStep::end(const FileCheck& check)
{
    const bool has_java = platform::find_program("java").has_value();
    end(check.has_verdict() && check.status != "RED",
        {{"java_ok", has_java}, {"java_error_hint", has_java ? "" : "java_not_found"},
            {"pdfa_ok", check.pdfa_ok.value_or(false)}, {"pdfa_error_code", check.pdfa_error_code},
            {"pdfa_errors_count", check.pdfa_errors}, {"profile", check.profile},
            {"guideline_id", check.specification}, {"xsd_ok", check.xsd_ok},
            {"schematron_ok", check.schematron_ok}, {"failed_asserts", check.failed_asserts},
            {"error_code", check.error_code}});
}

void PdfStep::end(bool ok, Json facts)
{
    // Set before anything that might throw, so the destructor does not record a second ending.
    has_ended_ = true;
    facts["step"] = name_of(kind_);
    const auto duration = std::chrono::duration<double>(std::chrono::steady_clock::now() - start_);
    record(ok ? "zugferd_incoming_pdf.completed" : "zugferd_incoming_pdf.failed", std::move(facts),
        ok ? 0 : 1, duration.count());
}

void record_kept_pdf(const std::string& document_id, const KeptFile& pdf, const KeptFile& xml)
{
    // With an error code, file_size does not throw for a missing file but returns the largest
    // possible number, which then stands in the log as the size.
    std::error_code unknown;
    record("incoming_pdf.stage2.completed",
        {{"step", "stage2_artifacts"}, {"snapshot_id_short", short_id(document_id)},
            {"pdf_size_bytes", std::filesystem::file_size(pdf.path, unknown)},
            {"pdf_sha256_12", pdf.sha256.substr(0, SHORT_DIGEST)},
            {"xml_size_bytes", std::filesystem::file_size(xml.path, unknown)},
            {"xml_sha256_12", xml.sha256.substr(0, SHORT_DIGEST)}});
}

}
