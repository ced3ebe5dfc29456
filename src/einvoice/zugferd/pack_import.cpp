/*
 * Builds a profile pack from an information package in the data folder, then installs it through
 * the manager; one time stamp serves the file name and pack version.
 */
#include "einvoice/zugferd/pack_import.h"

#include "einvoice/zugferd/pack_builder.h"
#include "foundation/matching.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

namespace orvedo::einvoice {

ImportedPack import_infopaket(ZugferdPackManager& packs, const std::filesystem::path& infopaket_zip)
{
    const auto stamp = replace_all(file_stamp(), "_", "");
    const auto folder = get_data_dir() / "zugferd" / "generated_profilepacks";
    std::filesystem::create_directories(folder);
    const auto pack_file = folder / ("OV_ZUGFERD_ProfilePack_import_" + stamp + ".zip");
    // If building throws, the manager has not been touched.
    build_from_infopaket_zip(infopaket_zip, pack_file, "1.0.0+import" + stamp,
        guess_source_version(from_path(infopaket_zip.filename())));
    return {packs.install_pack(pack_file), pack_file};
}

std::string guess_source_version(const std::string& file_name)
{
    // "zugferd_2.3_1.0.zip" matches "2.3_1.0" and gives "2.3-1.0".
    static const std::regex VERSION(R"(\d+\.\d+(\.\d+)?([-_]\d+\.\d+)?)");
    std::smatch found;
    return finds(file_name, found, VERSION) ? replace_all(found.str(), "_", "-") : "official-infopaket-zip";
}

}
