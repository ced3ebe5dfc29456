#pragma once

#include <string>

namespace orvedo::database {

// Asked before every write. A refusal has already told the user why.
class WriteGuard {
public:
    virtual ~WriteGuard() = default;
    virtual bool ensure_shared_db_write_allowed(const std::string& action_label) = 0;
};

}
