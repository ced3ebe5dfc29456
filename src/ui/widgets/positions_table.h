#pragma once

#include "foundation/json.h"

#include <QWidget>
#include <functional>
#include <memory>

namespace orvedo::ui {

// Edits the allowances and charges of one line; the table calls it for a row.
class LineAdjustmentEditor {
public:
    struct Adjustments {
        Json allowances = Json::array();
        Json charges = Json::array();
    };

    virtual ~LineAdjustmentEditor() = default;
    // Shows its dialog and answers the new lists, or the row's own ones when the user cancels.
    virtual Adjustments edit_line_allowances_charges(int line_index, const Json& positions_data) = 0;
};

enum class Severity { error, warning, info, neutral };

// The positions of an invoice, offer or order confirmation: one line each, with details on demand. Rows
// travel as JSON records; `get_data` and `get_lines` say in which form.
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
    void add_row(const Json& data = Json::object(), bool focus = true);
    void delete_row(int idx);
    void clear(bool add_empty_row = true);
    void move_up(int idx);
    void move_down(int idx);
    void copy_row(int idx);
    void paste_row(int idx);
    void duplicate_row(int idx);
    void set_row_validation_status(
        int row_idx, const QString& message = {}, Severity severity = Severity::error);
    void set_compact(bool compact);

    // The rows as the table keeps them: presets and forms store these.
    Json get_data() const;
    void set_data(const Json& positions);
    void load_data(const Json& data) { set_data(data); }
    // The rows as a document snapshot takes them.
    Json get_lines() const;
    void set_lines(const Json& lines);
    Json get_lines_for_calculation() const;
    // `valid`, `errors` and `warnings`.
    Json validate_lines_for_snapshot() const;
    // `subtotal_net`, `tax_total`, `total_gross` and `tax_breakdown` by rate.
    Json calculate_totals_enhanced() const;
    bool update_line_allowances_charges(int line_index, const Json& allowances, const Json& charges);
    void load_preset(const Json& preset_data);
    Json get_preset_data() const;

private:
    class Rows;
    std::unique_ptr<Rows> rows_;
};

}
