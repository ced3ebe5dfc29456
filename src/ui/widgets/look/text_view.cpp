/*
 * Builds a read-only, unwrapped text box in a monospaced font, taking the first installed family.
 * It has no parent yet, so the caller must place it.
 */
#include "ui/widgets/look/text_view.h"

#include "ui/widgets/look/controls.h"

#include <QPlainTextEdit>

namespace orvedo::ui {

QPlainTextEdit* make_text_view(const char* name, const QString& text)
{
    auto* view = named(new QPlainTextEdit(text), name);
    view->setReadOnly(true);
    view->setLineWrapMode(QPlainTextEdit::NoWrap);
    QFont font({QStringLiteral("Consolas"), QStringLiteral("DejaVu Sans Mono"), QStringLiteral("monospace")});
    font.setPixelSize(12);
    view->setFont(font);
    return view;
}

}
