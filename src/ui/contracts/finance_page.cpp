#include "ui/contracts/finance_page.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

QString contact_filter_text(const std::string& number, const std::string& name)
{
    return number.empty() ? QString() : to_qt("Nur " + name + " (" + number + ")");
}

void warn_of_missing_number(const QString& title, const FinanceTarget& target, QWidget* parent)
{
    if (!target.contact_name.empty() && target.customer_number.empty())
        notify_warning(title,
            "Kontakt-Deep-Link ohne customer_number. Es wird keine unsichere Namensfilterung angewendet.",
            parent);
}

void notify_unreadable_invoices(const QString& title, const std::exception& error, QWidget* parent)
{
    notify_error(title,
        QString("Rechnungsdaten nicht verfügbar. Bitte prüfen: Snapshot-Datenbank/Schema.\n\nDetails: ")
            + error.what(),
        parent);
}

}
