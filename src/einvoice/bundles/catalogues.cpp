/*
 * Derives lists, plans and form descriptions from a bundle and the program's field catalogue and
 * writes them into the artefacts folder. write_catalogues runs the entries of a table in order and
 * gives each the same PipelineRun; they share no state in memory, but later ones read files that
 * earlier ones or earlier pipeline steps left there. Two further functions work on finished
 * artefacts: one fills gaps in the overlay from a legacy plan, the other compares the plans of two
 * bundles.
 */
#include "einvoice/bundles/catalogues.h"

#include "einvoice/bundles/generated_forms.h"
#include "einvoice/bundles/plans.h"
#include "einvoice/bundles/rule_catalogues.h"
#include "einvoice/bundles/schema_tree.h"
#include "einvoice/bundles/style_catalogues.h"
#include "einvoice/bundles/visualisation.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <regex>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* FIELD_CATALOG = "xml_generator/xsd_driven/autogen/catalog/field_catalog.json";
constexpr const char* OVERLAY = "mapping_overlay.json";
constexpr const char* CODE_LISTS = "codelist_cache.json";

// The format comes in at run time, so fmt cannot check it while compiling; a bad one throws.
// "xsd_index_{}.json" with UBL gives "xsd_index_UBL.json".
std::string name_for(const char* format, Syntax syntax)
{
    return fmt::format(fmt::runtime(format), to_text(syntax));
}

Json read_artefact(const fs::path& folder, const std::string& name)
{
    auto file = read_json_file(folder / name);
    if (!file.ok())
        throw std::runtime_error("Missing: " + from_path(folder / name));
    return std::move(file.value);
}

Json field_catalog()
{
    return read_artefact(get_resource_path("."), FIELD_CATALOG);
}

// Puts time and bundle in front.
Json with_meta(const PipelineRun& run, Json content)
{
    // The Z of the time becomes an explicit offset. Entries of the content's own meta are merged
    // in afterwards and win over created_at_utc and bundle_id when they have the same key.
    Json meta = {{"created_at_utc", replace_all(utc_now_iso(), "Z", "+00:00")}, {"bundle_id", run.bundle_id}};
    if (const auto own = content.find("meta"); own != content.end())
        meta.update(*own);
    Json result = {{"meta", std::move(meta)}};
    content.erase("meta");
    result.update(content);
    return result;
}

// "UNTDID_1001_Rev._2_" for "UNTDID 1001 (Rev. 2)".
std::string file_name_of_list(const std::string& id)
{
    // Each run of other characters becomes one underscore, so " (" gives a single one. The cut at
    // 120 comes before ".json" is added.
    static const std::regex OTHERS("[^A-Za-z0-9_.-]+");
    return std::regex_replace(id, OTHERS, "_").substr(0, 120);
}

void write_code_lists(const PipelineRun& run)
{
    const auto lists = collect_code_lists(run.bundle);
    const Json meta = {{"bundle_resolved_path", from_path(run.bundle.root())}, {"format_version", "1.0"}};
    run.write(CODE_LISTS, with_meta(run, {{"meta", meta}, {"codelists", lists}}), "02_codelist_cache");
    for (const auto& [id, list] : lists.items())
        write_json_file(run.artefacts / "codelists" / to_path(file_name_of_list(id) + ".json"), list);
}

void write_schema_index(const PipelineRun& run)
{
    for (const auto syntax : run.syntaxes) {
        auto index = index_schema(find_invoice_xsd(run.bundle, syntax));
        // with_meta merges this into the common meta, so the syntax stands beside time and bundle.
        index["meta"] = {{"syntax", to_text(syntax)}};
        run.write(name_for("xsd_index_{}.json", syntax), with_meta(run, std::move(index)),
            name_for("03_xsd_indexer_{}", syntax));
    }
}

void write_plans(const PipelineRun& run)
{
    const auto catalog = field_catalog();
    auto overlay = build_overlay(catalog);
    // Two passes are needed: the one overlay gathers the rule targets of all syntaxes and is saved
    // first, and only then is a plan compiled from it for each syntax.
    for (const auto syntax : run.syntaxes) {
        const auto targets = collect_rule_targets(run.bundle, syntax);
        write_json_file(run.artefacts / name_for("schematron_targets_{}.json", syntax), targets);
        fill_targets(overlay, targets, syntax);
    }
    run.write(OVERLAY, with_meta(run, overlay), "05_mapping_overlay");
    for (const auto syntax : run.syntaxes) {
        const auto skeleton = build_skeleton(catalog, syntax);
        const auto skeleton_name = name_for("plan_skeleton_{}.json", syntax);
        run.write(skeleton_name, with_meta(run, skeleton), name_for("04_plan_skeleton_{}", syntax));
        auto plan = compile_plan(skeleton, overlay, syntax);
        plan["meta"] = {{"source_skeleton", from_path(run.artefacts / skeleton_name)},
            {"source_overlay", from_path(run.artefacts / OVERLAY)}};
        run.write(name_for("plan_compiled_{}.json", syntax), with_meta(run, plan),
            name_for("06_overlay_apply_{}", syntax));
        const auto check = check_plan(catalog, plan, get_resource_path(FIELD_CATALOG),
            run.artefacts / name_for("plan_compiled_{}.json", syntax));
        // The report is saved before the throw, so that it can be read after a failed check. The
        // throw ends this catalogue, and syntaxes that follow get no plan in this run.
        platform::write_file_atomic(run.artefacts / name_for("contract_check_{}.md", syntax), check.report);
        if (!check.ok)
            throw std::runtime_error("Contract Check: " + check.report);
    }
}

void write_style_catalogues(const PipelineRun& run)
{
    // This file comes from the pipeline's earlier visualization step; without it read_artefact
    // throws and none of the three kinds of list is written.
    const auto style_sheets = read_artefact(run.artefacts, VISUALISATION_ENTRYPOINTS);
    const auto described = [&](Json content) {
        Json result = {{"generated_at", utc_now_iso()}, {"bundle_id", run.bundle_id},
            {"bundle_root", from_path(run.bundle.root())}};
        result.update(content);
        return result;
    };
    write_json_file(run.artefacts / "visualization_params.json", described(collect_parameters(style_sheets)));
    write_json_file(run.artefacts / "bt_xpath_catalog.json", described(collect_term_paths(style_sheets)));
    for (const auto syntax : run.syntaxes)
        write_json_file(
            run.artefacts / name_for("xsl_mappings_{}.json", syntax), collect_mappings(style_sheets, syntax));
}

void write_generated_forms(const PipelineRun& run)
{
    const auto catalog = field_catalog();
    platform::write_file_atomic(run.artefacts / "cdm_model_generated.h", generate_record(catalog));
    const auto lists = read_json_file(run.artefacts / CODE_LISTS);
    write_json_file(
        run.artefacts / "ui_form_schema.json", build_ui_schema(catalog, get(lists.value, "codelists")));
}

BundlePlans plans_of(const fs::path& autogen_root, const std::string& id)
{
    // An id that resolve_inside does not accept ends like an unknown bundle.
    const auto folder = resolve_inside(autogen_root, id);
    if (!folder || !fs::is_directory(*folder))
        throw std::runtime_error("Bundle not found: " + id);
    BundlePlans plans{.folder = *folder, .overlay = read_json_file(*folder / OVERLAY).value};
    for (const auto syntax : SYNTAXES)
        plans.skeletons[to_text(syntax)]
            = read_json_file(*folder / name_for("plan_skeleton_{}.json", syntax)).value;
    plans.overlay.erase("meta"); // only its time differs
    return plans;
}

struct Catalogue {
    const char* name;
    void (*write)(const PipelineRun&);
};

// The order counts: ui_schema reads the codelist_cache.json that codelists writes.
constexpr Catalogue CATALOGUES[]
    = {{"codelists", write_code_lists}, {"xsdindex", write_schema_index}, {"plans", write_plans},
        {"visualization catalogues", write_style_catalogues}, {"ui_schema", write_generated_forms}};

}

void write_catalogues(const PipelineRun& run)
{
    // The try stands inside the loop, so a failing entry costs a warning and the next one still
    // runs.
    for (const auto& catalogue : CATALOGUES)
        try {
            catalogue.write(run);
        } catch (const std::exception& error) {
            run.say(LogLevel::warning, fmt::format("{}: {}", catalogue.name, error.what()));
        }
}

size_t take_over_legacy_paths(const fs::path& artefacts, const fs::path& legacy_plan, Syntax syntax)
{
    const auto plan = read_json_file(legacy_plan);
    if (!plan.ok())
        throw std::runtime_error("Legacy plan not found: " + from_path(legacy_plan));
    const auto paths = read_legacy_paths(plan.value);
    write_json_file(artefacts / name_for("legacy_bt_xpath_{}.json", syntax), paths);
    // former stays as read, because it becomes the .bak once overlay has been filled. When no term
    // gained a place, neither file is touched, but the step is recorded all the same.
    const auto former = read_artefact(artefacts, OVERLAY);
    auto overlay = former;
    const auto filled = fill_targets(overlay, paths, syntax);
    if (filled > 0) {
        write_json_file(artefacts / (std::string(OVERLAY) + ".bak"), former);
        write_json_file(artefacts / OVERLAY, overlay);
    }
    record_last_step(artefacts, std::string("08_bt_xpath_resolver_") + to_text(syntax));
    return filled;
}

fs::path write_delta_report(const fs::path& autogen_root, const std::string& from, const std::string& to)
{
    // Both bundles are read before anything is written, so an unknown one leaves no report. From A
    // to B the report is B/delta_reports/delta_report_from_A_to_B.md.
    const auto old_plans = plans_of(autogen_root, from);
    const auto new_plans = plans_of(autogen_root, to);
    const auto path = autogen_root / to_path(to) / "delta_reports"
        / to_path(fmt::format("delta_report_from_{}_to_{}.md", from, to));
    platform::write_file_atomic(path, compare_plans(old_plans, new_plans));
    return path;
}

}
