#pragma once

#include "exports/runs/export_job.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace orvedo::exports {

struct PackedFile {
    std::string path; // with "/"
    std::uint64_t size = 0;
    std::string sha256;
};

// What exports write into: a ZIP file or a folder. It comes to its place in `finish`; without that call, and
// whatever happens before, an older file stays whole and nothing new is left. Copies are the same package:
// hand `below` to an export that becomes a part of a larger one.
class Package {
public:
    enum class Form { zip, folder };

    // The job must outlive the package.
    Package(Form form, const std::filesystem::path& target, const ExportJob& job);

    // The same package one folder down; its names and its file list begin there.
    Package below(const std::string& folder) const;

    // The file must live until `finish`. Throws ExportError when it cannot be read.
    void add_file(const std::string& name, const std::filesystem::path& source) const;
    void add_text(const std::string& name, std::string text) const;
    // Made when its turn comes, at the latest in `finish`, and forgotten after it.
    void add_text(const std::string& name, std::function<std::string()> make) const;
    // The same, made from the list of all files that were added before it: ordered by folders, whatever the
    // case.
    using Listing = std::function<std::string(const std::vector<PackedFile>& files)>;
    void add_listing(const std::string& name, Listing make) const;

    // How many files were added so far, in all folders.
    size_t size() const;

    // Answers where the package stands: a folder whose name was taken has got a number.
    std::filesystem::path finish() const;

private:
    class Writer;
    class ZipPackage;
    class FolderPackage;

    Package(std::shared_ptr<Writer> writer, std::string prefix);

    std::shared_ptr<Writer> writer_;
    std::string prefix_; // empty or ending in "/"
};

// One line for each file, as `sha256sum -c` reads it.
std::string render_checksums(const std::vector<PackedFile>& files);

// A manifest with one entry for each file under its key "files", which must be there. Written entry by entry:
// a package may hold a hundred thousand.
std::string manifest_text(const Json& manifest, const std::vector<PackedFile>& files,
    const std::function<Json(const PackedFile&)>& entry);

}
