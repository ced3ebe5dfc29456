#pragma once

#include <QString>

namespace orvedo::ui {

// What other tabs ask of the tab "Workflow"; its widget implements it.
class WorkflowAccess {
public:
    static constexpr const char* MISSING = "Workflow-Tab ist nicht verfügbar.";

    virtual ~WorkflowAccess() = default;

    // Moves a stored document to another status, when its lifecycle and the user's rights allow it. True when
    // it is stored; otherwise the user has been told why not.
    virtual bool change_status_for_document(
        const QString& doc_type, const QString& doc_id, const QString& current, const QString& target)
        = 0;
    // Makes the next document of a series that is due, and opens it when the series wants that.
    virtual void draft_series(long long /*series_id*/) { }
};

}
