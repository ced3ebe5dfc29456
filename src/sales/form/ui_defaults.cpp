/*
 * Fills the gaps of a collected form on a copy, so the caller's record stays unchanged and values
 * already present are kept.
 */
#include "sales/form/ui_defaults.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/form/sales_logic.h"

namespace orvedo::sales {

Json apply_defaults(const Json& ui_data, const std::string& doc_type)
{
    auto data = ui_data;
    set_if_missing(data, "currency", SalesLogic::DEFAULT_CURRENCY);
    set_if_missing(data, "profile", SalesLogic::DEFAULT_PROFILE);
    set_if_missing(data, "status", DocumentStatus::DRAFT);
    for (const auto* block : {"seller", "buyer", "texts", "dates", "reference", "settings"})
        set_if_missing(data, block, Json::object());
    set_if_missing(data, "lines", Json::array());

    auto& dates = ensure_object(data, "dates");
    set_if_missing(dates, "issue", to_iso(today()));
    // The type is compared in upper case, so small letters count too; an offer without an end date
    // gets empty text, not a calculated day.
    if (to_upper(doc_type) == DocumentType::OFFER && is_unset(get(dates, "valid_until")))
        dates["valid_until"] = "";
    return data;
}

}
