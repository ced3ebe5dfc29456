/*
 * Builds a pack from the ZUGFeRD archive in the scratch folder, installs it and then activates it,
 * in this order because activation needs the id that the installation returns.
 */
#pragma once

#include "einvoice/zugferd/pack_builder.h"
#include "einvoice/zugferd/pack_store.h"
#include "support/app_data.h"

namespace orvedo::test {

// Installs the official ZUGFeRD package; nothing without the standards data.
inline std::optional<einvoice::PackInfo> install_official_pack(const std::filesystem::path& scratch)
{
    const auto package = standards_data("zugferd/ZF24_DE.zip");
    if (package.empty())
        return std::nullopt;
    einvoice::ZugferdPackManager packs;
    const auto pack = einvoice::build_from_infopaket_zip(package, scratch / "pack.zip", "1.0.0");
    return packs.activate_pack(packs.install_pack(pack.pack_file).pack_id);
}

}
