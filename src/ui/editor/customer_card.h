/*
 * Declares a frame that displays the buyer and changes it only through the document.
 */
#pragma once

#include "ui/editor/form_part.h"

#include <QFrame>

class QLabel;

namespace orvedo::ui {

// The buyer of the open document at a glance.
class CustomerCard final : public QFrame {
public:
    explicit CustomerCard(const FormContext& context);
    void refresh();

private:
    // Appends a row and returns its value label; to be called before the buttons are added.
    QLabel* add_value(const char* caption, const char* name);
    void reset();
    void save_to_database();

    FormContext context_;
    QLabel* name_;
    QLabel* address_;
    QLabel* vat_id_;
    QLabel* phone_;
};

}
