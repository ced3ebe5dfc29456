#include "einvoice/xrechnung/kosit.h"

#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/validator_set.h"
#include "einvoice/model/terms.h"
#include "einvoice/xrechnung/specification.h"
#include "foundation/archive.h"
#include "foundation/bundle_pointer.h"
#include "foundation/hash.h"
#include "foundation/job_runner.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "foundation/xml.h"
#include "platform/file.h"
#include "platform/process.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;
using Status = KositResult::Status;

const Logger LOG("kosit");

constexpr std::chrono::seconds TIME_LIMIT{120};
constexpr size_t KEPT_REPORTS = 10;

constexpr const char* NOT_READY
    = "Validator-Ressourcen sind noch nicht materialisiert. Bitte Bundle aktivieren und "
      "Autogen (Step 12) ausführen. Danach erneut validieren.";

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

const Wording& wording(Status status)
{
    return WORDINGS[static_cast<size_t>(status)];
}

// Makes room for one more. Names begin with the time, so that the newest come last.
void prune_reports(const fs::path& root)
{
    if (!fs::is_directory(root))
        return;
    std::vector<fs::path> folders;
    for (const auto& entry : fs::directory_iterator(root))
        if (entry.is_directory())
            folders.push_back(entry.path());
    std::ranges::sort(folders);
    for (size_t index = 0; index + KEPT_REPORTS <= folders.size(); ++index) {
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
    const bool use_own = wanted.empty() || is_inside(wanted, get_logs_root());
    if (use_own)
        prune_reports(own);
    const auto folder = (use_own ? own : wanted) / (file_stamp() + "_" + to_hex(random_bytes(4)));
    fs::create_directories(folder);
    return folder;
}

class Validation {
public:
    Validation(const fs::path& xml_path, const KositOptions& options)
        : options_(options), result_{.xml_file = fs::absolute(xml_path)}
    {
    }

    KositResult run()
    {
        if (!is_file(result_.xml_file))
            return end(Status::error, "Datei nicht gefunden: " + from_path(result_.xml_file));
        const auto artefacts = get_active_autogen_dir(Ensure::no);
        const auto validator = find_validator_set(artefacts);
        if (!validator)
            return end(Status::error, NOT_READY);
        if (!is_readable())
            return result_;
        const auto java = platform::find_program("java");
        if (!java)
            return end(Status::error,
                "Java wurde nicht gefunden. Der amtliche Validator braucht eine installierte Java-Laufzeit.");
        const auto folder = make_report_dir(options_.output_dir);
        const auto job = JobRunner().run(
            {.command = {from_path(*java), "-Dfile.encoding=UTF-8", "-Dsun.jnu.encoding=UTF-8", "-jar",
                 from_path(validator->jar), "-s", from_path(validator->scenarios), "-r",
                 from_path(validator->scenarios.parent_path()), "-o", from_path(folder), "--report-postfix",
                 "report", from_path(result_.xml_file)},
                .timeout = TIME_LIMIT,
                .cancelled = options_.cancelled,
                .working_folder = folder});
        if (job.timed_out)
            return end(Status::timeout);
        if (job.canceled)
            return end(Status::cancelled);
        if (!job.error.empty())
            return end(Status::error, "Java-Fehler: " + job.error);
        return read_report(folder, job);
    }

    KositResult end(Status status, const std::string& message = {})
    {
        result_.status = status;
        result_.message = message.empty() ? wording(status).message : message;
        return std::move(result_);
    }

private:
    // A file that is no XML needs no validator, and one with a document type must not reach it.
    bool is_readable()
    {
        try {
            result_.specification = read_specification_id(parse_foreign_xml_file(result_.xml_file).get());
            return true;
        } catch (const ForeignXmlError& error) {
            const bool is_damaged = error.reason == ForeignXmlError::Reason::damaged;
            result_.status = is_damaged ? Status::rejected : Status::error;
            result_.message = error.what();
            result_.findings = {{.message = error.what(), .line = error.line}};
            return false;
        }
    }

    KositResult read_report(const fs::path& folder, const JobResult& job)
    {
        const auto stem = from_path(result_.xml_file.stem());
        const auto path = folder / to_path(stem + "-report.xml");
        if (!is_file(path)) {
            LOG.warning("Validator ended with {} and wrote no report", job.exit_code);
            return end(Status::error, "Kein Report erstellt");
        }
        result_.report_xml = path;
        auto report = read_validation_report(path);
        result_.findings = std::move(report.findings);
        result_.conformance = report.conformance;
        result_.assessment = report.assessment;
        if (!report.has_rules)
            result_.findings.push_back({.rule = "NO-SCENARIO",
                .term = "BT-24",
                .field = term_name("BT-24"),
                .message = "Für diese Art von Datei hat der KoSIT-Validator keine Regeln: "
                    + text_or(describe_specification(result_.specification), "Sie nennt keine Spezifikation")
                    + "."});
        result_.report_html = folder / to_path(stem + "-report.html");
        if (!is_file(result_.report_html)) {
            if (report.html.empty())
                result_.report_html.clear();
            else
                platform::write_file_atomic(result_.report_html, report.html);
        }
        if (report.verdict == Verdict::rejected)
            return end(Status::rejected);
        // The exit code counts the rejected files: a report that accepts must agree with it.
        return end(report.verdict == Verdict::acceptable && job.exit_code == 0 ? Status::acceptable
                                                                               : Status::unknown);
    }

    const KositOptions& options_;
    KositResult result_;
};

}

std::string to_text(KositResult::Status status)
{
    return wording(status).name;
}

KositResult validate_xrechnung(const fs::path& xml_path, const KositOptions& options)
{
    try {
        Validation validation(xml_path, options);
        try {
            return validation.run();
        } catch (const NoActiveBundle&) {
            return validation.end(Status::error, NOT_READY);
        } catch (const std::exception& error) {
            return validation.end(Status::error, std::string("Fehler: ") + error.what());
        }
    } catch (const std::exception& error) {
        return {.message = std::string("Fehler: ") + error.what()};
    }
}

ValidatorInfo get_validator_info()
{
    ValidatorInfo info;
    try {
        const auto artefacts = get_active_autogen_dir(Ensure::no);
        if (const auto id = text_at(read_json_file(artefacts / BUNDLE_MANIFEST).value, "meta.bundle_id");
            !id.empty())
            info.xrechnung_version = id;
        if (const auto validator = find_validator_set(artefacts))
            info.jar = validator->jar;
        else
            info.problem = NOT_READY;
    } catch (const std::exception& error) {
        info.problem = error.what();
    }
    return info;
}

}
