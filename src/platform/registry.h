#pragma once

#include <memory>
#include <optional>
#include <string>

namespace orvedo::platform {

// Text values of the current user's registry. A system without one reads nothing and stores nothing.
class Registry {
public:
    virtual ~Registry() = default;

    virtual std::optional<std::string> read(const std::string& key, const std::string& name) const = 0;
    virtual bool write(const std::string& key, const std::string& name, const std::string& text) = 0;
    virtual bool remove(const std::string& key, const std::string& name) = 0;
};

Registry& registry();
// Puts another one in its place, for tests; nothing brings the system's own back.
void use_registry(std::shared_ptr<Registry> replacement);

}
