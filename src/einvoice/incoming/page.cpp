/*
 * Draws one invoice XML as an HTML or PDF page inside a work folder next to the target. Saxon runs
 * the drawing sheet, which is handed two official sheets as parameters, and writes page.html or
 * page.fo. For a PDF, FOP then prints page.fo to page.pdf, and the finished file is moved onto the
 * target at the end. The helpers report trouble by throwing, mostly a PageError with a German
 * text. draw_page turns exceptions into a DrawnPage with a message and logs the start and the
 * outcome.
 */
#include "einvoice/incoming/page.h"

#include "einvoice/bundles/visualisation.h"
#include "einvoice/incoming/view_log.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/event_log.h"
#include "foundation/file_uri.h"
#include "foundation/files/work_folder.h"
#include "foundation/files/xml.h"
#include "foundation/files/xml_writer.h"
#include "foundation/hash.h"
#include "foundation/job_runner.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/process.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("incoming_page");

constexpr const char* DRAWING_SHEET = "resources/visualisation/page.xsl";
// Tried in this order by own_fop, relative to the program's resources; the first folder with a FOP
// jar is used.
constexpr const char* FOP_FOLDERS[] = {"app/resources/fop", "resources/fop", "_internal/app/resources/fop"};
constexpr const char* FOP_MAIN = "org.apache.fop.cli.Main";
constexpr const char* FOP_COMMAND = "ORVEDO_FOP_CMD"; // in place of the program's own
constexpr const char* PIPELINE = "option_a_visualization_to_pdf"; // in the log of engine runs
constexpr std::chrono::seconds TRANSFORM_LIMIT{180};

// The message is German, for the user.
struct PageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The root element alone decides, so a UBL credit note gets a sheet of its own. A ForeignXmlError
// from parsing is not caught here: draw_page has its own handler, which shows its text to the
// user.
StyleSheet common_form_of(const fs::path& xml)
{
    const auto document = parse_foreign_xml_file(xml);
    const auto root = xml_name(xmlDocGetRootElement(document.get()));
    if (root == "Invoice")
        return StyleSheet::ubl_invoice;
    if (root == "CreditNote")
        return StyleSheet::ubl_credit_note;
    if (root == "CrossIndustryInvoice")
        return StyleSheet::cii_invoice;
    throw PageError("Für diese Art von Datei gibt es keine Ansicht: " + std::string(root));
}

// Throws instead of returning an empty path, so that transform can put the result straight into
// the parameters.
fs::path find_official(StyleSheet which)
{
    const auto sheet = find_style_sheet(get_active_autogen_dir(Ensure::no), which);
    if (!sheet)
        throw PageError(NO_STYLE_SHEETS);
    return *sheet;
}

// Losing a log entry must not lose the page. print calls this after FOP has succeeded, and
// draw_page calls it from inside its exception handlers, where another exception would escape to
// the caller.
void record_run(const RunRecord& run)
{
    try {
        log_run_metadata(run);
    } catch (const std::exception& error) {
        LOG.warning("Event not recorded: {}", error.what());
    }
}

void record_missing_java(const JavaProbe& java)
{
    // With an error code, exists does not throw; a folder that cannot be looked at counts as
    // absent.
    std::error_code error;
    const bool has_fop = std::ranges::any_of(
        FOP_FOLDERS, [&](const char* name) { return fs::exists(get_resource_path(name), error); });
    const auto* mode = has_fop ? "embedded_classpath" : "unknown";
    Json fields{{"java_ok", false}, {"error_hint", java.error_hint}};
    record_run({.event = "incoming_visualization_pdf.blocked_java_missing",
        .command = {"java", "-version"},
        .versions = {{"pipeline", PIPELINE}, {"fop_mode", mode}, {"java_version_hint", java.version_hint}},
        .exit_code = -1,
        .extra = fields});
    // Added only now because the run record above already carries the mode among its versions,
    // while the view log has no such field.
    fields["fop_mode"] = mode;
    log_view_event("pdf_save_blocked_java_missing", fields);
}

// Finds the most helpful explanation for a failed Saxon or FOP run and throws it. The order
// matters: cancelling and running out of time are known from the job itself, so they come before
// guesses about the computer, and the general sentence comes last. Java is probed only here, after
// a failure, so a run that works does not pay for the probe.
[[noreturn]] void report_failure(const JobResult& run, const char* step, const fs::path& output)
{
    if (run.canceled)
        throw PageError("Abgebrochen.");
    if (run.timed_out)
        throw PageError("Die Rechnung ist zu umfangreich, um sie in der vorgesehenen Zeit darzustellen.");
    if (const auto java = probe_java(); !java.ok) {
        record_missing_java(java);
        throw PageError(JAVA_NEEDED);
    }
    if (run.error == SAXON_MISSING)
        throw PageError(saxon_problem());
    LOG.error("{}: {} {}", step, run.error, run.stderr_text);
    // Both engines write into this folder, so a full disk shows here. It is tested after logging,
    // so the engine's own words are kept in either case.
    if (has_no_room(output.parent_path()))
        throw PageError(NO_ROOM);
    throw PageError("Die amtliche Darstellung ist an dieser Rechnung gescheitert.");
}

// For programs that are put in place of ours.
std::map<std::string, std::string> bundle_environment()
{
    // Each of the two folders goes out under two names, so a program put in place may read either.
    const auto artefacts = from_path(get_active_autogen_dir(Ensure::no));
    const auto bundle = from_path(get_active_bundle_dir());
    return {{"XR_AUTOGEN_CURRENT", artefacts}, {"ORVEDO_XR_AUTOGEN_CURRENT", artefacts},
        {"XR_BUNDLE_CURRENT", bundle}, {"ORVEDO_XR_BUNDLE_CURRENT", bundle}};
}

// Produces the HTML page or, for a PDF, the formatting objects that print reads next. One official
// sheet is chosen by the invoice's root element, the other by the wanted format. Saxon gets the
// shorter of the two limits: with the default request of 240 seconds it is stopped after 180, with
// a request of 60 after 60.
void transform(const PageRequest& request, const fs::path& output)
{
    const auto view = request.format == PageFormat::pdf ? StyleSheet::pdf : StyleSheet::html;
    const auto run = run_xslt2({.xml = request.xml,
        .style_sheet = get_resource_path(DRAWING_SHEET),
        .output = output,
        .parameters = {{"common-form", to_file_uri(find_official(common_form_of(request.xml)))},
            {"view", to_file_uri(find_official(view))}, {"lang", request.language}},
        .environment = bundle_environment(),
        .time_limit = std::min(TRANSFORM_LIMIT, request.time_limit),
        .cancelled = request.cancelled});
    // A good exit code is not enough: without the file the next step would have nothing to read.
    if (!run.succeeded() || !is_file(output))
        report_failure(run, "Saxon", output);
}

// Builds the Java command for the bundled FOP, with all jars of one folder on the class path. The
// result is empty when no folder has a FOP jar or there is no Java command; find_fop then looks
// elsewhere.
std::vector<std::string> own_fop()
{
    for (const auto* name : FOP_FOLDERS) {
        std::vector<std::string> jars;
        bool has_fop = false;
        std::error_code error;
        // Given an error code, the iterator of a missing folder is simply at its end, so the loop
        // is skipped and the next folder gets its turn.
        for (const auto& entry : fs::directory_iterator(get_resource_path(name), error)) {
            if (to_lower(from_path(entry.path().extension())) != ".jar")
                continue;
            jars.push_back(from_path(entry.path()));
            // Jars of other libraries alone do not make a FOP folder.
            has_fop |= to_lower(from_path(entry.path().filename())).find("fop") != std::string::npos;
        }
        auto command = java_command();
        if (!has_fop || command.empty())
            continue;
        // Directories are listed in no particular order; sorting gives the same class path on each
        // run.
        std::ranges::sort(jars);
        command.insert(command.end(), {"-cp", join(jars, platform::PATH_LIST_SEPARATOR), FOP_MAIN});
        return command;
    }
    return {};
}

// The bundled FOP comes first, then the command from the environment variable, then a program
// found on the computer. The fop_mode entry tells the log which one was taken.
Job find_fop()
{
    if (auto own = own_fop(); !own.empty())
        return {.command = std::move(own), .versions = {{"fop_mode", "embedded_classpath"}}};
    if (auto configured = split_command(platform::environment(FOP_COMMAND)); !configured.empty())
        return {.command = std::move(configured),
            .environment = java_environment(),
            .versions = {{"fop_mode", "env_cmd"}}};
    if (const auto installed = platform::find_program("fop"))
        return {.command = {from_path(*installed)},
            .environment = java_environment(),
            .versions = {{"fop_mode", "system_cmd"}}};
    throw PageError("Apache FOP fehlt in den Programmdateien. Bitte Orvedo neu installieren.");
}

// The official sheet asks for a font that few computers have. FOP's own fonts lack letters of our neighbours.
void write_fonts(const fs::path& path)
{
    XmlWriter xml;
    xml.open("fop").attribute("version", "1.0");
    xml.open("renderers").open("renderer").attribute("mime", "application/pdf").open("fonts");
    for (const auto& [file, weight] :
        {std::pair("Lato-Regular.ttf", "normal"), std::pair("Lato-Bold.ttf", "bold")}) {
        xml.open("font").attribute("embed-url", to_file_uri(get_resource_path("fonts") / file));
        // Two font files serve four combinations: italic text is set in the upright Lato of the
        // same weight. The name must be the one the official sheet asks for, or FOP would not pick
        // these files.
        for (const char* style : {"normal", "italic"})
            xml.open("font-triplet")
                .attribute("name", "SourceSerifPro")
                .attribute("style", style)
                .attribute("weight", weight)
                .close();
        xml.close();
    }
    platform::write_file_atomic(path, xml.finish());
}

void print(const PageRequest& request, const fs::path& folder, const fs::path& formatted, const fs::path& pdf)
{
    const auto fonts = folder / "fonts.xml";
    write_fonts(fonts);
    auto job = find_fop();
    // merge adds only names that are not there yet, so what find_fop has set keeps its value.
    job.environment.merge(bundle_environment());
    // With "complex scripts" two letters that touch become one sign, which nobody can search for or copy.
    for (const auto& argument : {std::string("-q"), std::string("-nocs"), std::string("-c"), from_path(fonts),
             std::string("-fo"), from_path(formatted), std::string("-pdf"), from_path(pdf)})
        job.command.push_back(argument);
    // FOP gets the full limit again; the time Saxon took is not deducted. With the defaults, both
    // runs together may last up to 180 + 240 = 420 seconds.
    job.timeout = request.time_limit;
    job.cancelled = request.cancelled;
    job.working_folder = pdf.parent_path();
    job.versions.update({{"pipeline", PIPELINE}, {"bundle_id", get_current_bundle_id()}});
    const auto run = JobRunner(6000).run(job);
    // It ends well after warnings, and sometimes without having written anything.
    if (!run.succeeded() || !is_file(pdf) || fs::file_size(pdf) == 0)
        report_failure(run, "FOP", pdf);
    // Only success is recorded here. A failure leaves through report_failure, and draw_page writes
    // the "failed" event.
    record_run({.event = "incoming_visualization_pdf.completed",
        .command = job.command,
        .versions = job.versions,
        .exit_code = run.exit_code,
        .duration_sec = run.duration_sec});
}

}

DrawnPage draw_page(const PageRequest& request)
{
    const bool is_pdf = request.format == PageFormat::pdf;
    const std::string event = is_pdf ? "pdf_save_" : "preview_";
    Json files{{"xml_file", from_path(request.xml.filename())}};
    if (is_pdf)
        files["out_pdf"] = from_path(request.target.filename());
    // Shared end of the handlers below: the exception goes to the logs, the message to the user.
    // Only a PDF gets an entry among the engine runs.
    const auto fail = [&](const std::exception& error, const std::string& message) {
        log_view_step(event + "error", files, &error);
        if (is_pdf)
            record_run({.event = "incoming_visualization_pdf.failed",
                .versions = {{"pipeline", PIPELINE}},
                .exit_code = -1,
                .extra = {{"error_type", sanitize_exception(error).name}, {"error", error.what()}}});
        return DrawnPage{.message = message};
    };
    log_view_step(event + "start", files);
    try {
        // Lying beside the target, the folder is normally on the same volume, so the finished page
        // can be moved rather than copied. The random name keeps two pages drawn into one folder
        // at the same time apart.
        const WorkFolder work(platform::absolute_path(request.target).parent_path()
            / to_path(".page_" + to_hex(random_bytes(4))));
        auto page = work.path() / (is_pdf ? "page.fo" : "page.html");
        transform(request, page);
        if (is_pdf) {
            const auto pdf = work.path() / "page.pdf";
            print(request, work.path(), page, pdf);
            page = pdf;
        }
        // The target is first touched here. Whatever fails earlier throws past this line, so an
        // older page stays as it was.
        platform::replace_file(page, request.target);
        if (is_pdf) {
            files["bundle_id"] = get_current_bundle_id();
            log_view_event("pdf_save_ok", files);
        } else {
            log_view_step("preview_ok", files);
        }
        return {.ok = true};
    } catch (const NoActiveBundle& error) {
        // The handlers for particular exceptions must stay above the one for std::exception, which
        // would otherwise take them and hide their messages behind the general one.
        return fail(
            error, "Es ist kein XRechnung-Bundle aktiv. Ohne Bundle gibt es keine Ansicht der Rechnung.");
    } catch (const PageError& error) {
        return fail(error, error.what());
    } catch (const ForeignXmlError& error) {
        return fail(error, error.what());
    } catch (const std::exception& error) {
        // The text of an unexpected exception is not written for users, so it goes to the log
        // only.
        LOG.error("Page not drawn: {}", error.what());
        return fail(error, "Die Ansicht der Rechnung konnte nicht erstellt werden.");
    }
}

}
