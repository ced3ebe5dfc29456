#pragma once

#include "ui/contracts/navigation.h"

#include <QPushButton>

namespace orvedo::ui {

// "← Zurück" at the right of a tab's title row: shows only while there is a way back, and goes it.
class BackButton final : public QPushButton {
public:
    explicit BackButton(Navigation& navigation, QWidget* parent = nullptr);
    ~BackButton() override;

private:
    Navigation& navigation_;
};

}
