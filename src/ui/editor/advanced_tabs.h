#pragma once

#include "ui/editor/form_part.h"
#include "ui/widgets/look/controls.h"

class QStackedWidget;

namespace orvedo::ui {

class AttachmentsTab;
class PaymentTab;
class PrepaymentsTab;

// Everything that only some documents need, in tabs below the positions.
class AdvancedTabs final : public Card {
public:
    explicit AdvancedTabs(const FormContext& context);

    // Brings what follows from other fields up to date.
    void refresh();
    // A changed record: the rows of the prepayments are built anew.
    void show_record();

private:
    void add_page(const QString& title, const char* name, QWidget* content);
    QWidget* references();
    QWidget* tax_representative();
    QWidget* delivery();
    QWidget* terms();
    QWidget* metadata();

    FormContext context_;
    QTabBar* tabs_;
    QStackedWidget* pages_;
    QFrame* guidance_;
    QLabel* guidance_text_;
    PaymentTab* payment_;
    PrepaymentsTab* prepayments_;
    AttachmentsTab* attachments_;
};

}
