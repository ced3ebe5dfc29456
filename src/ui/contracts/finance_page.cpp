/*
 * Builds what finance pages have in common: the text of the contact filter, the reload tools with
 * a label for that text, and two messages to the user.
 */
#include "ui/contracts/finance_page.h"

#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

QString contact_filter_text(const std::string& number, const std::string& name)
{
    // Number "10023" with name "Muster" gives "Nur Muster (10023)"; a name alone gives nothing.
    return number.empty() ? QString() : to_qt("Nur " + name + " (" + number + ")");
}

ListTools make_list_tools(FinancePage& page, std::function<void()> reload)
{
    // Made without a parent, so the caller has to take it over.
    auto* box = new QWidget;
    auto* contact = named(make_label({}, TextRole::muted), "contact_filter");
    auto* button = make_button("reload", "↻ Aktualisieren", Tone::accent, Emphasis::soft, Place::bar);
    // With the page as context the connection ends when the page is destroyed, and `reload` may
    // refer to it.
    QObject::connect(button, &QPushButton::clicked, &page, guarded("finance.reload", std::move(reload)));
    // Set on the box, the layout makes label and button its children: the returned label lives no
    // longer than the box.
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_CARD);
    row->addWidget(contact);
    row->addWidget(button);
    return {box, contact};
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
            + reason_of(error),
        parent);
}

}
