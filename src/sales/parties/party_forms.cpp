/*
 * Turns the party forms into the blocks of a document snapshot and back, and carries changes from
 * one record of a party to another. Tables of fields drive the reading and writing; the
 * small-business flag is handled separately. `fill_buyer` and `fill_company` set a form together
 * with the state it is later compared with, so nothing counts as typed right after loading.
 * Address and bank account are treated as groups of members that belong together.
 */
#include "sales/parties/party_forms.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/stored_number.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

using parties::Company;
using parties::Customer;

// The terms text in `export_masterdata` writes out the same 30, so both have to change together.
constexpr int DUE_DAYS = 30;

template <class Form, class Fields>
Json export_party(const Form& form, const Fields& fields)
{
    auto record = Json::object();
    for (const auto& field : fields)
        record[field.key] = trimmed(form.*field.member);
    record["country_code"] = to_upper(text_at(record, "country_code"));
    // The value is copied before the new key is inserted, so no reference into the record has to
    // outlive the insertion.
    record["country"] = Json(record["country_code"]);
    record["endpoint_scheme"] = code_before_dash(text_at(record, "endpoint_scheme"));
    return record;
}

template <class Form, class Fields>
Form read_party(const Json& record, const Fields& fields)
{
    Form form;
    for (const auto& field : fields) {
        auto value = text_at(record, field.key);
        // Older keys are tried in their order only while the value is empty, so the first filled
        // one wins. Null entries are skipped.
        for (const auto* older : field.older_keys)
            if (value.empty() && older)
                value = text_at(record, older);
        form.*field.member = std::move(value);
    }
    if (form.country_code.empty())
        form.country_code = "DE";
    form.endpoint_scheme = code_before_dash(form.endpoint_scheme);
    return form;
}

template <class Form>
bool says_the_same(const Form& a, const Form& b, std::string Form::*member)
{
    return trimmed(a.*member) == trimmed(b.*member);
}

// What only makes sense together. It is the same address or account as long as the `key` is.
template <class Form>
struct Group {
    std::vector<std::string Form::*> key;
    std::vector<std::string Form::*> rest;
};

template <class Form>
Group<Form> address_group()
{
    // Country and addition do not decide whether an address is the same: a record that merely
    // lacks the addition still follows a move.
    return {{&Form::street, &Form::house_no, &Form::postcode, &Form::city},
        {&Form::country_code, &Form::address_addition}};
}

// Outside the groups, a member takes the value of `now` where `other` still equals `before`. A
// group is decided as a whole. If `other` and `before` say Ring 1 and `now` says Ring 2, all six
// address members come from `now`, even an addition that `other` had of its own. If `other` has
// another city, it keeps its whole address. Keys that are empty on both sides count as the same,
// so a first address is passed on too.
template <class Form>
Form follow_in_groups(const Form& other, const Form& before, const Form& now, const Group<Form>& account)
{
    auto form = changes_on(now, before, other);
    for (auto [key, members] : {address_group<Form>(), account}) {
        const bool had_same = std::ranges::all_of(
            key, [&](auto member) { return compact(other.*member) == compact(before.*member); });
        members.insert(members.end(), key.begin(), key.end());
        const bool has_changed
            = std::ranges::any_of(members, [&](auto member) { return !says_the_same(before, now, member); });
        // Writes the group in either case: where `other` keeps its own, this takes back what
        // `changes_on` has mixed into it.
        for (const auto member : members)
            form.*member = (had_same && has_changed ? now : other).*member;
    }
    return form;
}

template <class Form>
Form address_on_screen(Form typed, const Form& kept, const Form& shown)
{
    // A house number that was not typed is still the kept one. With Ring 5 kept and Weg 1 shown, a
    // newly typed street would get the 5 instead of the 1 that stands beside it.
    if (!says_the_same(typed, kept, &Form::street))
        typed.house_no = shown.house_no;
    auto [members, rest] = address_group<Form>();
    members.insert(members.end(), rest.begin(), rest.end());
    const bool is_typed
        = std::ranges::any_of(members, [&](auto member) { return !says_the_same(typed, kept, member); });
    // Without a street or city on the screen only what was typed is laid over the kept address, so
    // that an incomplete form does not empty the rest.
    const bool is_whole = !trimmed(shown.street).empty() && !trimmed(shown.city).empty();
    if (is_typed && is_whole)
        for (const auto member : members)
            typed.*member = shown.*member;
    return typed;
}

}

Json export_masterdata(const PartyForms& forms)
{
    Json seller = {{"company_profile_id", trimmed(forms.active_company_profile_id)},
        {"company_name", trimmed(forms.company.name)}};
    seller.update(export_party(forms.company, parties::COMPANY_FIELDS));
    seller.erase("logo_path"); // each document names its own
    seller["small_business"] = forms.company.small_business;

    auto buyer = export_party(forms.buyer, parties::CUSTOMER_FIELDS);
    buyer["customer_id"] = Json(buyer["customer_number"]);
    buyer["reference"] = "";

    // Has to be built while `seller` still has its values, since the return statement moves it
    // away.
    const Json payment = {{"bank",
                              {{"name", seller["bank_name"]}, {"iban", seller["iban"]},
                                  {"bic", seller["bic"]}, {"account_holder", seller["name"]}}},
        {"terms_text", "Zahlbar innerhalb 30 Tagen netto"}, {"due_days", DUE_DAYS}};
    return {{"seller", std::move(seller)}, {"buyer", std::move(buyer)}, {"payment", payment}};
}

Customer buyer_from_snapshot(const Json& buyer)
{
    return read_party<Customer>(buyer, parties::CUSTOMER_FIELDS);
}

Company company_from_snapshot(const Json& seller)
{
    auto company = read_party<Company>(seller, parties::COMPANY_FIELDS);
    company.small_business = stored_flag(get(seller, "small_business"));
    company.logo_path.clear(); // the document's, not the profile's
    return company;
}

void fill_buyer(PartyForms& forms, Customer buyer, PartySource source)
{
    forms.selected_customer = trimmed(buyer.name);
    // A name does not tell the row in the database, so a caller who knows it has to set it after
    // this call.
    forms.selected_customer_id.clear();
    forms.filled_buyer = {buyer, source};
    forms.buyer = std::move(buyer);
}

void fill_company(PartyForms& forms, Company company, PartySource source)
{
    forms.filled_company = {company, source};
    forms.company = std::move(company);
}

void copy_buyer(PartyForms& forms, const PartyForms& from)
{
    forms.buyer = from.buyer;
    forms.filled_buyer = from.filled_buyer;
    forms.selected_customer = from.selected_customer;
    forms.selected_customer_id = from.selected_customer_id;
}

void copy_company(PartyForms& forms, const PartyForms& from)
{
    // Takes everything from the other forms and puts the own buyer back. A new member of
    // `PartyForms` therefore goes with the company unless `copy_buyer` names it.
    auto copy = from;
    copy_buyer(copy, forms);
    forms = std::move(copy);
}

void load_from_snapshot(PartyForms& forms, const Json& snapshot)
{
    if (const auto& seller = get(snapshot, "seller"); seller.is_object()) {
        auto company = company_from_snapshot(seller);
        // Has to come before `fill_company`, which replaces the company whose name and logo are
        // needed here.
        if (says_the_same(company, forms.company, &Company::name))
            company.logo_path = forms.company.logo_path;
        fill_company(forms, std::move(company));
    }
    if (const auto& buyer = get(snapshot, "buyer"); buyer.is_object())
        fill_buyer(forms, buyer_from_snapshot(buyer));
}

Customer follow_change(const Customer& other, const Customer& before, const Customer& now)
{
    return follow_in_groups(
        other, before, now, {{&Customer::bank_iban}, {&Customer::bank_bic, &Customer::bank_account_holder}});
}

Company follow_change(const Company& other, const Company& before, const Company& now)
{
    // The IBAN alone tells the account. A corrected BIC under the same IBAN takes the whole
    // account along; a record with another IBAN keeps its own BIC, bank name and holder.
    return follow_in_groups(other, before, now,
        {{&Company::iban}, {&Company::bic, &Company::bank_name, &Company::bank_account_holder}});
}

Customer with_typed_address(Customer typed, const Customer& kept, const Customer& shown)
{
    return address_on_screen(std::move(typed), kept, shown);
}

Company with_typed_address(Company typed, const Company& kept, const Company& shown)
{
    return address_on_screen(std::move(typed), kept, shown);
}

bool is_company_account(std::string_view iban, std::string_view company_iban)
{
    // A document without an IBAN counts as naming the company's account. One with an IBAN does not
    // match a company that has none.
    return compact(iban).empty() || compact(iban) == compact(company_iban);
}

bool is_leitweg_id(const std::string& id, std::string_view scheme)
{
    const auto code = code_before_dash(scheme);
    const auto letters = compact(id);
    // A given scheme decides without a look at the writing: with 0204 any ID that is not empty is
    // one, with another code none is.
    return code.empty() ? looks_like_leitweg_id(letters) : !letters.empty() && code == LEITWEG_SCHEME;
}

std::string payee_bic(const Json& document)
{
    const auto bic = trimmed_at(document, "payment.bank.bic");
    const bool is_company
        = is_company_account(text_at(document, "payment.bank.iban"), text_at(document, "seller.iban"));
    // The document's own BIC wins. The seller's fills in only for the seller's account; for
    // another account the result stays empty.
    return bic.empty() && is_company ? trimmed_at(document, "seller.bic") : bic;
}

}
