#pragma once

#include "database/store.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace orvedo::finance {

// Finds received e-invoices whose file was taken in before, byte for byte, be it as a mere receipt. Equal
// bytes of another type are no duplicate.
class EInvoiceDuplicates {
public:
    // One read of all that was received.
    explicit EInvoiceDuplicates(const database::SQLiteStore& store);

    struct File {
        std::string source_type; // "EINV_XML", "ZUGFERD_PDF" or empty for any other file
        std::string sha256; // empty for a file that cannot be read
    };
    static File examine(const std::filesystem::path& path);

    // The newest document with that content, a receipt before others, or one of this run.
    std::optional<Json> find(const File& file) const;
    // The file was taken in by this run.
    void add(const File& file);

    // The question whether to take the file in once more.
    static std::string question(const std::filesystem::path& path, const File& file, const Json& known);

private:
    std::map<std::pair<std::string, std::string>, Json> known_; // by type and content
};

}
