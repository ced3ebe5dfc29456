#pragma once

#include "sales/form/party_forms.h"
#include "ui/editor/form_part.h"

#include <QFrame>

class QComboBox;
class QGridLayout;
class QPushButton;

namespace orvedo::ui {

class CustomerCard;

// What kind of document it is, for whom and from whom.
class DocumentBar final : public QFrame {
public:
    explicit DocumentBar(const FormContext& context);

    // Shows and hides what depends on the type, and the lists that belong to it.
    void refresh();
    // Customers, companies and presets are read anew.
    void refresh_lists();
    void focus_customer();
    // Another document was opened: what was typed for the former one goes.
    void forget_typed_customer() { unknown_customer_.clear(); }

private:
    void add_type(QGridLayout* grid);
    void add_number(QGridLayout* grid);
    void add_status(QGridLayout* grid);
    void add_storno_mode(QGridLayout* grid);
    void add_presets(QGridLayout* grid);
    void add_customer(QGridLayout* grid);
    void add_company(QGridLayout* grid);
    void add_adjustments(QGridLayout* grid);
    void take_typed_customer();
    void refresh_status();
    void refresh_parties();
    void show_customer(const sales::PartyForms& parties);
    void toggle_customer_card();

    FormContext context_;
    QComboBox* type_;
    QComboBox* variant_;
    QWidget* variant_box_;
    QWidget* storno_box_;
    QComboBox* status_;
    QComboBox* presets_;
    QComboBox* customer_;
    QComboBox* company_;
    QPushButton* toggle_;
    CustomerCard* card_;
    QString unknown_customer_; // typed, but nobody has that name
};

}
