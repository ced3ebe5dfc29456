#pragma once

#include "einvoice/zugferd/pack_files.h"

namespace orvedo::einvoice {

struct PackSummary {
    std::filesystem::path pack_file;
    size_t profile_count = 0;
    size_t payload_file_count = 0;
    size_t zip_file_count = 0; // in the information package
    std::string source_version;
    std::string source_display_label;
};

// Makes a profile pack of the official ZUGFeRD information package: copies schemas and rules unchanged,
// describes them and records their digests. The same package always gives the same pack but for its time.
// Throws PackError. Takes seconds: run it on a worker.
PackSummary build_from_infopaket_zip(const std::filesystem::path& infopaket_zip,
    const std::filesystem::path& out_profilepack_zip, const std::string& pack_version,
    const std::string& source_version = {});

}
