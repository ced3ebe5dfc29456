/*
 * Checks what an editor form loses, keeps and gets back when its customer, its company or the
 * customer's country changes. The form is filled so that each field in the two field tables holds
 * its own path, so comparing a field with its path tells whether a change touched it.
 * FormerParties carries the state from one change to the next: the same object has to see the
 * whole chain of changes in order, because it gives back on a return what was taken when the party
 * left. The free functions change_customer and change_country are tried on their own, without such
 * an object.
 */
#include "sales/parties/change/party_change.h"

#include "foundation/json_access.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_rules.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

// Name and number are the same text, so customers with different names also differ in their
// number.
PartyForms parties(const char* customer, const char* company = "Nord GmbH", bool small_business = false)
{
    PartyForms forms;
    fill_buyer(forms, {.customer_number = customer, .name = customer});
    fill_company(forms, {.name = company, .small_business = small_business});
    return forms;
}

// Every field holds its own place.
EditorForm filled()
{
    EditorForm form;
    // Generic, so that one loop serves both tables whatever their types and sizes.
    const auto fill = [&](const auto& fields) {
        for (const auto& field : fields)
            form.*field.member = field.path;
    };
    fill(COMMON_FIELDS);
    fill(INVOICE_FIELDS);
    // Set after the loops, so these values win even over a field that a table lists as well. The
    // first test expects this 59 to become a 58 with another customer.
    form.payment_method = "59 - SEPA-Lastschrift";
    form.prepay_rows = {{.description = "Anzahlung"}};
    form.attachments_list = Json::array({"Aufmaß.pdf"});
    form.workflow_link_context = {{"source_doc_id", "AN-1"}};
    // front() needs a new EditorForm to have a position already; on an empty list it would be
    // undefined.
    form.positions.front().description = "Anstrich";
    form.positions.front().tax_rate = 19.0;
    return form;
}

// Checks both directions: a field whose owner is listed must no longer hold its path, and the
// others must still hold it. With {Owner::company}, a customer's field that was emptied fails just
// as a company's field that stayed.
void expect_left(const EditorForm& form, std::initializer_list<Owner> owners)
{
    const auto walk = [&](const auto& fields) {
        // The two payment texts are passed over, so this check says nothing about them either way.
        for (const auto& [member, path, owner] : fields)
            if (member != &EditorForm::payment_means_text && member != &EditorForm::terms_payment_method) {
                EXPECT_EQ(form.*member != path, std::ranges::count(owners, owner) > 0) << path;
            }
    };
    walk(COMMON_FIELDS);
    walk(INVOICE_FIELDS);
}

}

TEST(PartyChange, WhatBelongsToACustomerStaysWithHimAndComesBack)
{
    const auto before = filled();
    auto form = before;
    FormerParties former;
    former.change_customer(form, parties("Meier"), parties("Schulze"), Files::go);
    expect_left(form, {Owner::customer, Owner::job});
    EXPECT_EQ(form.payment_method, "58 - SEPA-Überweisung") << "he has given no mandate";
    EXPECT_TRUE(form.prepay_rows.empty());
    EXPECT_TRUE(form.attachments_list.empty());
    EXPECT_TRUE(form.workflow_link_context.empty());
    // Meier returns only after two further changes, so his values have to outlast more than one
    // step. The comparison with the whole form also covers the rows, attachments and link context
    // that were emptied above.
    former.change_customer(form, parties("Schulze"), parties(""), Files::go);
    former.change_customer(form, parties(""), parties("Meier"), Files::go);
    EXPECT_EQ(form, before);

    form = before;
    // As an OFFER the form keeps its prepayment rows through the same change that emptied them
    // above.
    form.current_doc_type = "OFFER";
    const std::vector<PrepaymentRow> plan = {{.description = "Bei Auftrag", .invoice_reference = "1"}};
    form.prepay_rows = plan;
    // Called without a Files argument, and the attachments stay; Files::go took them away above.
    change_customer(form, parties("Meier"), parties("Schulze"));
    EXPECT_EQ(form.prepay_rows, plan) << "a plan is nobody's money";
    EXPECT_EQ(form.attachments_list, before.attachments_list) << "the user was asked";
}

TEST(PartyChange, AnAuthorityIsNamedByItsLeitwegId)
{
    auto city = parties("Stadt"), firm = parties("Firma");
    // The city has both an id and an endpoint, so the result shows which one was taken. The firm
    // has only its endpoint to offer.
    city.buyer.global_id = "04011000-12345-34";
    city.buyer.endpoint_id = "post@stadt.example";
    firm.buyer.endpoint_id = "post@firma.example";
    EditorForm form;
    FormerParties former;
    former.change_customer(form, {}, city, Files::go);
    EXPECT_EQ(form.buyer_ref, city.buyer.global_id);

    switch_authority(form, city.buyer, false);
    EXPECT_EQ(form.buyer_ref, city.buyer.endpoint_id);
    former.change_customer(form, city, firm, Files::go);
    EXPECT_EQ(form.buyer_ref, firm.buyer.endpoint_id);
    // Choosing afresh would give the global id, as the first change did. The endpoint is expected
    // because the switch made for the city has to be remembered while the firm was shown.
    former.change_customer(form, firm, city, Files::go);
    EXPECT_EQ(form.buyer_ref, city.buyer.endpoint_id) << "the user has said so";
    switch_authority(form, city.buyer, true);
    EXPECT_EQ(form.buyer_ref, city.buyer.global_id);
}

TEST(PartyChange, WhatBelongsToACompanyStaysWithItAndComesBack)
{
    const auto before = filled();
    auto form = before;
    FormerParties former;
    const auto regular = parties("Meier"), small = parties("Meier", "Süd GmbH", true);
    former.change_company(form, regular, small);
    expect_left(form, {Owner::company});
    // This field falls back to the value of a new form, which need not be empty.
    EXPECT_EQ(form.tax_rep_country, EditorForm().tax_rep_country);
    form.positions.front().tax_rate = 0.0; // as a small business shows it
    // Edited while the other company was shown. The rate must return to 19 and the quantity stay
    // 3, so putting back the whole former position would be wrong.
    form.positions.front().quantity = 3.0;
    former.change_company(form, small, regular);
    EXPECT_EQ(form.positions.front().tax_rate, 19.0);
    EXPECT_EQ(form.positions.front().quantity, 3.0);
    // parties() gives Nord GmbH no IBAN, so this value can only come from what the form held
    // before the change.
    EXPECT_EQ(form.iban, before.iban) << "typed for this document";
    EXPECT_EQ(form.tax_rep_name, before.tax_rep_name);
}

TEST(PartyChange, WhatDependsOnTheCustomersCountryStaysThereAndComesBack)
{
    const auto customer = [](const char* name, const char* country) {
        PartyForms forms;
        fill_buyer(forms, {.customer_number = name, .name = name, .country_code = country});
        return forms;
    };
    // One country is written as a word and the other as a code, and Linz below uses small letters:
    // countries have to be compared by meaning, not by text.
    const auto chemnitz = customer("Chemnitz", "Deutschland"), wien = customer("Wien", "AT");
    EditorForm to_austria;
    // Two positions at 0 percent that differ only in category: AE depends on the customer's
    // country and has to change, Z does not.
    to_austria.positions = {{.description = "Planung", .tax_rate = 0.0, .vat_category = "AE"},
        {.description = "Porto", .tax_rate = 0.0, .vat_category = "Z"}};
    to_austria.allowances
        = {{{"reason", "Treue"}, {"amount", 5.0}, {"tax_rate", 0.0}, {"tax_category_code", "AE"}}};
    to_austria.text_reversecharge = "Reverse Charge, Art. 196";

    auto form = to_austria;
    FormerParties former;
    former.change_customer(form, wien, chemnitz, Files::stay);
    EXPECT_FALSE(form.positions[0].tax_rate) << "the user has to say which";
    EXPECT_EQ(form.positions[0].vat_category, "S");
    EXPECT_EQ(form.positions[1].vat_category, "Z") << "wherever he is";
    EXPECT_TRUE(is_missing(form.allowances[0], "tax_rate"));
    EXPECT_EQ(form.text_reversecharge, "");
    // Stands for the user's answer. The form is then kept as the German state to which a later
    // return must lead.
    form.positions[0].tax_rate = 19.0;
    form.allowances[0].update({{"tax_rate", 19.0}, {"tax_category_code", "S"}});
    const auto to_germany = form;
    // Linz is a new customer but gets what was set for Wien, so these values are remembered by
    // country and not by customer.
    former.change_customer(form, chemnitz, customer("Linz", "at"), Files::stay);
    EXPECT_EQ(form, to_austria);
    former.change_customer(form, customer("Linz", "at"), customer("Kiel", ""), Files::stay);
    EXPECT_EQ(form, to_germany);
    former.change_customer(form, customer("Kiel", ""), wien, Files::stay);
    former.change_customer(form, wien, {}, Files::stay);
    former.change_customer(form, {}, wien, Files::stay);
    EXPECT_EQ(form, to_austria) << "nobody in between";

    // Each case starts from the Austrian form. The last one stays although the country changes,
    // since its reverse charge entries already suit the new country AT; moving from AT to DE has
    // to alter them.
    struct {
        const char *what, *from, *to;
        bool stays;
    } cases[] = {{"another spelling", "DE", "Deutschland", true}, {"another spelling", "", "DE", true},
        {"the same law", "AT", "FR", true}, {"moved home", "AT", "DE", false},
        {"entered, and then his country", "DE", "AT", true}};
    for (const auto& [what, from, to, stays] : cases) {
        form = to_austria;
        change_country(form, customer("Wien", from), customer("Wien", to));
        EXPECT_EQ(form == to_austria, stays) << what;
    }
    form = to_austria;
    change_country(form, customer("", "AT"), chemnitz);
    EXPECT_FALSE(form.positions[0].tax_rate) << "the country was typed before a name";
}
}
