#include "pdf/letter/specification.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "platform/file.h"

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_renderer");

}

std::filesystem::path specification_folder()
{
    return get_data_dir() / "doc_assets";
}

std::filesystem::path find_specification(const Json& document)
{
    const auto path = to_path(trimmed_at(document, "excel_spec.path"));
    std::error_code error;
    const bool is_own = flag_at(document, "excel_spec.has_spec") && is_inside(path, specification_folder());
    return is_own && std::filesystem::is_regular_file(path, error) ? path : std::filesystem::path();
}

Json specification_page(const Json& document)
{
    const auto path = find_specification(document);
    if (path.empty()) {
        if (flag_at(document, "excel_spec.has_spec"))
            LOG.warning("Das Bild der Spezifikation fehlt: {}", text_at(document, "excel_spec.path"));
        return nullptr;
    }
    const auto content = platform::read_file(path);
    if (!content.ok()) {
        LOG.warning("Das Bild der Spezifikation ist nicht lesbar: {}", content.error);
        return nullptr;
    }
    return {{"title", from_path(path.stem())}, {"image", "data:image/png;base64," + to_base64(content.text)}};
}

}
