/*
 * Packs three audit exports into one ZIP: the GoBD package, the IDEA tables and the audit ZIP,
 * each below a folder of its own, with reports on what is inside. AuditPackage runs them through
 * add(), which notes success or failure, so that the package can go on without a part that left
 * nothing behind. Reports, manifest and outcome read these notes, so add_components must come
 * first. complete() takes the path of the finished ZIP and only then records the parts that were
 * made.
 */
#include "exports/packages/audit_package.h"

#include "database/failure_text.h"
#include "exports/audit/audit_zip.h"
#include "exports/audit/gobd_package.h"
#include "exports/audit/idea_export.h"
#include "exports/datev/packages.h"
#include "exports/lists/list_table.h"
#include "exports/packages/package_manifest.h"
#include "exports/packages/package_overview.h"
#include "exports/runs/export_period.h"
#include "exports/runs/history.h"
#include "foundation/event_log.h"
#include "foundation/files/work_folder.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>
#include <ranges>
#include <set>

namespace orvedo::exports {

namespace {

// Used for the overview and again for the manifest, so that both sort a file alike.
constexpr FileDescription CATEGORIES[] = {{"manifest/", "Manifest"}, {"gobd_export/", "GoBD-Export Paket"},
    {"idea_export/", "IDEA-/Prüfdatenexport"}, {"audit_zip/", "Audit-Export ZIP"}, {"reports/", "Reports"},
    {"README.md", "Dokumentation"}, {"paketuebersicht.csv", "Paketuebersicht"}};
constexpr FileDescription DESCRIPTIONS[] = {{"manifest/manifest.json", "Maschinenlesbares Paketmanifest"},
    {"manifest/manifest.csv", "Tabellarische Manifest-Sicht"},
    {"manifest/checksums.sha256", "Integritätsprüfsummen"}, {"manifest/export_log.json", "Exportprotokoll"},
    {"reports/report_summary.md", "Kurzübersicht zum Exportlauf"},
    {"reports/report_scope.md", "Scope und enthaltene Teilpakete"},
    {"reports/report_export_history.csv", "Best-effort Exporthistorie"}};

// What became of one part. The path is filled in after success, the error after a failure, so at
// most one of the two is set.
struct Component {
    const char* key;
    const char* label;
    std::string path; // in the package; empty when it is not inside
    std::string error;

    bool is_included() const { return !path.empty(); }
};

// Holds job and root by reference; both must outlive it.
class AuditPackage {
public:
    AuditPackage(const ExportJob& job, const Package& root) : job_(job), root_(root) { }

    void add_components()
    {
        // This part and the next write their files straight into folders of the package, whereas
        // the third needs a finished ZIP before it can be added.
        add("gobd_export", "GoBD-Export Paket", "gobd_export/" + gobd_package_name(),
            [&](const std::string& path) {
                parts_.push_back(add_gobd_package(root_.below(path), job_, {}));
            });
        add("idea_export", "IDEA-/Prüfdatenexport", "idea_export/" + idea_export_name(),
            [&](const std::string& path) { parts_.push_back(add_idea_pruefdaten(root_.below(path), job_)); });
        add("audit_zip", "Audit-Export ZIP", "audit_zip/Audit_Export_" + file_stamp() + ".zip",
            [&](const std::string& path) {
                // The copy differs in its target alone: "audit_zip/Audit_Export_X.zip" in the
                // package is first written as "Audit_Export_X.zip" in the work folder. complete()
                // later replaces that target in the report.
                auto inner = job_;
                inner.target = folder_.path() / to_path(path).filename();
                parts_.push_back(write_audit_zip(inner));
                root_.add_file(path, inner.target);
            });
    }

    void add_reports()
    {
        // Comes first because the scope report states the number of its rows.
        const auto rows = add_history();
        const auto period = shown_period(job_.period);
        auto scope
            = fmt::format("# Report Scope\n\n## Zeitraum\n- von: {}\n- bis: {}\n\n## Enthaltene Teilpakete\n",
                text_or(first_day(job_.period), "-"), text_or(last_day(job_.period), "-"));
        auto summary = fmt::format("# Report Summary\n\n- Zeitraum: {}\n", period);
        auto readme = fmt::format("# Prüfungs-Komplettpaket\n\n"
                                  "Dieses Paket bündelt GoBD-/IDEA-/Audit-Exportpfade für Prüfungs- und "
                                  "Nachweiszwecke.\nZeitraum: {}\n\n## Enthaltene Teilpakete\n",
            period);
        // One pass builds three texts that differ on purpose: scope and readme name the path or
        // the reason, while the summary says just whether a part is inside. A part left out is
        // "ausgelassen" in the scope and "nicht enthalten" in the readme.
        for (const auto& each : components_) {
            const auto inside = each.is_included() ? "enthalten (" + each.path + ")" : "";
            scope += fmt::format("- {}: {}\n", each.label, text_or(inside, "ausgelassen"));
            readme += fmt::format("- {}: {}\n", each.label, text_or(inside, "nicht enthalten"));
            summary += fmt::format(
                "- {}: {}\n", each.label, each.is_included() ? "enthalten" : "nicht enthalten");
            if (!each.error.empty()) {
                scope += "  - Grund: " + each.error + "\n";
                readme += "  - Hinweis: " + each.error + "\n";
            }
        }
        scope += fmt::format("\n## Nachweise\n- report_export_history.csv: {} Zeilen (best effort)\n", rows);
        root_.add_text("reports/report_scope.md", scope);
        root_.add_text("reports/report_summary.md", summary);
        root_.add_text("README.md", readme);
        add_package_overview(root_, job_.period, CATEGORIES, DESCRIPTIONS);
    }

    // Each component has its path and error here even when they are empty, so a reader finds the
    // same keys whether a part is inside or not.
    Json manifest() const
    {
        auto components = Json::object();
        for (const auto& each : components_)
            components[each.key]
                = {{"included", each.is_included()}, {"path", each.path}, {"error", each.error}};
        return {{"package_type", "PRUEFUNGS_KOMPLETTPAKET"}, {"created_at", local_now_iso()},
            {"range",
                {{"from", text_or_null(first_day(job_.period))},
                    {"to", text_or_null(last_day(job_.period))}}},
            {"components", components}};
    }

    // The package stands: its parts count as exports of their own.
    ExportOutcome complete(const std::filesystem::path& path)
    {
        ExportOutcome outcome{.path = path};
        for (const auto& each : components_) {
            // The key is a plain character pointer; without string_view the comparison would be
            // one of addresses, not of text.
            const std::string name // as the window calls it
                = std::string_view(each.key) == "idea_export" ? "IDEA-/Z3-Prüfungsdatenexport" : each.label;
            // Three cases: inside, left out without a reason, and left out with the reason in
            // brackets.
            outcome.lines.push_back(fmt::format("{}: {}", name,
                each.is_included()       ? "enthalten"
                    : each.error.empty() ? "nicht enthalten"
                                         : "nicht enthalten (" + each.error + ")"));
            if (!each.is_included())
                outcome.missing.push_back(name);
        }
        std::set<std::string> named; // two parts may lack the same
        for (auto& part : parts_) {
            // A part lies within the package, so its record has to name the package. The audit ZIP
            // would otherwise point into the work folder.
            part.report.target = path;
            // One record for each part made; the package as a whole gets none here.
            ExportProtocolWriter(job_.source).write_protocol(part.report);
            // The set takes a copy of the name before it is moved on. If two parts lack the same
            // file, the second insert fails and the file is named once.
            for (auto& name : part.outcome.missing)
                if (named.insert(name).second)
                    outcome.missing.push_back(std::move(name));
            std::ranges::move(part.outcome.warnings, std::back_inserter(outcome.warnings));
        }
        return outcome;
    }

private:
    // Runs one part and notes what came of it. The path is set after work has returned, so
    // is_included() cannot be true for a part that threw.
    void add(const char* key, const char* label, const std::string& path,
        const std::function<void(const std::string& path)>& work)
    {
        auto& component = components_.emplace_back(key, label);
        // Tells a clean failure from a half one: if the size is the same after the exception, the
        // part is left out with its error; if it has grown, the exception goes on and ends the
        // whole export.
        const auto before = root_.size();
        try {
            work(path);
            component.path = path;
        } catch (const ExportCancelled&) {
            // Cancelling must stop the package, not count as a part left out.
            throw;
        } catch (const std::exception& error) {
            if (root_.size() > before) // half a part must not pass for the whole
                throw;
            component.error = database::describe_failure(error);
        }
    }

    // Writes the history and returns its number of rows. The parts of this package are added by
    // hand, as they are not recorded yet.
    size_t add_history()
    {
        ListTable table{{"export_id", "export_type", "status", "created_at", "source", "target_path",
                            "report_path", "zip_path"},
            {}};
        const auto target = from_path(zip_path(job_.target));
        // The part made last comes first. The day of the export counts, not the period it covers:
        // a package for last year that is made today does not list its own parts.
        for (const auto& [report, outcome] : parts_ | std::views::reverse) // recorded when the package stands
            if (is_in_period(job_.period, report.created_at))
                table.rows.push_back({report.export_id, report.export_type, report.status, report.created_at,
                    "history_json (local)", target, "", target});
        // The limit applies before the period is checked, so runs of other periods use it up too.
        // The reports therefore call this list "best effort".
        constexpr size_t NEWEST = 500;
        // A run whose day cannot be read is kept, since nothing shows that it lies outside the
        // period. Where a run has no target path, its CSV path stands in.
        for (const auto& run : ExportHistoryService(job_.source.store->db_path()).list_export_runs(NEWEST))
            if (iso_day(run.created_at).empty() || is_in_period(job_.period, run.created_at))
                table.rows.push_back({run.export_id, run.export_type, run.status, run.created_at, run.source,
                    text_or(run.target_path, run.csv_path), run.report_path, run.zip_path});
        root_.add_text("reports/report_export_history.csv", to_csv(table));
        return table.rows.size();
    }

    const ExportJob& job_;
    const Package& root_;
    // The ZIP within the package needs a file of its own until that is written.
    WorkFolder folder_{get_temp_root() / to_path("audit_" + file_stamp() + "_" + new_export_id())};
    std::vector<Component> components_;
    // Has no entry for a part that could not be made, so its indexes do not match those of
    // components_.
    std::vector<ExportPart> parts_;
};

}

ExportOutcome export_pruefungs_komplettpaket(const ExportJob& job)
{
    const auto target = zip_path(job.target);
    const Package package(Package::Form::zip, target, job);
    const auto root = package.below(top_folder_name(target));
    AuditPackage audit(job, root);
    audit.add_components();
    audit.add_reports();
    auto manifest = audit.manifest();
    // Copied before the list of files is added, as the export log needs just the head.
    const auto log = manifest;
    manifest["files"] = Json::array();
    add_manifest(root, manifest,
        [](const std::string& path) { return describe_file(path, CATEGORIES, "Sonstiges"); }, {});
    root.add_text("manifest/export_log.json", to_pretty_json(log));
    // The argument is evaluated first: if the ZIP cannot be finished, complete() never runs and no
    // part is recorded.
    auto outcome = audit.complete(package.finish());
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "pruefungs_komplettpaket"}, {"target", from_path(outcome.path)}});
    return outcome;
}

}
