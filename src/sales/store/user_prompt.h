#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace orvedo::sales {

// Questions and messages of services that know no widget. Each call returns when the user has answered.
class UserPrompt {
public:
    virtual ~UserPrompt() = default;

    virtual void info(const std::string& title, const std::string& message) = 0;
    virtual void warning(const std::string& title, const std::string& message) = 0;
    virtual void error(const std::string& title, const std::string& message) = 0;
    virtual bool confirm(const std::string& title, const std::string& message) = 0;

    // Called by nothing yet.
    // Nothing when the user cancels.
    virtual std::optional<std::filesystem::path> choose_save_file(
        const std::string& title, const std::filesystem::path& suggestion, const std::string& filter)
        = 0;
};

}
