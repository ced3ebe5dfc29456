#pragma once

#include "sales/document/position_row.h"
#include "ui/widgets/positions/adjustment_items.h"

#include <QWidget>
#include <functional>
#include <optional>

namespace orvedo::ui {

// Edits the allowances and charges of one line; the table calls it for a row.
class LineAdjustmentEditor {
public:
    virtual ~LineAdjustmentEditor() = default;
    // Shows its dialog and answers the new lists, or the row's own ones when the user cancels.
    virtual Adjustments edit_line_allowances_charges(
        int line_index, std::span<const sales::PositionRow> positions_data)
        = 0;
};

enum class Severity { error, warning, info, neutral };

// The positions of an invoice, offer or order confirmation: one line each, with details on demand.
class PositionsTable final : public QWidget {
    Q_OBJECT

public:
    explicit PositionsTable(QWidget* parent = nullptr, bool compact = true);
    ~PositionsTable() override;

    // After every change of a row's content, of the rows or of their order. Filling the table with many rows
    // calls it once.
    std::function<void()> on_change;
    // After every recalculation of a row.
    std::function<void()> calculation_callback;
    // Not owned; it must outlive the table.
    void set_rabatte_zuschlage_tab(LineAdjustmentEditor* editor);

    int row_count() const;
    void add_row(sales::PositionRow row = {}, bool focus = true);
    void delete_row(int idx);
    void clear(bool add_empty_row = true);
    void move_up(int idx);
    void move_down(int idx);
    void copy_row(int idx);
    void paste_row(int idx);
    void duplicate_row(int idx);
    void set_row_validation_status(
        int row_idx, const QString& message = {}, Severity severity = Severity::error);

    // What the user has typed so far, open detail lines included. `sales/position_row.h` makes document lines
    // and totals of it.
    std::vector<sales::PositionRow> get_data() const;
    // An empty list leaves one empty row.
    void set_data(std::vector<sales::PositionRow> positions);
    // Changes rows where they stand, so that the user can go on typing; `change` answers whether it did.
    void change_rows(const std::function<bool(sales::PositionRow&)>& change);
    bool update_line_allowances_charges(int line_index, const Json& allowances, const Json& charges);

    // Called by nothing yet.
    void set_compact(bool compact);

protected:
    void showEvent(QShowEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;

private:
    class Rows;

    void changed();
    void recalculated();
    void edit_line_allowances_charges(int idx);
    void show_menu(int idx, const QPoint& screen_position);

    Rows* rows_;
    bool compact_;
    std::optional<sales::PositionRow> copied_row_;
    LineAdjustmentEditor* adjustment_editor_ = nullptr;
};

}
