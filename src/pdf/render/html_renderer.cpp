/*
 * Fills an HTML template with a document's context, gathers the style sheets of its theme and has
 * the HTML printer turn both into a PDF. The four public render methods differ only in the
 * DocumentKind that they pass to `render`, which catches exceptions, logs the outcome and answers
 * true or false. `render_pdf_from_snapshot` stands in front of them: it completes the context
 * where parts are missing and picks the method by document type. Style sheets are passed in a
 * fixed order because later ones override earlier ones.
 */
#include "pdf/render/html_renderer.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "pdf/letter/context_mapper.h"
#include "pdf/letter/formats.h"
#include "pdf/letter/render_context.h"
#include "pdf/render/custom_theme.h"
#include "pdf/render/html_printer.h"
#include "pdf/render/template_engine.h"
#include "pdf/render/temporary_output.h"
#include "platform/file.h"
#include "sales/document/lifecycle.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_renderer");

// What sets one kind of letter apart: the rules for preparing its context, its template file, its
// id in the event log and its name in log messages.
struct DocumentKind {
    LetterKind letter;
    const char* template_file;
    const char* template_id;
    const char* label;
};

constexpr DocumentKind INVOICE = {LetterKind::invoice, "invoice.html", "invoice", "Invoice"};
constexpr DocumentKind OFFER = {LetterKind::offer, "offer.html", "offer", "Offer"};
constexpr DocumentKind OC
    = {LetterKind::order_confirmation, "order_confirmation.html", "order_confirmation", "OC"};
constexpr DocumentKind DUNNING = {LetterKind::dunning, "dunning.html", "dunning", "Dunning"};

// A language that the caller asks for wins. Otherwise an order confirmation takes the document's
// language, then the default of the settings, then "de"; the other kinds leave the choice to
// `written_language`.
std::string language_of(const Json& context, const DocumentKind& kind, const std::string& asked)
{
    if (!asked.empty())
        return asked;
    // An order confirmation follows the language of its order.
    return kind.letter == LetterKind::order_confirmation
        ? text_or(first_text(context, {"doc.language", "settings.default_lang"}), "de")
        : written_language(context);
}

// Case and outer blanks do not matter: " Custom " gives custom.css. An empty or unknown theme
// falls back to corporate.css, so a name from the settings can never lead to some other file.
std::string theme_file(const std::string& theme)
{
    const auto name = to_lower(trimmed(theme));
    return (name == "standard" || name == "custom" ? name : "corporate") + ".css";
}

// The accent is put into a CSS rule as it stands, so only a # with six hex digits passes:
// "#1A2b3C" does, "#abc" and "red" do not.
bool is_colour(const std::string& text)
{
    return text.size() == 7 && text[0] == '#'
        && text.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string::npos;
}

// As an address, in which some signs have another meaning.
std::string sheet_address(const std::string& css)
{
    // The percent sign must be replaced first. Done last, it would escape the results of the other
    // steps again, and "#" would end as "%2523" instead of "%23".
    return "data:text/css," + replace_all(replace_all(replace_all(css, "%", "%25"), "#", "%23"), " ", "%20");
}

// Collects the sheets from general to special: base, theme, accent, the user's own values, print.
// Moving one changes which rule wins. Sheets from the folder are passed as paths, generated ones
// as data addresses, so no temporary file is needed. A sheet that does not exist is left out
// without an error.
std::vector<std::string> style_sheets(const std::filesystem::path& folder, const std::string& theme,
    const std::string& accent, const Json& custom_values)
{
    std::vector<std::string> sheets;
    // Tells whether the sheet was found, which lets the theme be looked for in `themes` first and
    // then directly in the folder.
    const auto add = [&](const std::filesystem::path& path) {
        const bool exists = std::filesystem::exists(path);
        if (exists)
            sheets.push_back(from_path(path));
        return exists;
    };
    add(folder / "invoice_base.css");
    const auto file = theme_file(theme);
    if (!add(folder / "themes" / file))
        add(folder / file);
    // The accent counts for the custom theme alone. A malformed one costs only the colour, not the
    // letter.
    if (file == "custom.css" && !accent.empty()) {
        if (is_colour(accent))
            sheets.push_back(sheet_address(":root{--color-accent:" + accent + ";}"));
        else
            LOG.warning("Invalid pdf_accent '{}' (expected #RRGGBB). Ignoring.", accent);
    }
    // Stands after the accent, so these values win where both set the same property with equal
    // weight.
    if (const auto css = custom_theme_css(custom_values); file == "custom.css" && !css.empty())
        sheets.push_back(sheet_address(css));
    add(folder / "print.css");
    LOG.info("CSS geladen: {} Dateien für Theme '{}'", sheets.size(), theme);
    return sheets;
}

// Gives the templates their translation function and formatting filters. The function "t" keeps a
// reference to `language`, so the engine must not outlive it; the filters hold copies of the
// language code.
TemplateEngine make_engine(const std::filesystem::path& folder, const LetterLanguage& language)
{
    using Arguments = const TemplateArguments&;
    TemplateEngine engine(folder);
    const auto lang = language.code();
    // Null means two decimals, while an explicit 0 stays 0.
    const auto decimals = [](const Json& value) { return value.is_null() ? 2 : as_int(value); };
    const auto language_or = [lang](const Json& value) { return as_text(value, lang); };

    engine.add_function("t", {{"key", "default"}, [&language](Arguments a) -> Json {
                                  return language.t(as_text(a[0]), as_text(a[1]));
                              }});
    engine.add_filter(
        "format_date", {{"lang"}, [=](Arguments a) -> Json { return format_date(a[0], language_or(a[1])); }});
    engine.add_filter("format_datetime",
        {{"lang"}, [=](Arguments a) -> Json { return format_datetime(a[0], language_or(a[1])); }});
    // Takes no language of its own, unlike the date and number filters: amounts follow the
    // language of the letter. Without a currency, EUR is used.
    engine.add_filter("format_currency", {{"currency"}, [=](Arguments a) -> Json {
                                              return format_currency(a[0], as_text(a[1], "EUR"), lang);
                                          }});
    engine.add_filter("format_number", {{"decimals", "lang"}, [=](Arguments a) -> Json {
                                            return format_number(a[0], decimals(a[1]), language_or(a[2]));
                                        }});
    engine.add_filter("format_percent",
        {{"decimals"}, [=](Arguments a) -> Json { return format_percent(a[0], decimals(a[1]), lang); }});
    return engine;
}

struct Folders {
    std::filesystem::path templates;
    std::filesystem::path css;
};

// Templates of the user may print more than ours.
AttachmentContent wanted_content(const std::filesystem::path& templates)
{
    // Reading attachments is worth its cost only when a template can print them, so one mention of
    // "content_b64" decides for the whole folder. Only .html files directly in the folder are
    // searched. A folder that cannot be listed gives `left_out`.
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(templates, error))
        if (entry.path().extension() == ".html"
            && platform::read_file(entry.path()).text.find("content_b64") != std::string::npos)
            return AttachmentContent::read;
    return AttachmentContent::left_out;
}

// The step shared by printing and `invoice_html`: settle the language, prepare the context in it,
// then fill the template. `language` is declared first because the engine refers to it until
// rendering is done.
std::string fill_template(
    const Json& context, const DocumentKind& kind, const Folders& folders, const std::string& asked)
{
    const LetterLanguage language(language_of(context, kind, asked));
    const auto prepared
        = prepare_template_context(context, kind.letter, language, wanted_content(folders.templates));
    auto html = make_engine(folders.templates, language).render(kind.template_file, prepared, "snapshot");
    // Text of nothing but blanks would print as an empty page, so it is treated as a fault of the
    // template.
    if (html.find_first_not_of(" \t\r\n") == std::string::npos)
        throw TemplateError(fmt::format("{} ist leer", kind.template_file));
    return html;
}

// Only one of these fixed names goes into the event; the message itself, which may quote more,
// goes to the log.
const char* failure_name(const std::exception& error)
{
    if (dynamic_cast<const TemplateError*>(&error))
        return "TemplateError";
    return dynamic_cast<const HtmlPrintError*>(&error) ? "HtmlPrintError" : "Exception";
}

// Gives the text for the user, or an empty string when there is nothing that he could mend. A
// failed print is put down to a full disk only when the temporary folder has no room left.
std::string fault_of(const std::exception& error)
{
    if (dynamic_cast<const TemplateError*>(&error))
        return fmt::format("Fehler in der Vorlage {}.", error.what());
    std::error_code unknown;
    if (dynamic_cast<const HtmlPrintError*>(&error)
        && has_no_room(std::filesystem::temp_directory_path(unknown))) // where the printer keeps its fonts
        return NO_ROOM;
    const auto* of_system = dynamic_cast<const std::system_error*>(&error);
    return of_system ? describe_unwritten(*of_system) : std::string();
}

// The one road for all kinds of document. An exception from filling, styling or printing ends here
// as false, and the event with duration and outcome is written in either case.
bool render(const Json& context, const DocumentKind& kind, const Folders& folders,
    const std::filesystem::path& output, const RenderOptions& options)
{
    const auto start = std::chrono::steady_clock::now();
    // Stays null on success; otherwise it holds the name of the failure. Both the event and the
    // return value are derived from it.
    Json failure;
    try {
        // The caller's theme goes before the one in the settings. When both are empty,
        // `theme_file` picks the corporate one.
        auto theme = options.theme.empty() ? first_text(context, {"settings.pdf_theme"}) : options.theme;
        HtmlPrintJob job;
        job.html = fill_template(context, kind, folders, options.language);
        job.style_sheets = style_sheets(folders.css, theme, trimmed_at(context, "settings.pdf_accent"),
            object_at(context, "settings.pdf_theme_values"));
        job.base_folder = get_project_root();
        job.pdf_variant = options.pdf_variant;
        print_html(job, output);
        LOG.info("{}-PDF erfolgreich erstellt: {}", kind.label, from_path(output));
    } catch (const std::exception& error) {
        failure = failure_name(error);
        // Written only after a failure, and then possibly with an empty text, so a caller should
        // pass an empty string and look at the return value first.
        if (options.fault)
            *options.fault = fault_of(error);
        LOG.error("{}-PDF Rendering fehlgeschlagen: {}", kind.label, error.what());
    }
    const auto duration = std::chrono::steady_clock::now() - start;
    log_safe_event("pdf.render",
        {{"template_id", kind.template_id}, {"engine", "weasyprint"},
            {"duration_ms", std::chrono::duration_cast<std::chrono::milliseconds>(duration).count()},
            {"ok", failure.is_null()}, {"exception_type", failure}});
    return failure.is_null();
}

}

PDFRenderer::PDFRenderer(std::filesystem::path templates_dir, std::filesystem::path css_dir)
    : templates_dir_(
        templates_dir.empty() ? get_resource_path("app/templates/pdf") : std::move(templates_dir)),
      css_dir_(css_dir.empty() ? get_resource_path("app/static/css") : std::move(css_dir))
{
    // Checked at construction, so a missing printer shows before any template is filled.
    if (!html_renderer_available())
        throw std::runtime_error("WeasyPrint not available");
    LOG.info(
        "PDF Renderer initialisiert: templates={}, css={}", from_path(templates_dir_), from_path(css_dir_));
}

bool PDFRenderer::render_invoice_pdf(
    const Json& context, const std::filesystem::path& output, const RenderOptions& options) const
{
    return render(context, INVOICE, {templates_dir_, css_dir_}, output, options);
}

bool PDFRenderer::render_offer_pdf(
    const Json& context, const std::filesystem::path& output, const RenderOptions& options) const
{
    return render(context, OFFER, {templates_dir_, css_dir_}, output, options);
}

bool PDFRenderer::render_oc_pdf(
    const Json& context, const std::filesystem::path& output, const RenderOptions& options) const
{
    return render(context, OC, {templates_dir_, css_dir_}, output, options);
}

bool PDFRenderer::render_dunning_pdf(
    const Json& context, const std::filesystem::path& output, const RenderOptions& options) const
{
    return render(context, DUNNING, {templates_dir_, css_dir_}, output, options);
}

// Since the renderer is built inside the try block, a missing printer ends as false here too.
// `fault` stays untouched then, as it does for the other failures that arise before `render`.
bool render_pdf_from_snapshot(const Json& snapshot, const std::filesystem::path& output,
    const RenderFolders& folders, const std::string& pdf_variant, std::string* fault)
{
    try {
        if (!snapshot.is_object())
            throw std::invalid_argument("snapshot must be a dict");
        // A snapshot counts as prepared only when all three parts are objects. One with `doc` and
        // `seller` but no `buyer` goes through the context mapper.
        const bool is_complete = get(snapshot, "doc").is_object() && get(snapshot, "seller").is_object()
            && get(snapshot, "buyer").is_object();
        const auto context
            = is_complete ? snapshot : PDFContextMapper().snapshot_to_invoice_pdf_context(snapshot);
        const PDFRenderer renderer(folders.templates_dir, folders.css_dir);
        // Read from the context and not from the snapshot, because an unmapped snapshot may lack
        // `doc.type`.
        const auto type = text_at(context, "doc.type");
        const RenderOptions options{{}, {}, pdf_variant, fault};
        if (type == sales::DocumentType::OFFER)
            return renderer.render_offer_pdf(context, output, options);
        if (type == sales::DocumentType::OC)
            return renderer.render_oc_pdf(context, output, options);
        if (type == "DUNNING")
            return renderer.render_dunning_pdf(context, output, options);
        // An invoice is also the answer to a missing or unknown type.
        return renderer.render_invoice_pdf(context, output, options);
    } catch (const std::exception& error) {
        LOG.error("PDF-Rendering aus Snapshot fehlgeschlagen: {}", error.what());
        return false;
    }
}

// Uses the snapshot as it is, without the mapper, and lets exceptions through. The folder for
// style sheets stays empty because filling a template does not need it.
std::string invoice_html(const Json& snapshot)
{
    return fill_template(snapshot, INVOICE, {get_resource_path("app/templates/pdf"), {}}, {});
}

// Searches anew on each call, so a printer installed while the program runs is found.
bool html_renderer_available()
{
    return !find_html_printer().empty();
}

}
