/*
 * Makes the "?" button of a section; the help text is put together once, when the button is made,
 * and a click merely shows that stored copy as a notification.
 */
#include "ui/einvoice/cards/section_help.h"

#include "einvoice/checks/field_help.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QPushButton>

namespace orvedo::ui {

QPushButton* make_section_help(const QString& title, const std::vector<std::string>& field_names)
{
    auto* button = named(new QPushButton("?"), "section_help");
    button->setProperty("info", true);
    // Keeps Enter in a dialog from pressing it.
    button->setAutoDefault(false);
    button->setAccessibleName("Hilfe: " + title);
    QObject::connect(button, &QPushButton::clicked, button,
        guarded(
            "einvoice.help", [button, title, text = to_qt(einvoice::build_tooltip_overview(field_names))] {
                notify_info("Hilfe: " + title, text, button);
            }));
    return button;
}

}
