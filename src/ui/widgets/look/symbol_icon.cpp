#include "ui/widgets/look/symbol_icon.h"

#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme_style.h"

#include <QApplication>
#include <QHash>
#include <QPainter>
#include <algorithm>
#include <unicode/uchar.h>

namespace orvedo::ui {

namespace {

constexpr int SIZES[] = {16, 20, 24, 32, 48}; // 16 px at 100 to 300 %
constexpr int LARGE = 128;

QRect ink_of(const QImage& image)
{
    QRect ink;
    for (int y = 0; y < image.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            if (qAlpha(line[x]) > 8)
                ink |= QRect(x, y, 1, 1);
        }
    }
    return ink;
}

bool is_emoji(const QString& symbol)
{
    const auto points = symbol.toUcs4();
    return std::any_of(points.begin(), points.end(), [](uint point) {
        return point == 0xFE0F || u_hasBinaryProperty(static_cast<UChar32>(point), UCHAR_EMOJI_PRESENTATION);
    });
}

// At small sizes the font system takes a black outline or a blurred strike: paint the glyph large. Never ask
// for its outline: one look at a colour font's outlines and it draws nothing any more.
QImage large_glyph(const QString& symbol, bool emoji)
{
    QFont font = QApplication::font();
    if (emoji)
        font.setFamilies({QStringLiteral("Noto Color Emoji"), QStringLiteral("Segoe UI Emoji")});
    font.setPixelSize(LARGE);
    QImage image(LARGE * 2, LARGE * 2, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setFont(font);
    painter.setPen(QColor(to_qt(applied_theme().color("text"))));
    painter.drawText(image.rect(), Qt::AlignCenter, symbol);
    painter.end();
    return image.copy(ink_of(image));
}

QIcon draw_icon(const QString& symbol)
{
    const bool emoji = is_emoji(symbol);
    const QImage glyph = large_glyph(symbol, emoji);
    // A symbol that fills the square would look bolder than the text around it.
    const int longer_side = std::max(glyph.width(), glyph.height());
    const double share = emoji ? 1.0 : 0.75 * longer_side / std::max<double>(longer_side, LARGE * 0.6);
    QIcon icon;
    for (const int size : SIZES) {
        const int side = std::max(1, static_cast<int>(size * share));
        const QImage scaled = glyph.scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        QPixmap pixmap(size, size);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.drawImage((size - scaled.width()) / 2, (size - scaled.height()) / 2, scaled);
        painter.end();
        icon.addPixmap(pixmap);
    }
    return icon;
}

}

QIcon symbol_icon(const QString& symbol)
{
    static QHash<QString, QIcon> drawn;
    const QString key = symbol + to_qt(applied_theme().color("text"));
    if (!drawn.contains(key))
        drawn[key] = draw_icon(symbol);
    return drawn[key];
}

}
