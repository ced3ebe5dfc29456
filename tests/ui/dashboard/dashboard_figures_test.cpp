/*
 * Checks the figures of the dashboard without any widget: rows of the archive become counts and
 * revenue, figures become a sorted list of things to do, and a day becomes the period of a
 * closing. Days are mostly passed in as fixed dates, so the results do not depend on when the
 * tests run.
 */
#include "ui/dashboard/dashboard_figures.h"

#include "support/app_data.h"
#include "ui/dashboard/closing_wizard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::ui {

using sales::ArchiveRow;
using testing::ElementsAre;

// One amount serves as both gross and claim, and the number is the id too. What makes a row
// special, such as its currency, is set by the caller afterwards.
ArchiveRow invoice(const std::string& number, const std::string& status, double due, const std::string& date)
{
    ArchiveRow row;
    row.id = row.number = number;
    row.doc_type = "INVOICE";
    row.status = status;
    row.gross = row.claim = due;
    row.date = date;
    return row;
}

TEST(DashboardFigures, RevenueIsWhatTheBooksGainInTheMonth)
{
    std::vector<ArchiveRow> rows = {
        invoice("1", "FINAL", 1190, "2026-04-01"),
        invoice("2", "FINAL", 1190, "2026-04-02"), // cancels the first
        invoice("3", "ARCHIVED", 50.5, "2026-04-30"), invoice("4", "DRAFT", 1000, "2026-04-03"),
        invoice("5", "FINAL", 1000, "2026-03-31"), invoice("6", "FINAL", 1000, "2026-04-04"), // in francs
        invoice("7", "FINAL", 10, "2026-04-05"), // a credit note
    };
    rows[1].variant = "CANCELLATION_INVOICE";
    rows[5].currency = "CHF";
    rows[6].type_code = "381";
    const auto figures = count_documents(rows, {}, *parse_date("2026-04-14"));
    // 1190 - 1190 + 50.50 - 10 = 40.50: the cancellation and the credit note are subtracted though
    // their amounts are positive. The draft, the invoice of March and the one in francs add
    // nothing.
    EXPECT_EQ(euro_text(figures.revenue), "40,50 €");
    EXPECT_EQ(figures.invoices, 7);
    // The archived one and the draft are left out here, though both are among the seven.
    EXPECT_EQ(figures.final_invoices, 5);
    EXPECT_EQ(figures.drafts, 1);
    // Six of the seven rows are kept, and the one with the latest date, 30 April, comes first.
    EXPECT_EQ(figures.recent.size(), 6u);
    EXPECT_EQ(figures.recent.front().number, "3");
}

TEST(DashboardFigures, WhatCannotBeReadIsNeverNothingToDo)
{
    const test::TemporaryAppData data;
    // Without any source the figures stay unknown, which must look different from a count of zero:
    // a dash, and icons that still warn.
    const auto figures = read_dashboard_figures(nullptr, nullptr, {"", ""}, today());
    EXPECT_FALSE(figures.documents);
    EXPECT_EQ(count_text(figures.customers), "—");
    std::vector<std::string> titles;
    for (const auto& todo : build_todos(figures)) {
        titles.push_back(std::string(severity_icon(todo.severity, todo.count)) + " " + todo.title);
        // Compares two truths, so it fails both when another entry hides its missing source and
        // when the backup claims one.
        EXPECT_EQ(todo.details == "Quelle nicht verfügbar", todo.target != TodoTarget::backup) << todo.title;
    }
    EXPECT_THAT(titles,
        ElementsAre("🔴 Bank-Transaktionen ohne Beleg", "🔴 E-Eingangsrechnungen prüfen", "🔴 GoBD Backup-Gate",
            "🔴 Unverknüpfte Eingangsbelege", "🟠 Entwürfe im Zeitraum",
            "🟠 Mahnlauf fällig / OP prüfen", "🔵 E-Eingänge ohne XML-Anhang"));
}

TEST(DashboardFigures, JudgeTheConfirmationOfTheLastBackup)
{
    // The limit lies between 6 and 7 days: at 7 the confirmation is too old. The age is passed in
    // beside the text, and a text without an age, as "neulich", counts as unreadable and not as
    // missing.
    struct {
        const char* confirmed;
        std::optional<int> days;
        const char* line;
    } const cases[] = {
        {"", {}, "🔴 Backup-Bestätigung fehlt | 1"},
        {"neulich", {}, "🔴 Quelle nicht verfügbar | —"},
        {"01.04.2026 10:00", 7, "🔴 Letzte Backup-Bestätigung älter als 7 Tage | 1"},
        {"01.04.2026 10:00", 6, "⚪\uFE0F Backup-Status OK | 0"},
    };
    for (const auto& [confirmed, days, line] : cases) {
        const auto todos = build_todos(
            {.backup = {.path_configured = true, .last_confirmed = confirmed, .days_since = days}});
        // Relies on the backup being listed even when there is nothing to do, as in the last case
        // with its count of 0.
        const auto todo = *std::ranges::find(todos, TodoTarget::backup, &DashboardTodo::target);
        EXPECT_EQ(
            severity_icon(todo.severity, todo.count) + (" " + todo.details + " | ") + count_text(todo.count),
            line);
    }
}

TEST(ClosingPeriod, KnowsMonthsAndQuarters)
{
    // January has to reach back into the year before. From 31 March the last month must not become
    // a 31 February, and in the leap year 2024 it ends on the 29th.
    struct {
        const char* today;
        ClosingPeriod period;
        const char* first;
        const char* last;
    } const cases[] = {
        {"2025-01-15", ClosingPeriod::last_month, "2024-12-01", "2024-12-31"},
        {"2025-01-15", ClosingPeriod::last_quarter, "2024-10-01", "2024-12-31"},
        {"2025-01-15", ClosingPeriod::this_quarter, "2025-01-01", "2025-03-31"},
        {"2024-03-31", ClosingPeriod::last_month, "2024-02-01", "2024-02-29"},
        {"2024-12-31", ClosingPeriod::this_month, "2024-12-01", "2024-12-31"},
    };
    for (const auto& item : cases) {
        const auto period = closing_period(item.period, *parse_date(item.today));
        EXPECT_EQ(to_iso(*period.first), item.first) << item.today;
        EXPECT_EQ(to_iso(*period.last), item.last) << item.today;
    }
}

}
