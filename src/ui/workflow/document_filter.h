#pragma once

#include "ui/widgets/lists/own_choices.h"
#include "ui/workflow/workflow_rows.h"

#include <QTimer>
#include <QWidget>

class QComboBox;
class QHBoxLayout;
class QLineEdit;

namespace orvedo::ui {

class AppContext;

// The line above the list that says which documents it shows.
class DocumentFilter final : public QWidget {
    Q_OBJECT

public:
    explicit DocumentFilter(AppContext& app, QWidget* parent = nullptr);

    const WorkflowFilter& filter() const { return filter_; }
    // What the controls don't show of it, or nothing: "nur Kundennummer 10001".
    QString note() const;

    // For the way back to this view.
    Json state() const;
    // For a jump, also the way back: the user's own search and filters wait until he comes by himself.
    void show_instead(const Json& state);
    // Only the invoices of one customer, until the user chooses anything else.
    void show_customer_invoices(const std::string& customer_number);
    void take_choices_back();

    // What belongs to the search stands behind it.
    QHBoxLayout* row() { return row_; }

signals:
    void changed();

private:
    WorkflowFilter chosen() const;
    FilterState choices() const;
    void restore(const Json& state);
    void apply();
    void clear();
    void set_controls(const QString& type, const QString& status, const QString& search);
    void pick_customer();
    void search_extended();

    AppContext& app_;
    WorkflowFilter filter_;
    OwnChoices own_;
    QTimer typing_;
    QHBoxLayout* row_;
    QComboBox* type_;
    QComboBox* status_;
    QLineEdit* search_;
};

}
