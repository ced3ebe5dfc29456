#include "sales/form/party_change.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "parties/countries.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/tax_hints.h"
#include "sales/form/form_load.h"
#include "sales/form/form_rules.h"
#include "sales/form/present_parties.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

using parties::PartyKey;

std::string words_of(const PositionRow& row)
{
    return row.description;
}

std::string words_of(const Json& adjustment)
{
    return text_at(adjustment, "reason");
}

// The entry that says the same as the one at that place, best at the same place; null without one.
template <class Entries>
auto* counterpart(const Entries& from, const Entries& entries, size_t place)
{
    const auto says_the_same
        = [words = words_of(entries[place])](const auto& other) { return words_of(other) == words; };
    const auto found = place < from.size() && says_the_same(from[place])
        ? from.begin() + static_cast<std::ptrdiff_t>(place)
        : std::find_if(from.begin(), from.end(), says_the_same);
    return found == from.end() ? nullptr : &*found;
}

void take_adjustment_taxes(Json& items, const Json& from, TaxesOf which)
{
    for (size_t i = 0; i < items.size(); ++i) {
        auto& item = items[i];
        if (which == TaxesOf::untaxed && !is_missing(item, "tax_rate"))
            continue;
        if (const auto* found = counterpart(from, items, i))
            for (const auto* key : {"tax_rate", "tax_category_code"})
                item[key] = Json(get(*found, key));
    }
}

void forget_tax(PositionRow& row)
{
    row.tax_rate.reset();
    row.vat_category = "S";
    row.exempt_reason.clear();
    row.exempt_code.clear();
}

void forget_tax(Json& adjustment)
{
    for (const auto* key : {"tax_rate", "tax_category_code"})
        adjustment.erase(key);
}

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
std::string_view tax_region(const BuyerForm& buyer)
{
    return reverse_charge_hint(parties::country_code_of(buyer.country_code).value_or("DE"));
}

std::string category_of(const PositionRow& row)
{
    return row.vat_category;
}

std::string category_of(const Json& adjustment)
{
    return text_at(adjustment, "tax_category_code");
}

template <class Entries>
void leave_taxes(Entries& entries, const Entries& own, bool is_left)
{
    const auto depends_on_country = [](const auto& entry) {
        constexpr std::string_view CATEGORIES[] = {"AE", "K", "G", "O"};
        return std::ranges::count(CATEGORIES, category_of(entry)) > 0;
    };
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto* former = counterpart(own, entries, i);
        if ((is_left && depends_on_country(entries[i])) || (former && depends_on_country(*former)))
            forget_tax(entries[i]);
    }
}

// False for somebody who was entered just now: he counts as a German until his country is chosen.
bool leaves_country(const PartyForms& before, const PartyForms& now)
{
    return tax_region(before.buyer) != tax_region({}) || is_taken_from_customer(before, now);
}

// `own`: the form as it was when a customer in that region had it before.
void take_country(EditorForm& form, const EditorForm& own, bool is_left)
{
    leave_taxes(form.positions, own.positions, is_left);
    leave_taxes(form.allowances, own.allowances, is_left);
    leave_taxes(form.charges, own.charges, is_left);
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

void take_values(EditorForm& form, Owner owner, const EditorForm& from)
{
    for_each_value(owner, [&](auto member) { form.*member = from.*member; });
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

void take_taxes(EditorForm& form, const EditorForm& from, TaxesOf which)
{
    for (size_t i = 0; i < form.positions.size(); ++i) {
        auto& row = form.positions[i];
        if (which == TaxesOf::untaxed && row.tax_rate)
            continue;
        if (const auto* found = counterpart(from.positions, form.positions, i)) {
            row.tax_rate = found->tax_rate;
            row.vat_category = found->vat_category;
            row.exempt_reason = found->exempt_reason;
            row.exempt_code = found->exempt_code;
        }
    }
    take_adjustment_taxes(form.allowances, from.allowances, which);
    take_adjustment_taxes(form.charges, from.charges, which);
}

void change_tax_status(EditorForm& form, bool was_small_business, bool is_small_business)
{
    if (!was_small_business || is_small_business)
        return;
    for (auto& row : form.positions)
        if (row.tax_rate.value_or(0.0) == 0.0 && (row.vat_category == "E" || row.vat_category == "S"))
            forget_tax(row);
    for (auto* items : {&form.allowances, &form.charges})
        for (auto& item : *items)
            if (number_at(item, "tax_rate") == 0.0)
                forget_tax(item);
}

void take_tax_status(EditorForm& form, std::optional<bool> of_corrected, bool is_small_business_today)
{
    const auto before = std::exchange(form.small_business, of_corrected);
    change_tax_status(
        form, before.value_or(is_small_business_today), of_corrected.value_or(is_small_business_today));
}

}
