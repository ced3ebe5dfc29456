/*
 * Processes the active bundle into the artefacts that the program works with. run_pipeline opens
 * the log, reads the configuration, prepares and locks the artefacts folder, and then runs a fixed
 * table of steps on one shared PipelineRun. The steps hand nothing on in memory; some read files
 * that earlier ones left, so their order matters. A step reports failure by throwing, and
 * run_pipeline turns that into a result with a text for the user. Writes made through PipelineRun
 * also note the latest step in a file beside the artefacts folders.
 */
#include "einvoice/bundles/pipeline.h"

#include "einvoice/bundles/catalogues.h"
#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/pipeline_step.h"
#include "einvoice/bundles/reference.h"
#include "einvoice/bundles/schema_tree.h"
#include "einvoice/bundles/validator_set.h"
#include "einvoice/bundles/visualisation.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/file_lock.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

using Outcome = PipelineResult::Outcome;

constexpr const char* CONFIG = "xml_generator/xsd_driven/autogen/config/autogen_config.default.json";
constexpr const char* LOG_FILE = "autogen_run.log";
constexpr const char* LAST_BUILT = "_last_built.json";
// The order must match the values of LogLevel, which serve as index here.
constexpr const char* LEVEL_NAMES[] = {"DEBUG", "INFO", "WARN", "ERROR"};

// Lines go to the caller and to a file that holds the latest run.
class RunLog {
public:
    explicit RunLog(const LineSink& lines) : lines_(lines)
    {
        // A log folder that cannot be made does not stop the run: the file then stays closed, its
        // output is lost, and the caller still gets the lines.
        std::error_code error;
        fs::create_directories(get_logs_root(), error);
        file_.open(get_logs_root() / LOG_FILE, std::ios::trunc);
    }

    void set_level(std::string_view name)
    {
        // The position in LEVEL_NAMES is the level: " warn " gives 2. Unknown names mean INFO.
        const auto known = std::ranges::find(LEVEL_NAMES, to_upper(trimmed(name)));
        level_ = known == std::end(LEVEL_NAMES) ? LogLevel::info
                                                : static_cast<LogLevel>(known - std::begin(LEVEL_NAMES));
    }

    void line(LogLevel level, const std::string& text)
    {
        if (level < level_)
            return;
        // Cuts the local time to whole seconds, 19 characters, and replaces the T at index 10 with
        // a space.
        auto time = local_now_iso().substr(0, 19);
        time[10] = ' ';
        const auto line = fmt::format("[{}] [{}] {}", time, LEVEL_NAMES[static_cast<int>(level)], text);
        file_ << line << std::endl; // whoever looks while it runs sees how far it is
        if (lines_)
            lines_(line);
    }

private:
    // Only a reference: the caller's sink must outlive the log.
    const LineSink& lines_;
    std::ofstream file_;
    LogLevel level_ = LogLevel::info;
};

void write_manifest(const PipelineRun& run)
{
    run.write(BUNDLE_MANIFEST, make_bundle_manifest(run.bundle, run.active_folder), "01_bundle_manifest");
}

void write_schema_trees(const PipelineRun& run)
{
    for (const auto syntax : run.syntaxes) {
        const auto tree = write_schema_tree(run.bundle, run.bundle_id, syntax, run.artefacts);
        run.say(LogLevel::info, "Invoice XSD: " + from_path(tree.schema));
        run.say(LogLevel::info,
            fmt::format("Tree has {} top-level elements, {} total nodes", tree.top_level, tree.total));
        run.wrote(schema_tree_name(syntax), fmt::format("03b_xsd_tree_{}", to_text(syntax)));
    }
}

void write_style_sheets(const PipelineRun& run)
{
    // The number in a step name does not tell the order: this one is recorded before
    // 02_codelist_cache.
    run.write(VISUALISATION_ENTRYPOINTS, describe_style_sheets(run.bundle), "13_visualization_entrypoints");
}

void log_official_first_context(const PipelineRun& run, const OfficialFirstContext& context)
{
    const std::string rule(60, '=');
    const auto& meta = context.manifest->meta;
    for (const auto& line :
        {rule, std::string("OFFICIAL-FIRST CONTRACT (G0)"),
            "Aktives Bundle:    " + from_path(context.bundle_root), "Bundle version:    " + context.bundle_id,
            "Aktives Autogen:   " + from_path(context.autogen_dir), "Manifest bundle_id:" + meta.bundle_id,
            "Manifest created:  " + meta.created_at_utc, std::string("Contract-Gate: OK ✅"), rule})
        run.say(LogLevel::info, line);
}

// Whether all that was written fits the bundle, before anything uses it.
void check_contract(const PipelineRun& run)
{
    const auto sanity = check_bundle_sanity(get_bundle_ref(run.active_folder));
    for (const auto& warning : sanity.warnings)
        run.say(LogLevel::warning, warning);
    if (!sanity.is_valid())
        throw AutogenContractError("Bundle Sanity Check FAILED:\n- " + join(sanity.errors, "\n- "));
    // Reads the manifest back from the artefacts folder, so the manifest and xsdtree steps must
    // have run. The OK lines are logged once both checks have returned without throwing.
    const auto context = resolve_official_first_context(run.active_folder, run.artefacts);
    verify_official_first_contract(context);
    verify_cii_xsd_tree_contract(run.artefacts);
    log_official_first_context(run, context);
    run.say(LogLevel::info, "G0 CONTRACT GATE: PASSED");
}

void copy_validator(const PipelineRun& run)
{
    materialize_validator(
        run.bundle, run.artefacts, [&](const std::string& line) { run.say(LogLevel::info, line); });
}

// Steps run in the order of the table below. g0 needs the manifest and the schema trees,
// catalogues reads what visualization writes, and a throw from one step keeps all later ones from
// running.
struct Step {
    const char* name;
    void (*run)(const PipelineRun&);
};

// The validator comes last: without it invoices can still be written.
constexpr Step STEPS[]
    = {{"manifest", write_manifest}, {"xsdtree", write_schema_trees}, {"visualization", write_style_sheets},
        {"g0", check_contract}, {"catalogues", write_catalogues}, {"validator", copy_validator}};

std::vector<Syntax> syntaxes_of(const Json& config)
{
    const auto& listed = get_path(config, "autogen.syntaxes");
    std::vector<Syntax> syntaxes;
    // Without an array in the configuration both syntaxes are taken. Names are trimmed and raised
    // to upper case, so " ubl" is accepted; one unknown name fails the run before the first step.
    for (const auto& entry : listed.is_array() ? listed : Json::array({"UBL", "CII"})) {
        const auto name = to_upper(trimmed(as_text(entry)));
        if (name != "UBL" && name != "CII")
            throw std::runtime_error(fmt::format("Invalid syntax '{}'. Allowed: UBL,CII", name));
        syntaxes.push_back(name == "UBL" ? Syntax::UBL : Syntax::CII);
    }
    return syntaxes;
}

// A file or a link where the folder belongs is taken away.
void make_artefacts_dir(const fs::path& folder, RunLog& log)
{
    // symlink_status does not follow links, so links are asked for separately. remove takes away
    // the link itself, not what it points to.
    if (platform::link_target(folder) || fs::is_regular_file(fs::symlink_status(folder))) {
        log.line(LogLevel::warning, fmt::format("Found file or link at {}. Removing.", from_path(folder)));
        fs::remove(folder);
    }
    fs::create_directories(folder);
}

}

void PipelineRun::write(const std::string& name, const Json& content, const std::string& step) const
{
    write_json_file(artefacts / name, content);
    wrote(name, step);
}

void PipelineRun::wrote(const std::string& name, const std::string& step) const
{
    // The file must exist already: file_size throws otherwise, and the step is then not recorded.
    say(LogLevel::info,
        fmt::format("Wrote: {} ({} bytes)", from_path(artefacts / name), fs::file_size(artefacts / name)));
    record_last_step(artefacts, step);
}

void record_last_step(const fs::path& artefacts, const std::string& step)
{
    // One file serves all bundles, as it lies beside their artefacts folders; bundle_id says which
    // one was worked on last.
    write_json_file(artefacts.parent_path() / LAST_BUILT,
        {{"bundle_id", from_path(artefacts.filename())},
            {"updated_at_utc", replace_all(utc_now_iso(), "Z", "+00:00")}, {"last_step", step}});
}

Json read_json_allow_comments(const fs::path& path)
{
    const auto file = platform::read_file(path);
    if (!file.ok())
        throw std::runtime_error("JSON file not found: " + from_path(path));
    std::string text;
    // Only whole lines are dropped, those that start with # or // after blanks. A comment behind a
    // value stays in the text and goes to the parser.
    for (const auto& line : split(replace_all(file.text, "\r", ""), "\n"))
        if (const auto content = trimmed(line); !content.starts_with('#') && !content.starts_with("//"))
            text += line + "\n";
    if (trimmed(text).empty())
        throw std::runtime_error("JSON file empty after stripping comments: " + from_path(path));
    if (auto json = parse_json(text))
        return std::move(*json);
    throw std::runtime_error("Not a JSON file: " + from_path(path));
}

PipelineResult run_pipeline(const LineSink& lines)
{
    RunLog log(lines);
    const auto fail = [&](const std::string& reason) {
        log.line(LogLevel::error, reason);
        return PipelineResult{Outcome::failed, reason};
    };
    try {
        const auto config_path = get_resource_path(CONFIG);
        const auto config = read_json_allow_comments(config_path);
        log.set_level(text_at(config, "autogen.log_level", "INFO"));
        const auto active = get_active_bundle_dir_optional();
        if (!active)
            return fail("Kein aktives Bundle definiert (_current.txt fehlt/ungültig): "
                + from_path(get_xr_bundle_root() / CURRENT_POINTER_FILENAME)
                + "\nBitte zuerst Bundle in der App auswählen/installieren.");
        const auto artefacts = get_artefacts_dir(*active);
        make_artefacts_dir(artefacts, log);
        // The folder has to exist first, because the lock file lies in it. The lock object lives
        // until the try block ends and so spans all the steps.
        const platform::FileLock lock(artefacts / "run.lock");
        if (!lock.is_held())
            return fail(
                "Das Bundle wird bereits verarbeitet, vielleicht von einem anderen Programmfenster. Bitte "
                "warten Sie, bis der Lauf beendet ist.");

        const PipelineRun run{.bundle = BundleFiles(platform::canonical_path(*active)),
            .bundle_id = from_path(active->filename()),
            .active_folder = *active,
            .artefacts = artefacts,
            .syntaxes = syntaxes_of(config),
            .config = config,
            .say = [&](LogLevel level, const std::string& text) { log.line(level, text); }};
        for (const auto& step : STEPS) {
            log.line(LogLevel::info, std::string(">> ") + step.name);
            step.run(run);
        }
        log.line(LogLevel::info, "DONE. Outputs are under: " + from_path(artefacts));
        return {Outcome::done, "Das Bundle ist einsatzbereit."};
    } catch (const ValidatorError& error) {
        // When copy_validator throws this, the earlier steps have finished and their artefacts are
        // in place; hence a warning and no_validator instead of failed.
        log.line(LogLevel::warning, error.what());
        return {Outcome::no_validator,
            std::string("XRechnungen werden erst nach der amtlichen Prüfung gespeichert, und diese ist nicht "
                        "möglich: ")
                + error.what()};
    } catch (const std::exception& error) {
        return fail(describe_error(error));
    }
}

fs::path get_artefacts_dir(const fs::path& bundle_root)
{
    // Keyed by the folder name alone, so bundles of the same name share their artefacts wherever
    // they lie.
    return get_xr_autogen_root(from_path(bundle_root.filename()));
}

}
