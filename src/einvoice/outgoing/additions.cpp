/*
 * Carries the values that may still be entered for an issued invoice between the open form, a flat
 * record keyed by path, the document and the table `einvoice_additions`. Each direction loops over
 * `ADDITION_FIELDS`, so a new row there is picked up by all of them. `save` compares the stored
 * record with the new one and writes only when a field differs.
 */
#include "einvoice/outgoing/additions.h"

#include "database/audit.h"
#include "database/store_sql.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"

namespace orvedo::einvoice {

namespace {

// Gives a reference to the string itself, so the same lookup reads from const forms and writes to
// mutable ones. `of_buyer` is followed without a test: each field must set one of its three
// members.
template <class Form, class Parties>
auto& value_in(const AdditionField& field, Form& form, Parties& parties)
{
    return field.in_form  ? form.*field.in_form
        : field.of_seller ? parties.company.*field.of_seller
                          : parties.buyer.*field.of_buyer;
}

Json read(SQLite::Database& db, const std::string& document_number)
{
    const auto text = database::query_value(
        db, "SELECT values_json FROM einvoice_additions WHERE document_number = ?", {document_number});
    // Text that does not parse to an object counts as no additions.
    const auto values = parse_json(as_text(text));
    return values && values->is_object() ? *values : Json::object();
}

// A value that was never entered is an empty one.
Json complete(const Json& additions)
{
    // Both sides of the comparison get the same keys, so a path missing on one side and empty on
    // the other is no change.
    auto values = Json::object();
    for (const auto& field : ADDITION_FIELDS)
        values[field.path] = as_text(get(additions, field.path));
    return values;
}

}

Json additions_of(const sales::EditorForm& form, const sales::PartyForms& parties)
{
    auto additions = Json::object();
    // Empty fields are recorded too: laid over later, they clear what stood there.
    for (const auto& field : ADDITION_FIELDS)
        additions[field.path] = trimmed(value_in(field, form, parties));
    return additions;
}

void lay_over(const Json& additions, sales::EditorForm& form, sales::PartyForms& parties)
{
    // Only a missing path leaves the form as it is; an empty value overwrites.
    for (const auto& field : ADDITION_FIELDS)
        if (const auto value = additions.find(field.path); value != additions.end())
            value_in(field, form, parties) = as_text(*value);
}

Json with_additions(Json document, const Json& additions)
{
    for (const auto& field : ADDITION_FIELDS)
        if (const auto value = additions.find(field.path); value != additions.end()) {
            set_path(document, field.path, *value);
            // `in_form` is set for BT-10 alone. A second form field would also end up in
            // `invoice.buyer_reference`.
            if (field.in_form) // documents carry the reference twice
                set_path(document, "invoice.buyer_reference", *value);
        }
    return document;
}

Json EInvoiceAdditions::load(const std::string& document_number) const
{
    auto db = store_.conn();
    return read(db, trimmed(document_number));
}

void EInvoiceAdditions::save(const std::string& document_number, const Json& additions)
{
    const auto number = trimmed(document_number);
    if (number.empty())
        throw database::StoreError(
            "Die Rechnung hat noch keine Nummer. Bitte tragen Sie im Dokumenteditor eine ein "
            "und speichern Sie die Rechnung.");
    // Comparison, row and audit event share one transaction, so that a change and its trace are
    // kept together.
    database::in_transaction(store_, [&](SQLite::Database& db) {
        const auto changed = database::diff_mapping_fields(complete(read(db, number)), complete(additions));
        if (changed.empty())
            return;
        // The new record replaces the old one whole and is not merged: a path left out of
        // `additions` is lost.
        database::execute(db,
            "INSERT INTO einvoice_additions (document_number, values_json, updated_at) VALUES (?, ?, ?)"
            " ON CONFLICT (document_number) DO UPDATE SET values_json = excluded.values_json,"
            " updated_at = excluded.updated_at",
            {number, to_compact_json(additions), utc_now_iso()});
        database::append_audit_event(db,
            {.action = "einvoice_additions_changed",
                .entity = "invoice",
                .entity_id = number,
                .os_user = platform::user_name(),
                .details = {{"changed_fields", changed}}});
    });
}

}
