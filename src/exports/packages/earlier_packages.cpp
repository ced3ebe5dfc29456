/*
 * Finds the invoices, received documents and bank payments from before a new period that no
 * earlier package holds, and asks the user in one German line to make another package.
 * `left_between_packages` reads the successful earlier runs, works out the stretch of time to
 * search and puts it into a copy of the job. Three functions then each compare one kind of record
 * with the runs and return its days, from which the line takes its counts and its range. Invoices
 * and payments are looked up among the ids a run noted, or by its period if it noted none;
 * received documents go by period alone.
 */
#include "exports/packages/earlier_packages.h"

#include "database/rows.h"
#include "einvoice/incoming/incoming_documents.h"
#include "exports/lists/period_rows.h"
#include "exports/runs/export_period.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>
#include <unordered_set>

namespace orvedo::exports {

namespace {

using Ids = std::unordered_set<std::string>;

// In days. It limits both how far back the searched time may begin and how old a late receipt may
// be.
constexpr int YEAR = 365;

struct EarlierPackage {
    Period period;
    std::string made; // in UTC, as the database notes when a payment was read
    std::string company;
    std::optional<Ids> contents; // older versions noted none

    // Noted ids decide alone, whatever the day. Without them the package counts as holding what
    // lies in its period and had come by the time it was made. Invoices pass no `came`, and an
    // empty text is never greater than `made`, so for them the period decides.
    bool holds(const std::string& id, const std::string& day, const std::string& came = {}) const
    {
        return contents ? contents->contains(id) : is_in_period(period, day) && came <= made;
    }
};

// Those that reach into the year before the period, the earliest first.
std::vector<EarlierPackage> read_packages(const ExportJob& job)
{
    std::vector<EarlierPackage> packages;
    auto db = job.source.store->conn();
    // An empty `period_from` sorts before every date, so a package with an open beginning comes
    // first. `made` is turned from local time into UTC because `holds` compares it with the time
    // of a payment as plain text.
    for (const auto& run : database::query(db,
             "SELECT period_from, period_to, datetime(created_at, 'utc') AS made, filters_json"
             " FROM export_runs WHERE export_type = 'BELEGPAKET' AND status = 'SUCCESS' AND period_from < ?1"
             " AND (period_to = '' OR period_to >= date(?1, '-1 year')) ORDER BY period_from",
             {first_day(job.period)})) {
        const auto notes = parse_json(text_at(run, "filters_json")).value_or(Json());
        auto& package = packages.emplace_back(
            EarlierPackage{{parse_date(text_at(run, "period_from")), parse_date(text_at(run, "period_to"))},
                text_at(run, "made"), text_at(notes, "company"), {}});
        // Without this key `contents` stays unset and `holds` goes by the period. An empty list
        // still sets it, and then only noted ids count.
        if (!notes.contains("invoices"))
            continue;
        package.contents.emplace();
        for (const auto* kind : {"invoices", "payments"})
            for (const auto& id : list_at(notes, kind))
                package.contents->insert(as_text(id));
    }
    return packages;
}

// Invoices whose files went to the adviser with their bookings.
Ids read_booked_with_files(const ExportJob& job)
{
    auto db = job.source.store->conn();
    SQLite::Statement rows(db,
        "SELECT doc_id FROM datev_export_items JOIN datev_export_runs USING (export_id)"
        " WHERE zip_path <> ''");
    Ids ids;
    while (rows.executeStep())
        ids.insert(rows.getColumn(0).getString());
    return ids;
}

// What no package holds, by its days.
struct Left {
    std::vector<std::string> days;
    std::vector<std::string> names;
};

Left left_invoices(const ExportJob& job, const std::vector<EarlierPackage>& packages)
{
    Left left;
    const auto booked = read_booked_with_files(job);
    for (const auto& row : invoices_in_period(job))
        if (sales::is_issued(row.status) && !booked.contains(row.id)
            && std::ranges::none_of(
                packages, [&](const auto& package) { return package.holds(row.id, row.date); })) {
            left.days.push_back(iso_day(row.date));
            left.names.push_back(row.number);
        }
    return left;
}

Left left_payments(const ExportJob& job, const std::vector<EarlierPackage>& packages)
{
    Left left;
    for (const auto& payment : bank_transactions_in_period(job)) {
        const auto mark = payment_mark(payment);
        const auto day = iso_day(text_at(payment, "booking_date"));
        // Matters only for packages that noted no ids: a payment of 3 March that was read on 10
        // April is not held by a March package made on 5 April.
        const auto came = text_at(payment, "created_at");
        if (std::ranges::none_of(
                packages, [&](const auto& package) { return package.holds(mark, day, came); }))
            left.days.push_back(day);
    }
    return left;
}

// Only what lies between the periods, and once what came after the last package, but is older than the first:
// bills of December arrive in January, when many begin. Nobody books what was rejected.
Left left_receipts(const ExportJob& job, const std::vector<EarlierPackage>& packages)
{
    // The latest moment at which a package was made, or the first day of the period if that is
    // later. Both are compared as text, where "2026-01-01" sorts before "2026-01-01 09:00:00".
    auto last_made = first_day(job.period);
    for (const auto& package : packages)
        last_made = std::max(last_made, package.made);
    // Receipts that came after `last_made` are searched for in this whole year, the others only in
    // the job's period, whose last day must be set. If a new period begins on 2026-01-01 and there
    // is no earlier package, the job's period runs from 2026-01-01 to 2025-12-31 and contains no
    // day. `year` begins on 2024-12-31, so a bill of 2025-12-20 that was read on 2026-01-05 is
    // still counted.
    const Period year{add_days(*job.period.last, -YEAR), job.period.last};
    Left left;
    auto gates = einvoice::IncomingDocuments(*job.source.store).read_finance_gates();
    auto db = job.source.store->conn();
    for (const auto& document : database::query(db,
             "SELECT id, created_at, coalesce(date(invoice_date), date(created_at)) AS day"
             " FROM incoming_documents"))
        if (const auto day = text_at(document, "day");
            is_in_period(text_at(document, "created_at") > last_made ? year : job.period, day)
            && gates[text_at(document, "id")].acceptance != einvoice::REJECTED_FOR_FINANCE
            && std::ranges::none_of(
                packages, [&](const auto& package) { return is_in_period(package.period, day); }))
            left.days.push_back(day);
    return left;
}

}

std::string payment_mark(const Json& transaction)
{
    // Earlier runs are searched for exactly this text, so another length would no longer match the
    // payments they noted.
    constexpr size_t LENGTH = 12;
    return text_at(transaction, "tx_fingerprint").substr(0, LENGTH);
}

std::vector<std::string> left_between_packages(const ExportJob& job)
{
    // An open beginning leaves no time before it, and the date arithmetic below needs a day.
    if (!job.period.first)
        return {};
    const auto packages = read_packages(job);
    // Only the start of the search depends on the company, and a run that noted none fits every
    // company. The functions below get the whole list.
    const auto first = std::ranges::find_if(packages, [&](const EarlierPackage& package) {
        return package.company.empty() || package.company == job.company_id;
    });
    // Whoever has made none before begins today. A long package may reach further back than all that hold the
    // rest.
    const auto begin = first == packages.end()
        ? job.period.first
        : std::max(first->period.first, std::optional(add_days(*job.period.first, -YEAR)));
    // The searched time ends the day before the new period. For a period from 2026-04-01 and a
    // first package from 2024-12-01, the limit of 365 days wins, and it runs from 2025-04-01 to
    // 2026-03-31.
    auto before = job;
    before.period = {begin, add_days(*job.period.first, -1)};

    std::set<std::string> days;
    std::vector<std::string> counts;
    const auto add = [&](Left left, const char* noun, const char* plural) {
        // Taken before the names are cut, so the number stays complete: 12 invoices are reported
        // as 12, with ten numbers and "…" behind them.
        const auto count = left.days.size();
        if (count == 0)
            return;
        days.insert(left.days.begin(), left.days.end());
        constexpr size_t NAMED = 10;
        if (left.names.size() > NAMED) {
            left.names.resize(NAMED);
            left.names.emplace_back("…");
        }
        counts.push_back(fmt::format("{} {}{}{}", count, noun, count == 1 ? "" : plural,
            left.names.empty() ? "" : " (" + join(left.names, ", ") + ")"));
    };
    add(left_invoices(before, packages), "Rechnung", "en");
    add(left_receipts(before, packages), "Eingangsbeleg", "e");
    add(left_payments(before, packages), "Bankbuchung", "en");
    if (counts.empty())
        return {};
    // At least one count exists here, so `days` has a first and a last entry. ISO days sort as
    // text in the order of time, which makes these two the ends of the range; each must parse as a
    // date.
    const auto shown = [](const std::string& day) { return to_german(*parse_date(day)); };
    return {fmt::format("In keinem Paket stehen vom {}{}: {}. Bitte für diese Zeit noch ein Paket erzeugen.",
        shown(*days.begin()), days.size() > 1 ? " bis " + shown(*days.rbegin()) : "", join(counts, ", "))};
}

}
