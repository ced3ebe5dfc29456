#pragma once

#include "einvoice/zugferd/pack_store.h"

namespace orvedo::einvoice {

struct ImportedPack {
    PackInfo pack;
    std::filesystem::path pack_file; // the profile pack that was built; it stays
};

// Makes a profile pack of the official information package and installs it, without making it active. Nothing
// is sent or downloaded. Throws PackError. Takes seconds: run it on a worker.
ImportedPack import_infopaket(ZugferdPackManager& packs, const std::filesystem::path& infopaket_zip);

// The version in a package's file name: "2.3.2" in "zugferd_2.3.2_de.zip"; "official-infopaket-zip" without
// one.
std::string guess_source_version(const std::string& file_name);

}
