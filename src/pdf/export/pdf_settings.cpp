/*
 * Prepares an export and checks its outcome: picks the folder of templates, fills gaps in a
 * document from the user's settings, decides on PDF/A and has the rendered file validated. Raw
 * settings pass through the normalizing helpers, which answer an empty string for what they cannot
 * use, and hydrate_pdf_settings then skips them. An empty variant, which default_pdf_variant gives
 * when PDF/A is off, makes postprocess_and_validate_pdfa return at once.
 */
#include "pdf/export/pdf_settings.h"

#include "foundation/files/file_copy.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "pdf/files/pdf_incremental.h"
#include "pdf/files/verapdf.h"

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

const Logger LOG("pdf_settings");

// Keys must be lower case, because normalized_theme lowers the setting before it compares.
constexpr std::pair<std::string_view, std::string_view> THEMES[] = {
    {"custom", "Custom"},
    {"user", "Custom"},
    {"benutzerdefiniert", "Custom"},
    {"standard", "Standard"},
    {"corporate", "Corporate"},
    {"default", "Corporate"},
};

std::string normalized_language(const std::string& text)
{
    if (trimmed(text).empty())
        return {};
    // Text that does not begin with "en" becomes German: "English" gives "en", "fr" gives "de".
    return to_lower(trimmed(text)).starts_with("en") ? "en" : "de";
}

std::string normalized_theme(const std::string& text)
{
    const auto name = to_lower(trimmed(text));
    for (const auto& [word, theme] : THEMES)
        if (word == name)
            return std::string(theme);
    return {};
}

std::string normalized_accent(const std::string& text)
{
    const auto colour = to_upper(trimmed(text));
    // Exactly "#" and six hex digits pass: "#1a2b3c" becomes "#1A2B3C", while "#fff" is dropped
    // for its length.
    const bool valid = colour.size() == 7 && colour[0] == '#'
        && colour.find_first_not_of("0123456789ABCDEF", 1) == std::string::npos;
    return valid ? colour : std::string();
}

// Older versions left an empty file where the disk was full.
void copy_missing(const fs::path& from, const fs::path& to, std::string_view extension)
{
    std::error_code error;
    // A missing source is no failure. The file system calls below that take no error code throw,
    // and choose_templates_dir then falls back to the packaged folder.
    if (!fs::is_directory(from, error))
        return;
    fs::create_directories(to);
    for (const auto& entry : fs::directory_iterator(from)) {
        const auto target = to / entry.path().filename();
        if (entry.path().extension() != extension || (fs::exists(target) && !fs::is_empty(target)))
            continue;
        copy_file_atomic(entry.path(), target);
        LOG.info("Template kopiert: {} → AppData", from_path(target.filename()));
    }
}

}

fs::path choose_templates_dir()
{
    const auto packaged = get_resource_path("app/templates/pdf");
    const auto own = get_data_dir() / "templates" / "pdf";
    std::error_code error;
    if (!fs::is_directory(own, error))
        return packaged;
    try {
        // Pages and style sheets need separate calls, because copy_missing does not go into
        // subfolders.
        copy_missing(packaged, own, ".html");
        copy_missing(packaged / "css", own / "css", ".css");
        return own;
    } catch (const std::exception& failure) {
        LOG.warning("Template-Kopie nach AppData fehlgeschlagen: {}", failure.what());
        return packaged;
    }
}

void hydrate_pdf_settings(Json& snapshot, SettingsStore& store)
{
    if (!snapshot.is_object())
        return;
    auto& settings = ensure_object(snapshot, "settings");
    const auto take = [&](const char* key, const std::string& value) {
        if (!value.empty())
            set_path_if_empty(settings, key, value);
    };
    take("pdf_lang", normalized_language(as_text(store.get_setting(settings::PDF_LANGUAGE.path))));
    take("pdf_theme", normalized_theme(as_text(store.get_setting(settings::PDF_THEME.path))));
    take("pdf_accent", normalized_accent(as_text(store.get_setting(settings::PDF_ACCENT.path))));
}

std::string default_pdf_variant(const PdfWindowState& window, SettingsStore& settings)
{
    // A choice in the window wins, even when it is false; the stored setting is read only where
    // the window has none.
    const bool enabled = window.default_pdfa_enabled ? *window.default_pdfa_enabled
                                                     : settings.get(settings::PDFA_BY_DEFAULT);
    return enabled ? PDF_A3 : "";
}

PdfaFinish postprocess_and_validate_pdfa(const fs::path& file, const std::string& pdf_variant)
{
    if (pdf_variant.empty())
        return {};
    // Comes before the validation, so that the report is about the file as it stays.
    sanitize_pdfa_image_interpolate(file);
    const auto result = PdfaValidationService().validate_pdf(file);
    if (result.passed())
        return {};
    // Without the validator the file counts as not passed, since nothing has confirmed it.
    if (result.error_code == "verapdf_missing")
        return {false, "PDF/A-Validierung (veraPDF) ist nicht verfügbar."};
    std::vector<std::string> details;
    if (!result.first_violation.empty())
        details.push_back("Kurzursache: " + result.first_violation);
    if (!result.report_path.empty())
        details.push_back("Report: " + from_path(result.report_path));
    return {false, join(details, "\n")};
}

}
