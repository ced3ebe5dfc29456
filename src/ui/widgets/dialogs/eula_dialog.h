#pragma once

#include <QString>

class QWidget;

namespace orvedo::ui {

// Shows the licence agreement and answers whether the user accepted it. An empty text says that it is
// missing.
bool show_eula_dialog(
    const QString& eula_text, QWidget* parent, const QString& title = QStringLiteral("EULA"));

}
