/*
 * Keeps customers in a configuration record held in memory and the deleted ones in a file of their
 * own. A change edits the record, hands it whole to the save callback and answers it. Moving a
 * customer writes the receiving side first and clears the other after it, so a failure in between
 * leaves the customer in both places rather than in neither.
 */
#include "foundation/legacy/customers.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/legacy/core_files.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <system_error>

namespace orvedo {

namespace {

constexpr const char* LIST = "kunden";

void back_up_customers()
{
    auto copy = get_customers_path();
    copy += ".bak_" + file_stamp();
    try {
        platform::copy_file_with_time(get_customers_path(), copy);
    } catch (const std::system_error&) { // there are none yet, or the list itself cannot be written either
    }
}

// Two customers of one name but with different numbers stay apart; when both lack a number, the
// name alone decides.
bool is_same_customer(const Json& a, const Json& b)
{
    return to_lower(trimmed_at(a, "name")) == to_lower(trimmed_at(b, "name"))
        && text_at(a, "customer_number") == text_at(b, "customer_number");
}

// Takes the customers of that name out of the record's list.
Json take_out(Json& record, std::string_view name)
{
    Json taken = Json::array();
    Json kept = Json::array();
    // Case counts here, unlike in is_same_customer: "meier" does not take out "Meier".
    for (const auto& customer : list_at(record, LIST))
        (trimmed_at(customer, "name") == name ? taken : kept).push_back(customer);
    record[LIST] = std::move(kept);
    return taken;
}

void write_deleted(const Json& deleted)
{
    // The caller holds the lock. load_deleted answers an empty list for an unreadable file, and
    // the throw here keeps that list from replacing it.
    prepare_rewrite(get_customers_deleted_path());
    write_json_file(get_customers_deleted_path(), deleted);
}

}

CustomerManager::CustomerManager(Json config, SaveLegacyConfig save_config)
    : config_(std::move(config)), save_config_(std::move(save_config))
{
}

const Json& CustomerManager::persist(const Json& customer)
{
    back_up_customers();
    auto& customers = ensure_list(config_, LIST);
    const auto same = std::find_if(customers.begin(), customers.end(),
        [&](const Json& other) { return is_same_customer(other, customer); });
    if (same == customers.end())
        customers.push_back(customer);
    else
        *same = customer;
    save_config_(config_);
    return config_;
}

const Json& CustomerManager::remove(std::string_view name)
{
    const auto lock = lock_file_changes(get_customers_deleted_path());
    // Worked on as a copy, so config_ is unchanged if the deleted file cannot be written.
    Json remaining = config_;
    const auto taken = take_out(remaining, name);
    if (!taken.empty()) {
        auto deleted = load_deleted();
        for (const auto& customer : taken)
            deleted[LIST].push_back(customer);
        write_deleted(deleted);
    }
    config_ = std::move(remaining);
    save_config_(config_);
    return config_;
}

const Json& CustomerManager::restore(std::string_view name)
{
    const auto lock = lock_file_changes(get_customers_deleted_path());
    auto deleted = load_deleted();
    const auto taken = take_out(deleted, name);
    // persist replaces a customer that is already there, so restoring again after a failure makes
    // no duplicate.
    for (const auto& customer : taken)
        persist(customer);
    if (!taken.empty())
        write_deleted(deleted);
    return config_;
}

Json CustomerManager::load_deleted()
{
    return {{LIST, read_customers(get_customers_deleted_path())}};
}

}
