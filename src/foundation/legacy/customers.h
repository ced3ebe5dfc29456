#pragma once

// Called by nothing yet: the program keeps customers by `parties/customers.h`.

#include "foundation/json.h"

#include <functional>
#include <string_view>

// Customers as the oldest versions keep them: a list "kunden" in their configuration record, and beside it a
// file with those that were deleted.
namespace orvedo {

// Stores the configuration record; throws when it cannot.
using SaveLegacyConfig = std::function<void(const Json& config)>;

// Every change is saved at once. Names are compared as they are written, without blanks at both ends.
class CustomerManager {
public:
    CustomerManager(Json config, SaveLegacyConfig save_config);

    // Takes the place of the customer with this name, in any case, and number. Answers the configuration, as
    // the others do.
    const Json& persist(const Json& customer);
    // All customers of that name move to the deleted ones, or back from there.
    const Json& remove(std::string_view name);
    const Json& restore(std::string_view name);

    // {"kunden": […]}, without any when the file cannot be read.
    static Json load_deleted();

private:
    Json config_;
    SaveLegacyConfig save_config_;
};

}
