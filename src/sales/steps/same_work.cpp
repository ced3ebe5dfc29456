/*
 * Compares documents by their contents to find work that would be billed twice. A whole invoice
 * can be weighed against another, single positions against the source and whatever else was made
 * of it, and an invoice can be boiled down to one string that is compared for equality. Missing
 * days and texts become empty strings, so two documents that both lack one agree in it.
 */
#include "sales/steps/same_work.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <array>

namespace orvedo::sales {

namespace {

constexpr const char* PERIOD_END = "invoice.service_period_end";

bool contains_line(const Json& document, const Json& line)
{
    return std::ranges::any_of(list_at(document, "lines"), [&](const Json& each) {
        return std::ranges::all_of(std::array{"name", "quantity", "unit_price", "period_start"},
            [&](const char* key) { return get(line, key) == get(each, key); });
    });
}

// Sums over the lines of one name, so a position split into 3 and 2 counts as 5.
double quantity_of(const Json& document, const std::string& name)
{
    double quantity = 0;
    for (const Json& line : list_at(document, "lines"))
        if (text_at(line, "name") == name)
            quantity += number_at(line, "quantity");
    return quantity;
}

// "2026-03-31" becomes "2026-03". An empty day has no hyphen and stays empty.
std::string month_of(const std::string& day)
{
    return day.substr(0, day.rfind('-'));
}

// Hours are guessed when they are ordered: who needs more of them bills nothing twice.
bool is_paid_by_time(const Json& line)
{
    constexpr std::array UNITS{"HUR", "DAY", "NAR", "MON", "ANN"};
    return std::ranges::count(UNITS, text_at(line, "unit_code")) > 0;
}

}

// The hyphen matters: a draft "RE-7-2" belongs to "RE-7", while "RE-70" does not.
bool is_of_same_draft(const ArchiveRow& issued, const ArchiveRow& draft)
{
    return issued.created_at == draft.created_at && draft.number.starts_with(issued.number + "-");
}

std::string order_of(const Json& invoice)
{
    return trimmed(first_text(invoice, {"reference.source_oc_id", "reference.source_offer_id"}));
}

std::string service_day(const Json& invoice)
{
    const auto day = parse_date(trimmed(first_text(invoice, {"invoice.service_date", "delivery.date"})));
    return day ? to_iso(*day) : std::string();
}

bool repeats(const Json& invoice, const Json& other)
{
    const auto& lines = list_at(invoice, "lines");
    const auto repeated
        = std::ranges::count_if(lines, [&](const Json& line) { return contains_line(other, line); });
    // More than half of this invoice's own lines must recur: 3 of 4 suffice, 2 of 4 do not, and an
    // invoice without lines repeats nothing. Swapping the two arguments can change the answer.
    return 2 * repeated > std::ssize(lines)
        && trimmed_at(invoice, PERIOD_END) == trimmed_at(other, PERIOD_END)
        && month_of(service_day(invoice)) == month_of(service_day(other));
}

std::vector<RepeatedPosition> repeated_positions(
    const Json& source, const Json& document, const Documents& others)
{
    std::vector<RepeatedPosition> repeated;
    bool has_new = false;
    for (const Json& line : list_at(document, "lines")) {
        if (number_at(line, "net_amount") <= 0 || !contains_line(source, line))
            continue;
        const auto name = text_at(line, "name");
        const Json* last = nullptr;
        double before = 0;
        for (const Json& other : others)
            if (const auto quantity = quantity_of(other, name);
                quantity > 0 && trimmed_at(other, PERIOD_END) == trimmed_at(document, PERIOD_END)) {
                before += quantity;
                // Points into the caller's documents, which must outlive the result.
                last = &other;
            }
        // New is a line whose name no other document has for this period, or one of which less
        // than its quantity was billed, unless it is paid by time.
        has_new = has_new || !last || (before < number_at(line, "quantity") && !is_paid_by_time(line));
        const auto ordered = quantity_of(source, name);
        constexpr double ROUNDING = 1e-6;
        // With 10 ordered, 10 in the others and 10 here, the others stay within the order but the
        // sum of 20 does not, so the position is told. Where the others alone exceed the order, it
        // is left out. The tolerance absorbs what adding doubles leaves over.
        if (last && before <= ordered + ROUNDING && before + quantity_of(document, name) > ordered + ROUNDING
            && std::ranges::count(repeated, name, &RepeatedPosition::name) == 0)
            repeated.push_back({name, last});
    }
    return has_new ? repeated : std::vector<RepeatedPosition>();
}

std::string work_of(const Json& invoice)
{
    // The values stand in a fixed order and an empty one keeps its place, so a text cannot pass
    // for that of another field. The order of the lines counts as well.
    auto work = Json::array();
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
