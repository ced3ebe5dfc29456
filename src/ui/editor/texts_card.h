#pragma once

#include "ui/editor/form_part.h"
#include "ui/widgets/look/controls.h"

class QButtonGroup;
class QStackedWidget;

namespace orvedo::ui {

// The six texts that are printed around the positions.
class TextsCard final : public Card {
public:
    explicit TextsCard(const FormContext& context);

private:
    void add_commands(const FormContext& context);
    void add_areas(const FormContext& context);
};

}
