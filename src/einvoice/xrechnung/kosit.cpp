/*
 * Runs the Java validator over invoice files and turns what it reports into one result per input
 * file, in the order of the input. Files that cannot be read are settled before Java starts; the
 * others go to a single process, whose reports are then read back one by one. Validation carries
 * this path: its list of waiting files points into its list of results, so whatever ends a run
 * early can still settle each waiting file. A list is run together first, and files left without a
 * verdict are then tried alone. The last two functions inspect the active bundle and start no
 * process.
 */
#include "einvoice/xrechnung/kosit.h"

#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/validator_set.h"
#include "einvoice/model/terms.h"
#include "einvoice/xrechnung/specification_id.h"
#include "foundation/files/archive.h"
#include "foundation/files/xml.h"
#include "foundation/hash.h"
#include "foundation/job_runner.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/private_text.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;
using Status = KositResult::Status;

const Logger LOG("kosit");

// The limit for one run grows with the files in it: three files get 120 + 2 * 10 = 140 seconds.
constexpr std::chrono::seconds TIME_LIMIT{120};
constexpr std::chrono::seconds TIME_OF_ANOTHER_FILE{10};
constexpr size_t KEPT_REPORTS = 10;
constexpr const char* LOG_FILE = "validator_backend.log";

// Also the answer when no bundle is active at all, not just when its validator has not been
// unpacked.
constexpr const char* NOT_READY
    = "Validator-Ressourcen sind noch nicht materialisiert. Bitte Bundle aktivieren und "
      "Autogen (Step 12) ausführen. Danach erneut validieren.";

constexpr const char* NOT_IN_BUNDLE
    = "Das aktive XRechnung-Bundle enthält keinen Validator. Bitte importieren und aktivieren Sie in den "
      "Einstellungen unter „System“ mit dem „XR-Bundle Manager“ ein Bundle, das ihn enthält.";

// Why there is none to start.
std::string missing_validator()
{
    const auto bundle = get_active_bundle_dir_optional();
    return bundle && !find_validator_program(BundleFiles(*bundle)) ? NOT_IN_BUNDLE : NOT_READY;
}

struct Wording {
    const char* name;
    const char* message;
};

// In the order of the enumeration.
constexpr Wording WORDINGS[] = {
    {"ACCEPTABLE", "Die XRechnung entspricht dem Standard und kann verwendet werden."},
    {"REJECTED", "Die XRechnung entspricht NICHT dem Standard. Bitte korrigieren Sie die Fehler."},
    {"UNKNOWN", "Status konnte nicht ermittelt werden."},
    {"timeout", "Die Validierung dauerte zu lange."},
    {"canceled", "Die Validierung wurde abgebrochen."},
    {"error", "Bei der Validierung ist ein Fehler aufgetreten."},
};

// The status is used as an index without a check, so a new status needs its entry at the same
// position in WORDINGS.
const Wording& wording(Status status)
{
    return WORDINGS[static_cast<size_t>(status)];
}

// For support: each run and how it ended. A log that cannot be written stops nothing.
void log_run(const char* level, const std::string& text)
{
    // Neither a folder that cannot be made nor a stream that fails to open throws here; the line
    // is then simply lost.
    std::error_code ignored;
    fs::create_directories(get_logs_root(), ignored);
    std::ofstream(get_logs_root() / LOG_FILE, std::ios::app)
        << fmt::format("{} - kosit - {} - {}\n", local_now_iso(), level, mask_private_text(text));
}

void log_outcome(const KositResult& result)
{
    if (!result.report_xml.empty())
        log_run("DEBUG",
            fmt::format("VARL-Report geparst: {} Issues, Stats: {} Errors, {} Warnings",
                result.findings.size(), count(result.findings, Severity::error),
                count(result.findings, Severity::warning)));
    log_run(result.has_run() ? "INFO" : "ERROR",
        fmt::format(
            "{}: {} {}", from_path(result.xml_file.filename()), to_text(result.status), result.message));
}

bool has_program(const fs::path& folder)
{
    // With the error code, a folder that is missing gives an empty iteration instead of an
    // exception, and so false.
    std::error_code missing;
    const fs::directory_iterator entries(folder, missing);
    return std::any_of(begin(entries), end(entries),
        [](const fs::directory_entry& entry) { return entry.path().extension() == ".jar"; });
}

// Makes room for one more. Names begin with the time, so that the newest come last.
void prune_reports(const fs::path& root)
{
    if (!fs::is_directory(root))
        return;
    // Collected before anything is removed, since directory order is unspecified and the folder
    // should not change while it is being walked.
    std::vector<fs::path> folders;
    for (const auto& entry : fs::directory_iterator(root))
        if (entry.is_directory())
            folders.push_back(entry.path());
    std::ranges::sort(folders);
    // Ten folders lose the oldest one and twelve lose three, so that nine remain and the new one
    // makes ten. Adding on the left, instead of subtracting from the size, keeps the unsigned
    // numbers from wrapping when there are fewer than ten.
    for (size_t index = 0; index + KEPT_REPORTS <= folders.size(); ++index) {
        // One folder that cannot be removed must stop neither the others nor the validation. It is
        // tried again at the next pruning.
        try {
            remove_tree(folders[index]);
        } catch (const std::exception& error) {
            LOG.warning("Older report not removed: {}", error.what());
        }
    }
}

// An empty folder, so that no older report is taken for this run's. Reports hold the whole invoice, and logs
// may be sent to others: never there.
fs::path make_report_dir(const fs::path& wanted)
{
    const auto own = get_data_dir() / "validator_reports";
    // A wanted folder inside the logs is silently replaced by our own. Only our own is pruned;
    // what lies in a caller's folder is left alone.
    const bool use_own = wanted.empty() || is_inside(wanted, get_logs_root());
    if (use_own)
        prune_reports(own);
    // The stamp comes first because pruning sorts by name; the random part keeps runs with the
    // same stamp apart.
    const auto folder = (use_own ? own : wanted) / (file_stamp() + "_" + to_hex(random_bytes(4)));
    fs::create_directories(folder);
    return folder;
}

// One run of the validator over some files. Reports are named after the files, so that of two with the same
// name only the first takes part.
class Validation {
public:
    // The options are kept by reference and must outlive this object. An empty path stays empty
    // instead of being resolved against the working folder.
    Validation(const std::vector<fs::path>& files, const KositOptions& options) : options_(options)
    {
        for (const auto& file : files)
            results_.push_back({.xml_file = file.empty() ? file : platform::absolute_path(file)});
    }

    std::vector<KositResult> run()
    {
        for (const auto& result : results_)
            log_run("INFO", "Validiere Datei: " + from_path(result.xml_file.filename()));
        try {
            // Reports are found by stem, whatever the case: of "a/R1.xml" and "b/r1.xml" only the
            // first waits. Readability is tested first, so a file that cannot be read does not
            // take the name from a good one.
            std::set<std::string> names;
            for (auto& result : results_)
                if (is_readable(result) && names.insert(to_lower(from_path(result.xml_file.stem()))).second)
                    waiting_.push_back(&result);
            if (!waiting_.empty())
                ask_validator();
        } catch (const NoActiveBundle&) {
            end_all(Status::error, NOT_READY);
        } catch (const std::exception& error) {
            end_all(Status::error, "Fehler: " + describe_error(error));
        }
        std::ranges::for_each(results_, log_outcome);
        // A member is not moved by a plain return. The results are gone afterwards, so an object
        // serves for one run.
        return std::move(results_);
    }

private:
    static void end(KositResult& result, Status status, const std::string& message = {})
    {
        // A later call overwrites an earlier one, which ask_validator relies on when it corrects a
        // status already set.
        result.status = status;
        result.message = message.empty() ? wording(status).message : message;
    }
    void end_all(Status status, const std::string& message = {})
    {
        // Files already settled by is_readable are not waiting and keep their own, more exact
        // message.
        for (auto* result : waiting_)
            end(*result, status, message);
    }

    // A file that is no XML needs no validator, and one with a document type must not reach it.
    static bool is_readable(KositResult& result)
    {
        if (!is_file(result.xml_file)) {
            end(result, Status::error, "Datei nicht gefunden: " + from_path(result.xml_file));
            return false;
        }
        try {
            // Kept for read_report, which names the specification when the validator has no rules
            // for it.
            result.specification = read_specification_id(parse_foreign_xml_file(result.xml_file).get());
            return true;
        } catch (const ForeignXmlError& error) {
            // Broken XML is a verdict on the invoice itself, hence rejected; any other reason
            // means that it was not judged, hence an error.
            const bool is_damaged = error.reason == ForeignXmlError::Reason::damaged;
            end(result, is_damaged ? Status::rejected : Status::error, error.what());
            result.findings = {{.message = error.what(), .line = error.line}};
            return false;
        }
    }

    // Needs at least one waiting file: the time limit subtracts one from their number, which would
    // wrap at zero.
    void ask_validator()
    {
        const auto validator = find_validator_set(get_active_autogen_dir(Ensure::no));
        if (!validator)
            return end_all(Status::error, missing_validator());
        auto command = java_command();
        if (command.empty())
            return end_all(Status::error,
                "Java wurde nicht gefunden. Der amtliche Validator braucht eine installierte Java-Laufzeit.");
        // Made only once validator and Java are found, so that a run that cannot start neither
        // prunes older reports nor leaves an empty folder.
        const auto folder = make_report_dir(options_.output_dir);
        // The postfix must match the names that read_report looks for: "R1.xml" gives
        // "R1-report.xml".
        command.insert(command.end(),
            {"-jar", from_path(validator->jar), "-s", from_path(validator->scenarios), "-r",
                from_path(validator->scenarios.parent_path()), "-o", from_path(folder), "--report-postfix",
                "report"});
        for (const auto* result : waiting_)
            command.push_back(from_path(result->xml_file));
        const auto job = JobRunner().run({.command = std::move(command),
            .timeout = TIME_LIMIT + TIME_OF_ANOTHER_FILE * (waiting_.size() - 1),
            .cancelled = options_.cancelled,
            .working_folder = folder});
        // These endings come before any report is read: after a stopped run, even reports already
        // written are not used.
        if (job.timed_out)
            return end_all(Status::timeout);
        if (job.canceled)
            return end_all(Status::cancelled);
        if (!job.error.empty())
            return end_all(Status::error, "Java-Fehler: " + job.error);
        for (auto* result : waiting_)
            read_report(*result, folder);
        // With no report at all, the process itself has failed and its output is examined. If just
        // some are missing, those files keep the error that read_report gave them.
        if (std::ranges::all_of(waiting_, &fs::path::empty, &KositResult::report_xml))
            return explain(job, folder);
        // The exit code counts the rejected files: reports that accept must agree with it.
        const auto rejected = std::ranges::count(waiting_, Status::rejected, &KositResult::status);
        // If one report rejects but the exit code is 2, the accepted files become unknown, since
        // one of them may be the second. Rejected files stay rejected.
        if (job.exit_code != rejected)
            for (auto* result : waiting_)
                if (result->is_acceptable())
                    end(*result, Status::unknown);
    }

    // Replaces the message about the missing report with the cause, the same for each waiting
    // file.
    void explain(const JobResult& job, const fs::path& folder) const
    {
        const auto cause = explain_java_failure(job, folder);
        for (auto* result : waiting_) {
            end(*result, Status::error, cause);
            result->java_has_failed = true;
        }
        LOG.error("Exit code {}: {}", job.exit_code, cause);
    }

    static ValidationReport read_whole(const fs::path& path)
    {
        // A full disk can cut a report short, which would look like damaged XML, so room is
        // checked before the parse error is passed on.
        try {
            return read_validation_report(path);
        } catch (const XmlError&) {
            if (has_no_room(path.parent_path()))
                throw std::runtime_error(NO_ROOM);
            throw;
        }
    }

    static void read_report(KositResult& result, const fs::path& folder)
    {
        const auto stem = from_path(result.xml_file.stem());
        const auto path = folder / to_path(stem + "-report.xml");
        if (!is_file(path))
            return end(result, Status::error, "Kein Report erstellt");
        // Set before parsing, because ask_validator tells by this path whether a report was
        // written.
        result.report_xml = path;
        auto report = read_whole(path);
        result.findings = std::move(report.findings);
        result.conformance = report.conformance;
        result.assessment = report.assessment;
        // Added after the findings were taken over, or it would be overwritten. It explains the
        // result but does not change the status, which follows the verdict alone.
        if (!report.has_rules)
            result.findings.push_back({.rule = "NO-SCENARIO",
                .term = "BT-24",
                .field = term_name("BT-24"),
                .message = "Für diese Art von Datei hat der KoSIT-Validator keine Regeln: "
                    + text_or(describe_specification(result.specification), "Sie nennt keine Spezifikation")
                    + "."});
        // A page written by the validator is kept; otherwise the one inside the report is saved.
        // With neither, the path is cleared, so that a path that is set names a file.
        result.report_html = folder / to_path(stem + "-report.html");
        if (!is_file(result.report_html)) {
            if (report.html.empty())
                result.report_html.clear();
            else
                platform::write_file_atomic(result.report_html, report.html);
        }
        end(result,
            report.verdict == Verdict::rejected         ? Status::rejected
                : report.verdict == Verdict::acceptable ? Status::acceptable
                                                        : Status::unknown);
    }

    const KositOptions& options_;
    // Must not grow or shrink after the constructor, because waiting_ points to its elements.
    std::vector<KositResult> results_;
    std::vector<KositResult*> waiting_;
};

}

std::string to_text(KositResult::Status status)
{
    return wording(status).name;
}

KositResult validate_xrechnung(const fs::path& xml_path, const KositOptions& options)
{
    // There is one result for each path, so front() has an element.
    return validate_xrechnungen({xml_path}, options).front();
}

// A single file is not tried again, so the call back through validate_xrechnung ends after one
// step. Cancelled files are left out, or cancelling would start new runs.
std::vector<KositResult> validate_xrechnungen(
    const std::vector<fs::path>& xml_paths, const KositOptions& options)
{
    auto results = Validation(xml_paths, options).run();
    // A file that breaks the common run must not take their verdict from the others.
    if (results.size() > 1)
        for (auto& result : results)
            if (!result.has_run() && result.status != Status::cancelled)
                result = validate_xrechnung(result.xml_file, options);
    return results;
}

ValidatorInfo get_validator_info()
{
    ValidatorInfo info;
    // A failure becomes the text of the problem; what was found before it stays in the answer.
    try {
        const auto artefacts = get_active_autogen_dir(Ensure::no);
        if (const auto id = text_at(read_json_file(artefacts / BUNDLE_MANIFEST).value, "meta.bundle_id");
            !id.empty())
            info.xrechnung_version = id;
        if (const auto validator = find_validator_set(artefacts))
            info.jar = validator->jar;
        else
            info.problem = missing_validator();
    } catch (const std::exception& error) {
        info.problem = error.what();
    }
    return info;
}

BundleStatus get_bundle_status()
{
    BundleStatus status;
    auto& has = status.components;
    // Passes the flag through and notes the error when it is false, so that one expression sets a
    // component and explains its absence.
    const auto expect = [&](bool is_there, const std::string& error) {
        if (!is_there)
            status.errors.push_back(error);
        return is_there;
    };
    try {
        const auto bundle = get_active_bundle_dir_optional();
        has.current_symlink = expect(
            bundle.has_value(), "Bundle-Verzeichnis existiert nicht: " + from_path(get_xr_bundle_root()));
        if (!bundle)
            return status;
        status.path = *bundle;
        auto manifest = read_json_file(*bundle / "manifest.json");
        // A manifest that exists but cannot be parsed counts as present, and the next line adds
        // its error.
        has.manifest = manifest.status != JsonFile::Status::missing;
        expect(manifest.error.empty(), "Manifest nicht lesbar: " + manifest.error);
        // Read before the value is moved away below.
        status.version = text_at(manifest.value, "bundleVersion", status.version);
        status.manifest_data = std::move(manifest.value);

        const auto validator = get_active_autogen_dir(Ensure::no) / "validator";
        has.validator_dir = expect(fs::is_directory(validator), "validator/ Verzeichnis fehlt");
        has.jar = expect(has_program(validator / "bin"), "JAR-Datei fehlt");
        has.scenarios = expect(is_file(validator / "scenarios/scenarios.xml"), "scenarios.xml fehlt");
        // Missing resources are shown but add no error and do not count against availability; nor
        // does a bad manifest.
        has.resources = fs::is_directory(validator / "resources");
        status.available = has.validator_dir && has.jar && has.scenarios;
    } catch (const std::exception& error) {
        LOG.error("Fehler bei Bundle-Status-Ermittlung: {}", error.what());
        // A fresh status: components and version gathered before the exception are dropped.
        return {.errors = {std::string("Fehler: ") + error.what()}};
    }
    return status;
}

}
