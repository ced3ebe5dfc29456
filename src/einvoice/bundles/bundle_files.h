#pragma once

#include "foundation/files/xml.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::einvoice {

// All files of an installed bundle, listed once and searched often. Bundles are laid out differently from
// release to release, so that most files are found by their names.
class BundleFiles {
public:
    explicit BundleFiles(std::filesystem::path root);

    const std::filesystem::path& root() const { return root_; }
    // Relative to the root, with "/", in alphabetical order.
    const std::vector<std::string>& names() const { return names_; }
    std::filesystem::path path(std::string_view name) const;

    // The first of these places that exists.
    std::optional<std::filesystem::path> first_of(std::initializer_list<std::string_view> places) const;
    // The file of that name that lies least deep.
    std::optional<std::filesystem::path> find(std::string_view file_name) const;
    // The first folder directly in the bundle whose name contains the word, whatever its case.
    std::optional<std::filesystem::path> folder_with(std::string_view word) const;

private:
    std::filesystem::path root_;
    std::vector<std::string> names_;
};

// A file of the bundle that artefacts name: the data folder may have moved since they were made.
std::filesystem::path present_path(
    const std::filesystem::path& artefacts, const std::filesystem::path& written);

std::string_view file_name_of(std::string_view path);
// Official schemas may hold a document type, unlike invoices from outside. Throws XmlError.
XmlDocument parse_official_xml(const std::filesystem::path& path);

}
