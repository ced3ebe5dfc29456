/*
 * Holds one process-wide context behind a mutex, so a reader copies either the old or the new one,
 * never a mixture.
 */
#include "foundation/settings/binding_context.h"

#include <mutex>

namespace orvedo {

namespace {

std::mutex mutex;
BindingContext active;

}

BindingContext get_active_context()
{
    const std::lock_guard lock(mutex);
    return active;
}

void publish_active_context(BindingContext context)
{
    // Readers never see an empty mode or origin.
    if (context.operating_mode.empty())
        context.operating_mode = LOCAL_SINGLE;
    if (context.binding_origin.empty())
        context.binding_origin = "runtime_db";
    const std::lock_guard lock(mutex);
    active = std::move(context);
}

}
