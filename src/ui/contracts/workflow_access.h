#pragma once

namespace orvedo::ui {

// What other tabs ask of the tab "Workflow"; its widget implements it.
class WorkflowAccess {
public:
    static constexpr const char* MISSING = "Workflow-Tab ist nicht verfügbar.";

    virtual ~WorkflowAccess() = default;

    // Makes the next document of a series that is due, and opens it when the series wants that.
    virtual void draft_series(long long series_id) = 0;
};

}
