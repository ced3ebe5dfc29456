#include "ui/shell/empty_page.h"

#include <QLabel>
#include <QVBoxLayout>

namespace orvedo::ui {

EmptyPage::EmptyPage(const QString& title, const QString& text, QWidget* parent) : QWidget(parent)
{
    auto* heading = new QLabel(title);
    heading->setObjectName("page_title");
    auto* sentence = new QLabel(text);
    sentence->setObjectName("page_hint");
    sentence->setWordWrap(true);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 12, 16, 16);
    layout->setSpacing(8);
    layout->addWidget(heading);
    layout->addWidget(sentence);
    layout->addStretch();
}

}
