#include "exports/packages/package_manifest.h"

#include "exports/lists/list_table.h"

namespace orvedo::exports {

void add_manifest(const Package& root, const Json& manifest, FileKind kind)
{
    root.add_listing("manifest/manifest.json", [manifest, kind](const std::vector<PackedFile>& files) {
        return manifest_text(manifest, files, [&](const PackedFile& file) -> Json {
            return {{"rel_path", file.path}, {"kind", kind(file.path)}, {"sha256", file.sha256},
                {"size_bytes", file.size}, {"entity_type", ""}, {"entity_id", ""}};
        });
    });
    root.add_listing("manifest/manifest.csv", [kind](const std::vector<PackedFile>& files) {
        ListTable table{{"rel_path", "kind", "sha256", "entity_type", "entity_id", "size_bytes"}, {}};
        for (const auto& file : files)
            if (!file.path.starts_with("manifest/"))
                table.rows.push_back(
                    {file.path, kind(file.path), file.sha256, "", "", std::to_string(file.size)});
        return to_exact_csv(table);
    });
    root.add_listing("manifest/checksums.sha256", render_checksums);
}

}
