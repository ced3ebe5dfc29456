/*
 * Describes the files of a package in a CSV table by matching the beginnings of their paths, and
 * supplies the folder name and the period text that go with it.
 */
#include "exports/packages/package_overview.h"

#include "exports/lists/list_table.h"
#include "exports/runs/export_period.h"
#include "exports/runs/file_names.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::exports {

// The first entry that fits wins, so a longer beginning such as "a/b/" must stand before "a/".
std::string describe_file(
    const std::string& path, std::span<const FileDescription> descriptions, const char* otherwise)
{
    const auto found = std::ranges::find_if(
        descriptions, [&](const FileDescription& each) { return path.starts_with(each.begin); });
    return found == descriptions.end() ? otherwise : found->text;
}

void add_package_overview(const Package& root, const Period& period,
    std::span<const FileDescription> categories, std::span<const FileDescription> descriptions)
{
    constexpr const char* NAME = "paketuebersicht.csv";
    const auto range = text_or(first_day(period), "-") + ".." + text_or(last_day(period), "-");
    // The spans are copied but not the entries behind them, so both arrays must live until the
    // callback has run.
    root.add_listing(NAME, [=](std::vector<PackedFile> files) {
        const auto path = [](const PackedFile& file) { return fold(file.path); };
        // The table is not among the files it receives, so it adds itself. The binary search
        // relies on `files` being sorted by folded path and keeps that order.
        files.insert(std::ranges::upper_bound(files, fold(NAME), {}, path), {.path = NAME});
        ListTable table{{"rel_path", "artefaktkategorie", "kurzbeschreibung", "quelle", "zeitraum"}, {}};
        for (const auto& file : files)
            table.rows.push_back({file.path, describe_file(file.path, categories, "Sonstiges"),
                describe_file(file.path, descriptions, "Paketbestandteil"), "ExportService", range});
        return to_exact_csv(table);
    });
}

std::string top_folder_name(const std::filesystem::path& package)
{
    return text_or(safe_filename(from_path(package.stem())), "Paket"); // a file may be called "...zip"
}

std::string shown_period(const Period& period)
{
    return text_or(first_day(period), "-") + " bis " + text_or(last_day(period), "-");
}

}
