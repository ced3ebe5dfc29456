#pragma once

#include "ui/editor/form_part.h"

#include <QWidget>

class QLabel;
class QVBoxLayout;

namespace orvedo::ui {

class CodeBox;

// How the document is paid. Only the fields of the chosen payment means show.
class PaymentTab final : public QWidget {
public:
    explicit PaymentTab(const FormContext& context);
    void refresh();

private:
    struct Details {
        std::vector<std::string> codes;
        QWidget* panel;
    };

    void add_means(QVBoxLayout* column);
    void add_details(QVBoxLayout* column);
    void means_chosen();

    FormContext context_;
    CodeBox* means_;
    std::vector<Details> details_;
    QLabel* no_details_;
    QLabel* discount_hint_;
};

}
