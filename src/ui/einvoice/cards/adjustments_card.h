/*
 * Declares the card that turns the invoice's allowances and charges into editable lines and back,
 * and that reports what those lines lack.
 */
#pragma once

#include "einvoice/model/finding.h"
#include "ui/einvoice/cards/form_section.h"
#include "ui/widgets/positions/adjustment_items.h"

#include <memory>

class QGridLayout;

namespace orvedo::ui {

// Section 9: allowances and charges of the whole invoice, one line each.
class AdjustmentsCard final : public Card {
public:
    explicit AdjustmentsCard(const FormSection& section);
    ~AdjustmentsCard() override;

    void show_record();
    void set_editable(bool editable);
    // What the lines lack.
    einvoice::Findings faults() const;

private:
    // Defined in the source file, which keeps its widgets and binding out of this header.
    struct Row;

    void add(AdjustmentKind kind);
    void add_row(const AdjustmentEntry& entry);
    void remove(const Row* row);
    void take_over();
    Adjustments typed() const;

    FormSection section_;
    QPushButton* add_allowance_;
    QPushButton* add_charge_;
    QGridLayout* grid_;
    QWidget* list_;
    // Held by pointer, since handlers keep a line's address while the vector grows.
    std::vector<std::unique_ptr<Row>> rows_;
};

}
