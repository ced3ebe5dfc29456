/*
 * Puts the stored customer and company into a draft and lets its form follow. Each step copies the
 * parties as they were, fills in the stored ones and hands both states to functions such as
 * change_customer and change_company, so the copy has to be made before the filling.
 */
#include "sales/parties/change/draft_parties.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/form/form_presets.h"
#include "sales/form/form_rules.h"
#include "sales/parties/change/party_change.h"
#include "sales/parties/present_parties.h"

#include <utility>

namespace orvedo::sales {

namespace {

using parties::PartyKey;

void take_customer_of_preset(
    const database::SQLiteStore* store, const parties::Customer& buyer, EditorForm& form, PartyForms& parties)
{
    const auto before = parties;
    // The preset's buyer goes in first, because customer_key reads the parties. He stays if the
    // store doesn't have him.
    fill_buyer(parties, buyer);
    if (const auto customer = present_customer(store, customer_key(parties)))
        fill_customer(parties, *customer);
    change_customer(form, before, parties);
}

void take_company_of_preset(
    const database::SQLiteStore* store, const Json& preset, EditorForm& form, PartyForms& parties)
{
    auto former = parties;
    if (const auto company = present_company(store, PartyKey{.name = trimmed_at(preset, "seller_profile")})) {
        fill_company(parties, *company);
        // exchange makes former equal to the newly filled parties and yields the old state, whose
        // tax setting is put back. So former and parties can differ only in that setting and in
        // the account set below.
        const bool small_business = std::exchange(former, parties).company.small_business;
        former.company.small_business = small_business; // of the positions, which stay
        former.company.iban = text_at(preset, "seller.iban", form.iban);
    } else {
        former.company.name = former.active_company_profile_id = ""; // not the present one, whoever it was
    }
    change_company(form, former, parties);
}

}

void take_present_parties(const database::SQLiteStore* store, EditorForm& form, PartyForms& parties)
{
    auto before = parties;
    if (const auto customer = present_customer(store, customer_key(before))) {
        fill_customer(parties, *customer);
        update_buyer_reference(form, before.buyer, parties.buyer);
        update_debited_account(form, before.buyer, parties.buyer);
        change_country(form, before, parties);
    }
    if (const auto company = present_company(store, before)) {
        fill_company(parties, *company);
        before.company.name = company->form.name; // the same one, whatever it was called then
        change_company(form, before, parties);
    }
    // Runs even when no stored company was found.
    sync_payment_from_company(form, parties.company);
}

void load_preset(
    const database::SQLiteStore* store, const Json& preset, EditorForm& form, PartyForms& parties)
{
    const auto buyer = buyer_from_snapshot(object_at(preset, "buyer"));
    const bool names_customer = !trimmed(buyer.name).empty();
    if (names_customer)
        take_customer_of_preset(store, buyer, form, parties);
    load_preset_data(preset, form);
    if (names_customer) {
        // Must follow load_preset_data, which fills the form whose reference is adjusted here.
        update_buyer_reference(form, buyer, parties.buyer);
        take_over_buyer_reference(form, parties.buyer);
    }
    take_company_of_preset(store, preset, form, parties);
}

}
