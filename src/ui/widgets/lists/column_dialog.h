#pragma once

#include "ui/widgets/lists/list_rows.h"

#include <QString>
#include <optional>

class QWidget;

namespace orvedo::ui {

// The order and visibility of columns while the user arranges them.
class ColumnChoice {
public:
    ColumnChoice(const ListRows& rows, ColumnLayout layout) : rows_(rows), layout_(std::move(layout)) { }

    const ColumnLayout& layout() const { return layout_; }
    // "[x] Kunde (Pflicht)"
    std::vector<std::string> lines() const;
    // Answers where the line stands afterwards.
    int move(int line, int by);
    // Mandatory columns and the last visible one stay.
    void toggle(int line);
    void reset() { layout_ = rows_.default_layout(); }

private:
    const ColumnDef& column(const std::string& id) const;
    bool is_hidden(const std::string& id) const;

    const ListRows& rows_;
    ColumnLayout layout_;
};

// Nothing when the user cancels.
std::optional<ColumnLayout> ask_column_layout(const ListRows& rows, const QString& title, QWidget* parent);

}
