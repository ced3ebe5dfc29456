#pragma once

#include "foundation/json.h"
#include "parties/customers.h"

#include <deque>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::sales {

// All stored customers, archived ones too: whom each of many documents means. Throws when they cannot be
// read.
class KnownCustomers {
public:
    explicit KnownCustomers(const database::SQLiteStore& store);

    parties::Customer& add(const parties::Customer& customer);
    const std::deque<parties::Customer>& all() const { return customers_; } // active ones first
    size_t count(const std::string& number) const; // of those who have it
    // False when a document has to say more than its number, since he has none, others had the same or he
    // has another one now.
    bool is_told_by(const std::string& number) const;
    // His number; with his row in the database where he has none, or where others have it too: "#17".
    std::string id_of(const parties::Customer& customer) const;

    // By what a document says; its buyer's address decides where number or name are not enough. Null for
    // nobody.
    parties::Customer* find(const std::string& number, const std::string& name, const Json& buyer);

private:
    using Customers = std::unordered_map<std::string, std::vector<parties::Customer*>>;

    std::deque<parties::Customer> customers_;
    Customers by_number_; // those they had once, too
    Customers by_name_; // the same
};

// A document's buyer as he would be stored.
parties::Customer customer_of(const Json& buyer);

}
