/*
 * Decides by the extension alone whether a path counts as a document.
 */
#include "platform/desktop.h"

#include <algorithm>

namespace orvedo::platform {

namespace {

// Entries must be lower case and begin with the dot, since the lowered extension is compared with
// them exactly.
constexpr const char* DOCUMENT_EXTENSIONS[] = {".pdf", ".xml", ".html", ".htm", ".txt", ".md", ".log",
    ".json", ".jsonl", ".csv", ".xlsx", ".xls", ".ods", ".docx", ".doc", ".odt", ".png", ".jpg", ".jpeg",
    ".gif", ".bmp", ".tif", ".tiff", ".webp", ".zip", ".eml", ".sta", ".mt940"};

std::string lower_extension(const std::filesystem::path& path)
{
    std::string extension;
    // Only A to Z change ('P' is 80, 'p' is 112), whatever the locale. "a.pdf.EXE" gives ".exe".
    for (const auto letter : path.extension().u8string())
        extension
            += letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : static_cast<char>(letter);
    return extension;
}

}

bool is_known_document(const std::filesystem::path& path)
{
    return std::find(std::begin(DOCUMENT_EXTENSIONS), std::end(DOCUMENT_EXTENSIONS), lower_extension(path))
        != std::end(DOCUMENT_EXTENSIONS);
}

}
