#pragma once

#include "ui/editor/form_part.h"
#include "ui/widgets/look/controls.h"

#include <memory>

class QComboBox;

namespace orvedo::ui {

class LineAdjustmentEditor;
class PositionsTable;

// What the document comes to, as far as it is typed.
class TotalsPanel final : public QFrame {
public:
    TotalsPanel();
    void show_totals(const sales::EditorForm& form);

private:
    QLabel* add_value(const QString& caption, const char* name, int row, int column, TextRole role);

    QLabel* net_;
    QLabel* tax_;
    QLabel* gross_;
    QLabel* currency_;
    QLabel* allowances_;
    QLabel* charges_;
    QLabel* prepayments_;
    QLabel* due_caption_;
    QLabel* due_;
};

// The positions with their presets and the totals above them.
class PositionsCard final : public Card {
public:
    explicit PositionsCard(const FormContext& context);
    ~PositionsCard() override;

    // The rows of the record onto the screen, and back. Reading 200 rows at each key press would be slow:
    // they are read once somebody asks.
    void show_positions();
    void take_positions();
    // The record's positions have lost their tax; the fields stay where they are.
    void show_untaxed();
    void show_totals();
    void refresh_presets();
    void add_position();

private:
    void add_presets();

    FormContext context_;
    QComboBox* presets_;
    std::unique_ptr<LineAdjustmentEditor> adjustments_;
    TotalsPanel* totals_;
    PositionsTable* table_;
    bool showing_ = false;
    bool is_newer_ = false; // the table holds what the record lacks
};

}
