/*
 * Stands in for the registry on systems without one: reading finds nothing, and writing or
 * removing reports failure, so the calling code stays the same everywhere.
 */
#include "platform/registry.h"

namespace orvedo::platform {

namespace {

class NoRegistry final : public Registry {
public:
    std::optional<std::string> read(const std::string&, const std::string&) const override { return {}; }
    bool write(const std::string&, const std::string&, const std::string&) override { return false; }
    bool remove(const std::string&, const std::string&) override { return false; }
};

}

std::unique_ptr<Registry> make_system_registry()
{
    return std::make_unique<NoRegistry>();
}

}
