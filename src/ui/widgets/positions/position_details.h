/*
 * Declares a panel that edits the caller's PositionRow in place: input goes into row_, show_row
 * brings outside changes back, and the signals tell the owner which kind of change or request came
 * up.
 */
#pragma once

#include "sales/document/position_row.h"
#include "ui/widgets/look/form_binding.h"

#include <QFrame>

class QComboBox;
class QLabel;

namespace orvedo::ui {

// What a position holds beside its main line: project, period, product code, notes, tax category.
class PositionDetails final : public QFrame {
    Q_OBJECT

public:
    PositionDetails(sales::PositionRow& row, bool compact, QWidget* parent);

    void show_row();
    std::vector<QWidget*> fields() const { return fields_; }

signals:
    void edited();
    void vat_category_changed();
    void adjustments_requested();

private:
    QWidget* build_left();
    QWidget* build_right(bool compact);
    QWidget* build_exemption();
    void take_vat_category();
    void show_exemption();

    // Only a reference, so the row must outlive the panel and keep its address.
    sales::PositionRow& row_;
    FormBinding binding_;
    QLabel* allowances_ = nullptr;
    QLabel* charges_ = nullptr;
    QComboBox* vat_category_ = nullptr;
    QWidget* exemption_ = nullptr;
    QLabel* exemption_title_ = nullptr;
    std::vector<QWidget*> fields_;
};

}
