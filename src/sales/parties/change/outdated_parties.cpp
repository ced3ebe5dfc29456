/*
 * Finds out what has changed between the customer and company written in a document and the ones
 * stored now. customer_since and company_since look for the stored party first and return without
 * a list of differences if there is none. Otherwise each field passes through compare, and
 * addresses through compare_address, which add an entry only where the stored value exists and
 * really differs. The remaining functions judge two given parties or search the list, and need no
 * store.
 */
#include "sales/parties/change/outdated_parties.h"

#include "foundation/letters.h"
#include "foundation/text.h"
#include "parties/countries.h"
#include "parties/customers.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>
#include <numeric>

namespace orvedo::sales {

namespace {

void compare(OutdatedValues& found, PartyValue value, const std::string& written, const std::string& stored)
{
    // Only letters and digits decide, so "DE 12 34" and "DE1234" are the same. A field that is
    // empty in the store is not reported, while one missing in the document is, with an empty
    // written text.
    const auto present = letters_and_digits(stored);
    if (!present.empty() && present != letters_and_digits(written))
        found.push_back({value, trimmed(written), trimmed(stored)});
}

// Collapsing closes the gap that a missing part leaves: without a postcode, "Weg 1,  Ulm" becomes
// "Weg 1, Ulm".
std::string address_of(const auto& party)
{
    return collapse_blanks(fmt::format(
        "{}, {} {}", render_street_line(party.street, party.house_no), party.postcode, party.city));
}

// A country that is missing or not recognised counts as DE on both sides, so an empty one and DE
// are no difference.
std::string country_of(const parties::Customer& buyer)
{
    return "Land " + parties::country_code_of(buyer.country_code).value_or("DE");
}

// One that is not stored whole is no address to write to.
bool has_address(const auto& party)
{
    return !trimmed(party.street).empty() && !trimmed(party.city).empty();
}

void compare_address(OutdatedValues& found, const auto& written, const auto& stored)
{
    const auto before = address_of(written), now = address_of(stored);
    // is_same_address decides first, so that another spelling of the same address is not reported.
    // A written address without a town is passed on as empty, as only a fragment with a comma
    // might be left of it.
    if (has_address(stored) && !parties::is_same_address({.address = before}, {.address = now}))
        compare(found, PartyValue::address, trimmed(written.city).empty() ? "" : before, now);
}

// Whoever enters his new address may have had to give him his first number, too.
void look_among_namesakes(CustomerSince& since, const database::SQLiteStore& store,
    const parties::PartyKey& key, const std::vector<parties::Customer>& namesakes)
{
    // Two offices differ only if both departments are known. A missing one rules nobody out.
    const auto is_other_office = [&](const parties::Customer& each) {
        const auto own = trimmed(each.department);
        return !own.empty() && !key.department.empty() && own != key.department;
    };
    // is_reached_alike may have no answer, and then he remains possible; only a clear no excludes
    // him.
    const auto may_be_he = [&](const parties::Customer& each) {
        return parties::is_same_address(key_of(each), key) && !is_other_office(each)
            && parties::is_reached_alike(key_of(each), key) != false; // a son in his father's former house
    };
    // A single namesake is accepted even at another address, and the differences are then listed.
    // Among several nobody is chosen: the sentence is set only if the document has an address and
    // none of them fits.
    if (namesakes.size() == 1 && !is_other_office(namesakes.front()))
        since.now = present_customer(&store, {.id = namesakes.front().id});
    else if (namesakes.size() > 1 && !parties::is_same_address(key, {})
        && std::ranges::none_of(namesakes, may_be_he))
        since.namesakes = fmt::format(
            "Mehrere gespeicherte Kunden heißen „{}“, aber keiner passt zu den Angaben auf der Rechnung.",
            key.name);
}

// Nothing where they can't be compared: one is missing, incomplete or written in another way.
std::optional<bool> is_other_number(const std::string& one, const std::string& other)
{
    constexpr int SLIP = 2; // digits that differ where one was mistyped, or two have changed places
    const auto first = letters_and_digits(one), second = letters_and_digits(other);
    if (first.empty() || first.size() != second.size())
        return std::nullopt;
    // Counts the positions at which the two differ. "DE123456789" and "DE123456798" differ at two
    // and count as the same number; a third one would make it another. inner_product needs a
    // second range at least as long as the first, which the length check above ensures.
    return std::inner_product(first.begin(), first.end(), second.begin(), 0, std::plus(), std::not_equal_to())
        > SLIP;
}

}

CustomerSince customer_since(const database::SQLiteStore* store, const FormLoad& document)
{
    const auto key = customer_key(document.parties);
    CustomerSince since{.now = present_customer(store, key)};
    if (!since.now && store) {
        const parties::Customers customers(*store);
        // find_meant_customer can also return a deleted customer, whom present_customer has not
        // given. That tells a deleted one from one never stored.
        const auto kept = customers.find_meant_customer(key);
        since.was_deleted = kept && kept->is_deleted;
        // Names are searched only if the document has no customer number. With a number that leads
        // nowhere, a namesake would be a guess.
        if (!kept && key.number.empty())
            look_among_namesakes(since, *store, key, customers.find_namesakes(key.name));
    }
    if (!since.now)
        return since;
    const auto& written = document.parties.buyer;
    const auto& stored = since.now->form;
    auto& found = since.outdated;
    compare(found, PartyValue::name, written.name, stored.name);
    compare_address(found, written, stored);
    // Addition and country belong to the address and count only if the stored one is whole. They
    // add entries of their own, so address can occur more than once in the list.
    if (has_address(stored)) {
        compare(found, PartyValue::address, written.address_addition, stored.address_addition);
        compare(found, PartyValue::address, country_of(written), country_of(stored));
    }
    compare(found, PartyValue::vat_id, written.vat_id, stored.vat_id);
    compare(found, PartyValue::routing_id, written.global_id, stored.global_id);
    compare(found, PartyValue::electronic_address, written.endpoint_id, stored.endpoint_id);
    // The account matters only if this document debits the buyer's own one.
    if (debits_own_account(document.form, written))
        compare(found, PartyValue::account, document.form.payment_debit_iban, stored.bank_iban);
    return since;
}

CompanySince company_since(const database::SQLiteStore* store, const FormLoad& document)
{
    const auto& written = document.parties.company;
    CompanySince since{.now = present_company(store, document.parties)};
    if (!since.now)
        return since;
    const auto& stored = since.now->form;
    auto& found = since.outdated;
    compare(found, PartyValue::name, written.name, stored.name);
    compare_address(found, written, stored);
    compare(found, PartyValue::vat_id, written.vat_id, stored.vat_id);
    compare(found, PartyValue::tax_no, written.tax_no, stored.tax_no);
    // If another account was chosen for this document, a change of the company's account doesn't
    // concern it.
    if (is_company_account(document.form.iban, written.iban))
        compare(found, PartyValue::account, written.iban, stored.iban);
    const auto taxation = [](const parties::Company& company) {
        return company.small_business ? "Kleinunternehmer, ohne MwSt" : "mit MwSt";
    };
    compare(found, PartyValue::taxation, taxation(written), taxation(stored));
    return since;
}

bool is_other_taxpayer(const parties::Company& one, const parties::Company& other)
{
    const auto name = letters_and_digits(one.name), others = letters_and_digits(other.name);
    const auto has_other_tax_no = is_other_number(one.tax_no, other.tax_no);
    if (const auto has_other_vat_id = is_other_number(one.vat_id, other.vat_id))
        return *has_other_vat_id && (name != others || has_other_tax_no != false);
    // Another town gives the same firm another tax number, and a legal form makes its name longer.
    return has_other_tax_no == true && name.find(others) == name.npos && others.find(name) == others.npos;
}

std::optional<OutdatedValue> replaced_address(
    const parties::Customer& written, const parties::Customer& stored)
{
    // Unlike address_of, this includes the addition, as in "Weg 1, 12345 Ulm, Hof 2", so that the
    // user sees all that would be lost.
    const auto whole = [](const parties::Customer& buyer) {
        const auto addition = trimmed(buyer.address_addition);
        return address_of(buyer) + (addition.empty() ? addition : ", " + addition);
    };
    OutdatedValue address{PartyValue::address, whole(written), whole(stored)};
    // Nothing is lost if both are the same address, or if the written one lacks street or town.
    const bool stays = parties::is_same_address({.address = address.written}, {.address = address.stored});
    return stays || !has_address(written) ? std::nullopt : std::optional(std::move(address));
}

// Gives the first entry of that kind, or null. The pointer leads into values and is valid only as
// long as that list exists and is not changed.
const OutdatedValue* find(const OutdatedValues& values, PartyValue value)
{
    const auto found = std::ranges::find(values, value, &OutdatedValue::value);
    return found == values.end() ? nullptr : &*found;
}

}
