/*
 * Checks what happens to a draft when its customer or company is read again, replaced or taken
 * from a preset. Each party's texts carry a mark of their origin, such as "kiel:" or "nord:", and
 * the finished snapshot is searched for marks that should be gone. The fixture stores two
 * customers and two companies, then fills the form with "former:" data of the first of each. Tests
 * either refresh both parties with take_present_parties or choose a new one, which compares the
 * parties before and after.
 */
#include "sales/parties/change/draft_parties.h"

#include "foundation/json_access.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/form/form_export.h"
#include "sales/form/snapshot_builder.h"
#include "sales/parties/change/party_change.h"
#include "sales/parties/party_records.h"
#include "sales/parties/present_parties.h"
#include "support/app_data.h"
#include "support/store_fixture.h"

namespace orvedo::sales {
namespace {

using testing::HasSubstr;
using testing::Not;

// Every text of a party begins with its mark, so that a document shows whose data it holds.
template <class Form, class Fields>
Form marked(const std::string& mark, const Fields& fields)
{
    // The field tables hold member pointers, so a field added there is marked without a change
    // here. The street of "kiel:" becomes "kiel:street", for example.
    Form form;
    for (const auto& field : fields)
        form.*field.member = mark + field.key;
    // Set after the loop, because a country code has to be a real one and cannot carry a mark.
    form.country_code = "DE";
    return form;
}

parties::Customer customer(const std::string& mark, const std::string& number)
{
    auto form = marked<parties::Customer>(mark, parties::CUSTOMER_FIELDS);
    form.customer_number = number;
    // Both customers get the same name, so that only their number tells them apart.
    form.name = "Müller GmbH";
    return form;
}

parties::Company company(const std::string& mark, const std::string& name)
{
    auto form = marked<parties::Company>(mark, parties::COMPANY_FIELDS);
    form.name = name;
    form.logo_path = mark + "logo";
    return form;
}

class DraftParties : public database::StoreTest {
protected:
    DraftParties()
    {
        parties::Customers customers(store_);
        customers.upsert_customer(customer_from_form(customer("kiel:", "K1")));
        customers.upsert_customer(customer_from_form(customer("ulm:", "K2")));
        parties::Companies companies(store_);
        companies.upsert_company(company_from_form(company("nord:", "Nord GmbH")));
        companies.upsert_company(company_from_form(company("süd:", "Süd GmbH")));

        fill_buyer(parties_, customer("former:", "K1"));
        fill_company(parties_, company("former:", "Nord GmbH"));
        form_.buyer_ref = "former:global_id";
        // These values belong to the dealings with one customer. They must survive a refresh of K1
        // but vanish when K2 is chosen.
        form_.payment_mandate_id = form_.payment_debit_iban = form_.del_street = form_.po_ref = "of Kiel";
        form_.iban = "former:iban";
        form_.bic = "former:bic";
        form_.payment_account_holder = "former:bank_account_holder";
        // Like the values "of Kiel", but tied to the company: it stays through a refresh of Nord
        // and goes with a change to another.
        form_.payment_creditor_id = "of Nord";
        form_.logo_path = "former:logo";
        form_.positions.front().description = "Anstrich";
    }

    std::string document() const
    {
        const FormSource source(form_, parties_, [] { return Json::object(); });
        const auto build = SnapshotService(source).build_snapshot_from_ui("INVOICE");
        EXPECT_EQ(build.error, "");
        // The whole snapshot becomes one text, so a mark is found in whatever field it was left
        // behind.
        return build.snapshot.dump();
    }
    void choose_customer(const char* number)
    {
        // The copy must be taken before the parties are filled anew: the rules recognise a value
        // of the former customer in the form by comparing it with the old data.
        const auto before = parties_;
        fill_customer(parties_, present_customer(&store_, {.number = number}).value());
        change_customer(form_, before, parties_);
    }
    void choose_company(const char* name)
    {
        const auto before = parties_;
        fill_company(parties_, present_company(&store_, parties::PartyKey{.name = name}).value());
        change_company(form_, before, parties_);
    }

    EditorForm form_; // of a document that was written for K1 by Nord some time ago
    PartyForms parties_;
};

}

TEST_F(DraftParties, NoDocumentShowsPartsOfTwo)
{
    take_present_parties(&store_, form_, parties_); // a copy, a follow-up, a series
    EXPECT_THAT(document(), Not(HasSubstr("former:")));
    EXPECT_EQ(form_.iban, "nord:iban");
    EXPECT_EQ(form_.buyer_ref, "kiel:global_id") << "the Leitweg-ID has changed";
    // The customer is still K1, so his mandate remains valid while his address and reference are
    // renewed.
    EXPECT_EQ(form_.payment_mandate_id, "of Kiel");

    choose_customer("K2");
    EXPECT_THAT(
        document(), AllOf(Not(HasSubstr("kiel:")), Not(HasSubstr("of Kiel")), HasSubstr("ulm:street")));
    choose_company("Süd GmbH");
    EXPECT_THAT(document(), AllOf(Not(HasSubstr("nord:")), Not(HasSubstr("of Nord")), HasSubstr("süd:iban")));

    // The preset carries its own address, accounts and logo, none of which may reach the document.
    // The second seller is not stored, and Nord's stored account must show in that round too.
    for (const char* seller : {"Nord GmbH", "Aufgelöst GmbH"}) {
        load_preset(&store_,
            {{"seller_profile", seller}, {"seller", {{"small_business", true}, {"iban", "preset:iban"}}},
                {"payment", {{"bank", {{"iban", "preset:iban"}}}}}, {"paths", {{"logo", "preset:logo"}}},
                {"buyer", {{"customer_number", "K1"}, {"name", "Müller GmbH"}, {"street", "preset:street"}}}},
            form_, parties_);
        EXPECT_THAT(document(),
            AllOf(Not(HasSubstr("preset:")), Not(HasSubstr("ulm:")), Not(HasSubstr("süd:")),
                HasSubstr("nord:iban")))
            << seller;
        EXPECT_FALSE(parties_.company.small_business);
    }
}

TEST_F(DraftParties, AnOlderInvoiceOfAnAuthorityMayNameItsMail)
{
    constexpr const char* ID = "04011000-12345-34";
    auto city = customer("kiel:", "K1");
    // The city now has a routing number without a scheme. A reference that was its former mail
    // address moves to that number, while "Amt 7" matches nothing of the old data and stays.
    city.global_id = ID;
    city.global_id_scheme.clear();
    parties::Customers(store_).upsert_customer(customer_from_form(city));
    for (const auto& [typed, reference] : {std::pair("former:endpoint_id", ID), {"Amt 7", "Amt 7"}}) {
        // Each case works on copies, since the call changes both the form and the parties.
        auto form = form_;
        auto parties = parties_;
        form.buyer_ref = typed;
        take_present_parties(&store_, form, parties);
        EXPECT_EQ(form.buyer_ref, reference);
    }
}

TEST_F(DraftParties, WhoIsGoneStaysAsTheDocumentHasHim)
{
    parties::Customers(store_).delete_customer("K1");
    parties::Companies(store_).delete_company({.name = "Nord GmbH"});
    // With neither party in the store there is nothing newer to take, so the refresh must leave
    // all of this as it was.
    const auto form = form_;
    const auto parties = parties_;
    take_present_parties(&store_, form_, parties_);
    EXPECT_EQ(parties_, parties);
    EXPECT_EQ(form_.iban, form.iban);
    EXPECT_EQ(form_.logo_path, form.logo_path);
    EXPECT_EQ(form_.buyer_ref, form.buyer_ref);
}

TEST_F(DraftParties, ACustomerWithoutNumberIsNotHisNamesake)
{
    // The stored customer shares the name but lives in another city. The buyer has no number, and
    // the name alone must not link the two, or his address would be overwritten.
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K17", .name = "Hans Müller", .city = "München"});
    fill_buyer(parties_, {.name = "Hans Müller", .street = "Spreeufer 1", .city = "Berlin"});
    take_present_parties(&store_, form_, parties_);
    EXPECT_EQ(parties_.buyer.city, "Berlin");
    EXPECT_EQ(parties_.buyer.customer_number, "");
}

TEST_F(DraftParties, AnAccountThatSomebodyTypedStays)
{
    // No stored company has this id, so the company has to be found by its name.
    parties_.active_company_profile_id = "99"; // of its row before it was entered anew
    form_.iban = "second account";
    take_present_parties(&store_, form_, parties_);
    EXPECT_EQ(form_.iban, "second account");
    // The account counts as one unit: because the IBAN was typed, the BIC is not renewed either.
    EXPECT_EQ(form_.bic, "former:bic");
    EXPECT_EQ(form_.payment_creditor_id, "of Nord");
    choose_company("Süd GmbH");
    EXPECT_EQ(form_.iban, "süd:iban") << "another company has no account of the first";
}

TEST_F(DraftParties, ARenamedCompanyKeepsWhatBelongsToItInItsDocuments)
{
    const parties::Companies companies(store_);
    auto renamed = companies.get_company_profile("Nord GmbH").value();
    renamed.name = "Nord AG";
    // The second argument names the entry to be replaced. The draft still says "Nord GmbH" and
    // must find the company under its new name, keeping the creditor id because it is the same
    // company.
    parties::Companies(store_).upsert_company(renamed, "Nord GmbH");
    take_present_parties(&store_, form_, parties_);
    EXPECT_EQ(parties_.company.name, "Nord AG");
    EXPECT_EQ(form_.iban, "nord:iban");
    EXPECT_EQ(form_.payment_creditor_id, "of Nord");
}

TEST_F(DraftParties, ASmallBusinessLeavesNoUntaxedPositionBehind)
{
    parties_.company.small_business = true;
    form_.positions.front().tax_rate = 0.0;
    form_.positions.front().vat_category = "E";
    form_.allowances = Json::array({{{"amount", 5.0}, {"tax_rate", 0.0}, {"tax_category_code", "E"}}});
    choose_company("Süd GmbH");
    // A rate of 0 and category "E" came from the small business. Under a company that charges tax
    // the rate is left open again, and the allowance loses its rate as well.
    EXPECT_EQ(form_.positions.front().tax_rate, std::nullopt);
    EXPECT_EQ(form_.positions.front().vat_category, "S");
    EXPECT_TRUE(is_missing(form_.allowances[0], "tax_rate"));
}

}
