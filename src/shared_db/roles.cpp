/*
 * Answers questions about roles and about the login held in an AuthContext. The role checks share
 * one table: a name is looked up there, and its rank or its flag decides.
 */
#include "shared_db/roles.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::shared_db {

namespace {

struct Role {
    std::string_view name;
    int rank;
    bool can_be_given;
};

// Approvers are asked for, but nobody is one: only an administrator ranks high enough.
constexpr Role ROLES[] = {
    {"viewer", 10, true},
    {"editor", 20, true},
    {"approver", 25, false},
    {"admin", 30, true},
};

const Role* find_role(std::string_view name)
{
    const auto* role = std::ranges::find(ROLES, name, &Role::name);
    return role == std::end(ROLES) ? nullptr : role;
}

}

bool is_valid_role(std::string_view role)
{
    const auto* found = find_role(role);
    return found && found->can_be_given;
}

bool meets_role(std::string_view role, std::string_view min_role)
{
    // Only the wanted role is trimmed and lower-cased; `role` must match the table exactly.
    const auto wanted = to_lower(trimmed(min_role));
    if (wanted.empty())
        return true;
    const auto* needed = find_role(wanted);
    const auto* has = find_role(role);
    // An editor, 20, passes where a viewer, 10, is wanted, and not where an admin, 30, is.
    return needed && has && has->rank >= needed->rank;
}

// A path alone says nothing: who has left a shared database may still have it in the settings.
std::string get_effective_role(bool has_several_users, const database::AuthContext& auth)
{
    const bool is_team_mode
        = auth.mode == SHARED_SINGLE_WRITER || auth.mode == SHARED_TEAM || auth.mode == TEAM_CHECKOUT_MODE;
    return has_several_users || auth.user_management_enabled || is_team_mode ? auth.role : "admin";
}

void clear_login(database::AuthContext& auth)
{
    // Copies back only what is kept: a new field of AuthContext is forgotten at logout unless it
    // is added here.
    database::AuthContext empty;
    empty.mode = auth.mode;
    empty.user_management_enabled = auth.user_management_enabled;
    empty.shared_db_path = auth.shared_db_path;
    auth = std::move(empty);
}

std::string shown_name(const database::AuthContext& auth)
{
    return auth.display_name.empty() ? auth.user_name : auth.display_name;
}

}
