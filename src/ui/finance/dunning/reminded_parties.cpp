/*
 * Replaces the parties in an invoice's Json: the seller by the company as it is now, the buyer by
 * the given customer. Both go through the form types and take over just the one exported section.
 */
#include "ui/finance/dunning/reminded_parties.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::ui {

void take_present_company(Json& invoice, const database::SQLiteStore& store)
{
    auto document = sales::load_form(invoice);
    const auto company = sales::company_since(&store, document);
    // Without outdated data, or without a present IBAN to pay to, the invoice stays untouched.
    if (company.outdated.empty() || company.now->form.iban.empty())
        return;
    // Copied before fill_company overwrites it, because the old tax status and the old IBAN are
    // needed below.
    const auto before = document.parties.company;
    fill_company(document.parties, *company.now);
    auto& now = document.parties.company;
    now.small_business = before.small_business;
    invoice["seller"] = export_masterdata(document.parties)["seller"];
    if (sales::is_company_account(document.form.iban, before.iban))
        ensure_object(invoice, "payment")["bank"] = {{"name", now.bank_name}, {"iban", now.iban},
            {"bic", now.bic}, {"account_holder", text_or(now.bank_account_holder, now.name)}};
}

void take_customer(Json& invoice, const sales::PresentCustomer& customer)
{
    sales::PartyForms parties;
    fill_customer(parties, customer);
    invoice["buyer"] = export_masterdata(parties)["buyer"];
}

}
