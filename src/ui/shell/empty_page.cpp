/*
 * Builds its two labels once in the constructor; the stretch beneath them keeps both at the top,
 * and the layout makes the page their owner.
 */
#include "ui/shell/empty_page.h"

#include "ui/widgets/look/controls.h"

#include <QVBoxLayout>

namespace orvedo::ui {

EmptyPage::EmptyPage(const QString& title, const QString& text, QWidget* parent) : QWidget(parent)
{
    auto* sentence = make_label(text, TextRole::muted);
    sentence->setWordWrap(true);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_PAGE);
    layout->setSpacing(GAP);
    layout->addWidget(make_label(title, TextRole::page_title));
    layout->addWidget(sentence);
    layout->addStretch();
}

}
