#pragma once

#include "ui/editor/form_part.h"

#include <QWidget>
#include <functional>

class QHBoxLayout;
class QGridLayout;
class QLabel;
class QPushButton;
class QScrollArea;

namespace orvedo::ui {

class AdvancedTabs;
class CutLabel;
class DocumentBar;
class DocumentDataCard;
class PositionsCard;
class TextsCard;

// The editor's page: title and commands, which stay, and the form below, which scrolls.
class EditorView final : public QWidget {
public:
    explicit EditorView(const FormContext& context);

    // After a change of the record: every field shows it. Behind another tab that waits until somebody looks.
    void show_record();
    // What follows from the fields: title, totals, hints, which controls are usable.
    void refresh();
    void forget_typed_customer();
    void refresh_lists();
    // Brings positions just typed into the record.
    void take_positions();
    // For a small business: what is shown is what will be stored.
    void take_tax_away();
    void add_position();
    void focus_first_field();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    QWidget* build_title_row();
    QWidget* build_form();
    QPushButton* add_command(
        QHBoxLayout* row, const char* name, const QString& text, std::function<void()> action);
    void show_more_menu();
    void arrange();

    FormContext context_;
    CutLabel* title_;
    QPushButton* pdf_;
    QPushButton* save_;
    QPushButton* new_;
    QPushButton* close_;
    QPushButton* more_;
    QLabel* spec_mark_;
    QScrollArea* area_;
    QWidget* inputs_;
    QGridLayout* grid_;
    DocumentBar* bar_;
    DocumentDataCard* data_;
    TextsCard* texts_;
    PositionsCard* positions_;
    AdvancedTabs* advanced_;
    int arranged_ = -1;
    bool is_put_away_ = false;
    bool is_outdated_ = false;
};

}
