#pragma once

#include "ui/editor/form_part.h"

#include <QFrame>

class QComboBox;
class QGridLayout;
class QPushButton;

namespace orvedo::ui {

class CustomerCard;
class PartyBox;

// What kind of document it is, for whom and from whom.
class DocumentBar final : public QFrame {
public:
    explicit DocumentBar(const FormContext& context);

    // Shows and hides what depends on the type, and the lists that belong to it.
    void refresh();
    // Customers, companies and presets are read anew.
    void refresh_lists();
    void focus_customer();

private:
    void add_type(QGridLayout* grid);
    void add_number(QGridLayout* grid);
    void add_status(QGridLayout* grid);
    void add_storno_mode(QGridLayout* grid);
    void add_presets(QGridLayout* grid);
    void add_customer(QGridLayout* grid);
    void add_company(QGridLayout* grid);
    void add_adjustments(QGridLayout* grid);
    void refresh_status();
    void refresh_parties();
    void toggle_customer_card();

    FormContext context_;
    QComboBox* type_;
    QComboBox* variant_;
    QWidget* variant_box_;
    QWidget* storno_box_;
    QComboBox* status_;
    QComboBox* presets_;
    PartyBox* customer_;
    QComboBox* company_;
    QPushButton* toggle_;
    CustomerCard* card_;
};

}
