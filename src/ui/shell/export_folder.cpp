/*
 * Tries the candidates in order and stops at the first that works, so later ones are not created.
 */
#include "ui/shell/export_folder.h"

#include "foundation/safe_path.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

QString first_usable_folder(const std::vector<QString>& candidates, const QString& fallback)
{
    for (const auto& candidate : candidates) {
        if (candidate.trimmed().isEmpty())
            continue;
        const auto folder = expand_path(from_qt(candidate.trimmed()));
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        // This test decides, not the call before it, which also returns false for a folder that
        // already exists. Errors go into the code, so a bad path leads to the next candidate
        // instead of an exception.
        if (std::filesystem::is_directory(folder, error))
            return to_qt(folder);
    }
    if (!fallback.isEmpty())
        return fallback;
    if (const auto last = last_save_folder(); !last.isEmpty())
        return last;
    const auto downloads = expand_path("~/Downloads");
    std::error_code error;
    return to_qt(std::filesystem::is_directory(downloads, error) ? downloads : expand_path("~"));
}

}
