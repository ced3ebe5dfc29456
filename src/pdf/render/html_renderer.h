#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>

namespace orvedo::pdf {

// What a caller may fix for one document; empty fields follow the document's own settings.
struct RenderOptions {
    std::string language; // "de" or "en"
    std::string theme; // "Corporate", "Standard" or "Custom"
    std::string pdf_variant; // "pdf/a-3b", or empty for a plain PDF
    std::string* fault = nullptr; // German: takes what the user can mend, in his template or with his folder
};

// Fills the HTML template of a document with its context and prints it as PDF. The context is a document
// snapshot that the context mapper or the PDF generator bridge has prepared.
class PDFRenderer {
public:
    // Without folders the templates and style sheets beside the program are used. Throws
    // std::runtime_error when no HTML printer is installed.
    explicit PDFRenderer(std::filesystem::path templates_dir = {}, std::filesystem::path css_dir = {});

    // True when the PDF stands at the path. A failure is logged and leaves an earlier file as it was.
    bool render_invoice_pdf(
        const Json& context, const std::filesystem::path& output, const RenderOptions& options = {}) const;
    bool render_offer_pdf(
        const Json& context, const std::filesystem::path& output, const RenderOptions& options = {}) const;
    bool render_oc_pdf(
        const Json& context, const std::filesystem::path& output, const RenderOptions& options = {}) const;
    bool render_dunning_pdf(
        const Json& context, const std::filesystem::path& output, const RenderOptions& options = {}) const;

private:
    std::filesystem::path templates_dir_;
    std::filesystem::path css_dir_;
};

// Where a render takes its templates and style sheets from; empty paths mean the folders beside the program.
struct RenderFolders {
    std::filesystem::path templates_dir;
    std::filesystem::path css_dir;
};

// Renders a prepared snapshot through the template of its `doc.type`. Never throws.
bool render_pdf_from_snapshot(const Json& snapshot, const std::filesystem::path& output,
    const RenderFolders& folders = {}, const std::string& pdf_variant = {}, std::string* fault = nullptr);

// False when no HTML printer is installed.
bool html_renderer_available();
inline constexpr const char* HTML_RENDERER_MISSING = "Das Programm WeasyPrint fehlt. Bitte installieren Sie "
                                                     "es, oder legen Sie unter Windows weasyprint.exe in "
                                                     "den Ordner „runtime“ neben dem Programm.";

// Called by nothing yet: the program calls `render_pdf_from_snapshot`.
// The filled invoice template, as the HTML printer gets it.
std::string invoice_html(const Json& snapshot);

}
