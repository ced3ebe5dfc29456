/*
 * Holds one invoice, a copy of the dunning settings and the input widgets for its letter. The
 * fields are the only place where entries live: load_stage writes them, and show_total and send
 * read them back through form.
 */
#pragma once

#include "ui/finance/dunning/dunning_form.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QLineEdit;
class QPlainTextEdit;

namespace orvedo::ui {

class AppContext;

// "Mahnungsdokument anpassen": stage, deadline, claims and texts of one letter.
class DunningDialog final : public QDialog {
public:
    struct Invoice {
        std::string id;
        std::string number;
        std::string customer;
        std::string due_date;
        std::string currency;
        Decimal open_amount;
        int stage = 1;
        Decimal paid; // so far
    };
    DunningDialog(AppContext& app, Invoice invoice, QWidget* parent);

private:
    QWidget* build_head();
    QWidget* build_form();
    QWidget* build_buttons();

    void load_stage();
    DunningForm form() const;
    void show_total();
    void send();

    // Kept by reference, so it has to outlive the dialog.
    AppContext& app_;
    Invoice invoice_;
    // Read when the dialog opens and again by the reload button; a change of stage uses this copy.
    finance::DunningSettings settings_;
    QLabel* total_;
    QComboBox* stage_;
    QLineEdit* deadline_;
    QLineEdit* fee_;
    QComboBox* interest_mode_;
    QLineEdit* interest_;
    QLabel* interest_days_;
    QPlainTextEdit* intro_;
    QPlainTextEdit* closing_;
};

}
