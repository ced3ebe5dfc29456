/*
 * Puts the data of a ZUGFeRD pack into short texts for display and a longer one for diagnosis.
 * Label and summary share display_of, so they name a pack alike.
 */
#include "ui/einvoice/tools/pack_texts.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr size_t SHOWN_OF_ID = 8;

std::string display_of(const einvoice::PackInfo& pack)
{
    // The pack's own display text wins; without it the version and the source are put together,
    // with the source version when the source has no display text.
    return text_or(pack.pack_display,
        fmt::format(
            "v{} · Quelle: {}", pack.pack_version, text_or(pack.source_display, pack.source_version)));
}

}

std::string short_pack_id(const std::string& pack_id)
{
    if (pack_id.empty())
        return std::string(SHOWN_OF_ID, '-');
    // The end of the id is shown: "abcdef123456" becomes "ef123456". An empty id gives eight
    // dashes.
    return pack_id.size() <= SHOWN_OF_ID ? pack_id : pack_id.substr(pack_id.size() - SHOWN_OF_ID);
}

std::string pack_label(const einvoice::PackInfo& pack)
{
    return fmt::format(
        "{} · {} Profile (…{})", display_of(pack), pack.profile_count, short_pack_id(pack.pack_id));
}

std::string pack_summary(const einvoice::PackInfo& pack)
{
    return fmt::format("ZUGFeRD-Pack aktiv: {} · {} Profile", display_of(pack), pack.profile_count);
}

std::string pack_diagnosis(const einvoice::PackInfo& pack, const std::filesystem::path& packs_root)
{
    // Gives the full id, not the short one, so that packs with the same ending can be told apart.
    return fmt::format("pack_id={}\npack_version={}\nsource_version={}\nsource_display={}\n"
                       "source_publication={}\nprofile_count={}\npacks_root={}",
        pack.pack_id, pack.pack_version, pack.source_version, pack.source_display,
        get(pack.descriptor, "source_publication").dump(), pack.profile_count, from_path(packs_root));
}

}
