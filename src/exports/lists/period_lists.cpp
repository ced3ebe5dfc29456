/*
 * Writes the lists of a period into a folder of their own: bank transactions, their links to
 * documents, open items, dunning letters, a one-row summary and a small package for tax advisers.
 * An export opens the folder, gets its rows or finished tables mostly from period_rows, adds them
 * as text and calls finish, whose path goes into the outcome. Only then can lines that show a
 * file's path be made. The summary and the package also report what was left out; the summary's
 * helpers append to that one list in turn, so the order of the calls is the order of the messages.
 */
#include "exports/lists/period_lists.h"

#include "exports/lists/customer_records.h"
#include "exports/lists/period_rows.h"
#include "exports/runs/booked_invoices.h"
#include "exports/runs/export_period.h"
#include "exports/runs/left_out.h"
#include "exports/runs/listed_documents.h"
#include "exports/runs/package.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::exports {

namespace {

// An open end of the period is an empty text, so that the README reads "bis -" instead of breaking
// off.
std::string shown_bound(const std::string& day)
{
    return text_or(day, "-");
}

// An empty file name stands for a second file that was not asked for and gives "-" as its path.
// The name is joined to outcome.path, so the folder must be finished and its path stored before
// this is called. `file` must not be null, as its first character is read.
std::string file_line(const ExportOutcome& outcome, const char* label, const char* file)
{
    return fmt::format("{}: {}", label, *file ? from_path(outcome.path / file) : "-");
}

std::string rows_line(size_t rows)
{
    return fmt::format("Datensätze: {}", rows);
}

// One JSON object per row, one row per line. A cell goes under the heading at the same index, so a
// row must not have more cells than the table has columns. Numbers stay numbers and texts stay
// texts, because std::visit assigns the type that the cell holds.
std::string to_json_lines(const ListTable& table)
{
    std::string text;
    for (const auto& row : table.rows) {
        auto record = Json::object();
        for (size_t i = 0; i < row.size(); ++i)
            std::visit([&](const auto& cell) { record[table.columns[i]] = cell; }, row[i]);
        // The table carries the id as text; here it is replaced by a number, so "42" is written as
        // 42. std::stoll throws on a text that does not begin with a number, and that ends the
        // export.
        record["tx_id"] = std::stoll(text_at(record, "tx_id"));
        text += to_json_line(record) + "\n";
    }
    return text;
}

// A record without a currency counts as euros, and "eur" is as good as "EUR".
bool is_in_euros(const std::string& currency)
{
    return currency.empty() || equals_ignoring_case(currency, "EUR");
}

// Their ids. An invoice in another currency belongs in no sum of euros: it is named.
std::vector<std::string> issued_in_euros(
    std::span<const sales::ArchiveRow> invoices, std::vector<std::string>& left_out)
{
    std::vector<std::string> issued;
    // Issued in euros goes into the result, issued in another currency is only named, and what is
    // not issued is passed over silently. The second is_issued keeps that last group out of the
    // messages.
    for (const auto& row : invoices)
        if (sales::is_issued(row.status) && is_in_euros(row.currency))
            issued.push_back(row.id);
        else if (sales::is_issued(row.status))
            left_out.push_back(
                "In den Summen fehlt die Rechnung " + row.number + ": Sie lautet auf " + row.currency + ".");
    return issued;
}

// The callback runs for the invoices that `issued` picks and adds their net, tax and gross to one
// total. `all` is the whole list of invoices, not only those of the period.
RateAmount sum_revenue(const ExportJob& job, std::span<const sales::ArchiveRow> all,
    const std::vector<std::string>& issued, std::vector<std::string>& left_out)
{
    RateAmount total;
    BookedInvoices(job, all).read(issued, [&](const std::string& id, const Json&, BookedInvoice& booked) {
        if (!booked.amounts.blockers.empty())
            left_out.push_back(
                "In den Summen fehlt die Rechnung " + id + ": " + booked.amounts.blockers.front().message);
        const auto sum = booked.sum();
        total.net += sum.net;
        total.tax += sum.tax;
        total.gross += sum.gross;
    });
    return total;
}

// `overdue` is a part of `all`, not an addition to it: 100 open but not yet due and 50 overdue
// give 150 and 50.
struct OpenSums {
    Decimal all;
    Decimal overdue;
};

// Those of the period that are left out were named with it.
OpenSums sum_open_items(
    const Period& period, std::span<const finance::OpenItem> items, std::vector<std::string>& left_out)
{
    OpenSums sums;
    // An item in another currency enters neither sum. In an overview of March, an open dollar
    // invoice of January is named here, while one of March is not named a second time.
    for (const auto& item : items)
        if (is_in_euros(item.currency)) {
            sums.all += item.payment.open();
            if (item.is_overdue())
                sums.overdue += item.payment.open();
        } else if (!is_in_period(period, item.date)) {
            left_out.push_back("In den offenen Posten fehlt die Rechnung " + item.number + ": Sie lautet auf "
                + item.currency + ".");
        }
    return sums;
}

// A sum over nothing is a plain 0.
XlsxCell sum_cell(const Decimal& sum, size_t rows)
{
    // The number of rows decides, not the sum: rows that add up to nothing give the number 0.0, no
    // rows give the text 0.
    return rows ? XlsxCell(sum.to_double()) : XlsxCell("0");
}

}

ExportOutcome export_bank_transactions(const ExportJob& job, bool include_jsonl)
{
    const auto folder = open_list_folder(job, "Banktransaktions_Export_", "Banktransaktions-Export");
    const auto table = bank_transaction_table(job, bank_transactions_in_period(job));
    folder.add_text("bank_transactions.csv", to_csv(table));
    if (include_jsonl)
        folder.add_text("bank_transactions.jsonl", to_json_lines(table));
    ExportOutcome outcome{.path = folder.finish()};
    // A separate step after the path is set, since file_line reads it from the outcome.
    outcome.lines = {file_line(outcome, "Datei", "bank_transactions.csv"),
        file_line(outcome, "JSONL", include_jsonl ? "bank_transactions.jsonl" : ""),
        rows_line(table.rows.size())};
    return outcome;
}

// There is no second file to ask for, so the flag has no name; it only keeps the signature like
// that of the other exports.
ExportOutcome export_payment_reconciliation(const ExportJob& job, bool)
{
    const auto folder = open_list_folder(job, "Zahlungsabgleich_Export_", "Zahlungsabgleich-Export");
    const auto tables = bank_link_tables(job, bank_transactions_in_period(job));
    folder.add_text("bank_tx_links.csv", to_csv(tables.links));
    folder.add_text("bank_beleg_zuordnung.csv", to_csv(tables.readable));
    ExportOutcome outcome{.path = folder.finish()};
    // Both tables get one row per link, so counting one of them is enough. The figure means links,
    // not transactions: a payment split over three invoices counts as 3, a transaction without a
    // link as 0.
    outcome.lines = {file_line(outcome, "Datei", "bank_tx_links.csv"),
        file_line(outcome, "Soll-View", "bank_beleg_zuordnung.csv"), rows_line(tables.links.rows.size())};
    return outcome;
}

ExportOutcome export_open_items(const ExportJob& job, bool)
{
    const auto folder = open_list_folder(job, "Offene_Posten_Export_", "Offene-Posten-Export");
    const auto table = open_item_table(open_items_on_last_day(job));
    folder.add_text("offene_posten.csv", to_csv(table));
    ExportOutcome outcome{.path = folder.finish()};
    // The count includes invoices of the period that were already paid, so it is not the number of
    // unpaid ones.
    outcome.lines = {file_line(outcome, "Datei", "offene_posten.csv"), rows_line(table.rows.size())};
    return outcome;
}

ExportOutcome export_dunning_overview(const ExportJob& job, bool include_xlsx)
{
    const auto folder = open_list_folder(job, "Mahnuebersicht_Export_", "Mahnübersicht-Export");
    const auto table = dunning_overview_table(job);
    folder.add_text("mahnuebersicht.csv", to_csv(table));
    if (include_xlsx)
        folder.add_text("mahnuebersicht.xlsx", to_xlsx(table, {"Mahnuebersicht", 0xE3F2FD}));
    ExportOutcome outcome{.path = folder.finish()};
    outcome.lines = {file_line(outcome, "Datei", "mahnuebersicht.csv"),
        file_line(outcome, "XLSX", include_xlsx ? "mahnuebersicht.xlsx" : ""), rows_line(table.rows.size())};
    return outcome;
}

ExportOutcome export_period_overview(const ExportJob& job, bool)
{
    const auto folder = open_list_folder(job, "Periodenuebersicht_Export_", "Periodenübersicht-Export");
    // The outcome is made before the path is known, because the helpers below append to its
    // `missing` list.
    ExportOutcome outcome{.missing = invoices_left_out(job)};
    // `all` has the status as stored now, `invoices` the status on the last day of the period.
    // Counting and choosing go by the second.
    const auto all = list_invoices(job.source);
    const auto invoices = invoices_in_period(job);
    const auto issued = issued_in_euros(invoices, outcome.missing);
    const auto revenue = sum_revenue(job, all, issued, outcome.missing);
    const auto items = open_items_on_last_day(job);
    const auto open = sum_open_items(job.period, items, outcome.missing);
    // Only the status FINAL counts here, while invoice_count takes every row of the period: 10
    // rows of which 7 are FINAL give 10 and 7.
    const auto final_count = std::ranges::count(invoices, "FINAL", &sales::ArchiveRow::status);
    const auto letters = letters_in_period(job).size();

    // The revenue cells go by the number of invoices in euros, the open ones by all items in any
    // currency. If the only open item is in dollars, its sum is therefore the number 0.0, not the
    // text 0.
    const ListTable table{
        {"period_from", "period_to", "invoice_count", "final_invoice_count", "gross_sum", "net_sum",
            "tax_sum", "open_items_sum", "overdue_open_items_sum", "dunning_case_count"},
        {{first_day(job.period), last_day(job.period), std::to_string(invoices.size()),
            std::to_string(final_count), sum_cell(revenue.gross, issued.size()),
            sum_cell(revenue.net, issued.size()), sum_cell(revenue.tax, issued.size()),
            sum_cell(open.all, items.size()), sum_cell(open.overdue, items.size()),
            std::to_string(letters)}}};
    folder.add_text("periodenuebersicht.csv", to_csv(table));
    outcome.path = folder.finish();
    outcome.lines = {file_line(outcome, "Datei", "periodenuebersicht.csv"),
        fmt::format("Rechnungen: {}", invoices.size()), fmt::format("Dunning-Fälle: {}", letters)};
    return outcome;
}

ExportOutcome export_minimal_steuerberater(const ExportJob& job, bool)
{
    const auto folder
        = open_list_folder(job, "Minimaler_Steuerberater_Export_", "Minimaler Steuerberater-Export");
    ListTable customers{{"customer_id", "customer_number", "name", "street", "postcode", "city", "country",
                            "vat_id", "email", "debtor_number"},
        {}};
    // The period plays no part here: customers without an invoice in it are listed, too.
    for (const auto& each : load_customers(job.source)) {
        const auto number = trimmed(first_text(each, {"customer_number", "customer_id"}));
        const auto text
            = [&](std::initializer_list<std::string_view> keys) { return first_text(each, keys); };
        // A record without an id shows its number in both columns, so "K-7" without an id gives
        // "K-7" twice. A missing country becomes DE.
        customers.rows.push_back({text_or(text({"id"}), number), number, text({"name"}), street_of(each),
            text({"zip", "postcode", "postal_code"}), text({"city"}), text_or(text({"country"}), "DE"),
            text({"vat_id"}), text({"email"}), text({"debtor_number", "datev_debtor_number"})});
    }
    struct File {
        const char* name;
        ListTable table;
    };
    std::vector<File> files = {{"rechnungen.csv", invoice_table(job)}, {"kunden.csv", std::move(customers)},
        {"offene_posten.csv", open_item_table(open_items_on_last_day(job))}};
    // Read ahead of the README, which names the letters' file only if there are letters. The test
    // further down that adds the file must stay the same, or the README would promise a file that
    // is not in the folder.
    const auto letters = letters_in_period(job);

    // The text explains columns and files by name, so it has to change together with the headings
    // in invoice_table and the names in `files`.
    folder.add_text("README.md",
        fmt::format(
            "# Minimaler Steuerberater-Export\n\n"
            "Dieser Export ist bewusst tool-agnostisch und reduziert.\n"
            "Zeitraum: {} bis {}\n\n"
            "## Enthaltene Dateien\n- rechnungen.csv\n- kunden.csv\n- offene_posten.csv\n- README.md\n{}\n"
            "## Beträge\n"
            "- gross_amount: Summe der Rechnung; due_amount: was sie nach allen Abzügen fordert.\n"
            "- revenue_amount: was sie zum Umsatz beiträgt. Nur diese Spalte ergibt als Summe den Umsatz.\n"
            "- offene_posten.csv: was am letzten Tag des Zeitraums offen war, auch aus früheren Monaten.\n\n"
            "## Abgrenzung\n"
            "- Unterschied zum Steuerberater-Komplettpaket: kein ZIP-Gesamtpaket mit "
            "Belegen/Manifesten/DATEV-Unterordnern.\n"
            "- Unterschied zum DATEV-Buchungsdatenexport: kein DATEV-Format, sondern generische "
            "CSV-Übergabe.\n",
            shown_bound(first_day(job.period)), shown_bound(last_day(job.period)),
            letters.empty() ? "" : "- mahnuebersicht.csv (optional)\n"));
    if (!letters.empty())
        files.push_back({"mahnuebersicht.csv", letter_table(job, letters)});
    ExportOutcome outcome{.missing = invoices_left_out(job)};
    // These lines show row counts instead of paths, so they can be made before the folder is
    // finished.
    for (const auto& file : files) {
        folder.add_text(file.name, to_csv(file.table));
        outcome.lines.push_back(fmt::format("{}: {} Zeilen", file.name, file.table.rows.size()));
    }
    outcome.path = folder.finish();
    return outcome;
}

}
