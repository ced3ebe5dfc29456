#pragma once

#include <QIcon>
#include <QString>

namespace orvedo::ui {

// One symbol or emoji as an icon, cropped to its ink so that it sits in the middle of its button.
QIcon symbol_icon(const QString& symbol);

}
