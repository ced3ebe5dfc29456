/*
 * Checks the rules that decide whether two sales documents belong to one order, job or buyer, and
 * whether one repeats or raises what the other billed. Documents are built from dotted paths and
 * values, so a case holds just the fields it is about and the rest are absent. The first test asks
 * three predicates from surest to least sure, and the others try one question at a time.
 */
#include "sales/facts/same_job.h"

#include "foundation/json_access.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

using Values = std::vector<std::pair<const char*, Json>>;

Json document(const Values& values)
{
    auto document = Json::object();
    for (const auto& [path, value] : values)
        set_path(document, path, value);
    return document;
}

Json line(const char* name, double quantity, double price = 100, const char* unit = "C62")
{
    return {{"name", name}, {"quantity", quantity}, {"unit_price", price}, {"net_amount", quantity * price},
        {"unit_code", unit}};
}

constexpr const char* ORDER = "reference.source_oc_id";
constexpr const char* OFFER = "reference.source_offer_id";
constexpr const char* PROJECT = "reference.project_reference";
constexpr const char* STREET = "delivery.street";
constexpr const char* THREAD = "doc.thread_id";
constexpr const char* IS_COPY = "meta.workflow_link_context.is_copy";

}

TEST(SameJob, EachRuleIsLessSureThanTheOneBefore)
{
    enum Sure { order, job, maybe, no };
    // Two different order numbers can still be one order when the offer is shared. A copy in the
    // same thread is the same job until the streets differ. A shared project gives no more than a
    // maybe, and differing VAT numbers undo even that.
    const struct {
        const char* name;
        Values invoice, other;
        Sure expected;
    } cases[] = {
        {"one confirmation", {{ORDER, "AB-1"}}, {{ORDER, "AB-1"}}, order},
        {"an offer that was accepted in parts", {{ORDER, "AB-2"}, {OFFER, "AN-1"}},
            {{ORDER, "AB-1"}, {OFFER, "AN-1"}}, order},
        {"a changed order", {{ORDER, "AB-2"}, {THREAD, "T"}, {IS_COPY, true}},
            {{ORDER, "AB-1"}, {THREAD, "T"}}, job},
        {"copied for the next house", {{ORDER, "AB-2"}, {THREAD, "T"}, {IS_COPY, true}, {STREET, "Hofweg"}},
            {{ORDER, "AB-1"}, {THREAD, "T"}, {STREET, "Gartenweg"}}, no},
        {"a supplement", {{ORDER, "AB-2"}, {PROJECT, "Bad"}}, {{ORDER, "AB-1"}, {PROJECT, "Bad"}}, maybe},
        {"of the user's other company", {{PROJECT, "Bad"}, {"seller.vat_id", "DE111111111"}},
            {{PROJECT, "Bad"}, {"seller.name", "Bau GmbH"}, {"seller.vat_id", "DE222222222"}}, no},
        {"typed", {}, {{ORDER, "AB-1"}}, maybe},
        {"two projects", {{PROJECT, "Bad"}}, {{PROJECT, "Dach"}}, no},
        {"two orders", {{ORDER, "AB-2"}}, {{ORDER, "AB-1"}}, no},
    };
    for (const auto& [name, values, others, expected] : cases) {
        const auto invoice = document(values), other = document(others);
        // The first predicate that holds decides, so the order of the questions matters. A case
        // that expects job also proves that is_same_order denies it, and one that expects no
        // proves that all three do.
        const auto found = is_same_order(invoice, other) ? order
            : is_same_job(invoice, other)                ? job
            : may_be_same_job(invoice, other)            ? maybe
                                                         : no;
        EXPECT_EQ(found, expected) << name;
    }
}

TEST(SameJob, ABuyerMayBeStoredTwice)
{
    const auto buyer = [](const char* number, const char* name, const char* street, const char* city) {
        return document({{"buyer.customer_number", number}, {"buyer.name", name}, {"buyer.street", street},
            {"buyer.city", city}});
    };
    const auto meier = buyer("K-1", "Meier", "Hofweg", "Ulm");
    // The same customer number is enough, whatever name and address say. Without it the name, in
    // any case of letters, needs the same address, and two empty addresses do not count as the
    // same.
    EXPECT_TRUE(is_same_buyer(meier, buyer("K-1", "Meier & Söhne", "Gartenweg", "Bonn")));
    EXPECT_TRUE(is_same_buyer(meier, buyer("K-2", "meier", "Hofweg", "Ulm")));
    EXPECT_FALSE(is_same_buyer(meier, buyer("K-2", "Meier", "Hofweg", "Bonn")));
    EXPECT_FALSE(is_same_buyer(buyer("K-1", "Meier", "", ""), buyer("K-2", "Meier", "", "")));
}

TEST(SameJob, WorkIsRepeatedWhenMostPositionsAreForTheSameMonth)
{
    constexpr const char* DAY = "invoice.service_date";
    const auto both = Json::array({line("Montage", 10), line("Anfahrt", 1)});
    const auto invoice = document({{DAY, "2026-03-02"}, {"lines", both}});
    EXPECT_TRUE(repeats(invoice, document({{DAY, "2026-03-30"}, {"lines", both}})));
    EXPECT_FALSE(repeats(invoice, document({{DAY, "2026-04-02"}, {"lines", both}})));
    // One of the invoice's two positions, worth 100 of 1100, is not most of it.
    EXPECT_FALSE(
        repeats(invoice, document({{DAY, "2026-03-02"}, {"lines", Json::array({line("Anfahrt", 1)})}})));

    const auto next = document({{DAY, "2026-04-02"}});
    EXPECT_TRUE(are_of_one_period(invoice, document({{DAY, "2026-03-30"}}), "month"));
    EXPECT_FALSE(are_of_one_period(invoice, next, "month"));
    EXPECT_TRUE(are_of_one_period(invoice, next, "year"));
    EXPECT_FALSE(are_of_one_period(invoice, document({}), "year"));
}

TEST(SameJob, APositionIsAskedTwiceWhenItStandsInWholeBesideNewOnes)
{
    const auto paper = [](const Json& lines) { return document({{"lines", lines}}); };
    // Joins the names with semicolons, so an empty string means that no position was reported.
    const auto names = [&](const Json& source, const Json& invoice, const Json& other) {
        std::string names;
        for (const auto& position : repeated_positions(source, invoice, {other}))
            names += position.name + ";";
        return names;
    };
    const auto order = paper({line("Montage", 10), line("Anfahrt", 1)});
    const auto first = paper(Json::array({line("Anfahrt", 1)}));
    EXPECT_EQ(names(order, order, first), "Anfahrt;");
    EXPECT_EQ(names(order, paper(Json::array({line("Montage", 10)})), first), "");
    // When each position comes back in full, the order is taken to be billed again as a whole and
    // nothing is reported.
    EXPECT_EQ(names(order, order, order), "") << "billed by the month";
    const auto with_trip = [&](double pieces) {
        return paper(Json::array({line("Montage", pieces), line("Anfahrt", 1)}));
    };
    // The 10 ordered pieces are split into 6 and 4, so Montage is complete and just the second
    // Anfahrt is too much. With 3 and 4 the sum is 7, and nothing is reported.
    EXPECT_EQ(names(order, with_trip(6), with_trip(4)), "Anfahrt;") << "beside the rest";
    EXPECT_EQ(names(order, with_trip(3), with_trip(4)), "") << "as much as was used that month";
    const auto montage = [&](double quantity, const char* unit) {
        return paper(Json::array({line("Montage", quantity, 100, unit)}));
    };
    // Billing 10 after 4 makes 14 of the 10 ordered. That is reported for pieces but not for
    // hours, which may run over.
    EXPECT_EQ(names(montage(10, "C62"), montage(10, "C62"), montage(4, "C62")), "Montage;");
    EXPECT_EQ(names(montage(10, "HUR"), montage(10, "HUR"), montage(4, "HUR")), "") << "it took longer";
}

TEST(SameJob, APriceIsHigherForTheSamePositions)
{
    // The position costs 100 in each bill, so the gross total alone makes the price. 120 against
    // 100 counts as higher when the position names agree, not when they differ.
    const auto bill = [](const char* name, double total) {
        return document({{"lines", Json::array({line(name, 1)})}, {"amounts.total_gross", total}});
    };
    EXPECT_TRUE(has_higher_price(bill("Wartung", 120), bill("Wartung", 100)));
    EXPECT_FALSE(has_higher_price(bill("Wartung", 100), bill("Wartung", 100)));
    EXPECT_FALSE(has_higher_price(bill("Reinigung", 120), bill("Wartung", 100)));
}

}
