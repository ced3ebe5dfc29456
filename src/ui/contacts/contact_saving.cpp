#include "ui/contacts/contact_saving.h"

#include "database/store_sql.h"
#include "foundation/log.h"
#include "foundation/text.h"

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
    std::vector<std::string> reasons;
    if (similar.name_zip)
        reasons.emplace_back("Name + PLZ bereits vorhanden");
    if (similar.email)
        reasons.emplace_back("E-Mail bereits vorhanden");
    if (similar.vat_id)
        reasons.emplace_back("USt-ID bereits vorhanden");
    return reasons;
}

// A failed look for duplicates keeps nobody from saving.
template <class Look>
std::vector<std::string> look_for_duplicates(Look look)
{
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
    return database::in_transaction(store, [&](SQLite::Database& db) -> std::string {
        const auto& number = customer.customer_number;
        const auto holder = database::first(parties::read_customers(db, {number}));
        if (holder && !(before && before->customer_number == number))
            return taken_by(number, holder->name, parties::is_archived_customer(db, number));
        const bool receives_number = before && trimmed(before->customer_number).empty();
        if (receives_number)
            parties::number_customer(db, before->name, number);
        parties::write_customer(db, customer, receives_number ? before : holder ? &*holder : nullptr);
        return {};
    });
}

std::string save_contact(const database::SQLiteStore& store, const Vendor* before, const Vendor& vendor)
{
    return database::in_transaction(store, [&](SQLite::Database& db) -> std::string {
        const auto& number = vendor.vendor_number;
        const auto holder = database::first(parties::read_vendors(db, {number}));
        if (holder && !(before && before->vendor_number == number))
            return taken_by(number, holder->name, holder->is_deleted);
        parties::write_vendor(db, vendor, holder ? &*holder : nullptr);
        return {};
    });
}

bool is_archived(const database::SQLiteStore& store, parties::ContactType type, const std::string& number)
{
    auto db = store.conn();
    if (type == parties::ContactType::customer)
        return parties::is_archived_customer(db, number);
    const auto vendor = database::first(parties::read_vendors(db, {number}));
    return vendor && vendor->is_deleted;
}

std::vector<std::string> duplicate_reasons(const database::SQLiteStore& store, const Customer& customer)
{
    return look_for_duplicates([&] {
        return parties::Customers(store).exists_similar_customer({.name = customer.name,
            .zip_code = customer.zip,
            .email = customer.email,
            .vat_id = customer.vat_id,
            .exclude_number = customer.customer_number});
    });
}

std::vector<std::string> duplicate_reasons(const database::SQLiteStore& store, const Vendor& vendor)
{
    return look_for_duplicates([&] {
        return parties::Vendors(store).exists_similar_vendor({.name = vendor.name,
            .zip_code = vendor.postcode,
            .email = vendor.contact_email,
            .vat_id = vendor.vat_id,
            .exclude_number = vendor.vendor_number});
    });
}

}
