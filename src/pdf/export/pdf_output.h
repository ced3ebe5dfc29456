#pragma once

#include "foundation/json.h"
#include "foundation/settings/settings_store.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Where files for the user go and what they are called.
namespace orvedo::pdf {

struct PdfOutputKind {
    static constexpr const char* DOCUMENT = "document_pdf";
    static constexpr const char* INCOMING = "incoming_pdf";
    static constexpr const char* VISUALIZATION = "xml_visualization_pdf";
    static constexpr const char* ZUGFERD = "zugferd_pdf";
    static constexpr const char* XRECHNUNG = "xrechnung_xml";
};

// What a service asks the user interface for when a file is to be saved; empty fields are filled in.
struct SaveAsRequest {
    std::string kind = PdfOutputKind::DOCUMENT;
    std::string title;
    std::string suggested_filename;
    std::filesystem::path default_dir;
    std::vector<std::pair<std::string, std::string>> filetypes; // label and pattern
    Json context = Json::object(); // what the name is made of; never a document's content
};

// Nothing when the user cancels.
using UiSaveAsCallback = std::function<std::optional<std::filesystem::path>(const SaveAsRequest&)>;

class PdfOutputService {
public:
    // Without a store the user's settings are read.
    explicit PdfOutputService(
        std::shared_ptr<SettingsStore> settings = {}, UiSaveAsCallback save_as_chooser = {});

    // Exists when it is answered.
    std::filesystem::path get_default_output_dir(std::string_view kind) const;
    // "zugferd_RE-1_20260131_101500.pdf", from `file_stem`, `doc_number` and the like of the context.
    std::string suggest_filename(std::string_view kind, const Json& context = Json::object()) const;
    // Without a callback the suggestion is taken. The folder of the answer exists.
    std::optional<std::filesystem::path> choose_save_as_path(
        SaveAsRequest request, const UiSaveAsCallback& ui_save_as = {}) const;

private:
    std::filesystem::path configured_folder() const;

    std::shared_ptr<SettingsStore> settings_;
    UiSaveAsCallback save_as_chooser_;
};

std::uintmax_t file_size(const std::filesystem::path& path); // 0 without a file
// Returns the path; its folder exists then.
std::filesystem::path ensure_parent_dir(const std::filesystem::path& path);

// A part of a file name: letters without accents, digits, ".", "_" and "-".
std::string sanitize_filename_component(std::string_view text, size_t max_length = 80);

// Called by nothing yet.
std::filesystem::path as_path(std::string_view text);
bool file_exists(const std::filesystem::path& path);
// The first digits of the digest, at least one; nothing when the file cannot be read.
std::optional<std::string> short_sha256(const std::filesystem::path& path, size_t length = 12);

}
