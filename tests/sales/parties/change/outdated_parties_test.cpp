/*
 * Checks how a written document is compared with what the store knows of its customer and company
 * today. The usual course is to choose the stored parties, write the document, change the store
 * and then ask customer_since or company_since for the differences. The results name values that
 * really changed, and stay silent about spelling, missing stored data and what was given for one
 * document only. Other tests deal with finding the right customer when a number is missing, and
 * with telling a changed company from a successor.
 */
#include "sales/parties/change/outdated_parties.h"

#include "foundation/text.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/form/form_rules.h"
#include "sales/parties/change/draft_parties.h"
#include "sales/parties/change/party_change.h"
#include "support/invoice_kinds.h"
#include "support/store_fixture.h"

#include <fmt/format.h>

namespace orvedo::sales {
namespace {

using parties::Company;
using parties::Customer;

// An invoice is written for a stored customer by a stored company, then both may change.
class OutdatedParties : public database::StoreTest {
protected:
    OutdatedParties()
    {
        parties::Customers(store_).upsert_customer(customer_);
        parties::Companies(store_).upsert_company(company_);
        // A direct debit, because the customer's account is compared only when the document debits
        // it.
        form_.payment_method = "59 - SEPA-Lastschrift";
        form_.payment_debit_iban = customer_.bank_iban;
    }

    // Reads the store at the time of the call: before a change it gives the parties as written,
    // after it the present ones.
    PartyForms chosen() const
    {
        PartyForms parties;
        fill_customer(parties, present_customer(&store_, {.number = "K1"}).value());
        fill_company(parties, present_company(&store_, parties::PartyKey{.name = "Maler Lang"}).value());
        return parties;
    }
    // Goes through a snapshot and back, so the comparison sees what a saved document holds and not
    // the live form.
    FormLoad written(const PartyForms& parties) const { return load_form(test::snapshot_of(form_, parties)); }

    // Each change starts from the original customer, so the cases of a table do not add up. The
    // parameter type of the lambda selects this overload or the one for companies.
    void store(const std::function<void(Customer&)>& change) const
    {
        auto customer = customer_;
        change(customer);
        parties::Customers(store_).upsert_customer(customer);
    }
    void store(const std::function<void(Company&)>& change) const
    {
        auto company = company_;
        change(company);
        parties::Companies(store_).upsert_company(company);
    }
    // "Alte Gasse 1, 24103 Kiel > Neue Gasse 2, 24103 Kiel"
    static std::string tell(const OutdatedValues& outdated)
    {
        std::vector<std::string> lines;
        for (const auto& each : outdated)
            lines.push_back(fmt::format("{} > {}", each.written, each.stored));
        return join(lines, "; ");
    }

    // The spaces in the IBAN, the written-out street and the separate house number matter: one
    // case below stores the same values in another spelling.
    Customer customer_{.customer_number = "K1",
        .name = "TSV Kiel e. V.",
        .street = "Alte Hauptstraße",
        .house_no = "1",
        .city = "Kiel",
        .vat_id = "123456789",
        .global_id = "01-1234567890-12",
        .endpoint_id = "post@tsv.example",
        .endpoint_scheme = "EM - E-Mail",
        .bank_iban = "DE02 1203 0000 0000 2020 51",
        .zip = "24103"};
    Company company_{.name = "Maler Lang",
        .street = "Hafen 3",
        .postcode = "20457",
        .city = "Hamburg",
        .tax_no = "22/123/45678",
        .iban = "DE89370400440532013000"};
    EditorForm form_ = test::simple_invoice();
};

}

TEST_F(OutdatedParties, NameWhatACustomerHasOtherwiseToday)
{
    // An empty text means that nothing is outdated. A value that the store has lost is not
    // reported, whereas one it has gained is, with nothing before the ">". An address is told as a
    // whole even if only its street changed.
    const struct {
        std::function<void(Customer&)> change;
        const char* found;
    } cases[] = {
        {[](Customer&) {}, ""},
        {[](Customer& now) {
             // The same customer in other spelling: a space less in the name, an abbreviated
             // street that now includes the house number, and an IBAN without spaces.
             now.name = "TSV Kiel e.V.";
             now.street = "Alte Hauptstr. 1";
             now.house_no = "";
             now.bank_iban = "DE02120300000000202051";
         },
            ""},
        {[](Customer& now) { now.street = now.city = now.vat_id = now.global_id = now.bank_iban = ""; }, ""},
        {[](Customer& now) { now.street = "Neue Gasse"; },
            "Alte Hauptstraße 1, 24103 Kiel > Neue Gasse 1, 24103 Kiel"},
        {[](Customer& now) { now.address_addition = "Hinterhaus"; }, " > Hinterhaus"},
        {[](Customer& now) { now.address_addition = now.street, now.street = ""; }, ""},
        {[](Customer& now) { now.country = now.country_code = "AT"; }, "Land DE > Land AT"},
        {[](Customer& now) { now.vat_id = "DE987654321"; }, "123456789 > DE987654321"},
        {[](Customer& now) { now.global_id = "01-99"; }, "01-1234567890-12 > 01-99"},
        {[](Customer& now) { now.endpoint_id = "neu@tsv.example"; }, "post@tsv.example > neu@tsv.example"},
        {[](Customer& now) { now.bank_iban = "DE89370400440532013000"; },
            "DE02 1203 0000 0000 2020 51 > DE89370400440532013000"},
    };
    // Written once, before the loop changes the store.
    const auto document = written(chosen());
    for (const auto& [change, found] : cases) {
        store(change);
        EXPECT_EQ(tell(customer_since(&store_, document).outdated), found);
    }
}

TEST_F(OutdatedParties, NameNothingOnceBothWereTakenAnew)
{
    // Two ways to renew a document must end alike: the copy is refreshed in one call, the draft
    // has its parties chosen again and then the rules for a change applied.
    auto copy = written(chosen());
    auto draft = copy;
    store([](Customer& now) {
        now.street = "Neue Gasse";
        now.bank_iban = "DE89370400440532013000";
    });
    store([](Company& now) { now.iban = "DE02120300000000202051"; });
    take_present_parties(&store_, copy.form, copy.parties);
    // The exchange puts the present parties in and returns the former ones, which both change
    // rules need to recognise old values in the form.
    const auto before = std::exchange(draft.parties, chosen());
    change_customer(draft.form, before, draft.parties);
    change_company(draft.form, before, draft.parties);
    for (const auto& renewed : {copy, draft}) {
        // Each renewed form is written once more, and a second comparison must find nothing left,
        // the debited account included.
        const auto document = load_form(test::snapshot_of(renewed.form, renewed.parties));
        EXPECT_EQ(tell(customer_since(&store_, document).outdated), "");
        EXPECT_EQ(tell(company_since(&store_, document).outdated), "");
        EXPECT_EQ(renewed.form.payment_debit_iban, "DE89370400440532013000");
    }
}

TEST_F(OutdatedParties, LeaveNoDirectDebitWithAFormerAccount)
{
    const auto before = chosen();
    auto now = before;
    auto form = form_;
    // The account is typed step by step, emptied in between and typed again. The debited account
    // must follow at each step, even from the empty state.
    for (const auto* typed : {"D", "", "D", "DE89370400440532013000"}) {
        const auto former = now;
        now.buyer.bank_iban = typed;
        update_account(form, former, now);
        EXPECT_EQ(form.payment_debit_iban, typed);
    }
    // Another number means another customer, so the account is not carried over. This uses form_,
    // which the loop left untouched because it worked on a copy.
    now.buyer.customer_number = "K2";
    update_account(form_, before, now);
    EXPECT_EQ(form_.payment_debit_iban, customer_.bank_iban) << "another customer is asked about first";
}

TEST_F(OutdatedParties, NameWhatOnlyTheStoredCustomerHas)
{
    auto parties = chosen();
    // Without its city the written address counts as empty, although the street is still there.
    parties.buyer.vat_id = parties.buyer.global_id = parties.buyer.city = "";
    form_.payment_debit_iban.clear();
    const auto found = customer_since(&store_, written(parties)).outdated;
    // The words "not found" make a value that was not reported fail, since it would otherwise look
    // like one reported as empty.
    for (const auto value :
        {PartyValue::address, PartyValue::vat_id, PartyValue::routing_id, PartyValue::account})
        EXPECT_EQ(find(found, value) ? find(found, value)->written : "not found", "") << int(value);
}

TEST_F(OutdatedParties, AreFoundWhenTheNewAddressCameWithTheFirstNumber)
{
    auto parties = chosen();
    // The number is cleared in both places, in the buyer and in the record he was filled from, so
    // only name and address can lead to the stored customer.
    parties.buyer.customer_number = parties.filled_buyer.database.customer_number = "";
    const auto document = written(parties);
    // The store remembers the address that is replaced here. The document still bears it and so
    // finds the customer who has moved.
    store([](Customer& now) { now.street = "Neue Gasse"; });
    const auto moved = "Alte Hauptstraße 1, 24103 Kiel > Neue Gasse 1, 24103 Kiel";
    EXPECT_EQ(tell(customer_since(&store_, document).outdated), moved);
    // A second customer of the same name is stored as K2. He never had the written address, so the
    // match is still clear.
    store([](Customer& other) { other.customer_number = "K2", other.street = "Hafen"; });
    EXPECT_EQ(tell(customer_since(&store_, document).outdated), moved) << "the other never lived there";
    // Without remembered addresses neither of the two can be preferred. No customer is returned,
    // and a message about the shared name takes his place.
    run("UPDATE customers SET former_addresses = NULL"); // as older versions have stored the move
    const auto since = customer_since(&store_, document);
    EXPECT_FALSE(since.now) << "one of two";
    EXPECT_THAT(since.namesakes, testing::HasSubstr("heißen „TSV Kiel e. V.“"));
}

// Where an older version has stored the move, only the telephone tells them apart.
TEST_F(OutdatedParties, AreNotThoseOfASonInHisFathersFormerHouse)
{
    auto parties = chosen();
    // Replacing the buyer also removes his number. His address now fits one stored customer and
    // his telephone the other, so the two hints contradict each other and none is chosen.
    parties.buyer = {.name = "Hans Voß", .street = "Weg 1", .city = "Ulm", .phone = "0731 55"};
    parties::Customers customers(store_);
    customers.upsert_customer({.name = "Hans Voß", .street = "Weg 1", .city = "Ulm", .phone = "0731 66"});
    customers.upsert_customer(
        {.customer_number = "K-9", .name = "Hans Voß", .street = "Kai 7", .city = "Ulm", .phone = "0731 55"});
    const auto since = customer_since(&store_, written(parties));
    EXPECT_FALSE(since.now);
    EXPECT_THAT(since.namesakes, testing::HasSubstr("heißen „Hans Voß“"));
}

TEST_F(OutdatedParties, AreNotThoseOfAnotherOffice)
{
    auto parties = chosen();
    // The address differs from the stored one, so name and department have to decide. The same
    // department finds the customer; another one must not, although the name is equal.
    parties.buyer = {.name = parties.buyer.name, .street = "Hafen 3", .city = "Kiel"};
    store([](Customer& stored) { stored.department = "Bauamt"; });
    for (const auto& [office, is_stored] : {std::pair("Bauamt", true), {"Schulamt", false}}) {
        parties.buyer.department = office;
        EXPECT_EQ(customer_since(&store_, written(parties)).now.has_value(), is_stored) << office;
    }
}

TEST_F(OutdatedParties, LeaveWhatWasGivenForOneDocument)
{
    // Both accounts differ from the stored ones when the document is written, as does the address
    // line added below. They were meant for this document, so later changes in the store do not
    // make them outdated.
    form_.iban = "DE02120300000000202051";
    form_.payment_debit_iban = "DE02500105170137075030";
    auto parties = chosen();
    parties.buyer.address_addition = "c/o Petersen";
    const auto document = written(parties);
    store([](Customer& now) { now.bank_iban = "DE89370400440532013000"; });
    store([](Company& now) { now.iban = "DE02500105170137075030"; });
    EXPECT_EQ(tell(customer_since(&store_, document).outdated), "");
    EXPECT_EQ(tell(company_since(&store_, document).outdated), "");

    // The debited account is now the customer's former one, which would be reported for a direct
    // debit. A transfer debits nothing, so it is ignored.
    form_.payment_method = "58 - SEPA-Überweisung";
    form_.payment_debit_iban = customer_.bank_iban;
    EXPECT_EQ(tell(customer_since(&store_, written(parties)).outdated), "") << "nothing is debited";
}

TEST_F(OutdatedParties, NameWhatACompanyHasOtherwiseToday)
{
    const struct {
        std::function<void(Company&)> change;
        const char* found;
    } cases[] = {
        {[](Company&) {}, ""},
        {[](Company& now) { now.iban = "DE02120300000000202051"; },
            "DE89370400440532013000 > DE02120300000000202051"},
        {[](Company& now) { now.tax_no = "2212345678"; }, ""},
        {[](Company& now) { now.small_business = true; }, "mit MwSt > Kleinunternehmer, ohne MwSt"},
    };
    // The document must bear the company's own account, because one that differs from it is left
    // alone.
    form_.iban = company_.iban;
    const auto document = written(chosen());
    for (const auto& [change, found] : cases) {
        store(change);
        EXPECT_EQ(tell(company_since(&store_, document).outdated), found);
    }
}

// A new name together with a VAT id or tax number that differs points to another taxpayer. The
// same name with only a new tax number does not, nor does the same name with a new VAT id while
// the tax number stays. If the name stays but the VAT id differs and no tax number confirms it,
// the taxpayer is another.
TEST(OtherTaxpayer, IsWhoHasTakenOverTheBusinessAndNoFirmThatHasChanged)
{
    // The VAT id is compared without case, spaces or a missing prefix. Two swapped digits, 5976
    // against 9576, count as a slip and not as another taxpayer.
    const Company krone{.name = "Gasthaus Krone", .vat_id = "DE136695976", .tax_no = "12/345/67890"};
    const Company small{.name = "Anna Berg", .tax_no = "12/345/67890"};
    const struct {
        const char* what;
        Company before;
        Company now;
        bool is_other;
    } cases[] = {
        {"a successor", krone, {.name = "Karl Wirt", .vat_id = "DE811907980", .tax_no = "12/345/11223"},
            true},
        {"under the same name", krone, {.name = "Gasthaus Krone", .vat_id = "DE811907980"}, true},
        {"without VAT ids", small, {.name = "Karl Wirt", .tax_no = "12/678/11223"}, true},
        {"who has forgotten a number", krone,
            {.name = "Karl Wirt", .vat_id = "DE811907980", .tax_no = krone.tax_no}, true},
        {"a VAT id at last", small, {.name = "Anna Berg", .vat_id = "DE136695976", .tax_no = small.tax_no},
            false},
        {"another town", krone, {.name = krone.name, .vat_id = krone.vat_id, .tax_no = "98/765/43210"},
            false},
        {"without VAT ids", small, {.name = "Anna Berg", .tax_no = "98/765/43210"}, false},
        {"a legal form", small, {.name = "Anna Berg e.K.", .tax_no = "98/765/43210"}, false},
        {"another name", krone, {.name = "Krone am See", .vat_id = "de 136 695 976", .tax_no = krone.tax_no},
            false},
        {"two digits in the right order", krone, {.name = "Krone am See", .vat_id = "DE136699576"}, false},
        {"the one that was missing", krone, {.name = "Krone am See", .vat_id = "136695976"}, false},
        {"another number than its tax adviser's", krone,
            {.name = krone.name, .vat_id = "DE811907980", .tax_no = krone.tax_no}, false},
        {"nothing known", {}, krone, false},
    };
    for (const auto& [what, before, now, is_other] : cases) {
        EXPECT_EQ(is_other_taxpayer(before, now), is_other) << what;
        // The answer must not depend on which of the two comes first, so each case is asked both
        // ways.
        EXPECT_EQ(is_other_taxpayer(now, before), is_other) << what;
    }
}

TEST_F(OutdatedParties, AreNobodysWhenTheCustomerIsGone)
{
    // Written while the customer still exists, so the document carries a number that the store no
    // longer knows afterwards. That is reported as deleted, with no present customer and no
    // differences.
    const auto document = written(chosen());
    parties::Customers(store_).delete_customer("K1");
    const auto since = customer_since(&store_, document);
    EXPECT_TRUE(since.was_deleted);
    EXPECT_FALSE(since.now);
    EXPECT_EQ(tell(since.outdated), "");
}

}
