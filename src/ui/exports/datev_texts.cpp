/*
 * Turns the results of DATEV checks and runs into the texts, tones and figures that the panel
 * shows, and builds the list of companies to choose from. The preflight and run functions test the
 * worst case first, so blockers outrank warnings, and warnings outrank success. The report also
 * reads the start of the written CSV back from disk for a preview. No widgets are touched here;
 * the caller displays what is returned.
 */
#include "ui/exports/datev_texts.h"

#include "exports/datev/preflight.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// An issue without a code is shown as "[?]", so the lines keep their form.
std::vector<std::string> issue_lines(const std::vector<exports::DatevIssue>& issues)
{
    std::vector<std::string> lines;
    for (const auto& issue : issues)
        lines.push_back(fmt::format("[{}] {}", text_or(issue.code, "?"), issue.message));
    return lines;
}

// An empty path, such as that of a ZIP that was not made, becomes "-", which keeps its line in the
// report.
std::string shown(const std::filesystem::path& path)
{
    return text_or(from_path(path), "-");
}

}

// The tone is more than a colour: run_preflight picks the dialog by it and treats danger as "don't
// export". Two blockers and one warning give "Readiness: Blockiert | Blocker=2 | Warnungen=1" and
// danger.
PreflightTexts preflight_texts(
    const std::vector<exports::DatevIssue>& blockers, const std::vector<exports::DatevIssue>& warnings)
{
    const auto issues = exports::format_datev_issues(blockers, warnings);
    if (!blockers.empty())
        return {"DATEV Preflight: Blocker",
            {fmt::format(
                 "Readiness: Blockiert | Blocker={} | Warnungen={}", blockers.size(), warnings.size()),
                Tone::danger},
            "Preflight hat Blocker gefunden:\n\n" + issues + "\n\n" + exports::place_in_settings(blockers),
            Tone::danger};
    if (!warnings.empty())
        return {"DATEV Preflight: Warnungen",
            {fmt::format("Readiness: Warnungen | Blocker=0 | Warnungen={}", warnings.size()), Tone::warning},
            "Preflight ohne Blocker, aber mit Warnungen:\n\n" + issues, Tone::warning};
    return {"DATEV Preflight: OK", {"Readiness: OK | Preflight ohne Blocker/Warnungen", Tone::success},
        "Preflight erfolgreich. Keine Blocker/Warnungen.", Tone::success};
}

// A blocked run shows only the counts of its issues. After a successful one, the ZIP counts as
// made when its path is set, and a single warning is enough to change the tone from success to
// warning.
Readiness run_readiness(const exports::ExportResult& result)
{
    if (!result.success)
        return {fmt::format("Readiness: Export blockiert | Blocker={} | Warnungen={}", result.blockers.size(),
                    result.warnings.size()),
            Tone::danger};
    return {fmt::format(
                "Readiness: SUCCESS | Modus={} | Layout={} | Rechnungen={} | Buchungszeilen={} | ZIP={} | "
                "Warnungen={} | Blocker=0",
                result.mode, result.layout_profile, result.invoice_count, result.booking_row_count,
                result.zip_path.empty() ? "nein" : "ja", result.warnings.size()),
        result.warnings.empty() ? Tone::success : Tone::warning};
}

FindingsReport run_report(const exports::ExportResult& result, const std::vector<std::string>& missing)
{
    FindingsReport report{.title = "DATEV Export"};
    // Drops a group without lines, so that no heading stands alone in the dialog.
    const auto add = [&](const char* heading, Tone tone, std::vector<std::string> lines) {
        if (!lines.empty())
            report.groups.push_back({.heading = heading, .tone = tone, .lines = std::move(lines)});
    };
    if (!result.success) {
        report.verdict = "DATEV-Export wurde blockiert.";
        report.explanation = "Es wurde keine Datei geschrieben.";
        report.figures = {{"Blocker", result.blockers.size(), Tone::danger},
            {"Warnungen", result.warnings.size(), Tone::warning}};
        add("Blocker", Tone::danger, issue_lines(result.blockers));
        add("Warnungen", Tone::warning, issue_lines(result.warnings));
        add("Protokoll", Tone::accent, {shown(result.report_path)});
        return report;
    }
    // A gap in the ZIP lowers the tone even when the export itself gave no warning.
    report.tone = result.warnings.empty() && missing.empty() ? Tone::success : Tone::warning;
    report.verdict = "DATEV-Export abgeschlossen.";
    report.figures = {{"Rechnungen", static_cast<size_t>(result.invoice_count), Tone::success},
        {"Buchungszeilen", static_cast<size_t>(result.booking_row_count), Tone::success},
        {"Warnungen", result.warnings.size(), Tone::warning}};
    add("Im ZIP-Paket fehlt", Tone::warning, missing);
    add("Warnungen", Tone::warning, issue_lines(result.warnings));
    add("Dateien", Tone::accent,
        {"CSV: " + shown(result.csv_path), "Stammdaten: " + shown(result.stammdaten_csv_path),
            "ZIP: " + shown(result.zip_path), "Report: " + shown(result.report_path),
            "Log JSON: " + shown(result.export_log_json_path),
            "Log TXT: " + shown(result.export_log_txt_path)});
    add("Lauf", Tone::accent,
        {"Modus: " + result.mode, "Export-ID: " + result.export_id, "Batch-ID: " + result.batch_id});
    // Reads the file that the run has just written, so it belongs in the successful branch only.
    // If reading fails, the group holds one line saying so.
    add("Preview (Header + erste Zeilen)", Tone::accent, build_datev_csv_preview(result.csv_path));
    return report;
}

// Shows the header line's filled fields, then titles and bookings cut down to the columns in which
// a booking has a value. Titles A;B;C with the bookings 1;;3 and 4;; become "A | C", "1 | 3" and
// "4 | ": B goes, while the gap under C stays so that the columns match.
std::vector<std::string> build_datev_csv_preview(const std::filesystem::path& csv_path, size_t max_lines)
{
    const auto file = platform::read_file(csv_path);
    const auto text = decode_text(file.text);
    if (!file.ok() || !text || text->empty())
        return {"(Vorschau nicht verfügbar)"};
    // Enough of the file for the lines that are shown.
    size_t end = 0;
    // Moves end from one line break to the next. For "a\nb\nc" and two lines it stops at 1, then
    // at 3, and "a\nb" is read. A shorter file gives npos, and substr then takes the whole text.
    for (size_t i = 0; i < max_lines && end != text->npos; ++i)
        end = text->find('\n', end ? end + 1 : 0);
    const auto rows = read_csv(std::string_view(*text).substr(0, end), ';');
    constexpr size_t TITLES = 1;
    std::vector<std::string> lines;
    for (size_t i = 0; i < rows.size(); ++i) {
        std::vector<std::string> fields;
        for (size_t column = 0; column < rows[i].fields.size(); ++column) {
            // Only rows after the titles are asked, since a title alone would keep every column.
            const bool is_filled = std::ranges::any_of(rows, [&](const CsvRow& row) {
                return &row > &rows[TITLES] && column < row.fields.size() && !row.fields[column].empty();
            });
            if (i < TITLES ? !rows[i].fields[column].empty() : is_filled)
                fields.push_back(rows[i].fields[column]);
        }
        lines.push_back(join(fields, " | "));
    }
    return lines;
}

// Companies with a blank name are left out, as they could not be told apart in the list.
std::vector<CompanyChoice> company_choices(const database::SQLiteStore& store)
{
    std::vector<parties::PartyEntry> companies;
    for (const auto& company : parties::Companies(store).list_companies())
        if (!trimmed(company.name).empty())
            companies.push_back({.key = key_of(company), .street = company.street});
    std::vector<CompanyChoice> choices;
    for (const auto& company : labelled(std::move(companies)))
        choices.push_back({company.key.id, company.label});
    // A single company keeps its label but loses its id, so the export is not filtered by company.
    if (choices.size() == 1)
        choices.front().id.clear();
    // No company gives just "Alle", so the list is never empty; two companies give three entries
    // with "Alle" in front, where refresh_companies falls back to.
    if (choices.size() != 1)
        choices.insert(choices.begin(), {"", "Alle"});
    return choices;
}

}
