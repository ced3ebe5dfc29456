/*
 * Builds column definitions whose lambdas read the rows' JSON by the member names captured at
 * creation.
 */
#include "ui/widgets/lists/shared_columns.h"

#include "foundation/json_access.h"

namespace orvedo::ui {

namespace {

// "CLOSED" and the dash fall through to normal; "STOP" has its own tone.
Tone tone_of(const std::string& code)
{
    if (code == "STOP")
        return Tone::warning;
    return code.starts_with("D") ? Tone::danger : Tone::normal;
}

}

ColumnDef tick_column(const std::string& id, const std::string& label)
{
    ColumnDef column{.id = id, .label = label, .anchor = Anchor::center, .sortable = false};
    // Comparing with true instead of converting lets null or a text count as a dash rather than
    // throw.
    column.formatter = [](const Json& exists) { return exists == true ? "✓" : "—"; };
    column.mark = [id](const Json& row) { return get(row, id) == true ? Tone::success : Tone::normal; };
    return column;
}

ColumnDef dunning_column(const std::string& id, const std::string& order)
{
    ColumnDef column{.id = id, .label = "Mahn", .anchor = Anchor::center};
    column.sort_accessor = [order](const Json& row) { return get(row, order); };
    column.mark = [id](const Json& row) { return tone_of(text_at(row, id)); };
    return column;
}

}
