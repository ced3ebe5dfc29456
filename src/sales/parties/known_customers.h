#pragma once

#include "foundation/json.h"
#include "parties/customers.h"

#include <deque>
#include <optional>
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
    // Whom a document with that number means: whoever has it now, or alone had it once and was called so;
    // null for nobody who is stored. Without an answer its buyer has to tell.
    std::optional<const parties::Customer*> find_without_buyer(
        const std::string& number, const std::string& name) const;
    // Whether the buyer could tell that it means the customer who has the number `own` now.
    bool may_mean(const std::string& own, const std::string& number, const std::string& name) const;
    // His number; with his row in the database where he has none, or where others have it too: "#17".
    std::string id_of(const parties::Customer& customer) const;

    // By what a document says; its buyer's address decides where number or name are not enough. Null for
    // nobody.
    parties::Customer* find(const std::string& number, const std::string& name, const Json& buyer);

private:
    using Index = std::unordered_map<std::string, std::vector<parties::Customer*>>;
    static const std::vector<parties::Customer*>& known(const Index& index, const std::string& key);

    std::deque<parties::Customer> customers_;
    Index by_number_; // also by those that he had once
    Index by_name_; // the same
};

// A document's buyer as he would be stored.
parties::Customer customer_of(const Json& buyer);

}
