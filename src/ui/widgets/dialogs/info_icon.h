#pragma once

#include <QPushButton>

namespace orvedo::ui {

// The round "?" right of a field. Help shows on a click, never by itself.
class InfoIcon final : public QPushButton {
public:
    explicit InfoIcon(const QString& help_text, QWidget* parent = nullptr);
};

}
