/*
 * Finds the stored customer or company that a key or a document names, and writes it into the
 * forms as a whole. The key functions turn forms into keys, the present functions turn keys or
 * forms into records, and the fill functions put a record back into the forms together with its
 * source. A null store is allowed: the presets alone then answer. Customers are sought in the
 * database before the presets; companies the other way round, unless the key already carries a
 * database id.
 */
#include "sales/parties/present_parties.h"

#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/text.h"
#include "parties/meant_customer.h"
#include "sales/parties/party_records.h"

namespace orvedo::sales {

namespace {

using parties::PartyKey;

// Each preset is brought into the shape of a stored customer before find_meant compares it.
// `presets` and `records` must stay parallel, because the position of the match in one is used as
// the index into the other.
std::optional<parties::Customer> customer_in_presets(const PartyKey& key)
{
    const auto records = read_customers();
    std::vector<parties::Customer> presets;
    for (const auto& record : records)
        presets.push_back(customer_from_form(customer_from_preset(record)));
    // The pointers are taken only when `presets` is complete: a later push_back could move its
    // elements and leave them dangling.
    std::vector<parties::Customer*> known;
    for (auto& preset : presets)
        known.push_back(&preset);
    const auto* meant = parties::find_meant(std::move(known), key);
    return meant ? std::optional(customer_from_preset(records[size_t(meant - presets.data())]))
                 : std::nullopt;
}

std::optional<PresentCompany> company_in_database(const database::SQLiteStore* store, const PartyKey& key)
{
    // A key without a name finds nothing here, even when it has an id.
    const auto company
        = store && !key.name.empty() ? parties::Companies(*store).find_company(key) : std::nullopt;
    return company ? std::optional(to_present(*company)) : std::nullopt;
}

// Documents of a company that is also in the database carry its id, whichever list it was chosen from.
template <class Fits>
std::optional<PresentCompany> company_in_presets(const database::SQLiteStore* store, Fits fits)
{
    for (const auto& record : read_suppliers()) {
        PresentCompany company{text_or(trimmed_at(record, "profile_name"), trimmed_at(record, "name")), {},
            company_from_preset(record), PartySource::presets};
        // The first fitting preset decides. One with neither a profile name nor a company name is
        // passed over, so an empty profile in a key or document matches none.
        if (company.profile.empty() || !fits(company))
            continue;
        if (auto stored = company_in_database(store, {.name = trimmed(company.form.name)})) {
            // `store` cannot be null here, since company_in_database finds nothing without one.
            if (store->shared_mode()) // a colleague may have changed it since: his bank account counts
                return stored;
            company.id = stored->id;
        }
        return company;
    }
    return std::nullopt;
}

}

std::optional<PresentCustomer> present_customer(const database::SQLiteStore* store, const PartyKey& customer)
{
    if (customer.empty())
        return std::nullopt;
    // A deleted customer ends the search. Going on to the presets could bring him back from there.
    if (const auto stored = store ? parties::Customers(*store).find_meant_customer(customer) : std::nullopt)
        return stored->is_deleted ? std::nullopt
                                  : std::optional(PresentCustomer{stored->id, form_from_customer(*stored)});
    if (auto preset = customer_in_presets(customer))
        return PresentCustomer{{}, std::move(*preset), PartySource::presets};
    return std::nullopt;
}

PresentCompany to_present(const parties::Company& company)
{
    return {trimmed(company.name), trimmed(company.company_profile_id), form_from_company(company)};
}

std::optional<PresentCompany> present_company(const database::SQLiteStore* store, const PartyKey& company)
{
    const auto is_meant = [&](const PresentCompany& preset) { return preset.profile == company.name; };
    // An id says that the company was chosen from the database, so presets of the same name are
    // not asked.
    if (company.id.empty())
        if (auto preset = company_in_presets(store, is_meant))
            return preset;
    return company_in_database(store, company);
}

std::optional<PresentCompany> present_company(const database::SQLiteStore* store, const PartyForms& document)
{
    const auto name = trimmed(document.company.name);
    const auto is_profile
        = [&](const PresentCompany& preset) { return preset.profile == document.seller_profile; };
    const auto is_company = [&](const PresentCompany& preset) {
        return !name.empty() && equals_ignoring_case(trimmed(preset.form.name), name);
    };
    // From the closest match to the loosest: profile and company name together, the database, the
    // company name alone, the profile alone. If two presets belong to one company, the document's
    // profile thus picks between them.
    if (auto both = company_in_presets(
            store, [&](const PresentCompany& preset) { return is_profile(preset) && is_company(preset); }))
        return both;
    if (auto stored = company_in_database(store, {{}, document.active_company_profile_id, name}))
        return stored;
    if (auto preset = company_in_presets(store, is_company))
        return preset;
    return company_in_presets(store, is_profile); // it has another name today
}

PartyKey customer_key(const PartyForms& forms)
{
    const auto& filled = forms.filled_buyer.database;
    // What the form was filled with is the base of the key; without a name there, the typed buyer
    // is.
    const auto& known = filled.name.empty() ? forms.buyer : filled;
    auto key = parties::key_of(customer_from_form(known));
    key.number = trimmed(forms.buyer.customer_number);
    key.id = forms.selected_customer_id;
    key.name = text_or(trimmed(forms.buyer.name), forms.selected_customer);
    // City and department come from the filled record, so another city typed into this document
    // does not change whom the key names.
    key.city = filled.city;
    key.department = trimmed(filled.department);
    return key;
}

PartyKey shown_customer_key(const PartyForms& forms)
{
    auto key = parties::key_of(customer_from_form(forms.filled_buyer.database));
    key.id = forms.selected_customer_id;
    return key;
}

PartyKey company_key(const PartyForms& forms)
{
    const auto name = trimmed(forms.company.name);
    const auto chosen = trimmed(forms.filled_company.database.name);
    // With "Alpha" chosen and "Beta" typed, the key holds only the name "Beta"; the id and profile
    // of "Alpha" would lead back to the wrong company. An emptied name does not count as typed
    // over.
    if (!chosen.empty() && !name.empty() && name != chosen) // typed over it
        return {.name = name};
    return {{}, forms.active_company_profile_id, forms.seller_profile};
}

PartyForms under_present_name(const database::SQLiteStore* store, PartyForms before, const PartyForms& now)
{
    const auto& id = now.selected_customer_id;
    // Customers from presets have an empty id. Without this check, an empty selection would equal
    // any of them below.
    const auto customer = id.empty() ? std::nullopt : present_customer(store, customer_key(before));
    if (customer && customer->id == id) {
        before.selected_customer_id = id;
        before.buyer.customer_number = now.buyer.customer_number;
        before.buyer.name = now.buyer.name;
    }
    return before;
}

void fill_customer(PartyForms& forms, const PresentCustomer& customer)
{
    fill_buyer(forms, customer.form, customer.source);
    forms.selected_customer_id = customer.id;
}

void fill_company(PartyForms& forms, const PresentCompany& company)
{
    fill_company(forms, company.form, company.source);
    // All three are set together. The id is empty for a preset that the database does not know,
    // which clears the id of the company shown before.
    forms.seller_profile = forms.active_company_profile_label = company.profile;
    forms.active_company_profile_id = company.id;
}

}
