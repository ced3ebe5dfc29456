#pragma once

#include "foundation/json.h"
#include "ui/widgets/look/tone.h"

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace orvedo::ui {

enum class Anchor { left, center, right };

// One column of a list. A row is a JSON object; the column shows its member `id`.
struct ColumnDef {
    std::string id;
    std::string label;
    int width = 0; // as the user dragged it; until then its texts decide
    int min_width = 40; // the least to which it can be dragged
    Anchor anchor = Anchor::left;
    bool sortable = true;
    bool hideable = true;
    bool stretch = false;
    bool is_main = false; // what the list is read for: gets its share of the width first
    bool is_second = false; // is in sight before the others, when there is room beside the main ones
    std::function<std::string(const Json& value)> formatter; // the text to show
    std::function<Json(const Json& row)> sort_accessor; // the value to sort by
    std::function<Tone(const Json& row)> chip; // the cell stands in a coloured chip, as a status does
    std::function<Tone(const Json& row)> mark; // the cell's text takes that colour
};

struct FilterChoice {
    Json value; // null, "", false, "ALL" and "Alle" let every row pass
    std::string label;
};

// One control of the filter bar. It compares the member `id` of each row with the chosen value; a row that
// several entries find has an array there.
struct FilterDef {
    enum class Kind { dropdown, checkbox };

    std::string id;
    std::string label; // with its colon
    Kind kind = Kind::dropdown;
    std::vector<FilterChoice> values;
};

using FilterState = std::map<std::string, Json>;

// Which columns a user sees, in which order. Owners may store it.
struct ColumnLayout {
    std::vector<std::string> column_order;
    std::vector<std::string> hidden_columns;

    bool operator==(const ColumnLayout&) const = default;
};

}
