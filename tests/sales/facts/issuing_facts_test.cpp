/*
 * Checks what facts_before_issuing tells about an invoice draft in the light of the invoices,
 * orders and parties already stored. Tests build forms with the fixture's helpers, issue some of
 * them into a temporary database and then ask about a further form, which mostly stays unsaved.
 * The answer is one string: empty when there is nothing to tell, otherwise searched for a German
 * phrase or sum. Order matters, because an issued, cancelled or archived paper changes the answer
 * to the next question. parties_ supplies seller and buyer whenever a form becomes a snapshot, so
 * a change to it also affects forms built earlier.
 */
#include "sales/facts/issuing_facts.h"

#include "database/connection.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/steps/change_status.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Googletest builds a new fixture for each test, so numbers such as RE-1 can be used again from
// test to test. data_ has to stay the first member: it is built before repository_ and destroyed
// after it.
class IssuingFacts : public testing::Test {
protected:
    // Of one position without VAT, to a customer in Bremen.
    static EditorForm invoice(const char* number, double total, const char* variant = "STANDARD")
    {
        auto form = test::simple_invoice();
        form.doc_number = number;
        // All three dates are today, so a draft is neither old nor overdue unless a test moves
        // them.
        form.doc_date = form.service_date = form.due_date = to_iso(today());
        form.invoice_variant = variant;
        // At a rate of 0 the gross sum equals total, so the sums in the expected sentences can be
        // read straight from the calls.
        form.positions = {test::position("Leistung", 1, total, 0, "Z")};
        return form;
    }
    // Takes the form by value and returns the changed copy, as deducting and ordered do. A test
    // can thus derive several papers from one form without altering it.
    static EditorForm naming(EditorForm form, const char* other)
    {
        form.invoice_preceding_number = other;
        return form;
    }
    // Appends one prepayment row for each pair of gross sum and invoice number, keeping rows that
    // are there already. An empty number means a payment for which no invoice is named. The rate
    // is set to 0 after prepay, to match invoices without VAT; tests with taxed down payments set
    // their own.
    static EditorForm deducting(
        EditorForm form, std::initializer_list<std::pair<const char*, const char*>> paid)
    {
        for (const auto& [gross, number] : paid) {
            test::prepay(form, gross, number);
            form.prepay_rows.back().tax_rate = "0";
        }
        return form;
    }
    // Overwrites both references, so leaving out of_customer empties po_ref.
    static EditorForm ordered(EditorForm form, const char* confirmation, const char* of_customer = "")
    {
        form.source_oc = confirmation;
        form.po_ref = of_customer;
        return form;
    }

    // Returns the very document that was handed to the repository, so that a test can ask about a
    // stored draft instead of a fresh snapshot.
    Json save(const EditorForm& form)
    {
        auto document = test::snapshot_of(form, parties_);
        repository_.save_document_snapshot(document, {.based_on = ""});
        return document;
    }
    // Stores the paper first, since change_status moves a stored document from DRAFT to FINAL. It
    // doesn't ask for the facts, so a test can also issue what they speak against.
    void issue(const EditorForm& form)
    {
        save(form);
        change_status(repository_, {"INVOICE", form.doc_number, "DRAFT", "FINAL", {}});
    }
    std::string facts(const Json& draft) const
    {
        return join(facts_before_issuing(repository_, draft), "\n");
    }
    // Takes a snapshot for this one question and stores nothing. Seller and buyer are those in
    // parties_ at the time of the call, so the same form can get another answer later.
    std::string facts(const EditorForm& form) const { return facts(test::snapshot_of(form, parties_)); }

    test::TemporaryAppData data_;
    SalesRepository repository_;
    PartyForms parties_ = test::two_parties();
};

TEST_F(IssuingFacts, AnHonestDayMeetsNone)
{
    auto monthly = invoice("RE-1", 80);
    monthly.payment_terms_text = "#SKONTO#TAGE=7#PROZENT=2.00#";
    // The order is part of the test: AR-1 has to be issued before SR-1 deducts it, and RE-1 before
    // KR-1 corrects it. SR-2 is settled in full, with 500 through AR-2 and 500 without a number.
    const EditorForm papers[] = {
        ordered(invoice("AR-1", 1000, "DOWN_PAYMENT"), "AB-1"),
        monthly,
        ordered(deducting(invoice("SR-1", 5000, "FINAL_INVOICE"), {{"1000", "AR-1"}}), "AB-1"),
        naming(invoice("KR-1", 90, "CORRECTION_INVOICE"), "RE-1"),
        naming(invoice("GS-1", 20, "CREDIT_NOTE"), "KR-1"),
        invoice("RE-2", 80),
        naming(invoice("ST-2", 80, "CANCELLATION_INVOICE"), "RE-2"),
        invoice("RE-3", 80),
        ordered(deducting(invoice("AR-2", 500, "DOWN_PAYMENT"), {{"500", ""}}), "AB-2"), // half in cash now
        ordered(deducting(invoice("SR-2", 1000, "FINAL_INVOICE"), {{"500", "AR-2"}, {"500", ""}}), "AB-2"),
    };
    for (const auto& paper : papers) {
        // Asked before the paper itself is issued, so it is judged against only those that precede
        // it in the list.
        EXPECT_EQ(facts(paper), "") << paper.doc_number;
        issue(paper);
    }
}

TEST_F(IssuingFacts, AFirmAbroadMayOweTheTaxItself)
{
    // owes_tax is the answer for a seller who is no small business. It takes a buyer abroad with a
    // VAT ID of his own country, an item still taxed as S, and no place of work in Germany. An
    // Austrian buyer with a DE number is not named, nor is one whose item is AE already.
    struct {
        const char* country;
        const char* vat_id;
        const char* city_of_work;
        const char* category;
        bool owes_tax;
    } cases[] = {
        {"AT", "ATU12345675", "", "S", true},
        {"AT", "ATU12345675", "Wien", "S", true},
        {"AT", "ATU12345675", "", "AE", false},
        {"AT", "ATU12345675", "München", "S", false},
        {"AT", "DE123456789", "", "S", false},
        {"AT", "", "", "S", false}, // somebody's home
        {"DE", "ATU12345675", "", "S", false},
        {"CH", "CHE-123.456.788", "", "S", true},
        {"CH", "CHE-123.456.788", "München", "S", false},
        {"CH", "CHE-123.456.788", "", "AE", false},
        {"CH", "", "", "S", false},
    };
    for (const bool is_small : {false, true})
        for (const auto& [country, vat_id, city_of_work, category, owes_tax] : cases) {
            // For a small business only the rows with AT remain: the Swiss firm, named in the
            // first round, is passed over in the second.
            const bool is_named = owes_tax && (!is_small || std::string_view(country) == "AT");
            parties_.company.small_business = is_small;
            test::sell_to(parties_, country, vat_id, "Wien", "1010");
            auto form = invoice("RE-1", 100);
            // The rate follows from the category in the table, 19 for S and 0 for AE. For a small
            // business the S rows are then sent as E, still with 19, while the AE rows stay as
            // they are.
            const double rate = std::string_view(category) == "S" ? 19 : 0;
            form.positions
                = {test::position("Beratung", 1, 100, rate, is_small && rate > 0 ? "E" : category)};
            form.del_city = city_of_work;
            form.del_country = std::string_view(city_of_work) == "München" ? "DE" : country;
            EXPECT_THAT(
                facts(form), is_named ? HasSubstr("schuldet er die Steuer dort selbst") : HasSubstr(""));
            // Decides the rows without a fact, because HasSubstr("") above matches any string.
            EXPECT_EQ(facts(form).empty(), !is_named) << country << vat_id << city_of_work << is_small;
        }
    // The loop ends with small_business set, so it is taken back here. The buyer from the US has
    // no VAT ID; his tax_no alone marks him as a firm and is quoted in the sentence.
    parties_.company.small_business = false;
    test::sell_to(parties_, "US", "", "Boston", "02101");
    parties_.buyer.tax_no = "12-3456789";
    auto form = invoice("RE-1", 0);
    form.positions = {test::position("Beratung", 1, 100)};
    EXPECT_THAT(facts(form), HasSubstr("eine Firma außerhalb der EU (12-3456789)"));
}

TEST_F(IssuingFacts, AtHomeOnlyFirmsOweTheTax)
{
    // The number also serves as the position's text, so RE-1 and RE-2 differ in what they bill and
    // not only in their numbers.
    const auto drywall = [](const char* number, const char* variant = "STANDARD") {
        auto form = invoice(number, 0, variant);
        form.positions = {test::position(number, 1, 100, 0, "AE")};
        return form;
    };
    // Either number alone is enough to show a firm. The pointer to member fills one, asks, and
    // clears it again; without the clearing the second round would start with a known firm and its
    // first expectation would fail.
    for (const auto member : {&parties::Customer::vat_id, &parties::Customer::tax_no}) {
        EXPECT_THAT(facts(drywall("RE-1")), HasSubstr("Ist er eine Privatperson"));
        parties_.buyer.*member = "DE136695976";
        EXPECT_EQ(facts(drywall("RE-1")), "");
        (parties_.buyer.*member).clear();
    }
    const database::SQLiteStore store(repository_.db_path());
    parties::Customers customers(store);
    auto builder = parties_.buyer;
    // The id goes into builder only, while parties_.buyer shares just the customer number. RE-1 is
    // therefore issued to K-7 and then serves as the precedent for RE-2.
    builder.customer_number = parties_.buyer.customer_number = "K-7";
    builder.id = customers.upsert_customer(builder);
    issue(drywall("RE-1"));
    EXPECT_EQ(facts(drywall("RE-2")), "") << "once is enough";
    // builder still carries its id, so this changes the stored customer from K-7 to K-9 instead of
    // adding another. RE-1 was issued under the old number and must still count for him.
    builder.customer_number = parties_.buyer.customer_number = "K-9";
    customers.upsert_customer(builder);
    EXPECT_EQ(facts(drywall("RE-2")), "") << "he has got another number since";
    // RE-1 was the only precedent. Once it is cancelled, the question whether he is a private
    // person comes back.
    issue(naming(drywall("ST-1", "CANCELLATION_INVOICE"), "RE-1"));
    EXPECT_THAT(facts(drywall("RE-2")), HasSubstr("Ist er eine Privatperson")) << "RE-1 was wrong";
}

TEST_F(IssuingFacts, PostageAndDiscountsAreTaxedAsThePositions)
{
    using Tax = std::pair<double, const char*>;
    // beside is the tax of the discount or charge next to the positions. What fits depends on its
    // kind: with positions at 7 and the extra at 19, a service passes, but a discount or postage
    // does not.
    const struct {
        Tax of_positions;
        Tax beside;
        bool fits_discount;
        bool fits_postage;
        bool fits_service;
    } cases[] = {
        {{19, "S"}, {19, "S"}, true, true, true}, {{0, "K"}, {19, "S"}, false, false, false},
        {{0, "K"}, {0, "K"}, true, true, true},
        {{0, "K"}, {0, "AE"}, true, true, true}, // a machine, and putting it up
        {{19, "S"}, {0, "AE"}, false, false, false},
        {{7, "S"}, {19, "S"}, false, false, true}, // food, and its service
        {{0, "E"}, {19, "S"}, false, false, true}, // lessons, and their books
        {{7, "S"}, {0, "O"}, true, true, true}, // a voucher, a tax on visitors
    };
    // Asks four times for each row. fits_service is used twice, for "Service" and for
    // "Geschenkverpackung", so both reasons have to be treated alike and differently from
    // "Versandkosten".
    for (const auto& [of_positions, beside, fits_discount, fits_postage, fits_service] : cases)
        for (const auto& [list, reason, fits] :
            {std::tuple(&EditorForm::allowances, "Treuerabatt", fits_discount),
                {&EditorForm::charges, "Versandkosten", fits_postage},
                {&EditorForm::charges, "Service", fits_service},
                {&EditorForm::charges, "Geschenkverpackung", fits_service}}) {
            auto form = invoice("RE-1", 0);
            form.positions = {test::position("Ware", 1, 100, of_positions.first, of_positions.second)};
            auto item = test::item("amount", 10, "95", beside.first, beside.second);
            item["reason"] = reason;
            // list points to either allowances or charges, so this one line fills whichever the
            // inner loop has chosen.
            form.*list = Json::array({item});
            // Looks for this one sentence only, because some mixtures of tax may bring other facts
            // as well. Not finding it is the good case, hence the comparison with fits.
            EXPECT_EQ(facts(form).find(fmt::format("Anders besteuert als die Positionen: „{}“", reason))
                    == std::string::npos,
                fits)
                << of_positions.first << of_positions.second << " " << beside.first << beside.second
                << reason;
        }
}

TEST_F(IssuingFacts, WhatCostsNothingMayHaveAnyTax)
{
    // The plant is untaxed, while the briefing and the discount carry the helpers' default tax. At
    // a price of 0 the briefing doesn't count, so a discount of 100 matches no position; at 50 it
    // counts and the discount fits. A discount of 0 is passed over too.
    const auto told = [&](double free_of_charge, double discount) {
        auto form = invoice("RE-1", 0);
        form.positions = {
            test::position("Solaranlage", 1, 9000, 0, "Z"), test::position("Einweisung", 1, free_of_charge)};
        form.allowances = Json::array({test::item("amount", discount, "95")});
        return facts(form).find("Anders besteuert als die Positionen") != std::string::npos;
    };
    EXPECT_TRUE(told(0, 100)) << "the plant is untaxed";
    EXPECT_FALSE(told(50, 100));
    EXPECT_FALSE(told(0, 0)) << "it was taken back";
}

TEST_F(IssuingFacts, ACreditGivesNoTaxBackThatWasNeverCharged)
{
    issue(invoice("RE-1", 1000));
    issue(naming(invoice("GS-1", 10, "CREDIT_NOTE"), "RE-1"));
    // A credit note gives money back with a positive sum, a correction with a negative one. Both
    // come to 100 here and must get the same answer.
    for (const auto& [variant, total] : {std::pair("CREDIT_NOTE", 100), {"CORRECTION_INVOICE", -100}}) {
        auto credit = naming(invoice("GS-2", total, variant), "RE-1");
        EXPECT_EQ(facts(credit), "");
        // Rate and category are changed together to make a taxed row. 19 % of 100 gives the 19,00
        // EUR in the sentence, which is written without a sign even for the correction's -100.
        credit.positions[0].tax_rate = 19;
        credit.positions[0].vat_category = "S";
        EXPECT_THAT(facts(credit), HasSubstr("RE-1 enthält keine Umsatzsteuer, hier werden aber 19,00 EUR"));
    }
}

TEST_F(IssuingFacts, ADeductedDownPaymentKeepsItsTax)
{
    issue(invoice("AR-1", 500, "DOWN_PAYMENT"));
    auto mixed = invoice("AR-2", 0, "DOWN_PAYMENT");
    // 300 at 7 % makes 321 with 21 of tax, and 100 at 19 % makes 119 with 19 of tax. AR-2
    // therefore comes to 440 and contains 40,00 EUR of VAT.
    mixed.positions = {test::position("Speisen", 1, 300, 7), test::position("Getränke", 1, 100, 19)};
    issue(mixed);
    const auto facts_of = [&](std::vector<std::array<const char*, 3>> rows) {
        auto last = invoice("SR-1", 0, "FINAL_INVOICE");
        last.positions = {test::position("Feier", 1, 2000, 19)};
        // The rate given here replaces the one that prepay has set, so a test can deduct a payment
        // at a rate its invoice never had.
        for (const auto& [gross, number, rate] : rows) {
            test::prepay(last, gross, number);
            last.prepay_rows.back().tax_rate = rate;
        }
        return facts(last);
    };
    // AR-1 was issued without tax, but 500 gross at 19 % would contain 500 * 19 / 119 = 79,83.
    // AR-2 contains 40,00, which a single row of 440 at 19 % can't reproduce.
    EXPECT_THAT(facts_of({{"500", "AR-1", "19"}, {"440", "AR-2", "19"}}),
        AllOf(HasSubstr(
                  "AR-1 stecken 0,00 EUR Umsatzsteuer, im Dokumenteditor unter „Abschläge“ sind es 79,83"),
            HasSubstr("AR-2 stecken 40,00 EUR")));
    // A down payment with two rates is deducted in one row per rate: 321 and 119 add up to the 440
    // of AR-2.
    const std::vector<std::array<const char*, 3>> right{
        {"500", "AR-1", "0"}, {"321", "AR-2", "7"}, {"119", "AR-2", "19"}};
    EXPECT_EQ(facts_of(right), "");
    // Once AR-2 is cancelled, the cancellation is the only thing told about it: the rows with the
    // right tax must bring no sentence about VAT beside it.
    auto cancellation = naming(mixed, "AR-2");
    cancellation.doc_number = "ST-2";
    cancellation.invoice_variant = "CANCELLATION_INVOICE";
    issue(cancellation);
    EXPECT_THAT(facts_of(right), AllOf(HasSubstr("AR-2 ist storniert"), Not(HasSubstr("Umsatzsteuer"))));
}

TEST_F(IssuingFacts, ASuccessorChangesNoInvoiceOfTheFormerOwner)
{
    parties_.company.vat_id = "DE136695976";
    issue(invoice("RE-1", 100));
    issue(invoice("AR-1", 100, "DOWN_PAYMENT"));
    // This form and last hold no seller of their own. The same two are asked about first as the
    // former owner's and at the end as his successor's, depending on parties_.company.
    const auto cancellation = naming(invoice("ST-1", 100, "CANCELLATION_INVOICE"), "RE-1");
    const auto last = deducting(invoice("SR-1", 500, "FINAL_INVOICE"), {{"100", "AR-1"}});
    EXPECT_EQ(facts(cancellation) + facts(last), "");
    // Keeps the name but has another VAT ID and no tax number. Only the stored company changes
    // here; parties_ still describes the former owner, so a new invoice in his name is told of the
    // difference.
    auto successor = parties_.company;
    successor.vat_id = "DE811907980";
    successor.tax_no = "";
    const database::SQLiteStore store(repository_.db_path());
    parties::Companies(store).upsert_company(successor);
    EXPECT_EQ(facts(cancellation), "") << "it waits as the former owner's, and should stay so";
    EXPECT_THAT(
        facts(invoice("RE-2", 100)), HasSubstr("Zu Druckerei Lang GmbH ist etwas anderes gespeichert"));
    // From here on the drafts are the successor's. The papers already issued still carry
    // DE136695976, so cancelling RE-1 or deducting AR-1 now crosses from one owner to the other.
    parties_.company.name = "Karl Wirt";
    parties_.company.vat_id = "DE811907980";
    EXPECT_THAT(facts(cancellation), AllOf(HasSubstr("DE136695976"), HasSubstr("DE811907980")));
    EXPECT_THAT(facts(last), HasSubstr("Abschlag AR-1 ist von Druckerei Lang GmbH (DE136695976), diese"));
    EXPECT_EQ(facts(invoice("SR-2", 500, "FINAL_INVOICE")), "") << "that one is not his to deduct";
}

TEST_F(IssuingFacts, ACustomerMayBeANamesakeWhoHasMoved)
{
    const database::SQLiteStore store(repository_.db_path());
    parties::Customers customers(store);
    customers.upsert_customer({.name = "Meier & Söhne", .city = "Ulm"});
    auto other = customers.find_namesakes("Meier & Söhne").front();
    // Without an id the upsert adds a second customer of the same name instead of moving the first
    // from Ulm to Bonn. The buyer of the invoice lives in Bremen, so neither of them fits.
    other.id.clear();
    other.city = "Bonn";
    other.id = customers.upsert_customer(other);
    EXPECT_THAT(facts(invoice("RE-1", 100)), HasSubstr("heißen „Meier & Söhne“, aber keiner passt"));
    // other has the id of the second customer by now, so this moves him from Bonn to Bremen. One
    // of the two namesakes then fits the buyer, and the fact is gone.
    other.street = "Marktplatz 3";
    other.zip = other.postcode = "28195";
    other.city = "Bremen";
    customers.upsert_customer(other);
    EXPECT_EQ(facts(invoice("RE-1", 100)), "");
}

TEST_F(IssuingFacts, DownPaymentsAreForgottenHoweverTheyWereWritten)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    issue(deducting(invoice("AR-2", 3000, "DOWN_PAYMENT"), {{"1000", "AR-1"}})); // cumulative
    // forgotten is what the answer must contain, or empty for no fact. Of AR-2's 3000 only 2000
    // are new, as it deducts AR-1. Taking 2000 from it leaves AR-1 over, while 3000 covers both.
    // Taking 1000 and 3000 deducts 4000 where 3000 were asked for, hence the advice to take only
    // 2.000,00 EUR from AR-2.
    struct {
        const char* what;
        EditorForm final_invoice;
        const char* forgotten;
    } cases[] = {
        {"typed without an order", invoice("SR-1", 9000, "FINAL_INVOICE"), "AR-1 (1.000,00 EUR)"},
        {"what came with the second one",
            deducting(invoice("SR-1", 9000, "FINAL_INVOICE"), {{"2000", "AR-2"}}),
            "werden: AR-1 (1.000,00 EUR)."},
        {"made from a confirmation", ordered(invoice("SR-1", 9000, "FINAL_INVOICE"), "AB-1"), "AR-1"},
        {"the whole sum", deducting(invoice("SR-1", 9000, "FINAL_INVOICE"), {{"3000", "AR-2"}}), ""},
        {"the whole sum and what it contains",
            deducting(invoice("SR-1", 9000, "FINAL_INVOICE"), {{"1000", "AR-1"}, {"3000", "AR-2"}}),
            "zu wenig bezahlen. Ziehen Sie von ihr bitte nur 2.000,00 EUR ab."},
        {"each", deducting(invoice("SR-1", 9000, "FINAL_INVOICE"), {{"1000", "AR-1"}, {"2000", "AR-2"}}), ""},
        {"without numbers", deducting(invoice("SR-1", 9000, "FINAL_INVOICE"), {{"1000", ""}, {"2000", ""}}),
            ""},
        {"a small job meanwhile", invoice("RE-1", 80), ""},
    };
    for (const auto& [what, final_invoice, forgotten] : cases) {
        EXPECT_THAT(facts(final_invoice), HasSubstr(forgotten)) << what;
        // Needed for the rows with an empty forgotten, which the line above can't fail.
        EXPECT_EQ(facts(final_invoice).empty(), !*forgotten) << what << ": " << facts(final_invoice);
    }
}

TEST_F(IssuingFacts, ADownPaymentThatWasPaidAtOnceIsForgottenLikeAnyOther)
{
    const auto last = invoice("SR-1", 9000, "FINAL_INVOICE");
    issue(deducting(invoice("AR-1", 500, "DOWN_PAYMENT"), {{"500", ""}}));
    issue(deducting(invoice("AR-2", 500, "DOWN_PAYMENT"), {{"500", ""}}));
    // Only 400 of the 3000 are paid on the spot. The final invoice still has to deduct the full
    // 3000, not the 2600 left to transfer.
    issue(deducting(invoice("AR-3", 3000, "DOWN_PAYMENT"), {{"400", ""}})); // the rest by transfer
    EXPECT_THAT(facts(last),
        AllOf(HasSubstr("AR-1 (500,00 EUR)"), HasSubstr("AR-2 (500,00 EUR)"),
            HasSubstr("AR-3 (3.000,00 EUR)")));
    EXPECT_EQ(facts(deducting(last, {{"500", "AR-1"}, {"500", "AR-2"}, {"3000", "AR-3"}})), "");
    // Rows without a number are matched by their sums. AR-1 and AR-2 are equal, so it takes two
    // rows of 500 to settle both.
    EXPECT_EQ(facts(deducting(last, {{"500", ""}, {"500", ""}, {"3000", ""}})), "");
}

TEST_F(IssuingFacts, ADownPaymentOfWhoIsStoredTwiceIsForgottenLikeAnyOther)
{
    parties_.buyer.customer_number = "K-1";
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    // The number is all that changes, so K-1 and K-2 are taken for one person entered twice, and
    // AR-1 is still found.
    parties_.buyer.customer_number = "K-2";
    const auto last = invoice("SR-1", 9000, "FINAL_INVOICE");
    EXPECT_THAT(facts(last), HasSubstr("werden: AR-1 (1.000,00 EUR)."));
    EXPECT_EQ(facts(deducting(last, {{"1000", "AR-1"}})), "");
    // Another department or city is enough to make him a namesake. clear() empties the field
    // instead of restoring it, so city, which was filled before, has to come last.
    for (const auto member : {&parties::Customer::department, &parties::Customer::city}) {
        parties_.buyer.*member = "Ulm";
        EXPECT_EQ(facts(last), "") << "a namesake";
        (parties_.buyer.*member).clear();
    }
}

TEST_F(IssuingFacts, ADownPaymentFromBeforeANewNameIsForgottenLikeAnyOther)
{
    const database::SQLiteStore store(repository_.db_path());
    parties::Customers customers(store);
    // A reference into parties_, so each change to buyer applies to the next question about last.
    auto& buyer = parties_.buyer;
    // Without a customer number only the id and the name are left to connect him with his earlier
    // invoices.
    buyer.customer_number.clear();
    buyer.id = customers.upsert_customer(buyer);
    const auto former = buyer;
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    const auto last = invoice("SR-1", 9000, "FINAL_INVOICE");
    buyer.name = "Meier GmbH";
    EXPECT_EQ(facts(last), "") << "nobody has said that he is the same";
    // Stores the new name under the same id, and this is what joins Meier GmbH to the AR-1 issued
    // under the old one. Before that, the new name on the draft alone was not enough.
    customers.upsert_customer(buyer);
    EXPECT_THAT(facts(last), HasSubstr("AR-1 (1.000,00 EUR)"));
    buyer.customer_number = "K-1"; // his first
    customers.upsert_customer(buyer);
    EXPECT_THAT(facts(last), HasSubstr("AR-1 (1.000,00 EUR)"));
    // A new customer takes the former name. AR-1 might now be his, so it is no longer claimed for
    // the renamed one.
    customers.upsert_customer({.name = former.name, .city = "Kiel"});
    EXPECT_EQ(facts(last), "") << "somebody else is called so today";
}

TEST_F(IssuingFacts, SomebodyElseMayPayForAnOrder)
{
    auto order = test::snapshot_of(invoice("AB-1", 5000), parties_);
    repository_.save_document_snapshot(order, {.doc_type = "OC"});
    // Issues the paper and links it to the order AB-1, which has to be stored before.
    const auto bill = [&](const EditorForm& form) {
        issue(form);
        repository_.create_document_link({"OC", "AB-1", "INVOICE", form.doc_number});
    };
    bill(ordered(invoice("AR-1", 1000, "DOWN_PAYMENT"), "AB-1"));
    const auto who_ordered = parties_.buyer;
    // Only the name changes, so from here the invoices go to somebody other than the one who
    // ordered and paid AR-1.
    parties_.buyer.name = "Versicherung";
    // Bills all 5000 of the order, so the 1000 of AR-1 are missing from it although another
    // customer was asked for them. A bill of 4000 leaves just these 1000 to the one who ordered,
    // and nothing is forgotten.
    const auto whole = ordered(invoice("SR-1", 5000, "FINAL_INVOICE"), "AB-1");
    EXPECT_THAT(facts(whole), HasSubstr("werden: AR-1 (1.000,00 EUR)."));
    EXPECT_EQ(facts(deducting(whole, {{"1000", "AR-1"}})), "");
    EXPECT_EQ(facts(ordered(invoice("SR-1", 4000, "FINAL_INVOICE"), "AB-1")), "") << "they share the bill";
    // SR-1 now covers the whole order in the insurer's name. Billing the order again to the one
    // who placed it must be noticed across the two buyers.
    bill(deducting(whole, {{"1000", "AR-1"}}));
    parties_.buyer = who_ordered;
    EXPECT_THAT(
        facts(ordered(invoice("RE-1", 5000), "AB-1")), HasSubstr("mit der Rechnung SR-1 schon berechnet"));
}

TEST_F(IssuingFacts, WhoPaysTheSameSumTwiceHasPaidItTwice)
{
    // Half of the order, with its 500 paid in cash at once. Both halves have the same sum and the
    // same reference, so nothing in the rows themselves tells the two payments apart.
    const auto half = [](const char* number) {
        auto form = ordered(deducting(invoice(number, 500), {{"500", ""}}), "AB-1");
        form.prepay_rows[0].reference = "bar";
        return form;
    };
    auto order = test::snapshot_of(invoice("AB-1", 1000), parties_);
    repository_.save_document_snapshot(order, {.doc_type = "OC"});
    issue(half("RE-1"));
    EXPECT_EQ(facts(half("RE-2")), "");
    // The order itself now records one payment "bar" of 500. RE-1 has used it up, so the same row
    // on RE-2 is no longer a second payment but the first one taken twice.
    order["prepayments"] = test::snapshot_of(half("RE-2"), parties_)["prepayments"];
    repository_.save_document_snapshot(order, {.doc_type = "OC"});
    EXPECT_THAT(facts(half("RE-2")), HasSubstr("„bar“ über 500,00 EUR zieht schon die Rechnung RE-1 ab"));
}

TEST_F(IssuingFacts, WhatAFinalInvoiceDeductsConcernsTheNextOneOnlyWhenItIsCancelled)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    issue(deducting(invoice("AR-2", 3000, "DOWN_PAYMENT"), {{"1000", "AR-1"}}));
    // Each down payment contains the ones before it, so the sums of 1000, 3000 and 3500 ask for
    // 1000, 2000 and 500 anew.
    issue(deducting(invoice("AR-3", 3500, "DOWN_PAYMENT"), {{"1000", "AR-1"}, {"2000", "AR-2"}}));
    const auto next_job = invoice("SR-9", 500, "FINAL_INVOICE");
    // Five ways to deduct the same 3500: part by part, as the last sum with or without its number,
    // or split so that only some rows name an invoice. Whichever is used, all three down payments
    // have to count as settled.
    const std::initializer_list<std::pair<const char*, const char*>> ways[]
        = {{{"1000", ""}, {"2000", ""}, {"500", ""}}, {{"3500", "AR-3"}}, {{"3500", ""}},
            {{"3000", ""}, {"500", "AR-3"}}, {{"1000", "AR-1"}, {"2500", ""}}};
    int count = 0;
    for (const auto& paid : ways) {
        const auto last = fmt::format("SR-{}", ++count), cancellation = fmt::format("ST-{}", count);
        issue(deducting(invoice(last.c_str(), 9000, "FINAL_INVOICE"), paid));
        EXPECT_EQ(facts(next_job), "") << last;
        // The cancellation repeats the deductions of the invoice it names. It makes the down
        // payments open again, which the next line expects and which gives the next round the same
        // start.
        issue(naming(
            deducting(invoice(cancellation.c_str(), 9000, "CANCELLATION_INVOICE"), paid), last.c_str()));
        EXPECT_THAT(facts(next_job), HasSubstr("AR-1 (1.000,00 EUR)")) << last;
    }
}

TEST_F(IssuingFacts, MostCustomersPayTheSameSumEachTime)
{
    // Moves only the document date; the service and due dates stay today. The matching below
    // depends on which paper came first.
    const auto on = [](int day, EditorForm form) {
        form.doc_date = to_iso(add_days(today(), day));
        return form;
    };
    issue(on(-40, deducting(invoice("RE-1", 3000), {{"1000", ""}}))); // for which no invoice had asked
    issue(on(-30, invoice("AR-1", 1000, "DOWN_PAYMENT")));
    // All the payments are of 1000 and name no invoice, so dates have to tell them apart. RE-1's
    // came before any down payment and settles none, SR-1's belongs to AR-1, and AR-2 came later
    // and is still open.
    issue(on(-20, deducting(invoice("SR-1", 5000, "FINAL_INVOICE"), {{"1000", ""}})));
    issue(on(-10, invoice("AR-2", 1000, "DOWN_PAYMENT")));
    EXPECT_THAT(facts(invoice("SR-2", 5000, "FINAL_INVOICE")), HasSubstr("werden: AR-2 (1.000,00 EUR)."));
}

TEST_F(IssuingFacts, ADeductedDownPaymentKeepsItsSum)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    const auto last = deducting(invoice("SR-1", 5000, "FINAL_INVOICE"), {{"1000", "AR-1"}});
    EXPECT_EQ(facts(naming(invoice("KR-1", 1200, "CORRECTION_INVOICE"), "AR-1")), "");
    // As long as no invoice deducts AR-1, its sum may still change. Once SR-1 has taken off 1000,
    // a correction to 1200 makes the customer pay 200 more in all, and a credit of 300 makes him
    // pay 300 less.
    issue(last);
    EXPECT_EQ(facts(naming(invoice("KR-1", 1000, "CORRECTION_INVOICE"), "AR-1")), "") << "his new address";
    EXPECT_THAT(facts(naming(invoice("KR-1", 1200, "CORRECTION_INVOICE"), "AR-1")),
        HasSubstr("im Ganzen 200,00 EUR mehr bezahlen"));
    EXPECT_THAT(facts(naming(invoice("GS-1", 300, "CREDIT_NOTE"), "AR-1")),
        HasSubstr("im Ganzen 300,00 EUR weniger bezahlen"));
}

TEST_F(IssuingFacts, ACorrectionRepeatsWhatItsInvoiceDeducts)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    issue(invoice("AR-2", 2000, "DOWN_PAYMENT"));
    auto last
        = deducting(invoice("SR-1", 5000, "FINAL_INVOICE"), {{"1000", "AR-1"}, {"2000", "AR-2"}, {"30", ""}});
    issue(last);
    last.doc_number = "KR-1";
    last.invoice_variant = "CORRECTION_INVOICE";
    last.prepay_rows.back().reference = last.prepay_rows.back().description; // as it is loaded
    // A copy, so removing a row from last further down leaves this one complete for the final
    // question.
    const auto correction = naming(last, "SR-1");
    EXPECT_EQ(facts(correction), "");
    // Drops the row for AR-1. The correction replaces SR-1 as a whole, so what it leaves out
    // counts as not deducted.
    last.prepay_rows.erase(last.prepay_rows.begin());
    EXPECT_THAT(facts(naming(last, "SR-1")), HasSubstr("nicht abgezogen werden: AR-1 (1.000,00 EUR)."));
    // Archived means paid. The correction was in order a moment ago, but now it would ask for
    // money that has come in already.
    change_status(repository_, {"INVOICE", "SR-1", "FINAL", "ARCHIVED", {}});
    EXPECT_THAT(facts(correction), HasSubstr("fordert das Geld noch einmal"));
}

TEST_F(IssuingFacts, ADifferenceReplacesNoInvoiceWithoutAWord)
{
    const auto position = [](const char* name, double quantity, double price) {
        return test::position(name, quantity, price, 0, "Z");
    };
    auto delivered = invoice("RE-1", 0);
    // 6 * 100 + 700 makes the 1.300,00 EUR that the sentence compares with.
    delivered.positions = {position("Stuhl", 6, 100), position("Tisch", 1, 700)};
    issue(delivered);
    // sum is what the correction would demand as a whole, or empty where it reads as a complete
    // new version. Swapping a chair for 180 gives -100 + 180 = 80, too little to replace 1300.
    // Equal sums don't help: "taken back for less" also comes to 1300 and is still told. Six
    // chairs at 10 and a table at 70 repeat all positions and pass.
    struct {
        const char* what;
        std::vector<PositionRow> positions;
        const char* sum;
    } cases[] = {
        {"a dearer one", {position("Stuhl", -1, 100), position("Sessel", 1, 180)}, "80,00"},
        {"called alike", {position("Stuhl", 1, -100), position("Stuhl", 1, 180)}, "80,00"},
        {"another colour", {position("Stuhl", -1, 100), position("Stuhl", 1, 100)}, "0,00"},
        {"all of them", {position("Stuhl", -6, 100), position("Sessel", 6, 250)}, "900,00"},
        {"taken back for less", {position("Stuhl", -1, 80), position("Vitrine", 1, 1380)}, "1.300,00"},
        {"what was forgotten", {position("Lieferung", 1, 80)}, "80,00"},
        {"forgotten, and dear", {position("Vitrine", 1, 900)}, "900,00"},
        {"dearer than all", {position("Küche", 1, 9000)}, "9.000,00"},
        {"the wrong price alone", {position("Stuhl", 6, 90)}, "540,00"},
        {"a part of each price",
            {position("Stuhl", -1, 50), position("Tisch", -1, 20), position("Sessel", 1, 80)}, "10,00"},
        {"complete: wrong prices", {position("Stuhl", 6, 10), position("Tisch", 1, 70)}, ""},
        {"complete: most has come back", {position("Stuhl", 1, 100)}, ""},
        {"complete: and says so",
            {position("Stuhl", 6, 100), position("Stuhl", -5, 100), position("Tisch", 1, 700)}, ""},
        {"complete: in other words", {position("Möbel laut Liste", 1, 1290)}, ""},
        {"complete: in other words, and dearer",
            {position("Holzstuhl", 6, 150), position("Esszimmertisch", 1, 1400)}, ""},
    };
    for (const auto& [what, positions, sum] : cases) {
        auto correction = naming(invoice("KR-1", 0, "CORRECTION_INVOICE"), "RE-1");
        correction.positions = positions;
        const auto said = facts(correction);
        const auto named = fmt::format("Statt 1.300,00 EUR fordern Sie damit im Ganzen {} EUR.", sum);
        EXPECT_THAT(said, HasSubstr(*sum ? named : "")) << what;
        // Checks the complete versions, for which the expectation above holds with any answer.
        EXPECT_EQ(said.empty(), !*sum) << what << ": " << said;
        // As an ordinary invoice the same difference replaces nothing, so the comparison with the
        // old sum must be gone. Other facts may remain, which is why only that word is ruled out.
        correction.invoice_variant = "STANDARD";
        EXPECT_THAT(facts(correction), Not(HasSubstr("Statt"))) << "the way out";
    }

    // Bills the difference in two steps: the correction takes one chair back, and RE-2 is an
    // invoice of its own that names it.
    auto refund = naming(invoice("KR-1", 0, "CORRECTION_INVOICE"), "RE-1");
    refund.positions = {position("Stuhl", -1, 100)};
    issue(refund);
    auto exchange = naming(invoice("RE-2", 0), "KR-1"); // as advised
    exchange.positions = {position("Stuhl", -1, 100), position("Sessel", 1, 180)};
    issue(exchange);
    // Here the corrected invoice is a difference itself, -100 + 180 = 80. Repeating both rows is
    // complete despite the negative quantity; only the changed price, which makes it 70, is told.
    exchange = naming(exchange, "RE-2");
    exchange.doc_number = "KR-2";
    exchange.invoice_variant = "CORRECTION_INVOICE";
    EXPECT_EQ(facts(exchange), "") << "his new address";
    exchange.positions.back().unit_price = 170;
    EXPECT_THAT(facts(exchange), HasSubstr("Statt 80,00 EUR fordern Sie damit im Ganzen 70,00 EUR."));

    auto taken_back = invoice("RE-3", 0);
    taken_back.positions = {position("Stuhl", -2, 100)};
    issue(taken_back);
    taken_back = naming(taken_back, "RE-3");
    taken_back.doc_number = "KR-3";
    taken_back.invoice_variant = "CORRECTION_INVOICE";
    // The invoice consisted of returned goods only, so a single negative row can be its full
    // replacement: -100 instead of -200.
    taken_back.positions.back().quantity = -1;
    EXPECT_EQ(facts(taken_back), "") << "he had given back one only";
}

TEST_F(IssuingFacts, ACustomerMayHaveTwoJobsAtOnce)
{
    // AB-1 and AB-3 share the customer's reference "Bad". That joins AR-3 to the final invoice of
    // AB-1 although it has another confirmation, while AR-2 with "Dach" stays out.
    issue(ordered(invoice("AR-1", 1000, "DOWN_PAYMENT"), "AB-1", "Bad"));
    issue(ordered(invoice("AR-2", 2000, "DOWN_PAYMENT"), "AB-2", "Dach"));
    issue(ordered(invoice("AR-3", 300, "DOWN_PAYMENT"), "AB-3", "Bad"));
    const auto bath = ordered(invoice("SR-1", 5000, "FINAL_INVOICE"), "AB-1", "Bad");
    EXPECT_THAT(facts(bath), AllOf(HasSubstr("AR-1"), Not(HasSubstr("AR-2")), HasSubstr("AR-3")))
        << "a supplement";
    EXPECT_EQ(facts(deducting(bath, {{"1000", "AR-1"}, {"300", "AR-3"}})), "");

    // Without an order the street of delivery tells the jobs apart. AR-4 for Gartenweg is left out
    // for Hafenstraße, but AR-1, which this test gives no street, is still mentioned.
    auto typed = invoice("AR-4", 400, "DOWN_PAYMENT");
    typed.del_street = "Gartenweg";
    issue(typed);
    auto other_house = invoice("SR-2", 2000, "FINAL_INVOICE");
    other_house.del_street = "Hafenstraße";
    EXPECT_THAT(facts(other_house), AllOf(HasSubstr("AR-1"), Not(HasSubstr("AR-4"))));
}

TEST_F(IssuingFacts, WhatADeductionLacksIsNotClaimedBackWithoutAWord)
{
    auto down_payment = invoice("AR-1", 1000, "DOWN_PAYMENT");
    // With 2 % off the customer has paid 980 of the 1000. Deducting only 980 would claim the 20
    // back that he was allowed to keep, so the full sum is asked for.
    down_payment.payment_terms_text = "#SKONTO#TAGE=10#PROZENT=2.00#";
    issue(down_payment);
    const auto last = invoice("SR-1", 5000, "FINAL_INVOICE");
    EXPECT_THAT(facts(deducting(last, {{"980", "AR-1"}})), HasSubstr("ziehen Sie bitte 1.000,00 EUR ab"));
    EXPECT_EQ(facts(deducting(last, {{"1000", "AR-1"}})), "");

    auto taxed = invoice("AR-2", 0, "DOWN_PAYMENT");
    // 1000 is the net price here, with the helper's default tax on top. Deducting 1000 leaves out
    // that tax, and the customer would have to pay it a second time.
    taxed.positions = {test::position("Leistung", 1, 1000)};
    issue(taxed);
    EXPECT_THAT(facts(deducting(last, {{"1000", "AR-1"}, {"1000", "AR-2"}})),
        HasSubstr("ohne die Steuer: Der Kunde müsste den Rest nachzahlen"));
}

TEST_F(IssuingFacts, ADiscountCountsOnlyInTheTerms)
{
    // It takes a percentage that belongs to the word Skonto. A no-break space, "Prozent" written
    // out or an amount in between must not hide it, while the interest next to "ohne Skonto" or
    // "Kein Skonto" and a plain Rabatt must not pass for one.
    struct {
        const char* text;
        bool offers_discount;
    } cases[] = {
        {"Bei Zahlung innerhalb von 7 Tagen 2 % Skonto.", true},
        {"10\u00a0% Skonto", true},
        {"#SKONTO#TAGE=14#PROZENT=3.00#", true},
        {"Skonto von 2,5 Prozent bis Monatsende", true},
        {"Ziehen Sie bis zum 10.01. 2 % (23,80 EUR) Skonto ab", true},
        {"Zahlbar ohne Skonto. Bei Verzug 9 % Zinsen.", false},
        {"Kein Skonto, 9 % Verzugszinsen", false},
        {"Rabatt 2 %", false},
    };
    auto form = invoice("RE-1", 100);
    for (const auto& [text, offers_discount] : cases) {
        form.text_payment = text;
        // The line looked for is the same for all texts, even for 14 days at 3 %. It shows the
        // user how to write the terms and is no translation of what he typed.
        EXPECT_EQ(facts(form).find("#SKONTO#TAGE=7#PROZENT=2.00#") != std::string::npos, offers_discount)
            << text;
    }
    // The loop has left the last text in the form, so an offer is put back. With the terms written
    // in their field as well, the text brings no fact.
    form.text_payment = cases[0].text;
    form.payment_terms_text = "#SKONTO#TAGE=7#PROZENT=2.00#";
    EXPECT_EQ(facts(form), "") << "the way out";
}

TEST_F(IssuingFacts, ADraftMayHaveWaitedTooLong)
{
    auto form = invoice("RE-1", 100);
    form.payment_method = "10 - Bar";
    EXPECT_EQ(facts(form), "") << "paid on the spot";
    // Thirty days old and due yesterday, so even a cash invoice is told that its day has passed.
    // Deducting the full 100 leaves nothing to pay, and the fact goes away.
    form.doc_date = to_iso(add_days(today(), -30));
    form.due_date = to_iso(add_days(today(), -1));
    EXPECT_THAT(facts(form), HasSubstr("Fällig war die Rechnung schon am"));
    EXPECT_EQ(facts(deducting(form, {{"100", ""}})), "") << "nothing is owed";
}

TEST_F(IssuingFacts, ARepairAtNoChargeNeedsItsLetterBefore)
{
    // A sum of 0 is enough to bring the reminder that there will be no PDF any more after issuing.
    EXPECT_THAT(facts(invoice("RE-1", 0)), HasSubstr("kein PDF mehr"));
}

TEST_F(IssuingFacts, NobodyGetsMoreBackThanHeOwes)
{
    issue(invoice("RE-1", 1000));
    // Crediting exactly the 1000 that were billed is the limit and still passes; 1100 does not.
    EXPECT_EQ(facts(naming(invoice("GS-1", 1000, "CREDIT_NOTE"), "RE-1")), "");
    EXPECT_THAT(facts(naming(invoice("GS-1", 1100, "CREDIT_NOTE"), "RE-1")),
        HasSubstr("sind 1.000,00 EUR berechnet, gutgeschrieben werden 1.100,00 EUR"));
    issue(naming(invoice("GS-1", 100, "CREDIT_NOTE"), "RE-1"));
    // GS-1 gives money, so a correction of it with a positive sum would turn the credit into a
    // claim. The same correction with -100 keeps the direction and passes.
    EXPECT_THAT(facts(naming(invoice("KR-1", 100, "CORRECTION_INVOICE"), "GS-1")),
        HasSubstr("GS-1 gibt dem Kunden Geld, diese Korrekturrechnung fordert 100,00 EUR"));
    EXPECT_EQ(facts(naming(invoice("KR-1", -100, "CORRECTION_INVOICE"), "GS-1")), "") << "the way out";

    issue(invoice("RE-2", 1000));
    issue(naming(invoice("ST-2", 1000, "CANCELLATION_INVOICE"), "RE-2"));
    EXPECT_THAT(facts(naming(invoice("GS-2", 50, "CREDIT_NOTE"), "RE-2")),
        HasSubstr("RE-2 ist schon storniert und braucht keine Gutschrift mehr"));
    // The same rule for a cancellation: ST-2 gives money as well, so a correction of it must not
    // ask for 1000.
    EXPECT_THAT(facts(naming(invoice("KR-2", 1000, "CORRECTION_INVOICE"), "ST-2")), HasSubstr("ST-2 gibt"));
}

TEST_F(IssuingFacts, WhoOwesADownPaymentGetsNothingBack)
{
    // 1200 less the 1000 deducted leaves 200 to pay. 700 leaves -300, which would hand out money
    // from a down payment that is still open.
    const auto last = [](double total) {
        return deducting(invoice("SR-1", total, "FINAL_INVOICE"), {{"1000", "AR-1"}});
    };
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    EXPECT_EQ(facts(last(1200)), "");
    EXPECT_THAT(facts(last(700)),
        AllOf(HasSubstr("gibt dem Kunden 300,00 EUR"), HasSubstr("sind noch 1.000,00 EUR offen")));
    // An archived AR-1 counts as paid, so the refund of 300 is in order without a linked payment.
    change_status(repository_, {"INVOICE", "AR-1", "FINAL", "ARCHIVED", {}});
    EXPECT_EQ(facts(last(700)), "") << "as paid";
    auto at_the_counter = invoice("AR-2", 1000, "DOWN_PAYMENT");
    at_the_counter.payment_method = "10 - Barzahlung";
    issue(at_the_counter);
    EXPECT_THAT(facts(deducting(invoice("SR-1", 700, "FINAL_INVOICE"), {{"1000", "AR-2"}})),
        Not(HasSubstr("gibt dem Kunden")));

    // Only 120 of the 620 are deducted, and 100 - 120 gives money back. The open sum in the
    // sentence is these 120 and not the whole invoice.
    issue(invoice("RE-1", 620)); // a rent with its advance
    EXPECT_THAT(facts(deducting(invoice("SR-2", 100, "FINAL_INVOICE"), {{"120", "RE-1"}})),
        HasSubstr("sind noch 120,00 EUR offen"));
}

TEST_F(IssuingFacts, ARefundPaysTheNextInvoiceOnceHoweverSmallItsOwnWas)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    // 300 less 1000 gives the customer 700 back. This refund is what the next invoice may use,
    // though the final invoice itself is only over 300.
    issue(deducting(invoice("SR-1", 300, "FINAL_INVOICE"), {{"1000", "AR-1"}}));
    const auto next = deducting(invoice("RE-1", 5000), {{"700", "SR-1"}});
    EXPECT_EQ(facts(next), "");
    EXPECT_THAT(facts(deducting(invoice("RE-2", 5000), {{"800", "SR-1"}})), HasSubstr("aber 800,00 EUR"));
    // Uses up the 700. The same deduction that passed before is too much for RE-2 from now on.
    issue(next);
    EXPECT_THAT(facts(deducting(invoice("RE-2", 5000), {{"700", "SR-1"}})), HasSubstr("aber 700,00 EUR"));
    // The correction takes the place of RE-1 and repeats its deduction, so the 700 must not be
    // counted twice.
    auto correction = naming(next, "RE-1");
    correction.doc_number = "KR-1";
    correction.invoice_variant = "CORRECTION_INVOICE";
    EXPECT_EQ(facts(correction), "");
}

TEST_F(IssuingFacts, ACreditNotePaysTheNextInvoiceOnceThoughNoPaymentIsLinked)
{
    issue(invoice("RE-1", 1000));
    issue(naming(invoice("GS-1", 100, "CREDIT_NOTE"), "RE-1"));
    // The number is also the position's text, so RE-2 and RE-3, alike in sum and deduction, don't
    // bill the same thing.
    const auto next = [](const char* number, const char* credit) {
        auto form = deducting(invoice(number, 500), {{credit, "GS-1"}});
        form.positions[0].description = number;
        return form;
    };
    EXPECT_THAT(facts(next("RE-2", "120")), HasSubstr("noch 100,00 EUR zu"));
    // Two invoices take 50 each from the 100 of GS-1. Nothing is left for RE-4, so its 60 are met
    // with 0,00 EUR.
    for (const auto* number : {"RE-2", "RE-3"}) {
        EXPECT_EQ(facts(next(number, "50")), "") << number;
        issue(next(number, "50"));
    }
    EXPECT_THAT(facts(next("RE-4", "60")),
        HasSubstr("Von GS-1 stehen dem Kunden noch 0,00 EUR zu, abgezogen werden hier aber 60,00 EUR"));
    // Stands in for RE-3 with the same 50, so although GS-1 is used up it takes nothing more from
    // it.
    auto correction = naming(next("KR-3", "50"), "RE-3");
    correction.invoice_variant = "CORRECTION_INVOICE";
    EXPECT_EQ(facts(correction), "");

    issue(naming(invoice("GS-2", 100, "CREDIT_NOTE"), "RE-1"));
    // Cancelling the credit note takes its 100 away before an invoice has used them.
    issue(naming(invoice("ST-2", 100, "CANCELLATION_INVOICE"), "GS-2"));
    EXPECT_THAT(facts(deducting(invoice("RE-4", 500), {{"100", "GS-2"}})), HasSubstr("noch 0,00 EUR zu"));
}

TEST_F(IssuingFacts, GrowingPartBillsMayBePlainInvoices)
{
    issue(invoice("RE-1", 300));
    // Of these 600 the first 300 were billed with RE-1. The final invoice may take 300 and 300;
    // 300 and 600 would count the first part twice, and 300 alone forgets RE-2.
    issue(deducting(invoice("RE-2", 600), {{"300", "RE-1"}}));
    EXPECT_EQ(
        facts(deducting(invoice("SR-1", 1000, "FINAL_INVOICE"), {{"300", "RE-1"}, {"300", "RE-2"}})), "");
    EXPECT_THAT(facts(deducting(invoice("SR-1", 1000, "FINAL_INVOICE"), {{"300", "RE-1"}, {"600", "RE-2"}})),
        HasSubstr("enthält schon frühere Abschläge"));
    EXPECT_THAT(facts(deducting(invoice("SR-1", 1000, "FINAL_INVOICE"), {{"300", "RE-1"}})),
        HasSubstr("wird schon abgezogen: RE-2"));
}

TEST_F(IssuingFacts, TheLastOfGrowingDownPaymentsMayStandForAllOfThem)
{
    issue(invoice("AR-1", 900, "DOWN_PAYMENT"));
    // 810 is 900 less the 10 % kept back. The final invoice does the same with 1200 and deducts
    // 1080, which covers both papers. 270 is only 1080 - 810, the second one's own part, so AR-1
    // is missing.
    issue(deducting(invoice("AR-2", 1200, "DOWN_PAYMENT"), {{"810", "AR-1"}})); // 10 % are kept back
    const auto last = invoice("SR-1", 2000, "FINAL_INVOICE");
    EXPECT_EQ(facts(deducting(last, {{"1080", "AR-2"}})), "");
    EXPECT_THAT(facts(deducting(last, {{"270", "AR-2"}})), HasSubstr("nicht abgezogen werden: AR-1"));
}

TEST_F(IssuingFacts, ACancelledInvoicePaysTheNextThoughNoPaymentIsLinked)
{
    for (const auto* variant : {"CANCELLATION_INVOICE", "CREDIT_NOTE"}) {
        // The variant is part of the numbers, so the two rounds don't share an invoice.
        const auto number = fmt::format("RE-{}", variant), credit = "GS-" + number;
        issue(invoice(number.c_str(), 1000));
        change_status(repository_, {"INVOICE", number, "FINAL", "ARCHIVED", {}}); // as paid
        issue(naming(invoice(credit.c_str(), 1000, variant), number.c_str()));
        // Two rows draw on the same credit. Together they make 400 + 600 = 1000, exactly what it
        // gives back.
        EXPECT_EQ(
            facts(deducting(invoice("RE-2", 5000), {{"400", credit.c_str()}, {"600", credit.c_str()}})), "")
            << variant;
    }
}

TEST_F(IssuingFacts, WhatIsArchivedAsPaidIsNotClaimedAgainWithoutAWord)
{
    const auto archive = [&](const char* number) {
        change_status(repository_, {"INVOICE", number, "FINAL", "ARCHIVED", {}});
    };
    for (const auto* variant : {"CANCELLATION_INVOICE", "CREDIT_NOTE"}) {
        const auto number = fmt::format("RE-{}", variant), wrong = "GS-" + number;
        issue(invoice(number.c_str(), 100));
        archive(number.c_str());
        issue(naming(invoice(wrong.c_str(), 100, variant), number.c_str()));
        // Cancels a paper that gave money back, and so claims the 100 of the first invoice again.
        // That one was archived as paid without a linked payment, hence the fact. ST-1 is never
        // issued, so both rounds can use its number.
        auto undone = naming(invoice("ST-1", 100, "CANCELLATION_INVOICE"), wrong.c_str());
        EXPECT_THAT(facts(undone), HasSubstr("archiviert, obwohl ihr keine Zahlung zugeordnet ist"));
        // With the 100 deducted nothing is claimed any more.
        EXPECT_EQ(facts(deducting(undone, {{"100", ""}})), "") << "the way out";
        // Archiving the credit means that the money was paid out, so claiming it back is right.
        archive(wrong.c_str());
        EXPECT_EQ(facts(undone), "") << "it was paid out";
    }
}

TEST_F(IssuingFacts, WhatIsArchivedAsPaidOutIsNotPromisedAgainWithoutAWord)
{
    issue(invoice("AR-1", 1000, "DOWN_PAYMENT"));
    change_status(repository_, {"INVOICE", "AR-1", "FINAL", "ARCHIVED", {}});
    // 700 less 1000 promises the customer 300.
    issue(deducting(invoice("SR-1", 700, "FINAL_INVOICE"), {{"1000", "AR-1"}}));
    const auto corrected = [](double total) {
        return naming(deducting(invoice("KR-1", total, "CORRECTION_INVOICE"), {{"1000", "AR-1"}}), "SR-1");
    };
    EXPECT_EQ(facts(corrected(600)), "");
    // From here the 300 count as paid out. A correction to 600 gives 400 in all, so only 100 are
    // still due to him. A correction to 1200 asks for 200, and with the 300 he has received he
    // owes 500.
    change_status(repository_, {"INVOICE", "SR-1", "FINAL", "ARCHIVED", {}});
    EXPECT_THAT(facts(corrected(600)), HasSubstr("Hat er es schon, bekommt er nur noch 100,00 EUR"));
    EXPECT_THAT(facts(corrected(1200)),
        AllOf(HasSubstr("Hat er es schon, schuldet er 500,00 EUR"), Not(HasSubstr("fordert das Geld noch"))));
}

TEST_F(IssuingFacts, TheCancellationOfAPartLeavesTheRest)
{
    issue(invoice("RE-1", 100));
    // Takes back only 20 of the 100. A second cancellation may therefore go up to 80, and what
    // exceeds that is named: 20 too much for 100, 10 for 90.
    issue(naming(invoice("ST-1", 20, "CANCELLATION_INVOICE"), "RE-1"));
    EXPECT_EQ(facts(naming(invoice("ST-2", 80, "CANCELLATION_INVOICE"), "RE-1")), "");
    EXPECT_THAT(facts(naming(invoice("ST-2", 100, "CANCELLATION_INVOICE"), "RE-1")),
        HasSubstr("schon gutgeschrieben: ST-1 (20,00 EUR). Der Kunde bekäme 20,00 EUR zu viel"));
    EXPECT_THAT(facts(naming(invoice("ST-2", 90, "CANCELLATION_INVOICE"), "RE-1")),
        AllOf(HasSubstr("Der Kunde bekäme 10,00 EUR zu viel"), Not(HasSubstr("bleibt stehen"))));
    EXPECT_THAT(facts(naming(invoice("KR-1", 100, "CORRECTION_INVOICE"), "RE-1")),
        HasSubstr("RE-1 ist schon mit ST-1 korrigiert"));
}

TEST_F(IssuingFacts, OneDraftIsNotBilledByTwoPeople)
{
    auto order = test::snapshot_of(invoice("AB-1", 100), parties_);
    repository_.save_document_snapshot(order, {.doc_type = "OC"});
    issue(ordered(invoice("RE-7", 100), "AB-1"));
    // Saved but not issued, so there are a final RE-7 and a waiting draft of the same sum for the
    // same order.
    const auto beside = save(ordered(invoice("RE-7-2", 100), "AB-1"));
    EXPECT_THAT(facts(beside), HasSubstr("Derselbe Auftrag ist mit der Rechnung RE-7 schon berechnet"));
    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    // Gives all stored snapshots the creation time of RE-7. Invoice and draft then look like two
    // copies of one draft, which differs from two invoices made for one order.
    database::execute(
        db, "UPDATE snapshots SET created_at = (SELECT created_at FROM snapshots WHERE doc_id = 'RE-7')");
    // Asks for the list itself, as ElementsAre accepts exactly one fact here. The sentence about
    // the common draft has to replace the one about the order and not come on top of it.
    EXPECT_THAT(facts_before_issuing(repository_, beside),
        ElementsAre(HasSubstr("Aus demselben Entwurf ist schon die Rechnung RE-7 über 100,00 EUR")));
}

}
