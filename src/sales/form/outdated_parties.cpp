/*
 * Compares the buyer and the seller written in a document with the customer and company records as
 * they are stored now. Without a present record both entry points return before any comparison, so
 * an empty list alone does not mean that everything agrees. Otherwise single values and the
 * address as a whole are appended to one list, each with the written and the stored text, and a
 * caller looks up a value there by its kind.
 */
#include "sales/form/outdated_parties.h"

#include "foundation/letters.h"
#include "foundation/text.h"
#include "parties/countries.h"
#include "parties/customers.h"
#include "sales/document/snapshot_model.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// The stored side decides: where it has no letters or digits nothing is reported, so a value that
// only the document has does not count as outdated.
void compare(OutdatedValues& found, PartyValue value, const std::string& written, const std::string& stored)
{
    const auto present = letters_and_digits(stored);
    if (!present.empty() && present != letters_and_digits(written))
        found.push_back({value, trimmed(written), trimmed(stored)});
}

// An addition that only the document has is its own.
std::string address_of(const auto& party, const auto& stored)
{
    // The addition stands in front, as in "Hinterhaus, Hauptstr. 5, 10115 Berlin".
    const auto addition = trimmed(stored.address_addition).empty() ? "" : trimmed(party.address_addition);
    auto address = collapse_blanks(fmt::format(
        "{}, {} {}", render_street_line(party.street, party.house_no), party.postcode, party.city));
    return addition.empty() ? address : addition + ", " + address;
}

std::string country_of(const auto& party)
{
    // A country for which no code is found counts as DE, on both sides alike.
    return parties::country_code_of(party.country_code).value_or("DE");
}

// One that is not stored whole is no address to write to.
void compare_address(OutdatedValues& found, const auto& written, const auto& stored)
{
    for (const auto* part : {&stored.street, &stored.postcode, &stored.city})
        if (trimmed(*part).empty())
            return;
    auto before = address_of(written, stored), now = address_of(stored, stored);
    // Different countries make the address outdated even if street and city agree, and only then
    // are they part of both texts: "..., AT" against "..., DE".
    if (country_of(written) != country_of(stored)) {
        before += ", " + country_of(written);
        now += ", " + country_of(stored);
    } else if (parties::is_same_address({.address = before}, {.address = now})) {
        return;
    }
    // Without a written city the document counts as having no address, and the old text is empty
    // instead of the bare comma of the pattern.
    found.push_back({PartyValue::address, trimmed(written.city).empty() ? "" : before, now});
}

}

// was_deleted is true only when no present customer was found but a deleted one is kept; without a
// store it stays false.
CustomerSince customer_since(const database::SQLiteStore* store, const FormLoad& document)
{
    const auto key = customer_key(document.parties);
    CustomerSince since{.now = present_customer(store, key)};
    if (!since.now) {
        const auto kept = store ? parties::Customers(*store).find_meant_customer(key) : std::nullopt;
        since.was_deleted = kept && kept->is_deleted;
        return since;
    }
    const auto& written = document.parties.buyer;
    const auto& stored = since.now->form;
    auto& found = since.outdated;
    compare(found, PartyValue::name, written.name, stored.name);
    compare_address(found, written, stored);
    compare(found, PartyValue::vat_id, parties::complete_vat_id(written.vat_id),
        parties::complete_vat_id(stored.vat_id));
    compare(found, PartyValue::routing_id, written.global_id, stored.global_id);
    compare(found, PartyValue::electronic_address, written.endpoint_id, stored.endpoint_id);
    // Only a direct debit names the buyer's account. If another account than his own is debited, a
    // new one in his record does not concern the document.
    const auto& debited = document.form.payment_debit_iban; // for which another account may have been given
    if (payment_way(payment_means_code(document.form.payment_method)) == PaymentWay::direct_debit
        && is_company_account(debited, written.bank_iban))
        compare(found, PartyValue::account, debited, stored.bank_iban);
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
    compare(found, PartyValue::vat_id, parties::complete_vat_id(written.vat_id),
        parties::complete_vat_id(stored.vat_id));
    compare(found, PartyValue::tax_no, written.tax_no, stored.tax_no);
    if (is_company_account(document.form.iban, written.iban))
        compare(found, PartyValue::account, written.iban, stored.iban);
    const auto taxation = [](const parties::Company& company) {
        return company.small_business ? "Kleinunternehmer, ohne MwSt" : "mit MwSt";
    };
    compare(found, PartyValue::taxation, taxation(written), taxation(stored));
    return since;
}

// Null when the value is not outdated. The pointer leads into the given list and holds only as
// long as that list lives unchanged.
const OutdatedValue* find(const OutdatedValues& values, PartyValue value)
{
    const auto found = std::ranges::find(values, value, &OutdatedValue::value);
    return found == values.end() ? nullptr : &*found;
}

}
