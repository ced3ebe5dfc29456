/*
 * Draws a small sign for a field and keeps the field in step with it: the reason becomes the
 * sign's tool tip and the field's accessible description, and only the mark for wrong also marks
 * the field itself as invalid.
 */
#include "ui/widgets/look/marked_field.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QPainter>

namespace orvedo::ui {

namespace {

constexpr int MARK_WIDTH = 16;

struct MarkLook {
    const char* sign;
    Tone tone;
    const char* meaning; // for a screen reader
};

const MarkLook& look_of(Mark mark)
{
    // Indexed by the value of `Mark`, so the rows must follow its order and a new mark needs a
    // row.
    static const MarkLook looks[] = {
        {"○", Tone::quiet, "leer"},
        {"✓", Tone::success, "in Ordnung"},
        {"●", Tone::warning, "unüblich"},
        {"✕", Tone::danger, "falsch"},
    };
    return looks[static_cast<size_t>(mark)];
}

}

FieldMark::FieldMark(QWidget* field) : field_(field)
{
    setFixedWidth(MARK_WIDTH);
    // `set` passes over the name while the mark stays the same, so the first one is given here.
    setAccessibleName(QString::fromUtf8(look_of(mark_).meaning));
}

void FieldMark::set(Mark mark, const QString& reason)
{
    // Done before the early return, as the same mark can come with another reason.
    setToolTip(reason);
    field_->setAccessibleDescription(reason);
    if (mark == mark_)
        return;
    mark_ = mark;
    setAccessibleName(QString::fromUtf8(look_of(mark).meaning));
    set_invalid(field_, mark == Mark::wrong);
    update();
}

void FieldMark::paintEvent(QPaintEvent* /*event*/)
{
    const auto& look = look_of(mark_);
    const auto& theme = applied_theme();
    // The dot is no text: it keeps the theme's own amber.
    const auto color = mark_ == Mark::unusual ? tone_color(theme, look.tone) : mark_color(theme, look.tone);
    QPainter painter(this);
    auto bold = font();
    bold.setBold(mark_ != Mark::empty);
    painter.setFont(bold);
    painter.setPen(QColor(to_qt(color)));
    painter.drawText(rect(), Qt::AlignCenter, QString::fromUtf8(look.sign));
}

}
