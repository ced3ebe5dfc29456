#pragma once

#include "ui/editor/form_part.h"

#include <QFrame>
#include <QWidget>
#include <vector>

class QLabel;
class QPushButton;
class QVBoxLayout;

namespace orvedo::sales {
enum class PrepaymentField;
}

namespace orvedo::ui {

// One down payment or instalment. Net, tax and gross follow the field that was typed last.
class PrepaymentLine final : public QFrame {
    Q_OBJECT

public:
    explicit PrepaymentLine(sales::PrepaymentRow row);

    const sales::PrepaymentRow& row() const { return row_; }
    void set_offer(bool is_offer);

signals:
    void edited();
    void copy_requested();
    void delete_requested();

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    QLineEdit* add_text(std::string sales::PrepaymentRow::*member, const char* name);
    QLineEdit* add_number(
        std::string sales::PrepaymentRow::*member, const char* name, sales::PrepaymentField field);

    sales::PrepaymentRow row_;
    FormBinding binding_;
    QLabel* date_caption_;
    QLabel* reference_caption_;
};

// The down payments that an invoice settles, or the payment plan of an offer.
class PrepaymentsTab final : public QWidget {
public:
    explicit PrepaymentsTab(const FormContext& context);

    void refresh();
    void show_rows();

private:
    void add_row(const sales::PrepaymentRow& row);
    void add_line(const sales::PrepaymentRow& row);
    void remove_line(PrepaymentLine* line);
    void take_rows();

    FormContext context_;
    QLabel* title_;
    QPushButton* add_;
    QVBoxLayout* rows_;
    std::vector<PrepaymentLine*> lines_;
};

}
