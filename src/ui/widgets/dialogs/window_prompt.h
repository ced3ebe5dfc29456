/*
 * Implements the prompt interface of the services on top of widgets, so that they can ask the user
 * without knowing Qt.
 */
#pragma once

#include "sales/store/user_prompt.h"

#include <optional>

class QWidget;

namespace orvedo::ui {

// Asks what services want to know in the program's own dialogs.
class WindowPrompt final : public sales::UserPrompt {
public:
    explicit WindowPrompt(QWidget* parent) : parent_(parent) { }

    void info(const std::string& title, const std::string& message) override;
    void warning(const std::string& title, const std::string& message) override;
    void error(const std::string& title, const std::string& message) override;
    bool confirm(const std::string& title, const std::string& message) override;
    std::optional<std::filesystem::path> choose_save_file(const std::string& title,
        const std::filesystem::path& suggestion, const std::string& filter) override;

private:
    // Not owned. It has to outlive the prompt, since every call passes it on as the parent.
    QWidget* parent_;
};

}
