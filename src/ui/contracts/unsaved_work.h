#pragma once

#include "ui/contracts/app_context.h"

namespace orvedo::ui {

// A tab that holds typed work of its own beside the open document.
class UnsavedWork {
public:
    virtual ~UnsavedWork() = default;
    // Asks whether to save it. False when the user wants to stay, or when saving failed.
    virtual bool confirm_leaving(const QString& action_name) = 0;
    // What is typed there goes with the open document; else it stays until the program ends or another
    // database is bound.
    virtual bool is_of_document() const { return false; }
};

// Asks those tabs, of the open document or all others. What is still being typed counts.
bool confirm_leaving_tabs(const AppContext& app, const QString& action_name, bool of_document);
// Before another database is bound or this one is replaced, and before another user works on it: all that is
// typed belongs to it. A document with changes that are given up is closed, so that nobody saves them later.
bool confirm_leaving_database(AppContext& app, const QString& action_name);
// Before this PC works without its team again: says what it lacks then, and how that comes along.
bool confirm_leaving_team(const std::string& team_db, QWidget* parent);

class OpenDocument;
enum class Answer;

// Asks what becomes of the changes to the open document before it is left: yes saves them, no drops them.
Answer ask_about_changes(const OpenDocument& document, const QString& action_name, QWidget* window);

}
