/*
 * Packs the files below a folder into one ZIP archive, choosing them by wildcard patterns that are
 * compared from the last path part backwards. The listed names are filtered and registered with a
 * `ZipWriter`, whose `write` does the packing at the end. Standard exceptions on the way are
 * logged and become false.
 */
#include "foundation/files/zip_folder.h"

#include "foundation/files/archive.h"
#include "foundation/files/zip_writer.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/wildcard.h"

#include <algorithm>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("zip_folder");

bool matches_from_right(const std::string& name, const std::string& pattern)
{
    const auto names = split(name, "/");
    const auto patterns = split(pattern, "/");
    return patterns.size() <= names.size()
        && std::equal(patterns.rbegin(), patterns.rend(), names.rbegin(),
            [](const auto& part, const auto& own) { return matches_wildcard(own, part); });
}

bool is_wanted(const std::string& name, const std::vector<std::string>& patterns)
{
    return patterns.empty() || std::ranges::any_of(patterns, [&](const auto& pattern) {
        return matches_from_right(name, pattern);
    });
}

}

bool create_zip_archive(
    const fs::path& source, const fs::path& zip_path, const std::vector<std::string>& include_patterns)
{
    try {
        if (!fs::is_directory(source)) {
            LOG.error("Quell-Verzeichnis nicht gefunden: {}", from_path(source));
            return false;
        }
        ZipWriter zip(zip_path);
        int count = 0;
        for (const auto& name : files_below(source)) {
            const auto file = source / to_path(name);
            // Takes the error when no archive exists yet: `equivalent` then answers false instead
            // of throwing.
            std::error_code missing;
            // An archive within the folder does not pack its own predecessor.
            if (!is_wanted(name, include_patterns) || fs::is_symlink(file)
                || fs::equivalent(file, zip_path, missing))
                continue;
            zip.add_file(name, file);
            LOG.debug("ZIP: {}", name);
            ++count;
        }
        // Throws when no file was added, which the handler below turns into false.
        zip.write();
        LOG.info("ZIP-Archiv erstellt: {} ({} Dateien)", from_path(zip_path), count);
        return true;
    } catch (const std::exception& error) {
        LOG.error("ZIP-Erstellung fehlgeschlagen: {}", error.what());
        return false;
    }
}

}
