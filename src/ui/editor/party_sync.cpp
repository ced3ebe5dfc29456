#include "ui/editor/party_sync.h"

#include "database/store.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/form/party_records.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

PartyAccess* party_tab(const DocumentEditor& editor)
{
    return editor.app().neighbour<PartyAccess>();
}

}

QStringList customer_names(const DocumentEditor& editor)
{
    const auto* tab = party_tab(editor);
    return tab ? tab->customer_names() : QStringList();
}

QStringList company_names(const DocumentEditor& editor)
{
    const auto* tab = party_tab(editor);
    return tab ? tab->company_names() : QStringList();
}

void select_customer(DocumentEditor& editor, const QString& name)
{
    auto* tab = party_tab(editor);
    if (!tab)
        return;
    tab->select_customer(name == NO_CUSTOMER ? QString() : name.trimmed());
    editor.on_parties_changed(ChangedBy::user);
}

bool select_customer_by_number(DocumentEditor& editor, const std::string& number)
{
    const auto store = editor.app().repositories().repo();
    const auto customer = store ? parties::Customers(*store).find_customer(trimmed(number)) : std::nullopt;
    if (!customer || !editor.has_active_document())
        return false;
    auto parties = editor.parties();
    parties.buyer = sales::form_from_customer(*customer);
    parties.selected_customer = trimmed(customer->name);
    editor.set_parties(parties);
    return true;
}

void select_company(DocumentEditor& editor, const QString& name)
{
    if (auto* tab = party_tab(editor))
        tab->select_company(name);
}

void pick_customer(DocumentEditor& editor)
{
    try {
        const auto picked
            = open_contact_picker(&editor, editor.app().repositories().repo(), ContactTypes::customers);
        if (picked && !picked->name.empty())
            select_customer(editor, to_qt(picked->name));
    } catch (const std::exception& error) {
        LOG.error("Kontakt nicht übernommen: {}", error.what());
        notify_error("Kunde", QString("Kontakt konnte nicht übernommen werden:\n") + error.what(), &editor);
    }
}

void edit_company(DocumentEditor& editor)
{
    editor.app().show_neighbour<PartyAccess>();
    if (auto* tab = party_tab(editor))
        tab->show_company_form();
}

}
