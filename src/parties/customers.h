#pragma once

#include "database/store.h"
#include "parties/record_fields.h"
#include "parties/similar.h"

#include <optional>
#include <vector>

namespace orvedo::parties {

// A buyer. `zip` and `postcode` both hold the postcode: older records know only the first.
struct Customer {
    std::string customer_number;
    std::string name;
    std::string street;
    std::string house_no;
    std::string zip;
    std::string postcode;
    std::string city;
    std::string country = "DE";
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string email;
    std::string phone;
    std::string fax;
    std::string website;
    std::string contact_name;
    std::string contact_email;
    std::string contact_phone;
    std::string address_addition;
    std::string department;
    std::string datev_debtor_number;
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string bank_account_holder;
    std::string bank_iban;
    std::string bank_bic;
    Json extra; // members that other programs added, if any; kept, never stored

    bool operator==(const Customer&) const = default;
};

std::span<const TextField<Customer>> customer_fields();
Customer customer_from_json(const Json& record);
Json to_json(const Customer& customer);

struct CustomerName {
    std::string customer_number;
    std::string name;
};

// For many customers in one transaction of the caller. Each is stored with its row in the audit trail, in
// place of the one that has its number: `before`, none for a free number.
std::vector<Customer> read_customers(SQLite::Database& db, const std::vector<std::string>& customer_numbers);
void write_customer(SQLite::Database& db, const Customer& customer, const Customer* before);
bool is_archived_customer(SQLite::Database& db, const std::string& customer_number);
// The customer of that name who has no number yet receives it.
void number_customer(SQLite::Database& db, const std::string& name, const std::string& customer_number);

// The stored customers. Those that were deleted stay in the archive.
class Customers {
public:
    explicit Customers(const database::SQLiteStore& store) : store_(store) { }

    // Replaces the customer of that number; one without a number replaces the active one of its name.
    void upsert_customer(const Customer& customer);

    std::optional<Customer> find_customer(const std::string& customer_number) const;
    // The first active customer of that name, letter case aside.
    std::optional<Customer> find_customer_by_name(const std::string& name) const;
    std::vector<Customer> list_customers() const;
    std::vector<Customer> list_active_customers() const { return list_customers(); }
    std::vector<CustomerName> list_customer_names() const;
    Similar exists_similar_customer(const SimilarQuery& query) const;

    // By number or name.
    void delete_customer(const std::string& identifier);
    void archive_customer(const std::string& identifier) { delete_customer(identifier); }
    void restore_customer(const std::string& identifier);
    // That one alone: by its number, or by its name among those without a number.
    void delete_customer(const Customer& customer);
    void restore_customer(const Customer& customer);
    std::vector<Customer> list_deleted_customers() const;
    std::vector<Customer> list_archived_customers() const { return list_deleted_customers(); }

private:
    const database::SQLiteStore& store_;
};

}
