#include "ui/contracts/finance_page.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

QString contact_filter_text(const std::string& number, const std::string& name)
{
    return number.empty() ? QString() : to_qt("Nur " + name + " (" + number + ")");
}

void notify_unreadable_invoices(const QString& title, const std::exception& error, QWidget* parent)
{
    notify_error(title,
        QString("Rechnungsdaten nicht verfügbar. Bitte prüfen: Snapshot-Datenbank/Schema.\n\nDetails: ")
            + error.what(),
        parent);
}

}
