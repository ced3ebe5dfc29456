#include "pdf/export/pdf_bridge.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "pdf/export/export_check.h"
#include "pdf/export/pdf_settings.h"
#include "pdf/letter/context_mapper.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/drawing_renderer.h"
#include "pdf/render/html_renderer.h"
#include "pdf/render/pdf_merge.h"
#include "pdf/render/temporary_output.h"
#include "platform/identity.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

const Logger LOG("pdf_generator_bridge");

constexpr const char* FALLBACK_VARIABLE = "ORVEDO_PDF_ALLOW_LEGACY_FALLBACK";
constexpr const char* DIAGNOSTICS_VARIABLE = "ORVEDO_PDF_DEBUG_DUMPS";
constexpr std::string_view NOT_IN_FILE_NAMES = "<>:\"/\\|?*";

bool means_yes(const std::string& text)
{
    constexpr std::string_view WORDS[] = {"1", "true", "yes", "y", "on"};
    return std::find(std::begin(WORDS), std::end(WORDS), to_lower(trimmed(text))) != std::end(WORDS);
}

bool legacy_fallback_enabled(const Json& snapshot)
{
    const auto& setting = get_path(snapshot, "settings.pdf_allow_legacy_fallback");
    if (setting.is_boolean())
        return setting.get<bool>();
    return means_yes(as_text(setting)) || means_yes(platform::environment(FALLBACK_VARIABLE));
}

std::string file_name_of(const std::string& number)
{
    std::string name;
    for (const char letter : trimmed(number))
        name += static_cast<unsigned char>(letter) < 0x20
                || NOT_IN_FILE_NAMES.find(letter) != std::string_view::npos
            ? '_'
            : letter;
    return name + ".pdf";
}

std::string pdfa_failure(const std::string& details)
{
    return fmt::format(
        "{} (Settings) ist aktiv, aber die PDF/A-Erzeugung ist für diesen Fall fehlgeschlagen. {}Bitte "
        "prüfen Sie den PDF/A-Validator/veraPDF und deaktivieren Sie die Option bei Bedarf in "
        "Einstellungen -> PDF & Design.",
        PDFA_EXPORT_FAILED, details.empty() ? details : details + "\n");
}

// For support: what a letter is made of, as far as its figures can go wrong.
void log_diagnostics(const Json& render, const std::string& doc_type, const fs::path& templates_dir)
{
    if (platform::environment(DIAGNOSTICS_VARIABLE) != "1")
        return;
    const auto& lines = list_at(render, "lines");
    LOG.info("PDF render: type={} templates={} logo={} lines={}", doc_type, from_path(templates_dir),
        text_at(render, "logo_path"), lines.size());
    if (!lines.empty()) {
        const auto& rate = get(lines[0], "tax_rate");
        LOG.info("first line: tax_rate={} ({}) net_amount={}", as_text(rate), rate.type_name(),
            as_text(get(lines[0], "net_amount")));
        if (rate.is_string() || number_at(lines[0], "net_amount") == 0)
            LOG.warning("first line: tax_rate is text or net_amount is missing");
    }
    for (const auto* total : {"subtotal_net", "tax_total", "total_gross"})
        LOG.info("{}={} EUR", total, fixed_text(number_at(render, fmt::format("amounts.{}", total)), 2));
    if (!lines.empty() && number_at(render, "amounts.tax_total") == 0)
        LOG.warning("tax_total is 0 or the amounts are missing");
}

struct Production {
    Json snapshot;
    std::string doc_type;
    fs::path output;
    fs::path templates_dir;
    std::string pdf_variant;
    bool may_use_html = true;
    bool may_draw = false;
    bool must_validate = false;
    std::function<bool()> cancelled = [] { return false; };
};

// Everything happens in a file beside the target, which is replaced at the very end: an earlier good PDF
// survives every failure.
PdfExportResult produce(const Production& job)
{
    TemporaryOutput document(job.output);
    const auto render = prepare_for_rendering(job.snapshot, job.doc_type);
    // Names an amount that cannot be read; the renderers only say that they failed.
    build_letter(render, letter_kind(job.doc_type), LetterLanguage("de"));
    log_diagnostics(render, job.doc_type, job.templates_dir);
    std::string fault;
    bool rendered = job.may_use_html
        && render_pdf_from_snapshot(
            render, document.path(), {job.templates_dir, {}}, job.pdf_variant, &fault);
    // The simple renderer knows no PDF/A.
    if (!rendered && job.may_draw && job.pdf_variant.empty()) {
        LOG.warning("the HTML renderer failed, the document is drawn instead");
        rendered = SalesPDF().generate_pdf_from_snapshot(job.snapshot, document.path(), job.doc_type);
    }
    if (!rendered)
        return {false,
            !fault.empty()                ? fault
                : job.pdf_variant.empty() ? "PDF-Generierung fehlgeschlagen"
                                          : pdfa_failure({})};

    const auto& attachments = get(job.snapshot, "attachments");
    auto missing = merge_pdf_attachments(attachments, document.path(), job.output, job.cancelled);
    if (job.must_validate && !job.cancelled())
        if (const auto finish = postprocess_and_validate_pdfa(document.path(), job.pdf_variant); !finish.ok)
            return {false, pdfa_failure(finish.details)};
    if (job.cancelled())
        return {};
    document.commit();
    for (auto& name : export_separate_attachments(attachments, job.output))
        missing.push_back(std::move(name));
    return {true, "PDF erstellt: " + from_path(job.output), std::move(missing)};
}

fs::path output_path(const Json& snapshot, const std::string& doc_type, const PdfWindowState& window)
{
    auto folder = trimmed(first_text(snapshot,
        {"settings.default_save_dir", "settings.save_path", "settings.paths.output_dir",
            "settings.paths.save_path"}));
    if (folder.empty())
        folder = trimmed(window.editor_save_path);
    if (folder.empty())
        return {};
    const auto number = sales::document_number(snapshot);
    return to_path(folder) / to_path(file_name_of(number.empty() ? doc_type + "_document" : number));
}

}

PDFGeneratorBridge::PDFGeneratorBridge(PdfExportEnvironment environment)
    : environment_(std::move(environment)), templates_dir_(choose_templates_dir())
{
}

PdfExportResult PDFGeneratorBridge::generate_pdf_from_editor(const Json& document, const fs::path& output)
{
    try {
        return export_document(document, output);
    } catch (const std::exception& error) {
        LOG.error("PDF-Generierung fehlgeschlagen: {}", error.what());
        return {false, fmt::format("Fehler: {}", error.what())};
    }
}

PdfExportResult PDFGeneratorBridge::export_document(const Json& document, const fs::path& output)
{
    const auto doc_type = sales::document_type(document);
    if (doc_type != sales::DocumentType::INVOICE && doc_type != sales::DocumentType::OFFER
        && doc_type != sales::DocumentType::OC)
        return {false, "Unbekannter Dokumenttyp: " + doc_type};
    Production job;
    job.snapshot = document;
    job.doc_type = doc_type;
    SettingsStore settings(get_config_path());
    hydrate_pdf_settings(job.snapshot, settings);

    job.may_draw = legacy_fallback_enabled(job.snapshot);
    if (!job.may_draw && !html_renderer_available())
        return {false, HTML_RENDERER_MISSING};
    if (auto refusal = ask_before_export(job.snapshot, doc_type)) {
        refusal->user_knows = environment_.prompt != nullptr;
        return *refusal;
    }
    job.output = output.empty() ? output_path(job.snapshot, doc_type, environment_.window) : output;
    if (job.output.empty())
        return {false, "Kein Ausgabepfad gewählt"};
    job.templates_dir = templates_dir_;
    job.pdf_variant = default_pdf_variant(environment_.window, settings);
    job.must_validate = true;

    PdfExportResult result;
    const auto work = [&](const std::function<bool()>& cancelled) {
        job.cancelled = cancelled;
        try {
            result = produce(job);
        } catch (const std::system_error& error) {
            LOG.error("PDF-Generierung fehlgeschlagen: {}", error.what());
            result = {false, describe_unwritten(error)};
        } catch (const std::exception& error) {
            LOG.error("PDF-Generierung fehlgeschlagen: {}", error.what());
            result = {false, fmt::format("Fehler: {}", error.what())};
        }
        if (!result.ok && cancelled()) // nobody wants to hear what went wrong
            result = {.message = "Export vom User abgebrochen", .user_knows = true};
    };
    if (environment_.run_long)
        environment_.run_long(work);
    else
        work(job.cancelled);
    return result;
}

std::optional<PdfExportResult> PDFGeneratorBridge::ask_before_export(
    const Json& snapshot, const std::string& doc_type) const
{
    auto* prompt = environment_.prompt;
    const auto policy = validate_export_policy(snapshot, doc_type);
    if (!policy.allowed) {
        if (prompt)
            prompt->error("Export blockiert", policy.message);
        return PdfExportResult{false, policy.message};
    }
    if (policy.needs_confirmation && prompt
        && !prompt->confirm("Export-Warnung", policy.message + "\n\nTrotzdem exportieren?"))
        return PdfExportResult{false, "Export vom User abgebrochen"};

    if (prompt && trimmed_at(snapshot, "seller.name").empty()
        && !prompt->confirm("Absender fehlt",
            "Es sind keine Firmendaten eingetragen: Auf dem Dokument steht kein Absender.\n\n"
            "Trotzdem fortfahren?"))
        return PdfExportResult{false, "Export vom User abgebrochen"};
    if (doc_type != sales::DocumentType::INVOICE && prompt && object_at(snapshot, "buyer").empty()
        && !prompt->confirm("Hinweis",
            "Keine Kundendaten im Snapshot gefunden.\nBitte Kundendaten im Stammdaten-Tab oder "
            "Editor vervollständigen.\n\nTrotzdem fortfahren?"))
        return PdfExportResult{false, "PDF-Generierung fehlgeschlagen"};
    const auto check = validate_document_for_export(snapshot, prompt);
    if (check.allowed)
        return std::nullopt;
    LOG.warning("{}-PDF-Validierung fehlgeschlagen: {}", doc_type, check.message);
    return PdfExportResult{false, "PDF-Generierung fehlgeschlagen"};
}

bool PDFGeneratorBridge::generate_pdf_from_snapshot(
    const Json& snapshot, const fs::path& output, const SnapshotRender& options) const
{
    try {
        Production job;
        job.snapshot = snapshot;
        job.doc_type = sales::document_type(snapshot);
        job.output = output;
        job.templates_dir = templates_dir_;
        job.pdf_variant = options.pdf_variant;
        job.may_use_html = options.use_html_renderer;
        job.may_draw = options.fallback_to_older_renderer;
        return produce(job).ok;
    } catch (const std::exception& error) {
        LOG.error("PDF-Generierung fehlgeschlagen: {}", error.what());
        return false;
    }
}

std::string PDFGeneratorBridge::logo_path(const Json& snapshot) const
{
    const auto own = first_text(snapshot, {"paths.logo", "settings.paths.logo", "settings.logo_path"});
    return own.empty() ? environment_.window.editor_logo_path : own;
}

}
