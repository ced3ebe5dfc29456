#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/mode/shared_services.h"

namespace orvedo::ui {

// The local copy from which lists of stored documents are read. None on the own database and on the working
// copy of a team checkout, which has changes that the copy does not know.
inline std::shared_ptr<shared_db::SharedCacheService> list_cache(AppContext& app)
{
    const auto state = app.multi_user_state();
    auto* services = app.shared_services();
    const bool applies = services && state && state->shared_db_enabled
        && state->operating_mode != TEAM_CHECKOUT_MODE && state->operating_mode != TEAM_SERVICE_MODE;
    return applies ? services->read_cache() : nullptr;
}

}
