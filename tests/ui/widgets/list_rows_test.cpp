/*
 * Checks how list rows are read, sorted, searched, filtered and laid out, without opening a
 * window. Tests on ListRows give it column definitions and then data or a page provider, change
 * the sort, filter or layout, and read the outcome back through shown(). Data, filters and layouts
 * take effect with the refresh() that follows, while an ascending or descending sort_by() after a
 * refresh reorders the shown rows at once. The readers of amounts, dates and sort keys are tested
 * on their own first.
 */
#include "ui/widgets/lists/column_dialog.h"
#include "ui/widgets/lists/list_rows.h"
#include "ui/widgets/lists/sort_key.h"

#include "foundation/json_access.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

std::vector<Json> cells(const std::vector<Json>& values)
{
    std::vector<Json> rows;
    for (const Json& value : values)
        rows.push_back({{"a", value}});
    return rows;
}

std::vector<Json> shown(const ListRows& rows, const char* column = "a")
{
    std::vector<Json> values;
    for (int i = 0; i < rows.shown_count(); ++i)
        values.push_back(get(rows.shown_row(i), column));
    return values;
}

}

TEST(SortKey, ReadsAmountsAsPeopleWriteThem)
{
    // An empty optional means that the text is no amount. With both separators present the last
    // one marks the decimals, so "1.234,56 €" and "1,234.56" both give 1234.56. A single separator
    // is a decimal one too: "1.234" is 1.234, not 1234. The currency has to follow after a space,
    // which is why "100EUR" is refused.
    const std::pair<const char*, std::optional<double>> cases[] = {{"1.234,56 €", 1234.56},
        {"1,234.56", 1234.56}, {"12,5", 12.5}, {"100 EUR", 100.0}, {"1.234", 1.234}, {"-3,20", -3.2},
        {"1,234,567", {}}, {"EURO 5", {}}, {"100EUR", {}}, {"RE-2024-001", {}}, {"", {}}, {"-", {}}};
    for (const auto& [text, amount] : cases)
        EXPECT_EQ(read_amount(text), amount) << text;
}

TEST(SortKey, NamesStandAsInADictionary)
{
    // The array stands in the expected order, so comparing neighbours is enough. Plain byte order
    // would fail here: it puts "Apfel" before "anker" and "Änne" behind both.
    const char* const names[] = {"anker", "Änne", "Apfel", "Möbelhaus", "Mühle"};
    for (size_t i = 1; i < std::size(names); ++i)
        EXPECT_LT(sort_key(names[i - 1]), sort_key(names[i])) << names[i];
    EXPECT_EQ(sort_key("ÄNNE"), sort_key("Änne"));
}

TEST(SortKey, ReadsDaysAndTimes)
{
    const auto day = read_date_time("2024-01-05");
    // Without this stop an empty day would equal every failed reading below, and the loop would
    // pass.
    ASSERT_TRUE(day);
    for (const char* same :
        {"05.01.24", "5.1.2024", "20240105", "2024-W01-5", "2024-1-5", "05.01.2024 00:00"})
        EXPECT_EQ(read_date_time(same), day) << same;
    // 11:00 at an offset of +01:00 is 10:00 in UTC, so both texts name the same instant.
    EXPECT_EQ(read_date_time("2024-01-05T10:00:00Z"), read_date_time("2024-01-05T11:00:00+01:00"));
    // The result counts seconds from the start of 1970 in UTC: one day is 86400, plus the half
    // second.
    EXPECT_EQ(read_date_time("1970-01-02T00:00:00.500000+00:00"), 86400.5);
    for (const char* other :
        {"2024", "2024-01", "31.02.2024", "2024-01-05T25:00", "1.234,56", "05.01.2024 x"})
        EXPECT_FALSE(read_date_time(other)) << other;
}

TEST(ListRows, SortsNumbersThenDatesThenTextsThenEmptyCells)
{
    ListRows rows(std::vector<ColumnDef>{{.id = "a", .label = "A"}});
    rows.set_data(cells({"10", "9", "2024-01-05", "abc", "", nullptr}));
    rows.refresh("");
    rows.sort_by("a");
    // Texts that read as numbers compare by value, so "9" comes before "10".
    EXPECT_EQ(shown(rows), (std::vector<Json>{"9", "10", "2024-01-05", "abc", "", nullptr}));
    rows.sort_by("a");
    // The groups turn round, but the two empty cells keep the order of the data. Simply reversing
    // the ascending list would put null before "".
    EXPECT_EQ(shown(rows), (std::vector<Json>{"", nullptr, "abc", "2024-01-05", "10", "9"}));
    rows.sort_by("a"); // unsorted: the order stays until the next refresh
    EXPECT_EQ(shown(rows).front(), "");
    rows.refresh("");
    EXPECT_EQ(shown(rows).front(), "10");
}

TEST(ListRows, FindsAnAmountAsPeopleWriteIt)
{
    ListRows rows(std::vector<ColumnDef>{{.id = "a", .label = "A"}});
    rows.set_data(cells({"6500.51 EUR", "6500,51 m", "-142.80 EUR", "12.03.2026"}));
    // "6500,51" finds the first cell by its value and the second by its text. "-142,8" equals
    // -142.80, "12.03" still matches as part of a date, and the misplaced point in "65.00,51"
    // finds nothing.
    const std::pair<const char*, std::vector<Json>> cases[] = {{"6500,51", {"6500.51 EUR", "6500,51 m"}},
        {"6.500,51 eur", {"6500.51 EUR"}}, {"6500.51", {"6500.51 EUR"}}, {"-142,8", {"-142.80 EUR"}},
        {"12.03", {"12.03.2026"}}, {"65.00,51", {}}};
    for (const auto& [search, found] : cases) {
        rows.refresh(search);
        EXPECT_EQ(shown(rows), found) << search;
    }
}

TEST(ListRows, SearchesVisibleColumnsOnly)
{
    ListRows rows({{.id = "a", .label = "A"}, {.id = "b", .label = "B"}});
    rows.set_data({{{"a", "Müller"}, {"b", "Köln"}}, {{"a", "Maier"}, {"b", "MÜNCHEN"}}});
    rows.refresh(" mü ");
    EXPECT_EQ(rows.shown_count(), 2);
    // The second list of a layout names the hidden columns. With b hidden, "MÜNCHEN" no longer
    // counts as a match.
    rows.apply_layout({{}, {"b"}});
    rows.refresh("mü");
    EXPECT_EQ(shown(rows), (std::vector<Json>{"Müller"}));
}

TEST(ListRows, FiltersCompareTheTextOfAField)
{
    ListRows rows(std::vector<ColumnDef>{{.id = "a", .label = "A"}});
    rows.set_data(
        {{{"a", 1}, {"open", true}, {"status", "FINAL"}}, {{"a", 2}, {"open", false}, {"status", "DRAFT"}}});
    // False does not select the closed row but lets both through, as "Alle" does for the status.
    // Upper and lower case matter, and the filtered fields need not be columns.
    const std::tuple<const char*, Json, int> cases[] = {{"open", true, 1}, {"open", false, 2},
        {"status", "DRAFT", 1}, {"status", "draft", 0}, {"status", "Alle", 2}};
    for (const auto& [id, value, count] : cases) {
        rows.set_filter(id, value);
        rows.refresh("");
        EXPECT_EQ(rows.shown_count(), count) << id << " " << value;
        rows.set_filter(id, nullptr);
    }
}

TEST(ListRows, ShowsOnePageOfAProvider)
{
    ListRows rows({{.id = "a", .label = "A"}, {.id = "b", .label = "B"}});
    PageRequest asked;
    rows.set_data_provider(
        [&](const PageRequest& request) {
            asked = request;
            // The array is matched to the columns by position, so "x" belongs to a. The row with
            // "y" does not match the search, and the bare string is not shown as a row.
            return Page{{Json::array({"x"}), {{"a", "y"}}, "dropped"}, 1000};
        },
        50);
    rows.sort_by("a");
    rows.refresh(" X ");
    EXPECT_EQ(asked.search_text, "X");
    EXPECT_EQ(asked.limit, 50);
    EXPECT_EQ(asked.sort_direction, SortDirection::ascending);
    EXPECT_EQ(shown(rows), (std::vector<Json>{"x"}));
    // The first number counts the shown rows, the second is the total that the provider reported
    // with its page.
    EXPECT_EQ(list_status(rows.shown_count(), rows.total_count(), 1, "10:15"),
        "1 von 1000 Einträgen · 1 ausgewählt · Aktualisiert: 10:15");
}

TEST(ColumnLayout, KeepsEveryColumnOnceAndOneVisible)
{
    const ListRows rows({{.id = "a", .label = "A"}, {.id = "b", .label = "B"}, {.id = "c", .label = "C"}});
    // Each pair holds the wanted layout and the expected one. In the first, the unknown "x" and
    // the repeated "b" go, and the missing a and c follow in the order of definition. In the
    // second, hiding everything leaves the first column visible.
    const std::pair<ColumnLayout, ColumnLayout> cases[] = {
        {{{"b", "x", "b"}, {}}, {{"b", "a", "c"}, {}}},
        {{{}, {"a", "b", "c"}}, {{"a", "b", "c"}, {"b", "c"}}},
    };
    for (const auto& [wanted, layout] : cases)
        EXPECT_EQ(rows.normalized(wanted), layout);
}

TEST(ColumnLayout, MandatoryAndLastColumnsCannotBeHidden)
{
    const ListRows rows({{.id = "a", .label = "A", .hideable = false}, {.id = "b", .label = "B"}});
    ColumnChoice choice(rows, rows.layout());
    choice.toggle(0);
    EXPECT_EQ(choice.lines(), (std::vector<std::string>{"[x] A (Pflicht)", "[x] B"}));
    choice.toggle(1);
    // The return value is the new place of the column. At the top a further step up has no effect,
    // so the last call returns 0 again.
    EXPECT_EQ(choice.move(1, -1), 0);
    EXPECT_EQ(choice.lines(), (std::vector<std::string>{"[ ] B", "[x] A (Pflicht)"}));
    EXPECT_EQ(choice.move(0, -1), 0);
}
