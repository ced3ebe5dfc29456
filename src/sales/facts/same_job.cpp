/*
 * Compares two documents by what they say themselves, and keeps no state. The rules for one job
 * build on each other: is_same_order wants a common source, is_same_job also accepts a copied
 * confirmation in the same thread, and may_be_same_job also accepts documents that don't
 * contradict each other. The other functions compare buyer, positions, time and price. Several of
 * them give another answer when the two arguments are swapped, so the order in a call matters.
 */
#include "sales/facts/same_job.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/parties/party_records.h"
#include "sales/related/series.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <optional>

namespace orvedo::sales {

namespace {

// Unset where one of them says nothing about it.
std::optional<bool> is_same(const Json& one, const Json& other, const char* path)
{
    // Three answers are possible, so callers compare with true or false outright. Testing the
    // optional itself would just tell whether both have a value.
    const auto value = trimmed_at(one, path), others = trimmed_at(other, path);
    return value.empty() || others.empty() ? std::nullopt : std::optional(value == others);
}

std::string service_day(const Json& invoice)
{
    // The delivery date stands in for a missing service date. Writing the parsed day as ISO lets
    // days be compared as text; a day that can't be read becomes empty.
    const auto day = parse_date(trimmed(first_text(invoice, {"invoice.service_date", "delivery.date"})));
    return day ? to_iso(*day) : std::string();
}

constexpr const char* PERIOD_END = "invoice.service_period_end";

bool contains_line(const Json& document, const Json& line)
{
    return std::ranges::any_of(list_at(document, "lines"), [&](const Json& each) {
        // The start of the period belongs to the comparison, so the same work at the same price
        // for another month is another line.
        return std::ranges::all_of(std::array{"name", "quantity", "unit_price", "period_start"},
            [&](const char* key) { return get(line, key) == get(each, key); });
    });
}

double quantity_of(const Json& document, const std::string& name)
{
    // Adds up all lines of that name, since an order may list one article several times.
    double quantity = 0;
    for (const Json& line : list_at(document, "lines"))
        if (text_at(line, "name") == name)
            quantity += number_at(line, "quantity");
    return quantity;
}

std::string month_of(const std::string& day)
{
    // "2024-03-15" becomes "2024-03". An empty day stays empty, so two documents without a day
    // have the same month.
    return day.substr(0, day.rfind('-'));
}

// Hours are guessed when they are ordered: who needs more of them bills nothing twice.
bool is_paid_by_time(const Json& line)
{
    constexpr std::array UNITS{"HUR", "DAY", "NAR", "MON", "ANN"};
    return std::ranges::count(UNITS, text_at(line, "unit_code")) > 0;
}

}

bool is_same_order(const Json& one, const Json& other)
{
    return std::ranges::any_of(
        std::array{"reference.source_oc_id", "reference.source_offer_id"}, [&](const char* path) {
            // The id must not be empty, or any two documents without a source would belong to one
            // order.
            const auto order = trimmed_at(one, path);
            return !order.empty() && order == trimmed_at(other, path);
        });
}

// The confirmation of a changed order is a copy of the former one, and in its thread. So is one that was
// copied for the next job: that one is for another order, project or house. Either way the first order owes
// nothing of what its copy asks for.
bool is_same_job(const Json& one, const Json& other)
{
    constexpr std::array JOB{
        "reference.purchase_order_ref", "reference.project_reference", "delivery.street"};
    // The mark of the copy is read from the first document alone. The thread has to be the same
    // outright, while for the order, project and street it is enough that none differs: a missing
    // one is no objection.
    return is_same_order(one, other)
        || (flag_at(one, "meta.workflow_link_context.is_copy") && is_same(one, other, "doc.thread_id") == true
            && std::ranges::none_of(
                JOB, [&](const char* path) { return is_same(one, other, path) == false; }));
}

// A supplement has an order of its own, but bears what its customer calls the first one. Who has two jobs at
// once names two orders, projects or houses. The user's other company has its own.
bool may_be_same_job(const Json& one, const Json& other)
{
    if (is_same_job(one, other))
        return true;
    const auto seller
        = [](const Json& invoice) { return company_from_snapshot(object_at(invoice, "seller")); };
    // Comes after the sure rule and before the guesses: a common source counts even then, but a
    // common project of two sellers doesn't.
    if (is_other_taxpayer(seller(one), seller(other)))
        return false;
    // Another street speaks against one job, but the same street alone doesn't prove it.
    bool is_another = is_same(one, other, "delivery.street") == false;
    for (const auto* path : {"reference.source_oc_id", "reference.source_offer_id",
             "reference.purchase_order_ref", "reference.project_reference"}) {
        // One equal reference settles it at once, even if the street or an earlier reference
        // differed. Two invoices with different confirmations but the same purchase order may thus
        // be one job. Differences count when the loop ends without a match.
        const auto same = is_same(one, other, path);
        if (same == true)
            return true;
        is_another = is_another || same == false;
    }
    return !is_another;
}

std::string order_of(const Json& invoice)
{
    return trimmed(first_text(invoice, {"reference.source_oc_id", "reference.source_offer_id"}));
}

bool is_same_buyer(const Json& one, const Json& other)
{
    const auto key = [](const Json& document) {
        return key_of(customer_from_form(buyer_from_snapshot(object_at(document, "buyer"))));
    };
    const auto first = key(one), second = key(other);
    // Equal numbers are enough. Otherwise name, department and address must agree, and if both
    // have a number, the address must not be blank: two numbered customers aren't taken for one by
    // their name alone.
    const bool are_numbered = !first.number.empty() && !second.number.empty();
    return (are_numbered && first.number == second.number)
        || (fold(first.name) == fold(second.name) && first.department == second.department
            && parties::is_same_address(first, second) && (!are_numbered || !trimmed(first.address).empty()));
}

bool has_positions_of(const Json& invoice, const Json& other)
{
    const auto& lines = list_at(invoice, "lines");
    const auto repeated
        = std::ranges::count_if(lines, [&](const Json& line) { return contains_line(other, line); });
    // More than half of the lines of the first document: 2 of 3 are enough, 2 of 4 are not. A
    // document without lines gives 0 > 0, so it repeats nothing.
    return 2 * repeated > std::ssize(lines);
}

bool repeats(const Json& invoice, const Json& other)
{
    // Missing values count as equal here: two invoices without a period and without a day are told
    // apart by their positions alone.
    return has_positions_of(invoice, other)
        && trimmed_at(invoice, PERIOD_END) == trimmed_at(other, PERIOD_END)
        && month_of(service_day(invoice)) == month_of(service_day(other));
}

std::vector<RepeatedPosition> repeated_positions(
    const Json& source, const Json& document, const Documents& others)
{
    constexpr double ROUNDING = 1e-6;
    std::vector<RepeatedPosition> repeated;
    bool has_new = false;
    for (const Json& line : list_at(document, "lines")) {
        const auto name = text_at(line, "name");
        const auto ordered = quantity_of(source, name);
        const bool is_whole = contains_line(source, line);
        // Lines that cost nothing, and those that the source doesn't have, can't be asked for
        // twice from it.
        if (number_at(line, "net_amount") <= 0 || ordered <= 0)
            continue;
        // Points to the last document in the order of the list that has the position for the same
        // period. The pointer goes out with the result, so these documents must live longer than
        // it.
        const Json* last = nullptr;
        double before = 0;
        for (const Json& other : others)
            if (const auto quantity = quantity_of(other, name);
                quantity > 0 && trimmed_at(other, PERIOD_END) == trimmed_at(document, PERIOD_END)) {
                before += quantity;
                last = &other;
            }
        // How far all documents together exceed the order. With 10 ordered and 4 billed before,
        // the whole 10 again goes 4 beyond, while the remaining 6 end at exactly 0.
        const auto beyond = before + quantity_of(document, name) - ordered;
        // A whole line still contains a rest if less than its quantity was billed before. A
        // shortened one is the rest if it fills up the order exactly.
        const bool is_rest = is_whole ? before < number_at(line, "quantity") : std::abs(beyond) < ROUNDING;
        has_new = has_new || (!last && is_whole) || (is_rest && !is_paid_by_time(line));
        // If more than the order was billed already, it is evidently billed again and again, and
        // isn't reported. A name is reported once, though several lines may bear it.
        if (is_whole && last && before <= ordered + ROUNDING && beyond > ROUNDING
            && std::ranges::count(repeated, name, &RepeatedPosition::name) == 0)
            repeated.push_back({name, last});
    }
    // With 10 ordered, 10 billed before and 10 here, there is nothing new, so the whole list is
    // dropped unless another line brings something.
    return has_new ? repeated : std::vector<RepeatedPosition>();
}

bool are_of_one_period(const Json& invoice, const Json& other, const std::string& unit)
{
    const auto day = service_day(invoice), others = service_day(other);
    // Two unknown days are equal and count as one period. One unknown day against a known one
    // doesn't.
    return day == others
        || (!day.empty() && !others.empty()
            && series_period_key(day, unit) == series_period_key(others, unit));
}

bool are_within_a_month(const Json& invoice, const Json& other)
{
    // 31 January and 1 February are one day apart and count; 1 February and 1 March of a common
    // year are 28 apart and don't. So work done monthly on the same day stays apart.
    constexpr std::chrono::days SHORTEST(28);
    const auto day = parse_date(service_day(invoice)), others = parse_date(service_day(other));
    return day && others
        && std::chrono::abs(std::chrono::sys_days(*day) - std::chrono::sys_days(*others)) < SHORTEST;
}

bool has_higher_price(const Json& document, const Json& former)
{
    const auto positions = [](const Json& each) {
        std::vector<std::string> names;
        for (const Json& line : list_at(each, "lines"))
            names.push_back(trimmed_at(line, "name"));
        return names;
    };
    constexpr const char* TOTAL = "amounts.total_gross";
    // The names have to be the same in the same order. The price is judged by the total alone, so
    // a single position may have become cheaper.
    return number_at(document, TOTAL) > number_at(former, TOTAL) && positions(document) == positions(former);
}

std::string work_of(const Json& invoice)
{
    auto work = Json::array();
    // Empty values are added as well. Each value so keeps its place in the array, and a missing
    // city can't be mistaken for a missing street when the texts are compared.
    for (const auto* path : {"invoice.service_date", PERIOD_END, "delivery.date", "delivery.name",
             "delivery.street", "delivery.house_no", "delivery.city", "reference.purchase_order_ref",
             "reference.project_reference", "texts.intro_text", "texts.notes", "texts.footer_text"})
        work.push_back(trimmed_at(invoice, path));
    for (const Json& line : list_at(invoice, "lines")) {
        for (const auto* key : {"name", "notes", "period_start", "period_end"})
            work.push_back(trimmed_at(line, key));
        for (const auto* key : {"quantity", "unit_price"})
            work.push_back(number_at(line, key));
    }
    return work.dump();
}

}
