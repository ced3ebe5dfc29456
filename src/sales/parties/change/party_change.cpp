#include "sales/parties/change/party_change.h"

#include "foundation/text.h"
#include "parties/countries.h"
#include "sales/document/lifecycle.h"
#include "sales/document/tax_hints.h"
#include "sales/form/counterpart.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"
#include "sales/form/form_rules.h"
#include "sales/form/form_taxes.h"
#include "sales/parties/present_parties.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

using parties::PartyKey;

// An offer only plans: its rows are nobody's money.
void change_payments(EditorForm& form, const EditorForm& own, bool had_no_customer)
{
    const bool is_plan = form.current_doc_type == DocumentType::OFFER;
    if (!is_plan && (!had_no_customer || form.prepay_rows.empty()))
        form.prepay_rows
            = own.current_doc_type == DocumentType::OFFER ? std::vector<PrepaymentRow>() : own.prepay_rows;
}

// `own`: the form as it was when the present customer had it before. What stands in a document without a
// customer was typed for the one who gets it.
void hand_over(EditorForm& form, EditorForm own, bool had_no_customer, Files files)
{
    for (const auto owner : {Owner::customer, Owner::job}) {
        if (had_no_customer)
            for_each_value(owner, [&](auto member) {
                if (!(form.*member).empty())
                    own.*member = form.*member;
            });
        take_values(form, owner, own);
    }
    form.workflow_link_context = own.workflow_link_context;
    change_payments(form, own, had_no_customer);
    for (size_t i = 0; i < form.positions.size(); ++i) {
        const auto* row = counterpart(own.positions, form.positions, i);
        form.positions[i].project_ref = row ? row->project_ref : "";
    }
    if (files == Files::go || attached_files(form).empty()) {
        form.attachments_mode = own.attachments_mode;
        form.attachments_list = own.attachments_list;
        form.has_excel_spec = own.has_excel_spec;
        form.excel_spec_path = own.excel_spec_path;
    }
}

// Direct debits and cards need what only the former customer has given.
bool charges_the_customer(const EditorForm& form)
{
    const auto way = payment_way(document_payment_means(
        {{"payment", {{"means_code", form.payment_method}, {"means_text", form.payment_means_text}}}}));
    return way == PaymentWay::direct_debit || way == PaymentWay::card;
}

void change_payment_means(EditorForm& form, const parties::Company& company, const EditorForm* own)
{
    const auto means
        = {&EditorForm::payment_method, &EditorForm::payment_means_text, &EditorForm::terms_payment_method};
    if (!own && !charges_the_customer(form))
        return;
    const auto& from = own ? *own : EditorForm();
    for (const auto member : means)
        form.*member = from.*member;
    sync_payment_from_company(form, company);
}

void follow_customer(
    EditorForm& form, const PartyForms& before, const PartyForms& now, Files files, const EditorForm* own)
{
    form.unknown_customer.clear();
    update_buyer_reference(form, before.buyer, now.buyer);
    if (means_the_same(customer_key(before), customer_key(now)))
        return update_debited_account(form, before.buyer, now.buyer);
    if (own || is_taken_from_customer(before, now)) {
        hand_over(form, own ? *own : EditorForm(), customer_key(before).empty(), files);
        change_payment_means(form, now.company, own);
    }
    take_over_buyer_reference(form, now.buyer);
}

// Where he is in the eyes of the tax law: at home, in the union or beyond.
std::string_view tax_region(const parties::Customer& buyer)
{
    return reverse_charge_hint(parties::country_code_of(buyer.country_code).value_or("DE"));
}

// False for somebody who was entered just now: he counts as a German until his country is chosen.
bool leaves_country(const PartyForms& before, const PartyForms& now)
{
    return tax_region(before.buyer) != tax_region({}) || is_taken_from_customer(before, now);
}

// `own`: the form as it was when a customer in that region had it before.
void take_country(EditorForm& form, const EditorForm& own, bool is_left)
{
    leave_country_taxes(form, own, is_left);
    take_taxes(form, own, TaxesOf::untaxed);
    for (const auto& [text, is_usual] :
        {std::pair(&EditorForm::text_reversecharge, &EditorForm::use_default_reversecharge),
            {&EditorForm::text_exportnote, &EditorForm::use_default_exportnote}})
        if (is_left || (form.*text).empty()) {
            form.*text = own.*text;
            form.*is_usual = own.*is_usual;
        }
}

void follow_country(EditorForm& form, const PartyForms& before, const PartyForms& now, const EditorForm& own)
{
    if (tax_region(before.buyer) != tax_region(now.buyer))
        take_country(form, own, leaves_country(before, now));
}

// By name: a company that was entered anew, or restored, has another row.
PartyKey key_of_company(const PartyForms& forms)
{
    return {.name = to_lower(trimmed(forms.company.name))};
}

void forget_account(EditorForm& form)
{
    form.iban.clear();
    form.bic.clear();
    form.payment_account_holder.clear();
}

void follow_company(EditorForm& form, const PartyForms& before, const PartyForms& now, const EditorForm* own)
{
    const auto& company = now.company;
    form.unknown_company.clear();
    if (!means_the_same(key_of_company(before), key_of_company(now)))
        take_values(form, Owner::company, own ? *own : EditorForm());
    else if (is_company_account(form.iban, before.company.iban))
        forget_account(form);
    form.logo_path = company.logo_path;
    change_tax_status(form, before.company.small_business, company.small_business);
    if (own)
        take_taxes(form, *own, TaxesOf::untaxed);
    sync_payment_from_company(form, company);
}

}

bool is_taken_from_customer(const PartyForms& before, const PartyForms& now)
{
    const auto former = customer_key(before);
    return !former.empty() && !means_the_same(former, customer_key(now));
}

void change_customer(EditorForm& form, const PartyForms& before, const PartyForms& now, Files files)
{
    follow_customer(form, before, now, files, nullptr);
    change_country(form, before, now);
}

void change_country(EditorForm& form, const PartyForms& before, const PartyForms& now)
{
    follow_country(form, before, now, {});
}

void change_company(EditorForm& form, const PartyForms& before, const PartyForms& now)
{
    follow_company(form, before, now, nullptr);
}

void FormerParties::change_customer(
    EditorForm& form, const PartyForms& before, const PartyForms& now, Files files)
{
    auto left = form;
    update_buyer_reference(left, now.buyer, before.buyer); // it goes with the buyer, and has gone already
    const auto* own = replace(customers_, customer_key(before), left, customer_key(now));
    follow_customer(form, before, now, files, own);
    if (!means_the_same(customer_key(before), customer_key(now)))
        change_country(form, before, now);
}

void FormerParties::change_country(EditorForm& form, const PartyForms& before, const PartyForms& now)
{
    const auto key_of
        = [](const PartyForms& parties) { return PartyKey{.name = std::string(tax_region(parties.buyer))}; };
    auto left = form;
    if (!leaves_country(before, now)) // what depends on a country was typed for the one that he gets
        take_country(left, {}, true);
    const auto* own = replace(countries_, key_of(before), left, key_of(now));
    follow_country(form, before, now, own ? *own : EditorForm());
}

void FormerParties::change_company(EditorForm& form, const PartyForms& before, const PartyForms& now)
{
    auto left = form;
    if (is_company_account(form.iban, before.company.iban))
        forget_account(left); // it may have another one when it comes back
    const auto* own = replace(companies_, key_of_company(before), left, key_of_company(now));
    follow_company(form, before, now, own);
}

// Answers the form that the next one has left; null when he never had it.
const EditorForm* FormerParties::replace(
    List& list, const PartyKey& party, const EditorForm& form, const PartyKey& by)
{
    if (means_the_same(party, by))
        return nullptr;
    const auto find = [&](const PartyKey& wanted) {
        return std::ranges::find_if(
            list, [&](const Former& former) { return means_the_same(former.party, wanted); });
    };
    if (const auto known = find(party); known != list.end())
        known->form = form;
    else if (!party.empty())
        list.push_back({party, form});
    const auto own = find(by);
    return own == list.end() ? nullptr : &own->form;
}

}
