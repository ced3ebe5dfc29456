#include "pdf/export/pdf_output.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;

struct Kind {
    std::string_view name;
    std::string_view prefix;
    std::string_view extension;
    std::string_view folder;
};

constexpr Kind KINDS[] = {
    {PdfOutputKind::DOCUMENT, "document", "pdf", "pdfs"},
    {PdfOutputKind::INCOMING, "incoming", "pdf", "incoming_pdf"},
    {PdfOutputKind::VISUALIZATION, "visualization", "pdf", "incoming_visualization_pdf"},
    {PdfOutputKind::ZUGFERD, "zugferd", "pdf", "zugferd_pdf"},
    {PdfOutputKind::XRECHNUNG, "xrechnung", "xml", "xrechnung_xml"},
};

constexpr std::pair<std::string_view, std::string_view> ALIASES[] = {
    {"", PdfOutputKind::DOCUMENT},
    {"pdf", PdfOutputKind::DOCUMENT},
    {"default", PdfOutputKind::DOCUMENT},
    {"incoming", PdfOutputKind::INCOMING},
    {"visualization_pdf", PdfOutputKind::VISUALIZATION},
    {"zugferd", PdfOutputKind::ZUGFERD},
    {"xml", PdfOutputKind::XRECHNUNG},
};

constexpr size_t LONGEST_STEM = 96;
constexpr size_t LONGEST_PREFIX = 32;

std::string normalized_kind(std::string_view text)
{
    const auto kind = to_lower(trimmed(text));
    for (const auto& [alias, name] : ALIASES)
        if (alias == kind)
            return std::string(name);
    return kind;
}

// Every run of characters that are not allowed becomes one "_".
std::string only(std::string_view text, std::string_view allowed)
{
    std::string result;
    for (const char letter : text) {
        if (allowed.find(letter) != std::string_view::npos)
            result += letter;
        else if (!result.ends_with('\1'))
            result += '\1';
    }
    return replace_all(result, "\1", "_");
}

std::string stripped(std::string text, std::string_view letters)
{
    const auto first = text.find_first_not_of(letters);
    return first == std::string::npos ? std::string()
                                      : text.substr(first, text.find_last_not_of(letters) - first + 1);
}

Kind kind_of(const std::string& name)
{
    for (const auto& kind : KINDS)
        if (kind.name == name)
            return kind;
    return {name, "output", "pdf", ""};
}

fs::path own_folder(const std::string& name)
{
    const auto folder = kind_of(name).folder;
    if (!folder.empty())
        return get_exports_root() / folder;
    const auto own = stripped(only(name, "abcdefghijklmnopqrstuvwxyz0123456789_"), "_");
    return get_exports_root() / (own.empty() ? "output" : own);
}

bool ensure_folder(const fs::path& folder)
{
    std::error_code error;
    fs::create_directories(folder, error);
    return fs::is_directory(folder, error);
}

}

PdfOutputService::PdfOutputService(std::shared_ptr<SettingsStore> settings, UiSaveAsCallback save_as_chooser)
    : settings_(settings ? std::move(settings) : std::make_shared<SettingsStore>(get_config_path())),
      save_as_chooser_(std::move(save_as_chooser))
{
}

fs::path PdfOutputService::configured_folder() const
{
    for (const auto* key : {"default_export_dir", "paths.output_dir", "pdf.export_path"}) {
        const auto folder = trimmed(as_text(settings_->get_setting(key)));
        if (!folder.empty() && ensure_folder(expand_path(folder)))
            return expand_path(folder);
    }
    return {};
}

fs::path PdfOutputService::get_default_output_dir(std::string_view kind) const
{
    const auto name = normalized_kind(kind);
    auto folder = name == PdfOutputKind::XRECHNUNG ? fs::path() : configured_folder();
    if (folder.empty())
        folder = own_folder(name);
    fs::create_directories(folder);
    return folder;
}

std::string PdfOutputService::suggest_filename(std::string_view kind, const Json& context) const
{
    const auto defaults = kind_of(normalized_kind(kind));
    const auto stem
        = first_text(context, {"file_stem", "doc_number", "document_number", "doc_id", "id", "name"});
    const auto prefix = first_text(context, {"prefix"});
    const auto extension = to_lower(stripped(first_text(context, {"ext"}), ". "));
    return fmt::format("{}_{}_{}.{}",
        sanitize_filename_component(text_or(prefix, defaults.prefix), LONGEST_PREFIX),
        sanitize_filename_component(text_or(stem, "export"), LONGEST_STEM), file_stamp(),
        text_or(extension, defaults.extension));
}

std::optional<fs::path> PdfOutputService::choose_save_as_path(
    SaveAsRequest request, const UiSaveAsCallback& ui_save_as) const
{
    request.kind = normalized_kind(request.kind);
    if (request.title.empty())
        request.title = "Save " + request.kind;
    if (request.default_dir.empty())
        request.default_dir = get_default_output_dir(request.kind);
    if (request.suggested_filename.empty())
        request.suggested_filename = suggest_filename(request.kind, request.context);
    if (request.filetypes.empty())
        request.filetypes = {{"PDF", "*.pdf"}, {"XML", "*.xml"}, {"All Files", "*.*"}};

    const auto& chooser = ui_save_as ? ui_save_as : save_as_chooser_;
    const auto path = chooser ? chooser(request)
                              : std::optional(request.default_dir / to_path(request.suggested_filename));
    if (!path || path->empty())
        return std::nullopt;
    return ensure_parent_dir(*path);
}

fs::path as_path(std::string_view text)
{
    return to_path(text);
}

bool file_exists(const fs::path& path)
{
    return is_file(path);
}

std::uintmax_t file_size(const fs::path& path)
{
    std::error_code error;
    const auto size = fs::file_size(path, error);
    return error ? 0 : size;
}

fs::path ensure_parent_dir(const fs::path& path)
{
    fs::create_directories(platform::absolute_path(path).parent_path());
    return path;
}

std::optional<std::string> short_sha256(const fs::path& path, size_t length)
{
    const auto digest = sha256_file(path);
    return digest ? std::optional(digest->substr(0, std::max<size_t>(length, 1))) : std::nullopt;
}

std::string sanitize_filename_component(std::string_view text, size_t max_length)
{
    constexpr size_t SHORTEST_LIMIT = 8;
    const auto name = stripped(
        only(trimmed(text), "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789._-"), "._-");
    return name.empty() ? "output" : name.substr(0, std::max(max_length, SHORTEST_LIMIT));
}

}
