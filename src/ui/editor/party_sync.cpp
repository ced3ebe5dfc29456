#include "ui/editor/party_sync.h"

#include "database/store.h"
#include "sales/form_rules.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/contact_picker.h"
#include "ui/widgets/qt_text.h"

namespace orvedo::ui {

namespace {

PartyAccess* party_tab(const DocumentEditor& editor)
{
    return editor.app().neighbour<PartyAccess>("Stammdaten");
}

}

QStringList customer_names(const DocumentEditor& editor)
{
    if (const auto* tab = party_tab(editor))
        return tab->customer_names();
    QStringList names;
    if (const auto repo = editor.app().repositories().repo())
        for (const auto& customer : repo->list_customer_names())
            names << to_qt(customer.name);
    return names;
}

QStringList company_names(const DocumentEditor& editor)
{
    const auto* tab = party_tab(editor);
    return tab ? tab->company_names() : QStringList("Standard");
}

void select_customer(DocumentEditor& editor, const QString& name)
{
    const auto wanted = name == NO_CUSTOMER ? QString() : name.trimmed();
    if (auto* tab = party_tab(editor)) {
        tab->select_customer(wanted);
    } else {
        auto parties = editor.parties();
        const auto repo = editor.app().repositories().repo();
        const auto customer
            = repo && !wanted.isEmpty() ? repo->find_customer_by_name(from_qt(wanted)) : std::nullopt;
        if (!customer && !wanted.isEmpty())
            return;
        parties.buyer
            = customer ? sales::buyer_from_record(database::to_json(*customer)) : sales::BuyerForm();
        parties.selected_customer = from_qt(wanted);
        editor.set_parties(parties);
    }
    editor.change_form([buyer = editor.parties().buyer](sales::EditorForm& form) {
        sales::take_over_buyer_reference(form, buyer, false);
    });
}

void select_company(DocumentEditor& editor, const QString& name)
{
    auto* tab = party_tab(editor);
    if (!tab)
        return;
    tab->select_company(name);
    editor.change_form([company = editor.parties().company](sales::EditorForm& form) {
        form.logo_path = company.logo_path;
        form.iban = company.iban;
        form.bic = company.bic;
        form.payment_account_holder.clear();
        sales::sync_payment_from_company(form, company);
    });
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
    editor.app().select_tab("Stammdaten");
}

}
