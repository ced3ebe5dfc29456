#include "ui/editor/party_sync.h"

#include "database/store.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/form/present_parties.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/notifications.h"

namespace orvedo::ui {

namespace {

const Logger LOG("document_editor");

PartyAccess* party_tab(const DocumentEditor& editor)
{
    return editor.app().neighbour<PartyAccess>();
}

}

std::vector<parties::PartyEntry> customers(const DocumentEditor& editor)
{
    const auto* tab = party_tab(editor);
    return tab ? tab->customers() : std::vector<parties::PartyEntry>();
}

std::vector<parties::PartyEntry> companies(const DocumentEditor& editor)
{
    const auto* tab = party_tab(editor);
    return tab ? tab->companies() : std::vector<parties::PartyEntry>();
}

void select_customer(DocumentEditor& editor, const parties::PartyKey& customer)
{
    if (auto* tab = party_tab(editor)) {
        tab->select_customer(customer);
        return;
    }
    const auto before = editor.parties();
    auto parties = before;
    fill_customer(parties,
        sales::present_customer(editor.app().repositories().repo().get(), customer)
            .value_or(sales::PresentCustomer()));
    editor.set_parties(parties);
    editor.on_customer_chosen(before);
}

bool select_customer_by_number(DocumentEditor& editor, const std::string& number)
{
    const auto store = editor.app().repositories().repo();
    const parties::PartyKey key{.number = trimmed(number)};
    if (key.empty() || !store || !editor.has_active_document()
        || !parties::Customers(*store).find_active_customer(key))
        return false;
    select_customer(editor, key);
    return true;
}

void select_company(DocumentEditor& editor, const parties::PartyKey& company)
{
    if (auto* tab = party_tab(editor))
        tab->select_company(company);
}

void pick_customer(DocumentEditor& editor)
{
    try {
        const auto picked
            = open_contact_picker(&editor, editor.app().repositories().repo(), ContactTypes::customers);
        if (picked && !picked->name.empty())
            select_customer(editor, picked->key);
    } catch (const std::exception& error) {
        LOG.error("Kontakt nicht übernommen: {}", error.what());
        notify_error(
            "Kunde", QString("Kontakt konnte nicht übernommen werden:\n") + reason_of(error), &editor);
    }
}

void edit_company(DocumentEditor& editor)
{
    editor.app().show_neighbour<PartyAccess>();
    if (auto* tab = party_tab(editor))
        tab->show_company_form();
}

}
