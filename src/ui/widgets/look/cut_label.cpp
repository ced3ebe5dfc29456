/*
 * Cuts a text to the label's width at each new text and each resize, starting from the whole one
 * kept aside.
 */
#include "ui/widgets/look/cut_label.h"

namespace orvedo::ui {

CutLabel::CutLabel(const char* role, const QString& text)
{
    setTextFormat(Qt::PlainText);
    setProperty("role", role);
    // Otherwise the width of the text would steer the layout.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    show_text(text);
}

void CutLabel::show_text(const QString& text)
{
    whole_ = text;
    setToolTip(text);
    cut();
}

void CutLabel::resizeEvent(QResizeEvent* event)
{
    QLabel::resizeEvent(event);
    cut();
}

void CutLabel::cut()
{
    setText(fontMetrics().elidedText(whole_, Qt::ElideRight, width()));
}

}
