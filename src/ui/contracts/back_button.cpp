/*
 * Goes back through the Navigation it is given and shows or hides itself by a listener there,
 * which lasts from the constructor to the destructor.
 */
#include "ui/contracts/back_button.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/slots.h"

namespace orvedo::ui {

BackButton::BackButton(Navigation& navigation, QWidget* parent)
    : QPushButton("← Zurück", parent), navigation_(navigation)
{
    setObjectName("go_back");
    setAutoDefault(false);
    set_tone(this, Tone::quiet);
    set_place(this, Place::bar);
    connect(this, &QPushButton::clicked, this, guarded("navigation.back", [this] { navigation_.go_back(); }));
    navigation_.add_listener(this, [this] { setVisible(navigation_.can_go_back()); });
    if (!navigation_.can_go_back())
        hide();
}

BackButton::~BackButton()
{
    // The listener captures this button, so it must not outlive it.
    navigation_.remove_listener(this);
}

}
