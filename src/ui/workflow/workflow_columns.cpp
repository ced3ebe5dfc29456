/*
 * Describes the columns of the workflow list and keeps the user's arrangement of them in the
 * settings. The column ids are the member names of the records from build_rows, so the two must
 * change together. Columns whose shown text would sort badly, or is just a mark, sort by another
 * member of the same record.
 */
#include "ui/workflow/workflow_columns.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "ui/widgets/lists/shared_columns.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

constexpr const char* ORDER_KEY = "ui.workflow.document_list.column_order";
constexpr const char* HIDDEN_KEY = "ui.workflow.document_list.hidden_columns";

// The lambda keeps the bare pointer, so member has to outlive the column; the callers pass string
// literals. As text "1000.00 EUR" would come before "9.50 EUR", while by amount_raw 9.5 comes
// before 1000.
ColumnDef sorted_by(ColumnDef column, const char* member)
{
    column.sort_accessor = [member](const Json& row) { return get(row, member); };
    return column;
}

// What exists beside the document: a mark, or a dash.
ColumnDef mark_column(const char* id, const char* label)
{
    ColumnDef column{.id = id, .label = label, .anchor = Anchor::center};
    // Captured by value, because both lambdas outlive this call. The id "pdf" gives "pdf_sort",
    // which add_marks fills with a count; above 0 the mark gets the success tone.
    const auto sort_member = column.id + "_sort";
    column.sort_accessor = [sort_member](const Json& row) { return get(row, sort_member); };
    column.mark = [sort_member](const Json& row) {
        return number_at(row, sort_member) > 0 ? Tone::success : Tone::normal;
    };
    return column;
}

// Settings may hold anything: a value that is no array gives an empty list, and blank names are
// dropped. Duplicates and unknown ids pass through.
std::vector<std::string> clean(const Json& names)
{
    std::vector<std::string> result;
    if (names.is_array())
        for (const Json& name : names)
            if (auto text = trimmed(as_text(name)); !text.empty())
                result.push_back(std::move(text));
    return result;
}

}

std::vector<ColumnDef> workflow_columns()
{
    ColumnDef status{
        .id = "status", .label = "Status", .anchor = Anchor::center, .hideable = false, .is_main = true};
    // The chip's tone comes from the status code, not from the label in the cell.
    status.chip = [](const Json& row) { return document_status_tone(to_qt(text_at(row, "status_shown"))); };
    return {
        sorted_by({.id = "type", .label = "Typ", .hideable = false}, "doc_type"),
        {.id = "number", .label = "Nummer", .hideable = false, .is_main = true},
        {.id = "customer", .label = "Kunde", .hideable = false, .stretch = true, .is_main = true},
        {.id = "date", .label = "Datum", .is_second = true},
        sorted_by(
            {.id = "amount", .label = "Betrag", .anchor = Anchor::right, .is_main = true}, "amount_raw"),
        sorted_by(std::move(status), "status_shown"),
        mark_column("link", "Link"),
        mark_column("attachments", "Anhänge"),
        mark_column("pdf", "PDF"),
        mark_column("xrxml", "XR-XML"),
        mark_column("zugpdf", "ZUG-PDF/A"),
        mark_column("zugxml", "ZUG-XML"),
        dunning_column("dunning", "dunning_sort"),
        mark_column("series", "Serie"),
    };
}

ColumnLayout load_workflow_columns()
{
    SettingsStore settings(get_config_path());
    return {clean(settings.get_setting(ORDER_KEY)), clean(settings.get_setting(HIDDEN_KEY))};
}

void save_workflow_columns(const ColumnLayout& layout)
{
    try {
        SettingsStore(get_config_path())
            .set_settings({{ORDER_KEY, layout.column_order}, {HIDDEN_KEY, layout.hidden_columns}});
    } catch (const std::system_error& error) {
        // A system error while saving costs the arrangement but not the user's work; other
        // exceptions go on to the caller.
        LOG.warning("Workflow: Spaltenlayout konnte nicht gespeichert werden: {}", error.what());
    }
}

}
