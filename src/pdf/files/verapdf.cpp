/*
 * Runs veraPDF as a child process on a PDF and turns the outcome into a PdfaValidationResult with
 * an error code, a German message and a stored report. validate_pdf logs the start, leaves the
 * work to check and logs the end. check finds the program, makes sure that it starts, runs it,
 * stores its output and lets judge decide. The result is filled step by step, so a failure keeps
 * what was learnt before it. The version last heard is shared by the whole process and saves later
 * checks a start of Java.
 */
#include "pdf/files/verapdf.h"

#include "foundation/event_log.h"
#include "foundation/paths.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/files/verapdf_command.h"
#include "pdf/files/verapdf_report.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <mutex>

namespace orvedo::pdf {

namespace {

using Seconds = PdfaValidationService::Seconds;

constexpr const char* INSTALL_HINT = "PDF/A-Validierung erfordert veraPDF. Bitte von der offiziellen Seite "
                                     "herunterladen, lokal installieren und danach erneut prüfen.";
constexpr size_t LONGEST_VERSION = 180;

std::chrono::milliseconds in_milliseconds(Seconds time)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(time);
}

JobResult run(const JobRunner& runner, std::vector<std::string> command, std::vector<std::string> arguments,
    Seconds limit)
{
    // The command may have several tokens, as with "java -jar" and a JAR, so the arguments go
    // behind the last one.
    command.insert(command.end(), arguments.begin(), arguments.end());
    Job job;
    job.command = std::move(command);
    job.timeout = in_milliseconds(limit);
    job.environment = java_environment();
    job.versions = {{"component", "pdfa_validation_service"}};
    return runner.run(job);
}

std::string first_line(const JobResult& result)
{
    // Standard output goes first; the error output counts only if the former has nothing but blank
    // lines.
    for (const auto* output : {&result.stdout_text, &result.stderr_text})
        for (const auto& line : split(*output, "\n"))
            if (const auto text = trimmed(line); !text.empty())
                return first_characters(text, LONGEST_VERSION);
    return {};
}

std::string utc_stamp()
{
    std::string stamp;
    // Only the digits stay: YYYY-MM-DDTHH:MM:SS becomes YYYYMMDD_HHMMSS. With fewer than eight
    // digits substr(8) would throw.
    for (const char letter : utc_now_iso())
        if (std::isdigit(static_cast<unsigned char>(letter)))
            stamp += letter;
    return stamp.substr(0, 8) + "_" + stamp.substr(8);
}

std::filesystem::path keep_report(const std::filesystem::path& pdf, const std::string& report)
{
    const auto name = fmt::format(
        "{}_{}_verapdf_report.xml", utc_stamp(), safe_segment(from_path(pdf.stem()), "document"));
    const auto path = get_logs_root() / "pdfa" / "reports" / to_path(name);
    platform::write_file_atomic(path, report);
    return path;
}

void log_run(const char* event, const PdfaValidationResult& result, Seconds duration,
    const Json& more = Json::object())
{
    RunRecord record;
    record.event = event;
    record.command = {"pdfa_validation_service"};
    record.versions = {{"component", "pdfa_validation_service"}};
    // This tells how the check ended, not what veraPDF returned. The string_view makes it a
    // comparison of text, not of pointers.
    record.exit_code = std::string_view(event) == "pdfa_validate.failed" ? 1 : 0;
    record.duration_sec = duration.count();
    record.extra = more;
    // What the caller passes replaces the fields of the result: at the start there is only the
    // flavor to tell.
    if (more.empty())
        record.extra = {{"errors_count", result.errors_count}, {"error_code", result.error_code},
            {"report_file", from_path(result.report_path.filename())},
            {"resolver_mode", result.resolver_mode},
            {"first_violation", first_characters(result.first_violation, LONGEST_VERSION)}};
    log_run_metadata(record);
}

void fail(PdfaValidationResult& result, const char* code, const char* message)
{
    result.error_code = code;
    result.message = message;
}

void judge(PdfaValidationResult& result, const std::string& report)
{
    // The report alone decides; the exit code of veraPDF is kept in the result but not looked at
    // here. Only the end of this function sets ok and is_pdfa, and errors_count stays 0 there
    // whatever the verdict counted.
    if (report.empty())
        return fail(result, "verapdf_execution_failed", "veraPDF lieferte keinen Report.");
    const auto verdict = read_verapdf_report(report);
    if (!verdict) {
        result.errors_count = 1;
        return fail(result, "verapdf_report_parse_failed", "veraPDF-Report konnte nicht geparst werden.");
    }
    if (!verdict->compliant) {
        result.errors_count = verdict->errors_count;
        result.first_violation = verdict->first_violation;
        return fail(result, "pdfa_failed", "PDF/A-Validierung nicht bestanden.");
    }
    result.ok = result.is_pdfa = true;
    result.message = "PDF/A-Validierung erfolgreich.";
}

const char* probe_message(const std::string& error_code)
{
    if (error_code == "verapdf_missing")
        return "veraPDF ist nicht verfügbar.";
    return error_code == "verapdf_timeout" ? "veraPDF reagiert nicht rechtzeitig."
                                           : "veraPDF konnte nicht gestartet werden.";
}

// The program that has said its version last. Java takes a second to say it again, and an e-invoice is
// checked several times.
class KnownVersion {
public:
    void remember(const VerapdfProbe& probe)
    {
        // Command and version change under one lock, so recall can't pair a command with the
        // version of another.
        const std::lock_guard lock(mutex_);
        command_ = probe.command;
        version_ = probe.version_hint;
    }
    bool recall(VerapdfProbe& probe)
    {
        const std::lock_guard lock(mutex_);
        // A different command, for instance after a change of the settings, has to be asked anew.
        // At first command_ is empty and would match a probe without a command; check never passes
        // one, because command_exists refuses an empty list.
        if (command_ != probe.command)
            return false;
        probe.version_hint = version_;
        return probe.found = true;
    }

private:
    std::mutex mutex_;
    std::vector<std::string> command_;
    std::string version_;
};

KnownVersion& known_version()
{
    static KnownVersion known;
    return known;
}

// Without starting it.
VerapdfProbe find_verapdf()
{
    const auto command = resolve_verapdf_command();
    VerapdfProbe probe;
    probe.install_hint_short = INSTALL_HINT;
    probe.resolved_from = command.mode;
    probe.checked_locations = command.checked_locations;
    probe.command = command.tokens;
    // found stays false even if the program is there. An empty error_code means that it exists but
    // hasn't been started yet, and the callers go by that.
    if (!command_exists(command.tokens))
        probe.error_code = "verapdf_missing";
    return probe;
}

void ask_version(VerapdfProbe& probe, const JobRunner& runner, Seconds timeout)
{
    const auto result = run(runner, probe.command, {"--version"}, timeout);
    if (result.timed_out) {
        probe.error_code = "verapdf_timeout";
        return;
    }
    probe.version_hint = first_line(result);
    probe.found = result.exit_code == 0;
    // Only a success is remembered, so after a timeout or a failed start the next check asks
    // again.
    if (probe.found)
        known_version().remember(probe);
    else
        probe.error_code = "verapdf_execution_failed";
}

void check(PdfaValidationResult& result, const JobRunner& runner, const std::filesystem::path& pdf,
    Seconds timeout, const std::string& flavor)
{
    // With an error code is_regular_file returns false for a path that can't be read, where it
    // would otherwise throw.
    std::error_code error;
    if (!std::filesystem::is_regular_file(pdf, error))
        return fail(result, "pdf_not_found", "PDF-Datei wurde nicht gefunden.");

    auto probe = find_verapdf();
    // A quarter of the time limit, but between 5 and 20 seconds: 45 gives 11.25, 10 gives 5 and
    // 120 gives 20.
    if (probe.error_code.empty() && !known_version().recall(probe))
        ask_version(probe, runner, std::clamp(timeout * 0.25, Seconds(5), Seconds(20)));
    result.verapdf_version_hint = probe.version_hint;
    result.resolver_mode = probe.resolved_from;
    result.checked_locations = probe.checked_locations;
    // A slow start of Java is no reason to give up: the check itself has more time.
    const bool slow_start = probe.error_code == "verapdf_timeout" && command_exists(probe.command);
    // If the program wasn't found to work, find_verapdf or ask_version has set error_code, so
    // there is a code to pass on.
    if (!probe.found && !slow_start)
        return fail(result, probe.error_code.c_str(), probe_message(probe.error_code));

    // The check gets the full limit again: with 45 seconds, question and check may take 56.25
    // together.
    const auto outcome
        = run(runner, probe.command, {"--format", "xml", "--flavour", flavor, from_path(pdf)}, timeout);
    result.exit_code = outcome.exit_code;
    if (outcome.timed_out)
        return fail(result, "verapdf_timeout",
            slow_start ? "veraPDF reagiert nicht rechtzeitig (Start/Validierung Timeout)."
                       : "veraPDF-Validierung hat das Timeout überschritten.");
    auto report = trimmed(outcome.stdout_text);
    if (report.empty())
        report = trimmed(outcome.stderr_text);
    // Stored before it is judged, so a report that can't be parsed is kept as well.
    result.report_path = keep_report(pdf, report);
    judge(result, report);
}

}

std::string missing_verapdf()
{
    const auto probe = find_verapdf();
    return probe.error_code.empty() ? std::string() : probe.install_hint_short;
}

VerapdfProbe PdfaValidationService::probe_verapdf(Seconds timeout) const
{
    auto probe = find_verapdf();
    // Doesn't ask for the remembered version, but a success renews it for later checks.
    if (probe.error_code.empty())
        ask_version(probe, runner_, timeout);
    return probe;
}

PdfaValidationResult PdfaValidationService::validate_pdf(
    const std::filesystem::path& pdf, Seconds timeout, const std::string& flavor) const
{
    // A steady clock, so that setting the system time can't distort the duration.
    const auto start = std::chrono::steady_clock::now();
    PdfaValidationResult result;
    result.install_hint_short = INSTALL_HINT;
    try {
        log_run("pdfa_validate.started", result, Seconds(0), {{"flavor", flavor}});
        check(result, runner_, pdf, timeout, flavor);
        log_run(result.ok ? "pdfa_validate.completed" : "pdfa_validate.failed", result,
            std::chrono::steady_clock::now() - start);
    } catch (const std::exception& error) {
        // The exception may come from the last log_run, after judge has already set both to true.
        result.ok = result.is_pdfa = false;
        result.error_code = "verapdf_execution_failed";
        result.message = fmt::format("PDF/A-Validierung fehlgeschlagen: {}", error.what());
    }
    return result;
}

}
