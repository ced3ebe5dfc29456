#pragma once

#include "ui/einvoice/cards/form_section.h"

class QCheckBox;
class QLineEdit;

namespace orvedo::ui {

// Section 1: number, date and kind of the invoice, the buyer's reference, and what is to be written.
class HeaderCard final : public Card {
public:
    explicit HeaderCard(const FormSection& section);

    // After a change of the choices, which the tab's bar can make too.
    void show_choices();
    // After each change of the record.
    void refresh();
    void set_editable(bool editable);
    // What the file names where nothing is entered.
    void show_usual_reference(const std::string& reference);

private:
    QWidget* make_buyer_reference();
    QWidget* make_profile();
    void take_buyer_reference();

    FormSection section_;
    CodeBox* type_;
    QLineEdit* reference_;
    QCheckBox* authority_;
    QComboBox* specification_;
    QComboBox* zugferd_profile_;
    QWidget* specification_row_;
    QWidget* zugferd_row_;
    QLabel* hint_;
};

}
