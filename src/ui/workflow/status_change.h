#pragma once

#include <string>

class QWidget;

namespace orvedo::ui {

class AppContext;

struct StatusChange {
    std::string doc_type;
    std::string doc_id;
    std::string from;
    std::string to;
};

// Moves a stored document to another status, when its lifecycle and the user's rights allow it. True when it
// is stored with that status; otherwise the user has been told why not.
bool change_status(AppContext& app, const StatusChange& change, QWidget* window);

}
