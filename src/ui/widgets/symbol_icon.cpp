/*
 * Turns a symbol given as text into an icon with one pixmap for each entry of SIZES. An emoji is
 * painted in colour and cut to its visible pixels, other text is filled as an outline in the
 * theme's text colour. Both are painted large once, then scaled down and centred for each size.
 * tool_icon stands apart and loads its icon from the resources.
 */
#include "ui/widgets/symbol_icon.h"

#include "foundation/paths.h"
#include "ui/widgets/qt_text.h"
#include "ui/widgets/theme_style.h"

#include <QApplication>
#include <QFontDatabase>
#include <QPainter>
#include <QPainterPath>

namespace orvedo::ui {

namespace {

constexpr int SIZES[] = {16, 20, 24, 32, 48}; // 16 px at 100 to 300 %
constexpr int LARGE = 128;

bool is_emoji(const QString& symbol)
{
    const auto points = symbol.toUcs4();
    // toUcs4 joins surrogate pairs, so the code points can be compared as they are. U+FE0F asks
    // for the emoji form of a character that also has a text form: "✈" followed by it counts as
    // emoji, "✈" alone does not.
    return std::any_of(
        points.begin(), points.end(), [](uint point) { return point >= 0x1F000 || point == 0xFE0F; });
}

QRect ink_of(const QImage& image)
{
    QRect ink;
    for (int y = 0; y < image.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            // Pixels that are all but transparent do not count, else a faint edge would widen the
            // crop and shrink the symbol.
            if (qAlpha(line[x]) > 8)
                ink |= QRect(x, y, 1, 1);
        }
    }
    return ink;
}

// At small sizes the font system takes a black outline or a blurred strike: paint the colour glyph large.
QImage emoji_image(const QString& symbol)
{
    QFont font({QStringLiteral("Noto Color Emoji"), QStringLiteral("Segoe UI Emoji")});
    font.setPixelSize(LARGE);
    // Twice the font size on both sides leaves room for glyphs that reach beyond their em square.
    QImage image(LARGE * 2, LARGE * 2, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setFont(font);
    painter.drawText(image.rect(), Qt::AlignCenter, symbol);
    painter.end();
    // Without any ink the rectangle is null, and copy() then returns the whole transparent image.
    return image.copy(ink_of(image));
}

QImage text_symbol_image(const QString& symbol)
{
    QFont font = QApplication::font();
    font.setPixelSize(LARGE);
    QPainterPath path;
    path.addText(0, 0, font, symbol);
    const QRectF ink = path.boundingRect();
    // At most three quarters of the square: a symbol filling it looks bolder than the text around.
    const double side = std::max({ink.width(), ink.height(), LARGE * 0.6}) / 0.75;

    QImage image(LARGE, LARGE, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // The painter applies these steps to the path from the last to the first: centre the ink on
    // the origin, scale it there, move it to the middle.
    painter.translate(LARGE / 2.0, LARGE / 2.0);
    // Ink 90 wide gives side 120 and ends at 90 * 128 / 120 = 96, three quarters of 128. For a dot
    // of 8 the lower limit of 76.8 counts: side is 102.4 and the dot grows only to 10.
    painter.scale(LARGE / side, LARGE / side);
    painter.translate(-ink.center());
    // The colour is fixed in the pixels, so an icon made before a change of theme keeps the old
    // one.
    painter.fillPath(path, QColor(to_qt(applied_theme().color("text"))));
    return image;
}

}

QIcon symbol_icon(const QString& symbol)
{
    const QImage large = is_emoji(symbol) ? emoji_image(symbol) : text_symbol_image(symbol);
    QIcon icon;
    if (large.isNull())
        return icon;
    for (const int size : SIZES) {
        // The shape is kept and the rest stays transparent: 40 x 80 becomes 8 x 16 for size 16 and
        // is drawn at x = 4.
        const QImage scaled = large.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        QPixmap pixmap(size, size);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.drawImage((size - scaled.width()) / 2, (size - scaled.height()) / 2, scaled);
        painter.end();
        icon.addPixmap(pixmap);
    }
    return icon;
}

QIcon tool_icon()
{
    // The first file that exists is taken; with neither there, the icon is null.
    for (const char* file : {"resources/tools_logo.ico", "resources/tools_logo.png"}) {
        std::error_code ignored;
        if (const auto path = get_resource_path(file); std::filesystem::exists(path, ignored))
            return QIcon(to_qt(path));
    }
    return {};
}

}
