/*
 * Supplies the PDF/A file of a snapshot on which later steps build. It reuses a stored artifact
 * that passes validation, or else loads the snapshot, generates a temporary PDF, validates it and
 * registers it. The helpers that can refuse return a result to pass on, or nothing to continue. A
 * newly generated file is registered only after validation, and the path returned is the one the
 * artifact index gives, not the temporary one.
 */
#include "pdf/export/base_pdf.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/export/pdf_settings.h"
#include "pdf/files/pdf_incremental.h"
#include "pdf/files/verapdf.h"
#include "pdf/render/attachment_files.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

constexpr PdfaValidationService::Seconds QUICK_CHECK{30};

BasePdfResult failed(const char* code, std::string message, Json details = Json::object())
{
    return {false, {code, std::move(message), std::move(details)}};
}

bool is_file(const fs::path& path)
{
    // The overload with an error code does not throw on file system errors; they count as no file.
    std::error_code error;
    return fs::is_regular_file(path, error);
}

std::string safe_stem(const std::string& text)
{
    std::string stem;
    for (const char32_t letter : to_code_points(text))
        stem += is_letter_or_digit(letter) || letter == U'-' ? from_code_points({&letter, 1}) : "_";
    // Outer underscores go: "_Re 12/3_" becomes "Re_12_3". If nothing else is left, the stem is
    // "document".
    const auto first = stem.find_first_not_of('_');
    return first == std::string::npos ? "document"
                                      : stem.substr(first, stem.find_last_not_of('_') - first + 1);
}

fs::path temporary_base(const std::string& file_stem)
{
    const auto folder = get_temp_root() / "zugferd" / "base_pdf";
    fs::create_directories(folder);
    const auto now = local_now_iso();
    // The fraction of the second tells apart files made within the same second: "10:15:00.123456"
    // gives "123456", and a time without a fraction "000000".
    const auto point = now.find('.');
    const auto fraction = point == std::string::npos ? "000000" : now.substr(point + 1);
    return folder
        / to_path(
            fmt::format("invoice_pdfa_base_{}_{}_{}.pdf", safe_stem(file_stem), file_stamp(), fraction));
}

// The file that already serves: the one checked for this purpose, else the document's own PDF.
std::optional<fs::path> usable_artifact(const std::string& snapshot_id)
{
    for (const auto* kind : {sales::KIND_PDFA_BASE, sales::KIND_PDF}) {
        const auto path = sales::resolve_artifact_path(snapshot_id, kind);
        // Validation comes last because it is the costly step; the tests before it spare it for
        // files that are absent or show a former draft. A candidate that fails lets the loop try
        // the next kind.
        if (path && is_file(*path) && !sales::shows_former_draft(snapshot_id, kind)
            && PdfaValidationService().validate_pdf(*path, QUICK_CHECK).passed())
            return path;
    }
    return std::nullopt;
}

std::optional<Json> load_snapshot(
    const BasePdfRequest& request, const std::string& doc_type, const sales::SalesRepository& repository)
{
    // The snapshot id is tried first. The document id may lead to another snapshot, so the result
    // is compared with the id asked for and dropped if it differs.
    auto snapshot = repository.get_document_snapshot(doc_type, request.snapshot_id);
    if (!snapshot)
        snapshot = repository.load_document(doc_type, trimmed(request.doc_id));
    // A later version may state other amounts than the XML that goes into this letter.
    const bool is_asked_for
        = snapshot && text_at(*snapshot, "meta.snapshot_id") == trimmed(request.snapshot_id);
    return is_asked_for ? std::move(snapshot) : std::nullopt;
}

// Merged attachments become part of the base and must be PDF/A themselves.
std::optional<BasePdfResult> check_merged_attachments(const Json& snapshot)
{
    const auto& attachments = get(snapshot, "attachments");
    // Only "MERGE" puts the files into the base, so other modes raise no objection.
    if (attachment_mode(attachments) != "MERGE")
        return std::nullopt;
    const auto files = attachment_files(attachments);
    // All extensions are looked at before the first validation, so a Word file at the end of the
    // list is refused without waiting for the PDFs ahead of it.
    for (const auto& file : files)
        if (!file.path.empty() && to_lower(from_path(file.path.extension())) != ".pdf")
            return failed("merge_attachment_non_pdf",
                "Im MERGE-Modus ist der Anhangstyp für ZUGFeRD/PDF-A nicht geeignet.",
                {{"attachment_name", from_path(file.path.filename())}});
    for (const auto& file : files) {
        // A file that is not there cannot be validated and causes no refusal here.
        if (!is_file(file.path))
            continue;
        const auto check = PdfaValidationService().validate_pdf(file.path, QUICK_CHECK);
        // The first failure ends the check, so the details name one attachment only.
        if (!check.passed())
            return failed("merged_attachment_not_pdfa", "Gewählter MERGE-Anhang ist nicht PDF/A-konform.",
                {{"attachment_name", from_path(file.path.filename())},
                    {"report_path", from_path(check.report_path)},
                    {"first_violation", check.first_violation}});
    }
    return std::nullopt;
}

std::optional<BasePdfResult> check_workspace(const BasePdfRequest& request)
{
    if (!request.workspace.active)
        return std::nullopt;
    // The workspace's own error takes precedence and is passed on as the message. Without a guard,
    // no write permission is asked for.
    if (!request.workspace.error.empty())
        return failed("team_checkout_not_ready", request.workspace.error);
    if (request.guard && !request.guard->ensure_shared_db_write_allowed("PDF/A-Basisartefakt erzeugen"))
        return failed("team_checkout_not_ready", "TEAM_CHECKOUT_MODE ist nicht schreibbereit.");
    return std::nullopt;
}

void place_logo(Json& snapshot, const std::string& logo)
{
    // An empty logo leaves the snapshot's own entries as they are.
    if (logo.empty())
        return;
    for (const auto* path : {"settings.logo_path", "paths.logo", "settings.paths.logo"})
        set_path(snapshot, path, logo);
}

BasePdfResult register_base(const BasePdfRequest& request, const std::string& doc_type, const fs::path& file)
{
    // A former one failed its check, or it would serve: only this one has passed.
    const auto registered = sales::register_artifact(
        request.snapshot_id, sales::KIND_PDFA_BASE, doc_type, file, {}, sales::Former::replaced);
    if (!registered.ok)
        return failed("base_pdf_not_registered",
            "PDF/A-Basis-PDF konnte nicht als Artefakt registriert werden. " + registered.error,
            {{"register_error_code", registered.error_code}});
    // The path is asked for again instead of returning `file`, so callers get the registered
    // artifact. Not found in the index and found but not on disk are separate failures.
    const auto path = sales::resolve_artifact_path(request.snapshot_id, sales::KIND_PDFA_BASE);
    if (!path)
        return failed("base_pdf_not_registered", "PDF/A-Basis-PDF ist nicht im Artefaktindex auffindbar.",
            {{"output_path", from_path(file)}});
    if (!is_file(*path))
        return failed("base_pdf_not_resolved",
            "Registriertes PDF-Artefakt konnte nicht als Datei aufgelöst werden.",
            {{"resolved_path", from_path(*path)}, {"output_path", from_path(file)}});
    return {true, {}, *path};
}

}

// The workspace is checked before anything is read or written, so a refusal there also bars reuse
// of an existing file. `force_refresh` skips only the reuse; a new file still passes every later
// check.
BasePdfResult ensure_base_pdf(
    const BasePdfRequest& request, const sales::SalesRepository& repository, const PDFGeneratorBridge& bridge)
{
    if (auto refusal = check_workspace(request))
        return *refusal;
    if (trimmed(request.snapshot_id).empty())
        return failed("missing_snapshot_id", "Snapshot-ID fehlt für Basis-PDF-Erzeugung.");
    auto doc_type = to_upper(trimmed(request.doc_type));
    if (doc_type.empty())
        doc_type = sales::DocumentType::INVOICE;
    if (!request.force_refresh)
        if (auto file = usable_artifact(request.snapshot_id))
            return {true, {}, std::move(*file)};

    // A repository supplied by the workspace is used in preference to the caller's.
    auto snapshot = load_snapshot(
        request, doc_type, request.workspace.repository ? *request.workspace.repository : repository);
    if (!snapshot)
        return failed("base_pdf_not_resolved", "Dokument-Snapshot konnte nicht geladen werden.");
    // Done before generating, so an unsuitable attachment is refused without making a PDF first.
    if (auto refusal = check_merged_attachments(*snapshot))
        return *refusal;

    // Changes only the snapshot held here, not the stored document.
    if (attachment_mode(get(*snapshot, "attachments")) == "SEPARATE")
        set_path(*snapshot, "attachments.mode", "NONE"); // nobody looks for files beside a temporary one
    const auto file = temporary_base(request.file_stem);
    place_logo(*snapshot, bridge.logo_path(*snapshot));
    // A full disk is a likely cause the user can remedy, so the message mentions it when the
    // folder has no room.
    if (!bridge.generate_pdf_from_snapshot(*snapshot, file, {PDF_A3, true, false}))
        return failed("pdfa_generation_failed",
            "PDF/A-Basis-PDF konnte nicht erzeugt werden."
                + (has_no_room(file.parent_path()) ? std::string(" ") + NO_ROOM : ""));
    // This alters the file, so it must come before the validation, which has to judge the bytes
    // that are registered.
    sanitize_pdfa_image_interpolate(file);
    // Uses the validator's default time, not `QUICK_CHECK`.
    const auto check = PdfaValidationService().validate_pdf(file);
    if (!check.passed())
        return failed("pdfa_validation_failed", "PDF/A-Validierung der Basis-PDF ist fehlgeschlagen.",
            {{"report_path", from_path(check.report_path)}, {"first_violation", check.first_violation},
                {"pdfa_error_code", check.error_code}});
    return register_base(request, doc_type, file);
}

}
