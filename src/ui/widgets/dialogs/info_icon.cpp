/*
 * Builds the help button of one field and leads both the mouse and the shortcut through the
 * button's click, so that a single handler opens the notice.
 */
#include "ui/widgets/dialogs/info_icon.h"

#include "ui/widgets/dialogs/notifications.h"

#include <QShortcut>

namespace orvedo::ui {

InfoIcon::InfoIcon(QWidget* field, const QString& subject, const QString& help_text)
    : QPushButton(QStringLiteral("?"))
{
    setObjectName(QStringLiteral("info"));
    setProperty("info", true);
    setAccessibleName("Hilfe: " + subject);
    setToolTip(accessibleName() + " (Umschalt+F1)");
    // Push buttons in a dialog are auto-default; without this, Enter in the form could open the
    // help.
    setAutoDefault(false);
    setFocusPolicy(Qt::NoFocus); // one for each field would double the way through a form
    connect(this, &QPushButton::clicked, this,
        [this, help_text] { notify_info(QStringLiteral("ℹ️ Information"), help_text, this); });
    // Belongs to the field and also works while a child of it has the focus, as in a composed
    // field.
    auto* key = new QShortcut(Qt::SHIFT | Qt::Key_F1, field);
    key->setContext(Qt::WidgetWithChildrenShortcut);
    connect(key, &QShortcut::activated, this, &QPushButton::click);
}

}
