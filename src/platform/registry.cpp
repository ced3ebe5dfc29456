/*
 * Keeps the one registry that the whole program shares, made by the system's own factory on first
 * use and exchangeable afterwards.
 */
#include "platform/registry.h"

namespace orvedo::platform {

std::unique_ptr<Registry> make_system_registry();

namespace {

std::shared_ptr<Registry>& current()
{
    static std::shared_ptr<Registry> in_use = make_system_registry();
    return in_use;
}

}

Registry& registry()
{
    return *current();
}

// A reference taken from registry() earlier dangles once the old object has lost its last owner.
void use_registry(std::shared_ptr<Registry> replacement)
{
    current() = std::move(replacement);
}

}
