#pragma once

#include "ui/widgets/positions/adjustment_items.h"
#include "ui/widgets/positions/positions_table.h"

#include <QDialog>
#include <optional>

class QLabel;
class QLayout;
class QVBoxLayout;

namespace orvedo::ui {

class AdjustmentCard;

// Edits allowances and charges: of the whole document, or of one position.
class RabatteZuschlaegeDialog final : public QDialog {
public:
    // New entries start with that tax.
    explicit RabatteZuschlaegeDialog(const Adjustments& initial_data, const sales::TaxChoice& tax = {},
        QWidget* parent = nullptr, const QString& header_text = {});

    // Waits for the user; nothing when he cancels.
    std::optional<Adjustments> show_and_get_result();

private:
    QLayout* build_add_buttons();
    QLayout* build_end_buttons();
    AdjustmentCard* add_entry(const AdjustmentEntry& entry);
    void take_over();

    sales::TaxChoice tax_;
    QLabel* error_;
    QVBoxLayout* list_;
    std::vector<AdjustmentCard*> cards_;
    Adjustments result_;
};

// The editor of line allowances and charges that a positions table is given.
class LineAllowanceChargeDialog final : public LineAdjustmentEditor {
public:
    explicit LineAllowanceChargeDialog(QWidget* parent = nullptr) : parent_(parent) { }

    Adjustments edit_line_allowances_charges(
        int line_index, std::span<const sales::PositionRow> positions_data) override;

private:
    QWidget* parent_;
};

}
