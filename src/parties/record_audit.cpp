/*
 * Turns a saved record's JSON before and after into one audit event and hands it on. Both
 * `audit_saved_record` overloads share `saved_record_event`; one emits through the store, the
 * other appends on the connection it is given. Companies go through the store overload, and only
 * when their audited fields differ.
 */
#include "parties/record_audit.h"

#include "database/audit.h"
#include "foundation/text.h"
#include "platform/identity.h"

#include <fmt/format.h>

namespace orvedo::parties {

namespace {

database::AuditEvent saved_record_event(
    const std::string& kind, const std::string& number, const Json& before, const Json& after)
{
    database::AuditEvent event;
    // A null `before` marks a new record: kind "vendor" gives "masterdata_vendor_created",
    // otherwise "masterdata_vendor_updated".
    event.action = fmt::format("masterdata_{}_{}", kind, before.is_null() ? "created" : "updated");
    event.entity = kind;
    event.entity_id = trimmed(number);
    event.details
        = {{"entity", kind}, {"field_count", database::count_non_empty_fields(after, {kind + "_number"})}};
    const auto changed = database::diff_mapping_fields(
        before, after, {"id", "created_at", "is_deleted", "updated_at", "customer_id"});
    // `field_names` is left out, not stored empty, when the diff finds nothing.
    if (!changed.empty())
        event.details["field_names"] = changed;
    return event;
}

Json audited_fields(const Company& company)
{
    return {{"name", company.name}, {"iban", company.iban}, {"tax_number", company.tax_no},
        {"vat_id", company.vat_id}};
}

}

void audit_saved_record(const database::SQLiteStore& store, const std::string& kind,
    const std::string& number, const Json& before, const Json& after)
{
    const auto event = saved_record_event(kind, number, before, after);
    database::emit_business_audit(
        store.db_path(), event.action, event.entity, event.entity_id, event.details);
}

void audit_saved_record(SQLite::Database& db, const std::string& kind, const std::string& number,
    const Json& before, const Json& after)
{
    // A blank number ends the call before anything is built or written.
    if (trimmed(number).empty())
        return;
    auto event = saved_record_event(kind, number, before, after);
    static const auto user = platform::user_name(); // looked up once: imports store thousands of records
    event.os_user = user;
    database::append_audit_event(db, event);
}

void audit_saved_company(
    const database::SQLiteStore& store, const std::optional<Company>& before, const Company& after)
{
    // The null `Json` for a missing `before` is what makes the event "created".
    const auto former = before ? audited_fields(*before) : Json();
    const auto present = audited_fields(after);
    // A company has its name in place of a number, so that becomes the `entity_id`.
    if (!database::diff_mapping_fields(former, present).empty())
        audit_saved_record(store, "company", after.name, former, present);
}

}
