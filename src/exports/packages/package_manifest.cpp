/*
 * Registers three listings of a package's files, each produced by a callback that receives the
 * files with their paths, sizes and hashes, so call it after the contents have been added.
 */
#include "exports/packages/package_manifest.h"

#include "exports/lists/list_table.h"

namespace orvedo::exports {

void add_manifest(
    const Package& root, const Json& manifest, FileKind kind, const std::vector<std::string>& empty_columns)
{
    // Captures copies, so the callback does not depend on the references passed in here.
    root.add_listing("manifest/manifest.json", [=](const std::vector<PackedFile>& files) {
        return manifest_text(manifest, files, [&](const PackedFile& file) {
            Json entry = {{"rel_path", file.path}, {"kind", kind(file.path)}, {"sha256", file.sha256},
                {"size_bytes", file.size}};
            for (const auto& column : empty_columns)
                entry[column] = "";
            return entry;
        });
    });
    root.add_listing("manifest/manifest.csv", [=](const std::vector<PackedFile>& files) {
        ListTable table{{"rel_path", "kind", "sha256"}, {}};
        table.columns.insert(table.columns.end(), empty_columns.begin(), empty_columns.end());
        table.columns.emplace_back("size_bytes");
        for (const auto& file : files) {
            if (file.path.starts_with("manifest/"))
                continue;
            std::vector<XlsxCell> row = {file.path, kind(file.path), file.sha256};
            // Fills the extra columns with empty cells so that the size lands under its heading:
            // with the two default columns a row grows from three cells to five, and the size
            // becomes the sixth.
            row.resize(row.size() + empty_columns.size());
            row.emplace_back(std::to_string(file.size));
            table.rows.push_back(std::move(row));
        }
        return to_exact_csv(table);
    });
    root.add_listing("manifest/checksums.sha256", render_checksums);
}

}
