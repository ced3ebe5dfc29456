/*
 * Declares a widget that is a DocumentPage as well: whoever holds that interface can have it show
 * the record, refresh it or set the focus, while Qt reaches it through its resize, show and hide
 * events. The widget pointers have no initial value here, so the constructor has to set them
 * before any of these calls reads one.
 */
#pragma once

#include "ui/editor/form_part.h"
#include "ui/editor/shown_document.h"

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
class EditorView final : public QWidget, public DocumentPage {
public:
    explicit EditorView(const FormContext& context);

    void show_record() override;
    void refresh() override;
    void refresh_lists() override;
    void take_positions() override;
    void take_tax_away() override;
    void focus_first_field() override;
    void add_position();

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

    // This copies three references, not what they refer to: document, record and binding have to
    // outlive the widget.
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
