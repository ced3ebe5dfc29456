#pragma once

#include <QPushButton>

namespace orvedo::ui {

// The round "?" right of a field. Help shows on a click, and on Shift+F1 in the field; never by itself.
class InfoIcon final : public QPushButton {
public:
    InfoIcon(QWidget* field, const QString& subject, const QString& help_text);
};

}
