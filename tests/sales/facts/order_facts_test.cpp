/*
 * Checks which remarks the user gets before a quote, order confirmation or invoice becomes final,
 * when the same job already has papers in the database. A test stores papers, derives a further
 * draft from one of them and compares the text returned by facts(), where an empty string means
 * there is nothing to remark. The drafts are built by the same snapshot and follow-up code that
 * the application uses, so they carry real references to their source. What counts is the stored
 * history: papers must be stored in the order in which they would have been written, and a draft
 * handed to facts() need not be stored.
 */
#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/snapshot_model.h"
#include "sales/rules/draft.h"
#include "sales/steps/follow_up.h"
#include "sales/steps/status_questions.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Offers, orders and what is billed of them.
class OrderFacts : public testing::Test {
protected:
    // Of that many weeks at 100 euros.
    static Json paper(const char* type, double weeks = 10, const Json& allowances = Json::array())
    {
        // The dates are today's, so papers built without a day of their own fall into the same
        // month. One position at 100 without tax keeps the sums easy to follow: 10 weeks make 1000
        // gross, 3 weeks make 300.
        auto form = test::simple_invoice();
        form.doc_date = form.service_date = form.due_date = to_iso(today());
        form.positions = {test::position("Montage", weeks, 100, 0, "Z")};
        form.allowances = allowances;
        const auto parties = test::two_parties();
        const FormSource source(form, parties, [] { return Json::object(); });
        return SnapshotService(source).build_snapshot_from_ui(type).snapshot;
    }
    // Works on its own copy, so the caller's document keeps its old number and status. Use the
    // returned one as the source of further papers: next() reads its doc_id and type to refer back
    // to it.
    Json store(Json document, const char* number, const char* status = "FINAL")
    {
        set_document_number(document, number);
        set_status(document, status);
        repository_.save_document_snapshot(document, {.based_on = ""});
        return document;
    }
    // The next paper of the job, in whole or another one made of it.
    static Json next(const Json& source, const char* type, const char* number)
    {
        // The reference back to the source comes from build_follow_up; the number is given here,
        // so that the draft can be told from papers already stored. The service date is today
        // unless the caller sets another one afterwards.
        auto document
            = build_follow_up(source, {text_at(source, "meta.doc_type"), text_at(source, "doc_id"), type});
        set_document_number(document, number);
        set_path(document, "invoice.service_date", to_iso(today()));
        return document;
    }
    // Bills some of the weeks while keeping the reference to the order. An empty service_date
    // leaves the one set by next(), which is today.
    static Json part(const Json& order, const char* number, double weeks, const char* service_date = "",
        const char* type = "INVOICE")
    {
        auto invoice = next(order, type, number);
        // Lines, totals and allowances are taken together from a freshly calculated paper, so that
        // they agree: 3 weeks come with a total of 300, not with the 1000 of the order. The
        // allowances of the source are passed on in full, which the test of the discount relies
        // on.
        const auto contents = paper("INVOICE", weeks, list_at(invoice, "allowances"));
        for (const auto* key : {"lines", "amounts", "allowances"})
            invoice[key] = contents[key];
        if (*service_date)
            set_path(invoice, "invoice.service_date", service_date);
        return invoice;
    }
    std::string facts(const Json& draft) const
    {
        // Asks as if the draft were about to become FINAL and reads the earlier papers from
        // repository_. The remarks are joined by line breaks, so comparing with "" proves that
        // there is none of any kind, while HasSubstr looks for one among possibly several.
        return join(facts_before_status(repository_, draft, "FINAL"), "\n");
    }

    // Has to stand before repository_: members are built in the order of declaration and destroyed
    // in reverse, so the temporary data is there for as long as the repository. A new fixture per
    // test is what lets numbers like AB-1 be used again in the next one.
    test::TemporaryAppData data_;
    SalesRepository repository_;
};

TEST_F(OrderFacts, AnOrderIsBilledOnce)
{
    // The order is for 10 weeks. A second invoice is remarked on if it repeats these 10 weeks in
    // the same month; 9 weeks, or 10 weeks dated in another month, pass without a word.
    const auto order = store(paper("OC"), "AB-1");
    const auto whole = next(order, "INVOICE", "RE-1");
    EXPECT_EQ(facts(whole), "");
    store(whole, "RE-1");
    EXPECT_THAT(facts(next(order, "INVOICE", "RE-2")),
        HasSubstr("Derselbe Auftrag ist mit der Rechnung RE-1 schon berechnet"));
    auto extra_work = part(order, "RE-2", 9);
    EXPECT_EQ(facts(extra_work), "") << "other positions";
    EXPECT_EQ(facts(part(order, "RE-2", 10, "2026-01-31")), "") << "another month";

    // The cancellation names RE-1 as its preceding number. Once it is stored, RE-1 no longer
    // counts as billing the order, and the whole may be billed again.
    auto cancellation = whole;
    cancellation["invoice"].update(
        {{"invoice_variant", "CANCELLATION_INVOICE"}, {"preceding_number", "RE-1"}});
    store(cancellation, "ST-1");
    EXPECT_EQ(facts(next(order, "INVOICE", "RE-2")), "") << "in place of the one that was wrong";
}

TEST_F(OrderFacts, AnOrderIsBilledOnceHoweverMuchTheCustomerHasBoughtSince)
{
    const auto order = store(paper("OC"), "AB-1");
    store(next(order, "INVOICE", "RE-1"), "RE-1");
    store(paper("INVOICE"), "BAR-0");
    // Adds 400 more invoices for the same customer by copying the row of BAR-0 directly in SQL,
    // which spares 400 calls of store(). The recursive part counts i from 1 to 400, giving BAR-1
    // to BAR-400. RE-1 must still be found behind them, so a search limited to the customer's
    // latest papers would fail here.
    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    db.exec("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 400)"
            " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, customer_name, customer_number,"
            " date_issue, currency, gross_total, amount_due, variant, deducted, payload_json, updated_at)"
            " SELECT i, doc_type, 'BAR-' || i, status, customer_name, customer_number, date_issue, currency,"
            " gross_total, amount_due, variant, deducted, payload_json, updated_at"
            " FROM snapshots, n WHERE doc_id = 'BAR-0'");
    EXPECT_THAT(facts(next(order, "INVOICE", "RE-2")), HasSubstr("mit der Rechnung RE-1 schon berechnet"));
}

TEST_F(OrderFacts, AnOrderMayMeanEachVisit)
{
    const auto order = store(paper("OC"), "AB-1");
    // A visit repeats the full 10 weeks of the order, so only the day distinguishes one from
    // another.
    const auto visit = [&](const char* number, const char* day) { return part(order, number, 10, day); };
    store(visit("RE-1", "2026-01-05"), "RE-1");
    // The second visit in January is still remarked on, as nothing yet shows that this is the
    // custom. It is stored all the same, and with two invoices in January the second one in
    // February, RE-4, is taken as normal.
    EXPECT_THAT(facts(visit("RE-2", "2026-01-19")), HasSubstr("Derselbe Auftrag"));
    store(visit("RE-2", "2026-01-19"), "RE-2");
    store(visit("RE-3", "2026-02-02"), "RE-3");
    EXPECT_EQ(facts(visit("RE-4", "2026-02-16")), "") << "two each month, as before";
}

TEST_F(OrderFacts, AnOfferIsBilledOnceForEachTimeItIsAccepted)
{
    const auto offer = store(paper("OFFER"), "AN-1");
    // An offer accepted twice gives two confirmations, and the invoice of AB-2 must not be
    // mistaken for a repetition of RE-1, although both go back to AN-1. The first pair is spelled
    // out because the type of the list is deduced from it.
    for (const auto& [confirmation, number] : {std::pair("AB-1", "RE-1"), {"AB-2", "RE-2"}}) {
        const auto invoice = next(store(next(offer, "OC", confirmation), confirmation), "INVOICE", number);
        EXPECT_EQ(facts(invoice), "") << number;
        store(invoice, number);
    }
    // Without a confirmation in between, the offer itself stands for the order, so a second
    // invoice made directly of it is a repetition.
    const auto at_once = store(paper("OFFER"), "AN-2");
    store(next(at_once, "INVOICE", "RE-3"), "RE-3");
    EXPECT_THAT(facts(next(at_once, "INVOICE", "RE-4")),
        HasSubstr("Derselbe Auftrag ist mit der Rechnung RE-3 schon berechnet"));
}

TEST_F(OrderFacts, AnOrderIsBilledInParts)
{
    const auto order = store(paper("OC"), "AB-1");
    // 3 weeks at 100 make the 300 that the final invoice deducts below. As the final invoice names
    // AR-1 among its prepayments, billing the whole order is no repetition.
    auto down_payment = part(order, "AR-1", 3);
    set_path(down_payment, "invoice.invoice_variant", "DOWN_PAYMENT");
    store(down_payment, "AR-1");
    auto last = next(order, "INVOICE", "SR-1");
    set_path(last, "invoice.invoice_variant", "FINAL_INVOICE");
    last["prepayments"] = {{{"invoice_reference", "AR-1"}, {"amount_gross", 300}, {"amount_tax", 0}}};
    EXPECT_EQ(facts(last), "");
    // Two equal halves in the same month look alike but are parts of the 10 weeks, so the second
    // must not be called the same order. The check is limited to that remark and leaves room for
    // others.
    for (const auto* number : {"RE-1", "RE-2"}) {
        const auto half = part(order, number, 5);
        EXPECT_THAT(facts(half), Not(HasSubstr("Derselbe Auftrag"))) << number;
        store(half, number);
    }
    EXPECT_THAT(facts(part(order, "RE-3", 5)), Not(HasSubstr("Derselbe Auftrag"))) << "it goes on so";
}

// Chairs and the like, delivered as they come.
class Furniture : public OrderFacts {
protected:
    using Positions = std::vector<std::pair<const char*, double>>;

    static Json contents(const Positions& positions, bool with_surcharge = false, const char* type = "OC")
    {
        // Unlike paper(), this takes several positions, each at 100, so a sum is the total
        // quantity times 100. The optional surcharge adds a fixed 49.
        auto form = test::simple_invoice();
        form.positions.clear();
        for (const auto& [name, quantity] : positions)
            form.positions.push_back(test::position(name, quantity, 100, 0, "Z"));
        if (with_surcharge)
            form.charges = Json::array({test::item("amount", 49, "FC", 0, "Z")});
        const auto parties = test::two_parties();
        const FormSource source(form, parties, [] { return Json::object(); });
        return SnapshotService(source).build_snapshot_from_ui(type).snapshot;
    }
    static Json made_of(const Json& source, const char* type, const char* number, const Positions& positions,
        bool with_surcharge = false)
    {
        // Only lines, totals and charges are exchanged, so the document stays tied to its source
        // through the references made by next().
        auto document = next(source, type, number);
        const auto part = contents(positions, with_surcharge);
        for (const auto* key : {"lines", "amounts", "charges"})
            document[key] = part[key];
        return document;
    }
};

TEST_F(Furniture, WhatWasDeliveredBeforeIsBilledOnce)
{
    // The second line of "Stuhl\nEiche" is a description; the remarks below are expected to show
    // just the first line, "Stuhl".
    const auto order = store(contents({{"Stuhl\nEiche", 3}, {"Tisch", 1}, {"Schrank", 9}}, true), "AB-1");
    const auto bill = [&](const char* number, const Positions& positions, bool with_surcharge = false) {
        return made_of(order, "INVOICE", number, positions, with_surcharge);
    };
    // RE-1 bills 2 of 3 chairs, the table and the surcharge. The remaining chair and the 9
    // cupboards complete the order without remark, but adding the surcharge again is named.
    // Billing the whole order once more would make 5 chairs and 2 tables, so these two are listed
    // and the cupboards are not.
    store(bill("RE-1", {{"Stuhl\nEiche", 2}, {"Tisch", 1}}, true), "RE-1");
    const auto rest = bill("RE-2", {{"Stuhl\nEiche", 1}, {"Schrank", 9}});
    EXPECT_EQ(facts(rest), "");
    EXPECT_THAT(facts(bill("RE-2", {{"Stuhl\nEiche", 1}, {"Schrank", 9}}, true)),
        HasSubstr("Rechnung RE-1 enthält schon denselben Zuschlag von 49,00 EUR"));
    EXPECT_THAT(facts(next(order, "INVOICE", "RE-2")),
        AllOf(HasSubstr("• Stuhl (Rechnung RE-1)\n• Tisch (Rechnung RE-1)\nHier steht wieder"),
            HasSubstr("denselben Zuschlag"), Not(HasSubstr("Derselbe Auftrag"))));

    // KR-1 takes the place of RE-1, and its own link to the order is removed. It must still count
    // for this job, and the remark must now name KR-1 as the invoice with the table.
    auto corrected = bill("KR-1", {{"Stuhl\nEiche", 1}, {"Tisch", 1}}, true);
    corrected["invoice"].update({{"invoice_variant", "CORRECTION_INVOICE"}, {"preceding_number", "RE-1"}});
    corrected["reference"].erase("source_oc_id");
    store(corrected, "KR-1");
    EXPECT_THAT(facts(next(order, "INVOICE", "RE-2")), HasSubstr("• Tisch (Rechnung KR-1)\n"));

    auto last = next(order, "INVOICE", "SR-1");
    set_path(last, "invoice.invoice_variant", "FINAL_INVOICE");
    last["charges"] = Json::array();
    // 349 is the full amount of RE-1: 3 positions at 100 plus 49. Deducting it is enough to
    // silence the list of repeated positions, with or without the number of the invoice.
    for (const auto* number : {"RE-1", ""}) {
        last["prepayments"] = {{{"invoice_reference", number}, {"amount_gross", 349}, {"amount_tax", 0}}};
        EXPECT_THAT(facts(last), Not(HasSubstr("Hier steht wieder"))) << "all, less what was paid";
    }
    // The same deduction written as a position: -3.49 times 100 is -349.
    EXPECT_EQ(
        facts(bill("RE-2", {{"Stuhl\nEiche", 3}, {"Tisch", 1}, {"Schrank", 9}, {"laut RE-1", -3.49}})), "")
        << "the same by a position";
}

TEST_F(Furniture, WhatWasBilledInPartsIsNotBilledAsAWhole)
{
    // The whole order comes to 9 times 100, that is 900.
    const Positions whole{{"Stuhl", 2}, {"Tisch", 3}, {"Schrank", 4}};
    // Each case stores its parts and then tries a further invoice dated day. The parts need not
    // match the order's positions: three rates of 3 make 900. They need not reach it exactly
    // either: 5 and 3.5 make 850 and are still named. Not named are 7 and 8 hours, which follow
    // use and exceed the order, regular repetitions, and work that was not ordered. A case that
    // gives no variant gets STANDARD.
    struct {
        const char* what;
        std::vector<std::pair<const char*, Positions>> parts; // with their days
        const char* day;
        Positions next;
        bool is_named;
        const char* variant = "STANDARD";
    } const cases[] = {
        {"by positions", {{"01-05", {{"Stuhl", 2}}}, {"02-05", {{"Tisch", 3}}}, {"03-05", {{"Schrank", 4}}}},
            "04-05", whole, true},
        {"by quantities",
            {{"01-05", {{"Stuhl", 2}, {"Tisch", 1}}}, {"02-05", {{"Tisch", 2}, {"Schrank", 4}}}}, "02-05",
            whole, true},
        {"by rates", {{"01-05", {{"1. Rate", 3}}}, {"01-05", {{"2. Rate", 3}}}, {"01-05", {{"3. Rate", 3}}}},
            "01-05", whole, true},
        {"as it was measured", {{"01-05", {{"1. Rate", 5}}}, {"02-05", {{"2. Rate", 3.5}}}}, "03-05", whole,
            true},
        {"by rates within a month", {{"01-05", {{"1. Rate", 5}}}, {"01-25", {{"2. Rate", 4}}}}, "02-10",
            whole, true},
        {"less than was ordered", {{"01-05", {{"1. Rate", 5}}}, {"02-05", {{"2. Rate", 3.5}}}}, "03-05",
            {{"Stuhl", 2}, {"Tisch", 3}, {"Schrank", 3.5}}, true},
        {"by positions within a month",
            {{"01-05", {{"Stuhl", 2}}}, {"01-25", {{"Tisch", 3}, {"Schrank", 4}}}}, "02-10", whole, true,
            "FINAL_INVOICE"},
        {"each month as it is used", {{"01-05", {{"Stunden", 7}}}, {"02-05", {{"Stunden", 8}}}}, "03-05",
            whole, false},
        {"each month, once in two parts",
            {{"01-30", {{"Stuhl", 2}}}, {"02-02", {{"Tisch", 3}, {"Schrank", 4}}}}, "03-01", whole, false},
        {"each month", {{"01-05", whole}, {"02-05", whole}}, "03-05", whole, false},
        {"in turns", {{"01-05", {{"Stuhl", 2}, {"Tisch", 3}}}, {"02-05", {{"Schrank", 4}}}}, "03-05",
            {{"Stuhl", 2}, {"Tisch", 3}}, false},
        {"extra work", {{"01-05", {{"1. Rate", 5}}}, {"02-05", {{"2. Rate", 4}}}}, "03-05", {{"Regal", 9}},
            false},
    };
    // The cases share one repository, so each gets its own order and numbers: the first uses AB-1
    // with RE-1-1 and RE-1-2. Parts of one case therefore cannot count for another.
    int written = 0;
    // Within the loop, next means the positions of the last invoice and hides the function of that
    // name; made_of() still calls the function.
    for (const auto& [what, parts, day, next, is_named, variant] : cases) {
        const auto job = std::to_string(++written);
        const auto order = store(contents(whole), ("AB-" + job).c_str());
        const auto bill = [&](const std::string& number, const char* day, const Positions& positions) {
            auto invoice = made_of(order, "INVOICE", number.c_str(), positions);
            set_path(invoice, "invoice.service_date", fmt::format("2026-{}", day));
            return invoice;
        };
        auto deducted = Json::array();
        for (const auto& [day, positions] : parts) {
            const auto number = fmt::format("RE-{}-{}", job, deducted.size() + 1);
            const auto part = bill(number, day, positions);
            // The parts themselves must pass without remark before they are stored; only the
            // invoice after them may be questioned.
            EXPECT_EQ(facts(part), "") << what;
            store(part, number.c_str());
            // Gathers the parts as prepayments with their real gross totals, to be deducted from
            // the last invoice further down.
            deducted.push_back({{"invoice_reference", number}, {"amount_tax", 0},
                {"amount_gross", number_at(part, "amounts.total_gross")}});
        }
        auto last = bill("SR-" + job, day, next);
        set_path(last, "invoice.invoice_variant", variant);
        if (!is_named) {
            EXPECT_EQ(facts(last), "") << what;
            continue;
        }
        // Only the first two numbers are compared, so the same check serves cases with two and
        // with three parts.
        EXPECT_THAT(facts(last),
            HasSubstr(fmt::format("Derselbe Auftrag ist schon in Teilen berechnet: RE-{0}-1, RE-{0}-2", job)))
            << what;
        last["prepayments"] = deducted;
        EXPECT_EQ(facts(last), "") << what << ", less the parts";
        // A lump sum without any invoice number also counts as a deduction. It is 900 even where
        // the parts came to 850.
        last["prepayments"] = {{{"amount_gross", 900}, {"amount_tax", 0}}};
        EXPECT_EQ(facts(last), "") << what << ", less what was paid";
    }
}

TEST_F(Furniture, WhoBillsByTheMonthRepeatsHisPositions)
{
    // Rent and cleaning are ordered once but billed again each month together with the surcharge.
    // As the months differ, neither positions nor surcharge may be called a repetition, and April
    // stays silent too, though it has only the rent.
    const auto order = store(contents({{"Miete", 1}, {"Reinigung", 1}}, true), "AB-1");
    const auto bill = [&](const char* number, const Positions& positions, const char* day) {
        auto invoice = made_of(order, "INVOICE", number, positions, true);
        set_path(invoice, "invoice.service_date", day);
        return invoice;
    };
    store(bill("RE-1", {{"Miete", 1}, {"Reinigung", 1}}, "2026-01-31"), "RE-1");
    for (const auto& [number, day] : {std::pair("RE-2", "2026-02-28"), {"RE-3", "2026-03-31"}}) {
        const auto monthly = bill(number, {{"Miete", 1}, {"Reinigung", 1}}, day);
        EXPECT_EQ(facts(monthly), "") << number;
        store(monthly, number);
    }
    EXPECT_EQ(facts(bill("RE-4", {{"Miete", 1}}, "2026-04-30")), "") << "nobody has cleaned";
}

TEST_F(Furniture, AnOfferIsConfirmedInPartsLikeAnOrderIsBilled)
{
    const auto offer = store(contents({{"Stuhl", 3}, {"Tisch", 1}}, false, "OFFER"), "AN-1");
    // The table is confirmed first, then the 3 chairs. Confirming the whole offer in between would
    // repeat the table and is named. Once AB-1 and AB-2 together cover the offer, a full AB-3
    // counts as a new acceptance.
    store(made_of(offer, "OC", "AB-1", {{"Tisch", 1}}), "AB-1");
    EXPECT_EQ(facts(made_of(offer, "OC", "AB-2", {{"Stuhl", 3}})), "");
    EXPECT_THAT(facts(next(offer, "OC", "AB-2")), HasSubstr("• Tisch (Auftragsbestätigung AB-1)\n"));
    store(made_of(offer, "OC", "AB-2", {{"Stuhl", 3}}), "AB-2");
    EXPECT_EQ(facts(next(offer, "OC", "AB-3")), "") << "all of it once more";
}

TEST_F(OrderFacts, TheNextOrderMayBeACopyAndHasItsOwnDownPayment)
{
    const auto order = store(paper("OC"), "AB-1");
    // The copy is a separate order with a down payment of its own. The final invoice of AB-1 must
    // not be asked about AR-2, which belongs to AB-2.
    const auto copy = store(SalesRepository::build_template_from_snapshot(order), "AB-2");
    auto down_payment = part(copy, "AR-2", 3);
    set_path(down_payment, "invoice.invoice_variant", "DOWN_PAYMENT");
    store(down_payment, "AR-2");
    auto last = next(order, "INVOICE", "SR-1");
    set_path(last, "invoice.invoice_variant", "FINAL_INVOICE");
    EXPECT_EQ(facts(last), "");
}

TEST_F(OrderFacts, ADiscountInEurosIsGivenOnce)
{
    const auto offer
        = store(paper("OFFER", 10, Json::array({test::item("amount", 50, "95", 0, "Z")})), "AN-1");
    // part() hands on the full 50 euros, so both confirmations carry the discount. It is named for
    // 4 weeks because 6 and 4 make up the 10 of the offer; with 5 or 11 weeks the second paper
    // does not complete the first and passes as a new version.
    const auto first = store(part(offer, "AB-1", 6, "", "OC"), "AB-1");
    EXPECT_THAT(facts(part(offer, "AB-2", 4, "", "OC")),
        AllOf(HasSubstr("Auftragsbestätigung AB-1 enthält schon denselben Rabatt von 50,00 EUR"),
            HasSubstr("Ersetzt diese Auftragsbestätigung eine frühere")));
    for (const double weeks : {5, 11})
        EXPECT_EQ(facts(part(offer, "AB-2", weeks, "", "OC")), "") << "written anew";
    // Invoices need not add up to the order: 3 and 2 of its 6 weeks are enough for the repeated
    // discount to be named.
    store(part(first, "RE-1", 3), "RE-1");
    EXPECT_THAT(facts(part(first, "RE-2", 2)), HasSubstr("Rechnung RE-1 enthält schon denselben Rabatt"));
    const auto shared_out = store(next(offer, "OC", "AB-2"), "AB-2");
    // Here the 50 euros are split into 25 and 25, so the second invoice does not give the same
    // discount again.
    for (const auto* number : {"RE-3", "RE-4"}) {
        auto half = part(shared_out, number, 5);
        half["allowances"][0]["amount"] = 25;
        EXPECT_THAT(facts(half), Not(HasSubstr("denselben Rabatt"))) << number;
        store(half, number);
    }

    // A percentage follows the amount of each paper, so repeating it gives nothing twice.
    const auto in_percent
        = store(paper("OFFER", 10, Json::array({test::item("percent", 5, "95", 0, "Z")})), "AN-2");
    store(next(in_percent, "OC", "AB-3"), "AB-3");
    EXPECT_EQ(facts(next(in_percent, "OC", "AB-4")), "");
}

TEST_F(OrderFacts, ADraftMayBeOlderThanTheEndOfItsOrder)
{
    const auto offer = store(paper("OFFER"), "AN-1", "ACCEPTED");
    const auto order = store(next(offer, "OC", "AB-1"), "AB-1");
    EXPECT_EQ(facts(next(offer, "OC", "AB-2")) + facts(next(order, "INVOICE", "RE-1")), "");
    // The loop changes copies, so offer and order keep their old status in memory. The remarks
    // that follow can therefore only come from the status saved in the repository.
    for (auto [document, status] : {std::pair(offer, "DECLINED"), {order, "CANCELED"}}) {
        set_status(document, status);
        repository_.save_document_snapshot(document, {.changes_status = true});
    }
    EXPECT_THAT(
        facts(next(offer, "OC", "AB-2")), HasSubstr("Angebot AN-1 hat inzwischen den Status „Abgelehnt“"));
    EXPECT_THAT(facts(next(order, "INVOICE", "RE-1")), HasSubstr("den Status „Storniert“"));
}

TEST_F(OrderFacts, ACopyTellsWhatWasTypedForTheLastJob)
{
    auto order = paper("OC");
    // Two entries typed for this one job, which later copies may carry along by mistake.
    set_path(order, "reference.purchase_order_ref", "4711");
    set_path(order, "delivery.name", "Haus 12");
    order = store(order, "AB-1");
    store(part(order, "RE-1", 5), "RE-1");
    EXPECT_EQ(facts(part(order, "RE-2", 5)), "") << "the same job";
    const auto next_order = store(SalesRepository::build_template_from_snapshot(order), "AB-2");
    EXPECT_THAT(facts(next(next_order, "INVOICE", "RE-2")),
        AllOf(HasSubstr("• Bestellung: 4711\n"), Not(HasSubstr("Haus 12"))));

    // The source must already be stored as an invoice. The new thread, the other line name and
    // today's dates make the copy a job of its own, so that only the entries taken over from the
    // old one remain to be remarked on.
    const auto copy_of = [&](const char* source, const char* number, const char* status = "DRAFT") {
        auto copy
            = SalesRepository::build_template_from_snapshot(*repository_.load_document("INVOICE", source));
        set_path(copy, "doc.thread_id", number); // as the editor gives it one
        copy["lines"][0]["name"] = number; // other work
        copy["invoice"].update({{"service_date", to_iso(today())}, {"due_date", to_iso(today())}});
        return store(copy, number, status);
    };
    auto copy = copy_of("RE-1", "RE-3");
    EXPECT_THAT(facts(copy), HasSubstr("• Bestellung: 4711\n• Lieferung an: Haus 12\n"));
    // The remark depends on this trace of the copying: with the same entries but without the trace
    // there is none. It is removed from the draft in memory only.
    copy["meta"].erase("workflow_link_context");
    EXPECT_EQ(facts(copy), "") << "typed anew, or drafted by a series";
    // After RE-4 is final, finished invoices of two separate jobs carry the same entries, so a
    // further copy is no longer questioned.
    copy_of("RE-1", "RE-4", "FINAL");
    EXPECT_EQ(facts(copy_of("RE-4", "RE-5")), "") << "it is the customer's own";
}

}
