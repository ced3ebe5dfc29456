#pragma once

#include "database/store.h"
#include "parties/customer.h"
#include "parties/party_list.h"
#include "parties/similar.h"

#include <optional>
#include <unordered_map>
#include <vector>

namespace orvedo::parties {

PartyKey key_of(const Customer& customer);
// His `country_code`. Older versions fill `country` alone, and the code then says DE of everybody.
std::string stored_country_code(const Customer& customer);
// "Stadt Ulm · Bauamt", for lists that have the city in a column.
std::string name_with_department(const Customer& customer);
// Also when it is written in another way: "Hauptstr. 5" for "Hauptstraße 5".
bool is_same_address(const PartyKey& a, const PartyKey& b);
// By e-mail, telephone or VAT id, while none of them differs. Nothing where they can't be compared.
std::optional<bool> is_reached_alike(const PartyKey& a, const PartyKey& b);
// Some of them differ, and none is the same.
bool is_reached_otherwise(const PartyKey& a, const PartyKey& b);

// For many customers in one transaction of the caller. Each is stored with its row in the audit trail, in
// place of `before`, none for a new one.
std::vector<Customer> read_customers(SQLite::Database& db, const std::vector<std::string>& customer_numbers);
std::optional<Customer> read_customer(SQLite::Database& db, const std::string& id);
void write_customer(SQLite::Database& db, const Customer& customer, const Customer* before);
bool is_archived_customer(SQLite::Database& db, const std::string& customer_number);

// The stored customers. Those that were deleted stay in the archive.
class Customers {
public:
    explicit Customers(const database::SQLiteStore& store) : store_(store) { }

    // Replaces the customer of that row, else of that number; one who has neither is new. Answers the row.
    std::string upsert_customer(const Customer& customer);

    // Archived ones, too.
    std::optional<Customer> find_customer(const std::string& customer_number) const;
    // His number and the former ones that nobody has today: older documents name him by those.
    std::vector<std::string> list_numbers(const std::string& customer_number) const;
    // The one who is meant, archived or not; a key without number finds its row.
    std::optional<Customer> find_meant_customer(const PartyKey& key) const;
    // The same, as long as he isn't archived.
    std::optional<Customer> find_active_customer(const PartyKey& key) const;
    // Those of that name, letter case aside.
    std::vector<Customer> find_namesakes(const std::string& name) const;
    std::vector<Customer> list_customers() const;
    // For lists to choose from; without labels.
    std::vector<PartyEntry> list_customer_names() const;
    Similar exists_similar_customer(const SimilarQuery& query) const;

    // By the row, since not everybody has a number.
    void delete_customer(const Customer& customer);
    void restore_customer(const Customer& customer);
    std::vector<Customer> list_deleted_customers() const;
    std::vector<Customer> list_archived_customers() const { return list_deleted_customers(); }

    // Called by nothing yet: the program takes `list_customers`, and a customer by his row.
    std::vector<Customer> list_active_customers() const { return list_customers(); }
    void delete_customer(const std::string& customer_number);
    void archive_customer(const std::string& customer_number) { delete_customer(customer_number); }
    void restore_customer(const std::string& customer_number);

private:
    const database::SQLiteStore& store_;
};

// How lists of documents name whom they are for, so that namesakes are told apart there, too.
class CustomerLabels {
public:
    explicit CustomerLabels(const database::SQLiteStore& store);

    // "Stadt Ulm · Ulm · Bauamt", or the name as the document has it.
    std::string label(const std::string& customer_number, const std::string& name) const;

private:
    std::unordered_map<std::string, std::string> by_number_;
};

}
