#include "ui/widgets/dialogs/info_icon.h"

#include "ui/widgets/dialogs/notifications.h"

namespace orvedo::ui {

InfoIcon::InfoIcon(const QString& help_text, QWidget* parent) : QPushButton(QStringLiteral("?"), parent)
{
    setObjectName(QStringLiteral("info"));
    setProperty("info", true);
    setAccessibleName(QStringLiteral("Hilfe"));
    setAutoDefault(false);
    setFocusPolicy(Qt::NoFocus); // one for each field would double the way through a form
    connect(this, &QPushButton::clicked, this,
        [this, help_text] { notify_info(QStringLiteral("ℹ️ Information"), help_text, this); });
}

}
