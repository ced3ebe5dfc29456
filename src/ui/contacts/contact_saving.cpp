/*
 * Writes a contact from the dialog to the store and answers what has to be known beforehand.
 * save_contact() finds out who holds the number, refuses if that is another contact, and otherwise
 * merges the input with the stored row and writes it; an empty string means saved, any other is
 * the reason for the user. It does not look for duplicates or ask about them: that is up to the
 * caller, by way of duplicate_reasons().
 */
#include "ui/contacts/contact_saving.h"

#include "database/store_sql.h"
#include "einvoice/incoming/incoming_documents.h"
#include "foundation/log.h"

#include <fmt/format.h>

namespace orvedo::ui {

using parties::Customer;
using parties::Vendor;

namespace {

const Logger LOG("contacts_tab");

std::string taken_by(const std::string& number, const std::string& name, bool archived)
{
    return fmt::format("Die Nummer {} gehört bereits zu „{}“{}.\n\nEs wurde nichts gespeichert.", number,
        name, archived ? " (archiviert)" : "");
}

std::vector<std::string> to_reasons(const parties::Similar& similar)
{
    // Several reasons can apply at once, and each gets its own line of text.
    std::vector<std::string> reasons;
    if (similar.name_zip)
        reasons.emplace_back("Name + PLZ bereits vorhanden");
    if (similar.email)
        reasons.emplace_back("E-Mail bereits vorhanden");
    if (similar.vat_id)
        reasons.emplace_back("USt-ID bereits vorhanden");
    return reasons;
}

std::span<const parties::TextField<Customer>> fields_of(const Customer&)
{
    return parties::customer_columns();
}
std::span<const parties::TextField<Vendor>> fields_of(const Vendor&)
{
    return parties::vendor_fields();
}

// Somebody else may have changed the contact while the dialog was open: only what was typed there replaces
// his data.
template <class Record>
Record keep_changes_of_others(const std::optional<Record>& stored, const Record* before, const Record& typed)
{
    // Both states are needed to tell what was typed. For a new contact, or when the row is gone,
    // the input is taken whole.
    return stored && before ? parties::changes_on(*stored, *before, typed, fields_of(typed)) : typed;
}

// A failed look for duplicates keeps nobody from saving.
template <class Look>
std::vector<std::string> look_for_duplicates(Look look)
{
    // After a failure the result is empty, just as when no duplicate was found; only the log tells
    // the two apart.
    try {
        return to_reasons(look());
    } catch (const std::exception& error) {
        LOG.warning("KontakteTab: Dublettenprüfung fehlgeschlagen: {}", error.what());
        return {};
    }
}

}

std::string save_contact(const database::SQLiteStore& store, const Customer* before, const Customer& customer)
{
    // Looking up the number and writing share one transaction, so that the answer still holds when
    // the row is written.
    return database::in_transaction(store, [&](SQLite::Database& db) -> std::string {
        const auto& number = customer.customer_number;
        auto stored = database::first(parties::read_customers(db, {number}));
        // A new contact is refused by any holder of the number, a changed one only by a holder
        // with another id. If contact 5 takes a number that contact 8 has, nothing is written; if
        // it keeps its own, the holder is contact 5 itself.
        if (stored && !(before && before->id == stored->id))
            return taken_by(number, stored->name, parties::is_archived_customer(db, number));
        // Nobody holds the number, yet the contact exists, so its number was changed. The id still
        // finds the row, which is then passed on as the former state.
        if (!stored && before)
            stored = parties::read_customer(db, before->id);
        parties::write_customer(
            db, keep_changes_of_others(stored, before, customer), stored ? &*stored : nullptr);
        return {};
    });
}

std::string save_contact(const database::SQLiteStore& store, const Vendor* before, const Vendor& vendor)
{
    return database::in_transaction(store, [&](SQLite::Database& db) -> std::string {
        const auto& number = vendor.vendor_number;
        auto stored = database::first(parties::read_vendors(db, {number}));
        // An archived vendor keeps its number, so it refuses others too; the message then says
        // that he is archived.
        if (stored && !(before && before->id == stored->id))
            return taken_by(number, stored->name, stored->is_deleted);
        if (!stored && before)
            stored = parties::read_vendor(db, before->id);
        const auto kept = keep_changes_of_others(stored, before, vendor);
        // Compared after merging, since the merged number is the one that gets written.
        // Renumbering belongs to the same transaction as the vendor, so that the two do not drift
        // apart.
        if (stored && stored->vendor_number != kept.vendor_number)
            einvoice::renumber_vendor(db, stored->vendor_number, kept.vendor_number);
        parties::write_vendor(db, kept, stored ? &*stored : nullptr);
        return {};
    });
}

bool is_archived(const database::SQLiteStore& store, parties::ContactType type, const std::string& number)
{
    auto db = store.conn();
    if (type == parties::ContactType::customer)
        return parties::is_archived_customer(db, number);
    const auto vendor = database::first(parties::read_vendors(db, {number}));
    // A number that no vendor has counts as not archived.
    return vendor && vendor->is_deleted;
}

std::vector<std::string> duplicate_reasons(
    const database::SQLiteStore& store, const Customer* before, const Customer& customer)
{
    return look_for_duplicates([&] {
        return parties::Customers(store).exists_similar_customer({.name = customer.name,
            .zip_code = customer.zip,
            .email = customer.email,
            .vat_id = customer.vat_id,
            .exclude_number = (before ? *before : customer).customer_number,
            .exclude_id = before ? before->id : ""});
    });
}

std::vector<std::string> duplicate_reasons(
    const database::SQLiteStore& store, const Vendor* before, const Vendor& vendor)
{
    return look_for_duplicates([&] {
        return parties::Vendors(store).exists_similar_vendor({.name = vendor.name,
            .zip_code = vendor.postcode,
            .email = vendor.contact_email,
            .vat_id = vendor.vat_id,
            .exclude_number = (before ? *before : vendor).vendor_number,
            .exclude_id = before ? std::to_string(before->id) : ""});
    });
}

}
