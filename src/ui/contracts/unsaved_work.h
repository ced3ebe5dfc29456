#pragma once

#include "ui/contracts/app_context.h"

namespace orvedo::ui {

// A tab that holds typed work of its own beside the open document.
class UnsavedWork {
public:
    virtual ~UnsavedWork() = default;
    // Asks whether to save it. False when the user wants to stay, or when saving failed.
    virtual bool confirm_leaving(const QString& action_name) = 0;
};

// Before the open document is left. What is still being typed becomes part of it.
bool confirm_leaving_tabs(const AppContext& app, const QString& action_name);

class OpenDocument;
enum class Answer;

// Asks what becomes of the changes to the open document before it is left: yes saves them, no drops them.
Answer ask_about_changes(const OpenDocument& document, const QString& action_name, QWidget* window);

}
