/*
 * Takes the user from the selected contact to the finance views, to the customer's invoices or to
 * a new invoice. Each command works on the contact last handed to select() and first checks that
 * the contact and the target tab allow it. Before another tab is shown, the state of the list is
 * pushed as the way back. The steps that can throw run inside attempt(), which is given the
 * heading for the error.
 */
#include "ui/contacts/contact_commands.h"

#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/party_access.h"
#include "ui/contracts/workflow_access.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/customer_saving.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const QString TITLE = QStringLiteral("Kontakte");

}

void ContactCommands::push_way_back()
{
    app_.push_way_back(way_back_());
}

void ContactCommands::open_finance(FinanceView view)
{
    if (!contact_)
        return;
    auto* finance = app_.ask_neighbour<FinanceAccess>();
    if (!finance)
        return;
    // The number goes into the customer's or the vendor's field, depending on the kind of contact;
    // the other field keeps its default.
    FinanceTarget target{.view = view, .contact_name = contact_->name()};
    (contact_->customer() ? target.customer_number : target.vendor_number) = contact_->number();
    // Pushed only once there is a finance tab to go to, and before that tab opens, because
    // way_back_ describes the list at the moment it is called.
    push_way_back();
    attempt(parent_, {TITLE, "Finanzen-Deep-Link fehlgeschlagen:\n"}, [&] { finance->open(target); });
}

void ContactCommands::show_invoices()
{
    if (!contact_) {
        notify_warning(TITLE, "Bitte zuerst einen Kontakt auswählen.", parent_);
        return;
    }
    // Trimmed first, so that a number made of blanks is refused below and the filter gets the bare
    // number.
    const auto number = trimmed(contact_->number());
    if (!contact_->customer())
        notify_warning(TITLE, "Die Aktion ist nur für Kunden verfügbar.", parent_);
    else if (number.empty())
        notify_warning(TITLE,
            "Der Kunde hat keine Kundennummer. Es wird keine unsichere Namensfilterung angewendet.", parent_);
    else if (!app_.neighbour<WorkflowAccess>())
        notify_warning(TITLE, "Workflow-Tab ist nicht verfügbar.", parent_);
    else
        attempt(parent_, {TITLE, "Belegrouting fehlgeschlagen:\n"}, [&] {
            push_way_back();
            app_.show_neighbour<WorkflowAccess>(
                {{"action", "contacts_customer_invoices"}, {"customer_number", number},
                    {"filter_type", "Rechnungen"}, {"filter_status", "all"}, {"search_text", ""}});
            on_status(to_qt("Workflow gefiltert auf Kundennummer: " + number));
        });
}

void ContactCommands::start_invoice()
{
    if (!contact_ || !contact_->customer())
        return;
    // A copy, so that the steps below keep to one contact even if select() replaces the member
    // while a question is open.
    const auto contact = *contact_;
    if (trimmed(contact.name()).empty()) {
        notify_warning(TITLE, "Kundenname fehlt.", parent_);
        return;
    }
    attempt(parent_, {TITLE, "Kundenkontext konnte nicht gesetzt werden:\n"}, [&] {
        auto* editor = app_.document_editor();
        const auto repo = app_.repositories().repo();
        if (!editor || !repo)
            return;
        // The open document must not make room for one that he can't get.
        const auto customer = parties::Customers(*repo).find_meant_customer(key_of(*contact.customer()));
        // Null means the customer is gone, is_deleted that he is archived; the message tells the
        // two apart, since only an archived one can be restored.
        if (!customer || customer->is_deleted) {
            notify_warning(TITLE,
                to_qt(fmt::format("Der Kunde „{}“ ist {}", contact.name(),
                    customer ? std::string("archiviert. ") + HOW_TO_RESTORE : "nicht mehr gespeichert.")),
                parent_);
            return;
        }
        // Asked only after the checks on the customer, and before new_invoice replaces the open
        // document. Declining leaves that document as it is.
        if (!app_.confirm_discard_if_needed("Neue Rechnung"))
            return;
        app_.new_invoice(sales::DocumentType::INVOICE, false);
        // Two customers may share a name: only one who has no number is chosen by his row.
        const auto number = trimmed(customer->customer_number);
        if (!number.empty() && !editor->choose_customer(to_qt(number))) {
            notify_warning(TITLE, "Der Kunde ist inzwischen nicht mehr gespeichert.", parent_);
            return;
        }
        // Looked up only for a customer without a number; with one, choose_customer has already
        // set the buyer and the pointer stays null.
        if (auto* parties = number.empty() ? app_.neighbour<PartyAccess>() : nullptr)
            parties->select_customer(key_of(*customer));
        on_status(
            to_qt(fmt::format("Kundenkontext für neue Rechnung gesetzt: {} ({})", customer->name, number)));
    });
}

}
