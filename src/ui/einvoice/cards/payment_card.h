#pragma once

#include "einvoice/model/einvoice.h"
#include "ui/einvoice/cards/form_section.h"

class QBoxLayout;
class QCheckBox;

namespace orvedo::ui {

// Section 4: how the invoice is paid. Only the details of the chosen means of payment show.
class PaymentCard final : public Card {
public:
    explicit PaymentCard(const FormSection& section);

    // After each change of the record.
    void refresh();
    // The groups of fields side by side, or one under the other.
    void set_wide(bool wide);

private:
    struct Details {
        einvoice::PaymentKind kind;
        QWidget* panel;
    };

    QWidget* make_means();
    QWidget* make_details();
    void add_details(QBoxLayout* column, einvoice::PaymentKind kind, const char* title, FormColumn* fields);
    QWidget* make_terms();

    FormSection section_;
    CodeBox* means_;
    QCheckBox* all_means_;
    QBoxLayout* groups_;
    std::vector<Details> details_;
    QLabel* no_details_;
    QLabel* discount_hint_;
};

}
