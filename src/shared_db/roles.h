#pragma once

#include "database/multi_user_state.h"

#include <string>
#include <string_view>

namespace orvedo::shared_db {

// Only these can be given to a user.
bool is_valid_role(std::string_view role);

// Whether a role is at least the other one: viewer < editor < approver < admin. Every role satisfies an empty
// requirement, none an unknown one.
bool meets_role(std::string_view role, std::string_view min_role);

// On the own local database everybody may do everything; as soon as several people work on the data, only the
// role of the one who has logged in counts.
std::string get_effective_role(bool has_several_users, const database::AuthContext& auth);

// Forgets the user and keeps the operating mode and the database.
void clear_login(database::AuthContext& auth);
// As his colleagues know him; empty without a login.
std::string shown_name(const database::AuthContext& auth);

}
