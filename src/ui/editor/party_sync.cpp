#include "ui/editor/party_sync.h"

#include "database/store.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/form/form_rules.h"
#include "sales/form/party_records.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

PartyAccess* party_tab(const DocumentEditor& editor)
{
    return editor.app().neighbour<PartyAccess>();
}

// The buyer reference belongs to the buyer: it goes with the one before.
void take_over_buyer(DocumentEditor& editor, const sales::BuyerForm& before)
{
    editor.change_form([&before, buyer = editor.parties().buyer](sales::EditorForm& form) {
        sales::drop_buyer_reference(form, before);
        sales::take_over_buyer_reference(form, buyer, false);
    });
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
    const auto before = editor.parties().buyer;
    tab->select_customer(name == NO_CUSTOMER ? QString() : name.trimmed());
    take_over_buyer(editor, before);
}

bool select_customer_by_number(DocumentEditor& editor, const std::string& number)
{
    const auto store = editor.app().repositories().repo();
    const auto customer = store ? parties::Customers(*store).find_customer(trimmed(number)) : std::nullopt;
    if (!customer || !editor.has_active_document())
        return false;
    auto parties = editor.parties();
    const auto before = parties.buyer;
    parties.buyer = sales::form_from_customer(*customer);
    parties.selected_customer = trimmed(customer->name);
    editor.set_parties(parties);
    take_over_buyer(editor, before);
    return true;
}

void select_company(DocumentEditor& editor, const QString& name)
{
    if (auto* tab = party_tab(editor))
        tab->select_company(name);
}

void pick_customer(DocumentEditor& editor)
{
    const auto picked
        = open_contact_picker(&editor, editor.app().repositories().repo(), ContactTypes::customers);
    if (picked && !picked->name.empty())
        select_customer(editor, to_qt(picked->name));
}

void edit_company(DocumentEditor& editor)
{
    editor.app().show_neighbour<PartyAccess>();
    if (auto* tab = party_tab(editor))
        tab->show_company_form();
}

}
