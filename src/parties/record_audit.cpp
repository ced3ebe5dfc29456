#include "parties/record_audit.h"

#include "database/audit.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::parties {

void audit_saved_record(const database::SQLiteStore& store, const std::string& kind,
    const std::string& number, const Json& before, const Json& after)
{
    Json details
        = {{"entity", kind}, {"field_count", database::count_non_empty_fields(after, {kind + "_number"})}};
    const auto changed = database::diff_mapping_fields(
        before, after, {"id", "created_at", "is_deleted", "updated_at", "customer_id"});
    if (!changed.empty())
        details["field_names"] = changed;
    const auto action = fmt::format("masterdata_{}_{}", kind, before.is_null() ? "created" : "updated");
    database::emit_business_audit(store.db_path(), action, kind, trimmed(number), details);
}

}
