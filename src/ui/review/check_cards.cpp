/*
 * Paints two small cards for a validation page: the state of the current check and a short list of
 * the latest ones. show_state and add store what they are given, refresh the tooltip and request a
 * repaint; the paint events then draw from that stored state and the applied theme. Both cards
 * have fixed heights, so the pixel offsets in the paint events and the constants below depend on
 * each other.
 */
#include "ui/review/check_cards.h"

#include "foundation/text.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QPainter>
#include <QProgressBar>

namespace orvedo::ui {

namespace {

constexpr int CARD_HEIGHT = 96;
constexpr int LINE = 16;
constexpr int ENTRY = 26;
// Three entries fill the history card: its height is 96 + 16 = 112, and rows of 26 starting at 25
// end at 102. A fourth would reach 128.
constexpr size_t KEPT_CHECKS = 3;

// Sizes are in pixels, not points, to match the fixed pixel rows the text is drawn into.
QFont font_of(int pixels, QFont::Weight weight = QFont::Normal)
{
    QFont font;
    font.setPixelSize(pixels);
    font.setWeight(weight);
    return font;
}

// One line of text, cut where the room ends.
void write(QPainter& painter, const QRect& place, const QFont& font, const std::string& color,
    const QString& text, int alignment = Qt::AlignLeft | Qt::AlignVCenter)
{
    painter.setFont(font);
    painter.setPen(QColor(to_qt(color)));
    painter.drawText(place, alignment, QFontMetrics(font).elidedText(text, Qt::ElideRight, place.width()));
}

const char* sign_of(Tone tone)
{
    // Tones other than success and warning, quiet included, get the cross.
    return tone == Tone::success ? "✓" : tone == Tone::warning ? "●" : "✕";
}

}

CheckStateCard::CheckStateCard(QWidget* parent) : QFrame(parent), progress_(new QProgressBar(this))
{
    setObjectName("check_state");
    setMinimumWidth(220);
    setFixedHeight(CARD_HEIGHT);
    // An empty range makes Qt show a busy bar without a percentage.
    progress_->setRange(0, 0);
    show_state(ready_state());
}

void CheckStateCard::show_state(const CheckState& state, bool is_running)
{
    state_ = state;
    QStringList texts{to_qt(state.title), to_qt(state.headline)};
    for (const auto& line : state.lines)
        texts << to_qt(line);
    // Painted text is invisible to a screen reader, so the whole content is given as the
    // accessible name. The tooltip leaves out title and headline and holds the full lines, which
    // may be cut when painted.
    setAccessibleName(texts.join(", "));
    setToolTip(texts.mid(2).join("\n"));
    progress_->setVisible(is_running);
    update();
}

void CheckStateCard::paintEvent(QPaintEvent* /*event*/)
{
    const auto& theme = applied_theme();
    const bool is_quiet = state_.tone == Tone::quiet;
    const auto color = is_quiet ? theme.color("text") : mark_color(theme, state_.tone);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(QColor(to_qt(theme.color("card"))));
    painter.setPen(QPen(QColor(to_qt(is_quiet ? theme.color("border") : tone_color(theme, state_.tone))), 2));
    // The frame is 2 pixels wide and centred on its path; moving it in by 1 keeps the outer half
    // from being cut off.
    painter.drawRoundedRect(rect().adjusted(1, 1, -1, -1), 8, 8);

    QRect line = rect().adjusted(GAP_PAGE, 10, -GAP_CARD, 0);
    line.setHeight(LINE);
    write(painter, line, font_of(12, QFont::DemiBold), color, to_qt(state_.title));
    line.translate(0, 20);
    write(painter, line, font_of(14, QFont::DemiBold), color, to_qt(state_.headline));
    // Lines start at 10 + 20 + 21 = 51. Two of 16 pixels end at 82, just above the progress bar,
    // which begins at 96 - 12 = 84.
    line.translate(0, 21);
    for (const auto& text : state_.lines) {
        write(painter, line, font_of(12), theme.color("text_muted"), to_qt(text));
        line.translate(0, LINE);
    }
    progress_->setGeometry(GAP_PAGE, height() - 12, width() - GAP_PAGE - GAP_CARD, 4);
}

CheckHistoryCard::CheckHistoryCard(QWidget* parent) : QFrame(parent)
{
    setObjectName("check_history");
    setMinimumWidth(260);
    setFixedHeight(CARD_HEIGHT + LINE);
    setAccessibleName("Letzte Validierungen");
}

void CheckHistoryCard::add(const QString& name, Tone tone, const QString& time)
{
    entries_.push_front({name, tone, time});
    // The oldest drops out at the back: after A, B, C and D, the card holds D, C, B.
    if (entries_.size() > KEPT_CHECKS)
        entries_.pop_back();
    QStringList names;
    for (const auto& entry : entries_)
        names << entry.time + " " + entry.name;
    setToolTip(names.join("\n"));
    update();
}

void CheckHistoryCard::paintEvent(QPaintEvent* /*event*/)
{
    const auto& theme = applied_theme();
    QPainter painter(this);
    QRect line(0, 4, width(), LINE);
    write(painter, line, font_of(12, QFont::DemiBold), theme.color("text_muted"), "📜 LETZTE VALIDIERUNGEN");
    line = QRect(0, line.bottom() + 6, width(), ENTRY);
    if (entries_.empty())
        write(painter, line, font_of(13), theme.color("text_muted"), "Noch keine Validierung");
    for (const auto& [name, tone, time] : entries_) {
        const auto color = mark_color(theme, tone);
        write(painter, line, font_of(13), color, QString::fromUtf8(sign_of(tone)));
        // Leaves 20 pixels on the left for the sign and 70 on the right for the time, so a long
        // name is cut before it runs into them.
        write(painter, line.adjusted(20, 0, -70, 0), font_of(13), color, name);
        write(painter, line, font_of(12), theme.color("text_muted"), time, Qt::AlignRight | Qt::AlignVCenter);
        line.translate(0, ENTRY);
    }
}

}
