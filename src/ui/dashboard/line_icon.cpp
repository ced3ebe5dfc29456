/*
 * Turns an SVG drawing of the default theme into an icon in the accent colour by swapping one
 * colour value in its text and rendering the result at three sizes.
 */
#include "ui/dashboard/line_icon.h"

#include "foundation/paths.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme.h"
#include "ui/widgets/look/tone.h"

#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

namespace orvedo::ui {

QIcon line_icon(const char* name)
{
    QFile file(to_qt(get_resource_path("themes/default/icons") / (std::string(name) + ".svg")));
    // A name without a readable drawing gives an empty icon.
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const auto color = to_qt(mark_color(load_theme(), Tone::accent));
    // The match heeds letter case: "#2e3a40" would keep its colour.
    QSvgRenderer renderer(QString::fromUtf8(file.readAll()).replace("#2E3A40", color).toUtf8());
    QIcon icon;
    for (const int size : {20, 30, 40}) {
        QPixmap picture(size, size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        renderer.render(&painter);
        icon.addPixmap(picture);
    }
    return icon;
}

}
