#pragma once

#include "foundation/json.h"
#include "sales/store/user_prompt.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::pdf {

// What the window's settings say; fill it where the bridge is made.
struct PdfWindowState {
    std::optional<bool> default_pdfa_enabled; // unset: as the settings file says
    std::string editor_save_path;
    std::string editor_logo_path;
};

struct PdfExportEnvironment {
    sales::UserPrompt* prompt = nullptr; // without one nobody is asked
    PdfWindowState window;
    // Runs the part of an export that takes seconds and returns when it is done. A window gives a function
    // that uses a worker thread and keeps painting meanwhile; without one it runs at once. The work asks now
    // and then whether the user still wants it.
    using Work = std::function<void(const std::function<bool()>& cancelled)>;
    std::function<void(const Work&)> run_long;
};

struct PdfExportResult {
    bool ok = false;
    std::string message; // German
    std::vector<std::string> missing_attachments = {}; // files that did not get into the output
    bool user_knows = false; // he was told why, or has said no himself
};

// A refused or failed PDF/A export begins with these words.
inline constexpr const char* PDFA_EXPORT_FAILED = "PDF/A-Standardausgabe";

// The one road from a sales document to its PDF file. A bridge serves one export. The target file is replaced
// only by a finished document that has passed its checks.
class PDFGeneratorBridge {
public:
    explicit PDFGeneratorBridge(PdfExportEnvironment environment = {});

    // Exports the document that the editor shows, as it is stored: checks it, asks the user where needed,
    // renders and, when the settings say so, makes it PDF/A-3b. Without a path one is made from the
    // document's folder and number. Never throws.
    PdfExportResult generate_pdf_from_editor(const Json& document, const std::filesystem::path& output = {});

    // Renders a stored snapshot without questions and checks. A variant such as "pdf/a-3b" is never drawn by
    // the simple renderer. Never throws.
    struct SnapshotRender {
        std::string pdf_variant;
        bool use_html_renderer = true;
        bool fallback_to_older_renderer = true;
    };
    bool generate_pdf_from_snapshot(
        const Json& snapshot, const std::filesystem::path& output, const SnapshotRender& options) const;

    // The logo for documents that name none themselves.
    std::string logo_path(const Json& snapshot) const;

private:
    PdfExportResult export_document(const Json& document, const std::filesystem::path& output);

    // The checks and questions before the render; a result means that there will be no export.
    std::optional<PdfExportResult> ask_before_export(const Json& snapshot, const std::string& doc_type) const;

    PdfExportEnvironment environment_;
    std::filesystem::path templates_dir_;
};

}
