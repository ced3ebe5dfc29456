#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "einvoice/bundles/syntax.h"

#include <filesystem>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::einvoice {

// The artefact that says in which order the official schema wants the elements: "xsd_tree_UBL.json".
std::string schema_tree_name(Syntax syntax);

struct SchemaTreeMissing : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct SchemaChild {
    std::string name; // with its prefix: "cac:Party"
    std::string type; // "PartyType"; for `children_of`
};

// The order of the elements of an invoice.
//
//     const auto order = SchemaOrder::load(artefacts, Syntax::UBL);
//     for (const auto& child : order->children_of(order->root().type))
class SchemaOrder {
public:
    // Read once and again when the file has changed. Throws SchemaTreeMissing, and std::runtime_error for a
    // file that is no such tree.
    static std::shared_ptr<const SchemaOrder> load(const std::filesystem::path& artefacts, Syntax syntax);
    // The same from the schema itself, which for CII takes no longer than reading a tree.
    static std::shared_ptr<const SchemaOrder> of_cii_schema(const std::filesystem::path& xsd);

    const SchemaChild& root() const { return root_; }
    // Empty for an element that holds only a value.
    std::span<const SchemaChild> children_of(std::string_view type) const;

    // Prefix and namespace.
    const std::map<std::string, std::string>& namespaces() const { return namespaces_; }
    const std::string& bundle_id() const { return bundle_id_; }
    const std::string& syntax() const { return syntax_; }
    size_t total_elements() const { return total_elements_; }
    // The schema itself, to check a document against.
    const std::filesystem::path& schema() const { return schema_; }

private:
    friend class TreeReader;

    SchemaChild root_;
    std::map<std::string, std::vector<SchemaChild>, std::less<>> types_;
    std::map<std::string, std::string> namespaces_;
    std::string bundle_id_;
    std::string syntax_;
    size_t total_elements_ = 0;
    std::filesystem::path schema_;
};

// The prefixes that every tree of CII must name, with their namespaces.
std::map<std::string, std::string> cii_namespaces();

// The schema of the invoice in a bundle; throws std::runtime_error when there is none.
std::filesystem::path find_invoice_xsd(const BundleFiles& bundle, Syntax syntax);

struct SchemaTreeSummary {
    std::filesystem::path schema;
    size_t complex_types = 0;
    size_t global_elements = 0;
    size_t top_level = 0;
    size_t total = 0;
    std::uintmax_t bytes = 0;
};

// Builds the tree from the bundle's schema and writes it.
SchemaTreeSummary write_schema_tree(const BundleFiles& bundle, const std::string& bundle_id, Syntax syntax,
    const std::filesystem::path& artefacts);

}
