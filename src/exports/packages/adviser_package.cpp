/*
 * Builds one ZIP for the tax adviser from a DATEV booking batch, the bank and document files that
 * BelegpaketExporter collects, and two reports made here. DatevPart goes first and settles in its
 * constructor whether the batch is inside or what blocks it; readme, summary, manifest and outcome
 * then take that answer from it. Texts that describe the content are written after the content
 * itself. Marking invoices as booked, noting the contents and recording the run wait until the ZIP
 * is finished, so that a failure while packing leaves none of these behind.
 */
#include "exports/packages/adviser_package.h"

#include "database/failure_text.h"
#include "exports/datev/packages.h"
#include "exports/datev/run.h"
#include "exports/lists/period_rows.h"
#include "exports/packages/document_package.h"
#include "exports/packages/package_manifest.h"
#include "exports/packages/package_overview.h"
#include "exports/runs/export_period.h"
#include "exports/runs/protocol.h"
#include "foundation/event_log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <memory>

namespace orvedo::exports {

namespace {

// Serves both the package overview and the manifest, so that the two sort a file alike. The paths
// are relative to the top folder of the ZIP.
constexpr FileDescription CATEGORIES[] = {{"manifest/", "Manifest"}, {"outgoing/", "Outgoing"},
    {"incoming/", "Incoming"}, {"banking/transactions/", "Banking-Transactions"},
    {"banking/links/", "Banking-Links"}, {"reports/", "Reports"}, {"datev/", "DATEV"},
    {"README.md", "Dokumentation"}, {"paketuebersicht.csv", "Paketuebersicht"}};
constexpr FileDescription DESCRIPTIONS[] = {{"manifest/manifest.json", "Maschinenlesbares Paketmanifest"},
    {"manifest/manifest.csv", "Tabellarische Manifest-Sicht"},
    {"manifest/checksums.sha256", "Integritätsprüfsummen"}, {"manifest/export_log.json", "Exportprotokoll"},
    {"banking/transactions/bank_transactions.csv", "Banktransaktionen"},
    {"banking/links/bank_tx_links.csv", "Technische Zahlungszuordnungen"},
    {"banking/links/bank_beleg_zuordnung.csv", "Menschenlesbare Bank-Beleg-Zuordnung"},
    {"reports/report_open_items.csv", "Offene Posten Übersicht"},
    {"reports/report_dunning_overview.csv", "Mahnübersicht"}};

// The general blocker that the constructor puts in front of the specific ones. reason() knows it
// by this code and looks past it.
constexpr const char* FAILED = "DATEV_EXPORT_FAILED";

// The DATEV part: it never keeps the rest from being packed.
class DatevPart {
public:
    // The whole attempt happens here, and blockers_ holds its result: empty means that the batch
    // is inside. Failures therefore have to end up as a blocker, else the package would claim
    // bookings that it lacks.
    DatevPart(const ExportJob& job, const std::string& mandant_label, const Package& root)
    {
        try {
            run_ = std::make_unique<DatevExport>(job, DatevRunOptions{.mandant_label = mandant_label});
            if (run_->is_blocked()) {
                const auto& result = run_->complete();
                blockers_ = result.blockers;
                // What the settings lack is said as it is.
                if (preflight_datev_extf700_settings(job.source.settings).blockers.empty())
                    blockers_.insert(
                        blockers_.begin(), {FAILED, "DATEV-Export nicht erfolgreich.", "export"});
                warnings_ = result.warnings;
                return;
            }
            warnings_ = run_->result().warnings;
            add_files(root.below("datev"), from_path(zip_path(job.target)));
        } catch (const ExportCancelled&) {
            // Cancelling ends the whole export. Were it left to the handler below, it would become
            // a mere blocker and the package would be finished regardless.
            throw;
        } catch (const std::exception& error) {
            // Replaces whatever was gathered before, so that one blocker with the real cause
            // remains and is_included() turns false.
            blockers_ = {{"DATEV_PRECHECK_EXCEPTION", database::describe_failure(error), "preflight"}};
        }
    }

    bool is_included() const { return blockers_.empty(); }
    const std::vector<DatevIssue>& blockers() const { return blockers_; }
    // Why the bookings are missing.
    const std::string& reason() const
    {
        // Needs at least one blocker, so ask is_included() first. With the general blocker
        // followed by "X" the message of "X" is returned; with the general one alone, its own;
        // with blockers from the settings, the first of them.
        const bool is_named_behind = blockers_.front().code == FAILED && blockers_.size() > 1;
        return blockers_[is_named_behind ? 1 : 0].message;
    }
    const std::vector<DatevIssue>& warnings() const { return warnings_; }

    // The package stands: from now on its invoices count as booked.
    void complete(const std::filesystem::path& package)
    {
        // A blocked run was already completed in the constructor. The warnings replaced here reach
        // the outcome, but no longer the summary, which is in the ZIP by now.
        if (is_included())
            warnings_ = run_->complete({.zip = package}).warnings;
    }

private:
    void add_files(const Package& folder, const std::string& package)
    {
        // Rendered once and stored under two names below.
        const auto master_data = run_->render_master_data();
        // Takes the path that the ZIP is going to have, so that the report and the logs inside can
        // name the package they lie in.
        const auto result = run_->finished({.zip = to_path(package)});
        // The bookings are handed over as a function instead of a text. It holds a plain pointer
        // to the run, so run_ must neither be replaced nor released while the package may still
        // call it.
        folder.add_text(
            "EXTF_datev_buchungsdaten_Buchungen.csv", [run = run_.get()] { return run->render_bookings(); });
        folder.add_text("datev_buchungsdaten_Stammdaten.csv", master_data);
        folder.add_text("datev_stammdaten.csv", master_data);
        folder.add_text("datev_export_report.json", to_pretty_json(build_export_report_payload(result)));
        folder.add_text("datev_export_log.json", to_pretty_json(build_export_log_payload(result)));
        folder.add_text("datev_export_log.txt", export_log_text(result));
    }

    std::unique_ptr<DatevExport> run_;
    std::vector<DatevIssue> blockers_;
    std::vector<DatevIssue> warnings_;
};

// One line for each issue: with two spaces as begin, the code "A1", the message "Text" and no
// field path, it is "  - [A1] Text (-)". A missing code shows as "?".
std::string issue_lines(const std::vector<DatevIssue>& issues, const char* begin)
{
    std::string text;
    for (const auto& issue : issues)
        text += fmt::format("{}- [{}] {} ({})\n", begin, text_or(issue.code, "?"), issue.message,
            text_or(issue.field_path, "-"));
    return text;
}

// Appended to the summary of the documents, hence the line break at its start. The warnings are
// those known before the run is completed.
std::string summary_notes(const ExportJob& job, const DatevPart& datev)
{
    auto text = fmt::format(
        "\n## Steuerberater-Komplettpaket Hinweise\n\n- Zeitraum: {}\n- DATEV-Unterordner: {}\n",
        shown_period(job.period), datev.is_included() ? "enthalten" : "nicht enthalten");
    if (!datev.is_included())
        text += "- DATEV-Blocker:\n" + issue_lines(datev.blockers(), "  ");
    if (!datev.warnings().empty())
        text += "- DATEV-Warnungen:\n" + issue_lines(datev.warnings(), "  ");
    return text;
}

// The line of the company brings its own line break, so that without a label no gap is left.
std::string readme(const ExportJob& job, const std::string& company_line, const DatevPart& datev)
{
    auto text
        = fmt::format("# Steuerberater-Komplettpaket\n\n"
                      "Dieses Paket ist der neutrale Hauptexport für die periodische Übergabe an den "
                      "Steuerberater.\nZeitraum: {}\n{}\n## Enthaltene Hauptbereiche\n- outgoing/invoices\n"
                      "- incoming/docs\n- banking/transactions\n- banking/links\n- reports\n- manifest\n\n"
                      "## DATEV-Unterordner\n",
            shown_period(job.period), company_line.empty() ? "" : company_line + "\n");
    if (datev.is_included())
        return text + "DATEV wurde automatisch mitgeliefert (Preflight ohne Blocker).\n";
    return text
        + "DATEV-Unterordner wurde nicht erzeugt, das Komplettpaket wurde dennoch erstellt.\nBlocker:\n"
        + issue_lines(datev.blockers(), "");
}

// For the manifest. Unlike in the text lines, an empty code or field path stays empty here.
Json issues_as_json(const std::vector<DatevIssue>& issues)
{
    auto list = Json::array();
    for (const auto& issue : issues)
        list.push_back({{"code", issue.code}, {"message", issue.message}, {"field_path", issue.field_path}});
    return list;
}

// The open items under the names that this report has always had.
ListTable open_item_report(const ExportJob& job)
{
    auto table = open_item_table(open_items_on_last_day(job));
    // Just the headers change; cells and their order stay as open_item_table made them.
    std::ranges::replace(table.columns, "gross_amount", "gross");
    std::ranges::replace(table.columns, "allocated_amount", "allocated");
    return table;
}

ListTable dunning_report(const ExportJob& job)
{
    auto table = letter_table(job, letters_in_period(job));
    table.columns.insert(table.columns.begin() + 2, "stage_label"); // what the number says, too
    // Cell 1 is copied to position 2, where the new header stands: {A, 2, B} becomes {A, 2, 2, B}.
    // Header and rows have to shift at the same place, else the columns after it no longer fit
    // their names.
    for (auto& row : table.rows)
        row.insert(row.begin() + 2, row[1]);
    return table;
}

}

ExportOutcome export_steuerberater_komplettpaket(const ExportJob& job, const std::string& mandant_label)
{
    const auto company_line = mandant_label.empty() ? "" : "Firma: " + mandant_label;
    const auto started_at = local_now_iso();
    const auto target = zip_path(job.target);
    const Package package(Package::Form::zip, target, job);
    const auto root = package.below(top_folder_name(target));

    // Before the documents, since the DATEV files or the reasons against them must be settled when
    // the texts and the manifest below are written.
    DatevPart datev(job, mandant_label, root);
    BelegpaketExporter documents(job, root);
    documents.add_banking();
    root.add_text("reports/report_open_items.csv", to_csv(open_item_report(job)));
    root.add_text("reports/report_dunning_overview.csv", to_csv(dunning_report(job)));
    documents.add_documents(); // last: the entries of many files need memory until the end
    // Follows add_documents, because the warnings in the summary are collected there.
    root.add_text("reports/report_summary.md", documents.summary() + summary_notes(job, datev));
    root.add_text("README.md", readme(job, company_line, datev));
    add_package_overview(root, job.period, CATEGORIES, DESCRIPTIONS);

    const auto& counts = documents.counts();
    Json manifest = {{"package_type", "STEUERBERATER_KOMPLETTPAKET"}, {"created_at", started_at},
        {"range",
            {{"from", text_or_null(first_day(job.period))}, {"to", text_or_null(last_day(job.period))}}},
        {"datev_included", datev.is_included()}, {"datev_blockers", issues_as_json(datev.blockers())}};
    // Copied before the list of files is added: the export log gets this head alone.
    const auto log = manifest;
    manifest["files"] = Json::array();
    add_manifest(
        root, manifest, [](const std::string& path) { return describe_file(path, CATEGORIES, "Sonstiges"); });
    root.add_text("manifest/export_log.json", to_pretty_json(log));
    // Recorded under the same type as the document package. The search for late receipts in
    // document_package.cpp looks for this type, so it takes this package into account as well. The
    // number of records counts files found, not placeholders for missing ones.
    ExportReport report{.export_id = new_export_id("BP"),
        .export_type = "BELEGPAKET",
        .period = job.period,
        .records_count = static_cast<int>(counts.outgoing + counts.incoming),
        .created_at = started_at};
    // At this point the report has neither its target nor the lists of contents, so the protocol
    // within the package goes without them.
    add_protocol(root.below("manifest"), report);

    // If this throws, no invoice is marked as booked and no run is recorded.
    report.target = package.finish();
    datev.complete(report.target);
    // Must precede write_protocol: later exports compare their receipts with the contents recorded
    // there.
    documents.note_contents(report);
    ExportProtocolWriter(job.source).write_protocol(report);
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "steuerberater_komplettpaket"}, {"target", from_path(report.target)}});

    // Takes over the missing files of the documents; their other warnings stand in the summary
    // within the ZIP.
    ExportOutcome outcome{.path = report.target,
        .lines = {fmt::format("DATEV-Unterordner: {}", datev.is_included() ? "enthalten" : "nicht enthalten"),
            fmt::format("DATEV-Blocker: {}", datev.blockers().size())},
        .missing = documents.missing(),
        .warnings = warnings_for_user(datev.warnings())};
    if (!company_line.empty())
        outcome.lines.insert(outcome.lines.begin(), company_line);
    for (const auto& issue : datev.blockers())
        outcome.lines.push_back(fmt::format("- [{}] {}", text_or(issue.code, "?"), issue.message));
    if (const auto place = place_in_settings(datev.blockers()); !place.empty())
        outcome.lines.push_back(place);
    // Who has entered no numbers for it expects no bookings.
    if (!datev.is_included() && !DatevSettings(job.source.settings).advisor_number.empty())
        outcome.warnings.push_back("Die DATEV-Buchungen fehlen im Paket: " + datev.reason());
    return outcome;
}

}
